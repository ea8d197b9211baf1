// The public interface of the HDR fusion library: two to four differently
// exposed frames in, one frame with both highlights and shadows out.
//
// One capture: QEL_HDR_PreProcess once per frame, index 0 first, then
// QEL_HDR_Process. All work is done on the calling thread before the call
// returns. A handle serves one thread at a time; several handles may be used at
// once.
#ifndef QEL_HDR_H_
#define QEL_HDR_H_

#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

// Pixel formats. Every frame and the output use one of the four frame formats;
// the others are the library's working formats.
enum {
  QVL_PAF_BGR24 = 0x201,
  QVL_PAF_YUV420P = 0x601,
  QVL_PAF_YUV440P = 0x602,
  QVL_PAF_YUV422P = 0x603,
  QVL_PAF_YUV444P = 0x604,
  QVL_PAF_GRAY = 0x701,
  QVL_PAF_NV12 = 0x801,  // frame format: 8-bit Y, then interleaved U, V
  QVL_PAF_NV21 = 0x802,  // frame format: 8-bit Y, then interleaved V, U
  QVL_PAF_YUV422SP = 0x803,
  QVL_PAF_GRAY16 = 0xC13,
  QVL_PAF_P010_MSB = 0xF01,  // frame format: NV12 layout, 10 bits in the high bits of 16
  QVL_PAF_P010_LSB = 0xF02,  // frame format: NV12 layout, 10 bits in the low bits of 16
  QVL_PAF_YUV444P16 = 0x1001,
  QVL_PAF_BGR48 = 0x1102
};

// Result codes. Besides these, negative OpenCL codes and the codes of the
// portrait model are passed on unchanged.
enum {
  QHDR_OK = 0,
  QHDR_ERR_GENERAL = 1,
  QHDR_ERR_INVALID_PARAM = 2,
  QHDR_ERR_UNSUPPORTED = 3,
  QHDR_ERR_NO_MEMORY = 4,
  QHDR_ERR_FRAME_OVERFLOW = 128,  // more frames than a capture can hold
  QHDR_ERR_OCL_INIT = 129,        // no usable OpenCL device
  QHDR_ERR_ISO = 130,             // ISO outside 0..50000
  QHDR_ERR_FACE_INFO = 131,
  QHDR_ERR_INPUT_MODE = 132,     // unknown input mode, or wrong frame count for it
  QHDR_ERR_EV = 133,             // exposure value outside -5.01..3.01
  QHDR_ERR_IMAGE = 134,          // frame or output refused
  QHDR_ERR_FRAMES_DIFFER = 135,  // the two normal frames differ in brightness
  QHDR_ERR_PORTRAIT = 136,       // portrait segmentation failed
  QHDR_ERR_ION_FD = 137,         // buffer descriptor outside 0..2^30
  QHDR_ERR_SCENE_TYPE = 144,
  QHDR_ERR_FRAME_INDEX = 145,  // frame index, or low-light gains, refused
  QHDR_ERR_PARAMS = 147,
  QHDR_ERR_ALIGN_FAILED = 4097  // two frames that could not be merged safely
};

// An image: format, size and up to three planes. Sample (x, y) of plane k
// starts pitch[k] * y bytes behind plane[k]. Frames are 640 to 8192 pixels wide
// and 480 to 6400 high; chroma has half the lines, rounded down.
typedef struct __tag_QVL_OFFSCREEN {
  uint32_t format;
  int32_t width;
  int32_t height;
  uint8_t* plane[4];  // the fourth entry is unused, here and in pitch
  int32_t pitch[4];   // bytes from line to line
} QVL_OFFSCREEN;

// Right and bottom are exclusive.
typedef struct __tag_rect {
  int32_t left;
  int32_t top;
  int32_t right;
  int32_t bottom;
} QVL_RECT;

// The frames of one capture. Keep the list and its pixels alive until
// QEL_HDR_Process has returned.
typedef struct QEL_HDR_INPUTINFO {
  int32_t count;  // 2 to 4
  QVL_OFFSCREEN frames[4];
  uint32_t ionFD[4];  // camera buffer descriptor of each frame, 0 for ordinary memory
  float EV[4];        // exposure value of each frame
} QEL_HDR_INPUTINFO;

