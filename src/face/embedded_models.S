// Files that the build made from models/, as they are.
    .section .note.GNU-stack,"",%progbits
    .section .rodata

    .macro embed symbol, file
    .balign 64
    .globl \symbol
    .hidden \symbol
    .globl \symbol\()_end
    .hidden \symbol\()_end
\symbol:
    .incbin "\file"
\symbol\()_end:
    .endm

    embed detector_graph, "detector.graph"
    embed detector_weights, "detector.weights"
    embed landmark_graph, "landmark.graph"
    embed landmark_weights, "landmark.weights"
    embed verify_graph, "verify.graph"
    embed verify_weights, "verify.weights"
    embed portrait_graph, "portrait.graph"
    embed portrait_weights, "portrait.weights"
    embed portrait_gpu_graph, "portrait_gpu.graph"
    embed portrait_gpu_weights, "portrait_gpu.weights"
    embed face_mask_weights, "face_mask.f32"
