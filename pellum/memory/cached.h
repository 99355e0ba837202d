#pragma once

#include "pellum/board.h"

namespace pellum {

/// Something in shared memory, as the firmware sees it through its data cache.
template <typename T>
T* cached(T* shared) {
    return reinterpret_cast<T*>(board.cached_alias(reinterpret_cast<std::uintptr_t>(shared)));
}

} // namespace pellum
