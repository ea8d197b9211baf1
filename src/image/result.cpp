#include "image/result.h"

namespace {

struct NamedCode {
  int code;
  const char* name;
};

#define NAMED(code) \
  { code, #code }
constexpr NamedCode kNames[] = {
    NAMED(QHDR_OK),
    NAMED(QHDR_ERR_GENERAL),
    NAMED(QHDR_ERR_INVALID_PARAM),
    NAMED(QHDR_ERR_UNSUPPORTED),
    NAMED(QHDR_ERR_NO_MEMORY),
    NAMED(QHDR_ERR_FRAME_OVERFLOW),
    NAMED(QHDR_ERR_OCL_INIT),
    NAMED(QHDR_ERR_ISO),
    NAMED(QHDR_ERR_FACE_INFO),
    NAMED(QHDR_ERR_INPUT_MODE),
    NAMED(QHDR_ERR_EV),
    NAMED(QHDR_ERR_IMAGE),
    NAMED(QHDR_ERR_FRAMES_DIFFER),
    NAMED(QHDR_ERR_PORTRAIT),
    NAMED(QHDR_ERR_ION_FD),
    NAMED(QHDR_ERR_SCENE_TYPE),
    NAMED(QHDR_ERR_FRAME_INDEX),
    NAMED(QHDR_ERR_PARAMS),
    NAMED(QHDR_ERR_ALIGN_FAILED),
};
#undef NAMED

}  // namespace

const char* ResultName(int code) {
  for (const NamedCode& entry : kNames) {
    if (entry.code == code) return entry.name;
  }
  return "unnamed code";
}
