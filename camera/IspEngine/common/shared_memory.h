#pragma once
// Memory of the host's without which there can be no camera.

#include "camera/IspEngine/common/Stock.h"
#include "pellum/port/port.h"

namespace isp {

/// A host that has no memory now may have some soon: tries for up to a second.
auto insist(auto attempt) {
    constexpr int tries = 100, pause_ms = 10;
    auto granted = attempt();
    for (int i = 1; !granted && i < tries; ++i) {
        pellum::port::sleep(pause_ms);
        granted = attempt();
    }
    return granted;
}

/// Null: the host has none.
inline void* shared_memory(std::size_t size, std::uint32_t tag) {
    return insist([=] { return Stock::Malloc(size, tag); });
}

} // namespace isp