typedef struct QEL_HDR_FACEINFO {
  int32_t count;         // the first ten are used
  QVL_RECT* rects;       // in pixels of frame 0
  int32_t* orientation;  // 1 to 4
} QEL_HDR_FACEINFO;

// Tuning values: first and third from -100 to 100, second from 0 to 100.
typedef struct QEL_HDR_PARAM {
  int32_t first;
  int32_t second;
  int32_t third;
} QEL_HDR_PARAM;

typedef struct QEL_HDR_VERSION {
  int64_t major;
  int64_t minor;
  int64_t revision;
  int64_t build;
  const char* version;
  const char* date;
  const char* notice;
} QEL_HDR_VERSION;

typedef struct QEL_HDR_CONTEXT QEL_HDR_CONTEXT;

#if defined(__GNUC__)
#define QEL_HDR_API __attribute__((visibility("default")))
#else
#define QEL_HDR_API
#endif

// Opens an engine. Returns QHDR_OK and a handle in *out, or a code and null.
// The flag has no effect.
QEL_HDR_API int32_t QEL_HDR_Init(QEL_HDR_CONTEXT** out, uint32_t flag);

// Closes the engine, frees the handle and sets *handle to null.
QEL_HDR_API int32_t QEL_HDR_Uninit(QEL_HDR_CONTEXT** handle);

// Returns the library's version; never null, never freed.
QEL_HDR_API const QEL_HDR_VERSION* QEL_HDR_GetVersion(void);

// These four store settings that hold for all later captures. Values are
// checked by QEL_HDR_Process, which returns the code of the first one refused.
QEL_HDR_API int32_t QEL_HDR_SetSceneType(QEL_HDR_CONTEXT* handle, int32_t sceneType);  // 0 to 2
QEL_HDR_API int32_t QEL_HDR_SetMFNRIndex(QEL_HDR_CONTEXT* handle, int32_t frameIndex,
                                         int32_t frameCount);
QEL_HDR_API int32_t QEL_HDR_SetLowInfo(QEL_HDR_CONTEXT* handle, int64_t lowFlag, float blueGain,
                                       float redGain);
QEL_HDR_API int32_t QEL_HDR_SetParam(QEL_HDR_CONTEXT* handle, const QEL_HDR_PARAM* param);

// Fills *out with the default tuning values.
QEL_HDR_API int32_t QEL_HDR_GetDefaultParam(QEL_HDR_CONTEXT* handle, QEL_HDR_PARAM* out);

// Hands over frame `index` of the list; refIndex names the reference frame,
// whose view and moment the result shows. Start with index 0. After an error
// all frames must be handed over again.
QEL_HDR_API int32_t QEL_HDR_PreProcess(QEL_HDR_CONTEXT* handle, QEL_HDR_INPUTINFO* list,
                                       int32_t index, int32_t refIndex);

// Fuses the frames into `out`, an image with planes supplied by the caller.
//   faces      null when unknown
//   outIonFD   camera buffer descriptor of the output, 0 for ordinary memory;
//              when the output and every 8-bit frame have one, the frames are
//              worked on in place and come back changed
//   inputMode  what the burst holds: modes 1, 2 and 7 three frames, 3 and 5
//              four, 4 two; 10-bit frames take modes 3 and 4
//   modeWord   has no effect
// When fusing fails after the frames were accepted, the output receives the
// reference frame and the failure's code is returned. The frames are forgotten
// in any case.
QEL_HDR_API int32_t QEL_HDR_Process(QEL_HDR_CONTEXT* handle, QEL_HDR_FACEINFO* faces,
                                    QVL_OFFSCREEN* out, int32_t outIonFD, int32_t inputMode,
                                    int32_t iso, uint32_t modeWord);

// Stores a callback. The library never calls it.
QEL_HDR_API void QEL_HDR_SetCallback(QEL_HDR_CONTEXT* handle, void* callback, void* userData);

#ifdef __cplusplus
}  // extern "C"

static_assert(sizeof(QVL_OFFSCREEN) == 64, "the image record is part of the binary interface");
static_assert(sizeof(QEL_HDR_INPUTINFO) == 296, "the frame list is part of the binary interface");
#endif

#endif  // QEL_HDR_H_
