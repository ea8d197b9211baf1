// Copies of whole frames between the caller's images and the run's.
#pragma once

#include "image/image.h"

// The middle of an image that is at least that large. Its edges are even, so that
// chroma pairs stay pairs.
Rect CentreWindow(const Image& image, int width, int height);

// Fills a working copy with the middle of a frame of its format. 10-bit samples
// beyond 1023 are clamped, so that no later step needs to look.
void CopyCentre(const Image& frame, Image* copy);

// Gives the odd last column and row of a frame the values of their neighbours.
void RepeatOddEdges(Image* frame);
