// Reads a trained network: a list of layers as JSON, and its weights as floats.
#pragma once

#include <string>

#include "net_builder.h"

// FOLDER/NAME.json and FOLDER/NAME.f32 become a model for a device, which computes in
// floats or 16-bit floats. Throws std::runtime_error.
model read_model(const std::string& folder, const std::string& name,
                 uint32_t device = kelp_device_cpu, uint32_t dtype = kelp_f32);
