#pragma once
// What a host says may be wrong, and no firmware stops over that:
//
//     PELLUM_HOST_CHECK(size >= sizeof(message), return );
//
// reports the text, does what the other arguments say, and goes on.

namespace pellum {

[[gnu::cold]] void host_is_wrong(const char* text);

} // namespace pellum

#define PELLUM_HOST_CHECK(condition, ...)                                                          \
    do {                                                                                           \
        if (!(condition)) [[unlikely]] {                                                           \
            ::pellum::host_is_wrong(#condition);                                                   \
            __VA_ARGS__;                                                                           \
        }                                                                                          \
    } while (false)
