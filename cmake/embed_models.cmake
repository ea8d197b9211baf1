# Builds the networks in models/ and puts them into the library. Cross builds run the
# tool under the toolchain's emulator; without one they take what another build made, as
# the networks are the same for all processors.
set(QEL_NETWORKS "" CACHE PATH "folder of networks that are built already")
set(MODEL_NAMES detector landmark verify portrait portrait_gpu)
if(QEL_NETWORKS)
  set(MODELS_BUILT ${QEL_NETWORKS})
else()
  set(MODELS_BUILT ${CMAKE_BINARY_DIR}/models)
  file(MAKE_DIRECTORY ${MODELS_BUILT})
endif()

add_library(net_builder STATIC tools/net_builder/net_builder.cpp tools/net_builder/model_reader.cpp)
target_include_directories(net_builder PUBLIC src tools/net_builder)

set(MODEL_INPUTS "")
set(MODEL_OUTPUTS "")
foreach(name ${MODEL_NAMES})
  string(REPLACE _gpu "" source ${name})
  list(APPEND MODEL_INPUTS ${CMAKE_SOURCE_DIR}/models/${source}.json
                           ${CMAKE_SOURCE_DIR}/models/${source}.f32)
  list(APPEND MODEL_OUTPUTS ${MODELS_BUILT}/${name}.graph ${MODELS_BUILT}/${name}.weights)
endforeach()
if(NOT QEL_NETWORKS)
  add_executable(build_networks tools/net_builder/build_networks.cpp
                                $<TARGET_OBJECTS:qel_nn_objects>)
  target_link_libraries(build_networks PRIVATE net_builder Threads::Threads ${CMAKE_DL_LIBS})
  add_custom_command(
    OUTPUT ${MODEL_OUTPUTS}
    COMMAND build_networks ${CMAKE_SOURCE_DIR}/models ${MODELS_BUILT} ${MODEL_NAMES}
    DEPENDS build_networks ${MODEL_INPUTS}
    COMMENT "Building networks")
  add_custom_target(networks DEPENDS ${MODEL_OUTPUTS})
endif()

set(EMBEDDED_MODELS ${CMAKE_SOURCE_DIR}/src/face/embedded_models.S)
set_source_files_properties(
  ${EMBEDDED_MODELS}
  PROPERTIES OBJECT_DEPENDS "${MODEL_OUTPUTS};${CMAKE_SOURCE_DIR}/models/face_mask.f32"
             COMPILE_OPTIONS "-Wa,-I${MODELS_BUILT};-Wa,-I${CMAKE_SOURCE_DIR}/models")
