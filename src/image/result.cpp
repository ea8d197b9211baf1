#include "image/result.h"

#include <cstdarg>
#include <cstdio>

#include "platform/log.h"

namespace {

struct ResultName {
  int code;
  const char* text;
};

constexpr ResultName kResults[] = {
    {QHDR_OK, "success"},
    {QHDR_ERR_GENERAL, "the handle has no engine"},
    {QHDR_ERR_INVALID_PARAM, "invalid argument"},
    {QHDR_ERR_UNSUPPORTED, "formats or sizes that don't go together"},
    {QHDR_ERR_NO_MEMORY, "out of memory"},
    {QHDR_ERR_FRAME_OVERFLOW, "too many frames"},
    {QHDR_ERR_OCL_INIT, "no usable OpenCL device"},
    {QHDR_ERR_ISO, "ISO outside 0 to 50000"},
    {QHDR_ERR_FACE_INFO, "faces outside the frame, or of unknown orientation"},
    {QHDR_ERR_INPUT_MODE, "unknown input mode, or wrong number of frames for it"},
    {QHDR_ERR_EV, "exposure value outside -5.01 to 3.01"},
    {QHDR_ERR_IMAGE, "image of unusable format, size, planes or pitches"},
    {QHDR_ERR_FRAMES_DIFFER, "the two normal frames differ in brightness"},
    {QHDR_ERR_PORTRAIT, "the search for people failed"},
    {QHDR_ERR_ION_FD, "buffer descriptor outside 0 to 2^30"},
    {QHDR_ERR_SCENE_TYPE, "scene type outside 0 to 2"},
    {QHDR_ERR_FRAME_INDEX, "frame index not below the count, or unusable low-light gains"},
    {QHDR_ERR_PARAMS, "tuning value out of range"},
    {QHDR_ERR_ALIGN_FAILED, "the frames can't be merged safely"},
    {-1, "OpenCL: no device"},
    {-4, "OpenCL: no memory for an object"},
    {-5, "OpenCL: out of resources"},
    {-6, "OpenCL: out of host memory"},
    {-11, "OpenCL: the program doesn't compile"},
    {-30, "OpenCL: invalid value"},
    {-38, "OpenCL: invalid memory object"},
    {-52, "OpenCL: invalid kernel arguments"},
    {-54, "OpenCL: invalid work group size"},
    {-61, "OpenCL: invalid buffer size"},
    {-99, "a format or size that the GPU stages don't take"},
};

}  // namespace

const char* ResultText(int code) {
  for (const ResultName& result : kResults) {
    if (result.code == code) return result.text;
  }
  return code < 0 ? "OpenCL error" : "unknown code";
}

int Refuse(int code, const char* what, ...) {
  char text[256];
  va_list arguments;
  va_start(arguments, what);
  std::vsnprintf(text, sizeof text, what, arguments);
  va_end(arguments);
  __android_log_print(kLogError, "QEL_HDR", "%s refused: %s (code %d)", text, ResultText(code),
                      code);
  return code;
}
