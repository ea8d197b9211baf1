// The window of a convolution, in the order of window_spec() in windows.h.
layout(constant_id = 3) const int kernel_w = 1;
layout(constant_id = 4) const int kernel_h = 1;
layout(constant_id = 5) const int dilation_w = 1;
layout(constant_id = 6) const int dilation_h = 1;
layout(constant_id = 7) const int stride_w = 1;
layout(constant_id = 8) const int stride_h = 1;
layout(constant_id = 9) const int has_bias = 0;

// What a convolution subtracts: a buffer that needs pads comes with them. They are pushed, as
// they may change with the input's extents.
#if defined(IMAGES)
ivec2 pads = ivec2(push.left, push.top);
#else
const ivec2 pads = ivec2(0);
#endif
