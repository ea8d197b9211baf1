// Runs the neural models that look for people in frames.
#pragma once

#include <cstdint>

#include "image/image.h"

struct ModelRunner;

constexpr int32_t kPortraitModel = 39;

// Makes a runner for one model. Returns 0, 2 (`out` or the model's number refused)
// or 4. A runner may be there after a failure too: destroy it in any case.
[[nodiscard]] int ModelRunner_Create(void* mem, int32_t modelId, ModelRunner** out);

// Frees the runner and sets *runner to null; null does nothing.
void ModelRunner_Destroy(ModelRunner** runner);

// Runs the model on an image (0x801, 0x802 or 0x201) or a rectangle of it, turned
// by `rotation` degrees. Returns QHDR_ERR_PORTRAIT as long as the portrait model
// isn't built in.
[[nodiscard]] int ModelRunner_Process(ModelRunner* runner, const Image* image, const Rect* crop,
                                      uint32_t rotation, uint8_t* buffer);
