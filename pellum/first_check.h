#pragma once

#include <utility>

/// True on the first call in the life of an image.
inline bool pellumFirstCheck() {
    static bool called = false;
    return !std::exchange(called, true);
}
