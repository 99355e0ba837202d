#pragma once
// How host and agent speak of objects and state machines. A handle from the host is never followed:
// it is compared with the handles of those that exist.

#include "pellum/board.h"
#include "pellum/debug/Request.h"

#include <algorithm>

namespace pellum::debug {

/// In an image this is the address. The heap of a Linux process has regions that differ only far
/// beyond bit 32, so those bits go in, too.
inline std::uint32_t handle_of(const void* pointer) {
    const std::uint64_t region = reinterpret_cast<std::uintptr_t>(pointer) >> 36;
    return board.address_of(pointer) ^ static_cast<std::uint32_t>(region << 24);
}

inline Status wrong_component(const Request& request, std::uint32_t handle) {
    return request.fail("%s: CMD = %x - Wrong component handle : %p\n",
                        reinterpret_cast<void*>(std::uintptr_t{handle}));
}

inline int level_of(std::uint32_t word) { return static_cast<int>(std::min(word, highest_level)); }

inline void copy(Name& to, const char* name) {
    std::fill(std::copy_n(name, strnlen(name, sizeof(to) - 1), to), std::end(to), '\0');
}

/// What `find` knows by this name; null when the request has failed.
template <typename Find>
auto by_name(const Request& request, const Name& name, Find find) -> decltype(find(name)) {
    if (strnlen(name, sizeof(name)) == sizeof(name)) {
        request.fail("%s: CMD = %x - String name too long [> %d]\n", int{sizeof(name) - 1});
        return nullptr;
    }
    const auto found = find(name);
    if (found == nullptr) request.fail("%s: CMD = %x - No object with such name : %s\n", name);
    return found;
}

} // namespace pellum::debug
