// Keeps the library non-empty until shared fixtures need code of their own.
#include "support/test_plane.h"
