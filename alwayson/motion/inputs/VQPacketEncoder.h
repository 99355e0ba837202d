#pragma once
// Packs samples as vq::BatchFormat describes it.

#include "alwayson/motion/wire.h"
#include "arch/saturate.h"

#include <algorithm>
#include <span>

class VQPacketEncoder {
  public:
    explicit VQPacketEncoder(const zeph::motion::BatchFormat& format) : fFormat(format) {}

    /// True when the packet is full, and has to be finished.
    bool add(std::uint64_t time, std::span<const float> values) {
        const std::int64_t limit = (std::int64_t{1} << (fFormat.widths.back() - 1)) - 1;
        std::array<std::int64_t, 4> changes{};
        std::int64_t largest = 0;
        for (std::size_t i = 0; i < values.size(); ++i) {
            const std::int64_t fixed = arch::saturate<std::int32_t>(values[i] * fFormat.scale);
            changes[i] = std::clamp(fixed - fPrevious[i], -limit, limit);
            fPrevious[i] += changes[i];
            largest = std::max({largest, changes[i], -changes[i]});
        }
        unsigned width_class = 0;
        while (largest >> (fFormat.widths[width_class] - 1) != 0)
            ++width_class;

        putTime(time);
        putBits(width_class, 3);
        for (std::size_t i = 0; i < values.size(); ++i)
            putBits(static_cast<std::uint64_t>(changes[i]), fFormat.widths[width_class]);
        return fCount >= fFormat.full;
    }

    /// The packet lasts until the next sample, which starts a new one.
    std::span<const std::uint8_t> finish() {
        putBits(0, 7);
        const std::span packet(fBytes.data(), fCount);
        fAccumulator = 1, fCount = 0, fLastTime = 0, fPrevious = {};
        return packet;
    }

  private:
    /// A value's lowest bit comes first, and a byte fills from its highest.
    void putBits(std::uint64_t value, unsigned count) {
        for (unsigned i = 0; i < count; ++i) {
            fAccumulator = fAccumulator << 1 | static_cast<unsigned>(value >> i & 1);
            if (fAccumulator < 0x100) continue;
            fBytes[fCount++] = static_cast<std::uint8_t>(fAccumulator);
            fAccumulator = 1;
        }
    }
    void putTime(std::uint64_t time) {
        const std::uint64_t delta = time - fLastTime, change = delta - fLastDelta;
        // A packet starts with the whole time, so that it can be read without the one before.
        if (change + 7 <= 14 && fCount != 0) {
            putBits(change, 4);
        } else {
            putBits(static_cast<std::uint64_t>(zeph::motion::batch_time_escape), 4);
            putBits(time, 64);
        }
        fLastTime = time, fLastDelta = delta;
    }

    const zeph::motion::BatchFormat& fFormat;
    std::array<std::uint8_t, 1024> fBytes{}; ///< a packet that is all but full, and any sample
    std::size_t fCount = 0;
    unsigned fAccumulator = 1; ///< the bits of the next byte, behind a leading 1
    std::uint64_t fLastTime = 0, fLastDelta = 0;
    std::array<std::int64_t, 4> fPrevious{};
};
