// Reads a trained network: a list of layers as JSON, and its weights as floats.
#pragma once

#include <string>

#include "net_builder.h"

// FOLDER/NAME.json and FOLDER/NAME.f32 become a model for the CPU. Throws
// std::runtime_error.
model read_model(const std::string& folder, const std::string& name);
