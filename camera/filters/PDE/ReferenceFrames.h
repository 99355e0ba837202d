#pragma once
// The references that the host has loaded: what the projector's dots look like on a wall, in each
// of its modes and at several temperatures, which change their places.

#include "camera/filters/PDE/patterns.h"

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

inline constexpr std::size_t CPDEPROC_TARSA_MAX_RFC_REFS = 27; ///< in each mode

struct sCPDEProcTarsaSingleRef {
    std::uint32_t dataType = 0;
    std::span<const std::byte> data; ///< the host's, who keeps it there; none: nothing is loaded
    std::uint32_t fmt = 0;
    std::uint8_t index = 0;
    float temperature = 0; ///< degrees Celsius
};

class ReferenceFrames {
  public:
    using Reference = sCPDEProcTarsaSingleRef;

    struct Picture {
        std::span<const std::byte> data; ///< none: the reference is useless
        int result; ///< of unpacking it: its size, an error, or 0 if it was there already
    };

    /// `room` is for the one that is unpacked.
    explicit ReferenceFrames(std::span<std::byte> room = {}) : room_(room) {}
    void RoomSet(std::span<std::byte> room) { room_ = room; }

    /// Takes a file. Null if it names no place for itself.
    const Reference* Load(std::uint32_t dataType, std::span<const std::byte> file);
    /// The one that was recorded nearest to a temperature. Null without any for that mode.
    const Reference* Select(std::size_t mode, float temperature) const;
    /// The one with a number. Null if it isn't there.
    const Reference* At(std::size_t mode, std::size_t index) const {
        const bool exists = mode < references_.size() && index < CPDEPROC_TARSA_MAX_RFC_REFS;
        return exists && !references_[mode][index].data.empty() ? &references_[mode][index]
                                                                : nullptr;
    }
    std::size_t Count(std::size_t mode) const;
    bool IsEmpty() const;

    /// As the engine reads it. Unpacks it unless it was the last one that was. Whoever passes it on
    /// checks its size, and cleans the cache behind what is unpacked.
    Picture Unpack(const Reference& reference);
    void Forget() { unpacked_ = nullptr; }

  private:
    std::array<std::array<Reference, CPDEPROC_TARSA_MAX_RFC_REFS>,
               CISP_PROJECTOR_SUBMODE_LIGHTCODING_MAX>
        references_;
    std::span<std::byte> room_;
    const Reference* unpacked_ = nullptr; ///< whose picture is in the room
    std::size_t unpackedSize_ = 0;
};
