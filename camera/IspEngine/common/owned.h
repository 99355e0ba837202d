#pragma once

#include "pellum/check.h"

#include <memory>
#include <new>

/// A new object that goes with its owner. `check` is what the firmware stops with when there is no
/// room.
template <typename T, typename... Arguments>
std::unique_ptr<T> make_owned(const char* check, Arguments&&... arguments) {
    std::unique_ptr<T> object(new (std::nothrow) T(std::forward<Arguments>(arguments)...));
    PELLUM_CHECK_TEXT(ASSERT, check, object != nullptr);
    return object;
}
