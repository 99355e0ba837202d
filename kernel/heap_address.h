#pragma once

#include <cstddef>

/// Where the heap is to be used: at its own address or, when the image asks for it, at one that
/// depends on the loader's stack guard. The first mapping is then gone.
std::byte* _kor_heap_place(std::byte* heap, std::size_t size);
