#pragma once

#include <cstddef>

/// Where the image's heap is used: where it is linked, or, if the image asks for it, at an address
/// that changes with the loader's stack guard. Called once.
std::byte* _kor_heap_address();
