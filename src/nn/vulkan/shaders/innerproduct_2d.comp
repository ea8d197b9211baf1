// For more channels than a 3-D image can have.
#version 450
#extension GL_GOOGLE_include_directive : require
#define FLAT_WEIGHTS
#include "innerproduct.glsl"
