#pragma once
// The first conversation between the firmware and its host: both are there, what the host lends,
// and where the channels are.

#include "pellum/link/wire.h"

#include <span>

class CObject;

namespace pellum {

/// What the host has given.
struct BootGrant {
    sBootArgs arguments;   ///< a copy, checked
    std::size_t words = 0; ///< additional ones, in the caller's array
};

} // namespace pellum

/// The firmware's side. Comes back when the channels have their managers; the host may not be ready
/// for messages yet. Without `wiresGrants` the caller maps the extra heap and the log buffer.
pellum::BootGrant RealChannelCreateTarget(CObject* parent, int priority,
                                          std::uint32_t extraHeapSizeMin,
                                          std::span<std::uint32_t> words, bool published,
                                          bool wiresGrants = true);
