#pragma once

#include "chip/devices/sensor/frame.h"

#include <algorithm>
#include <vector>

/// Keeps the frames that arrive whole. As a sensor's port it is a receiver that takes everything,
/// with the status of two locked lanes.
struct FrameLog final : chip::SensorPort {
    void frame_starts(const chip::SensorFrame&) override { ++starts; }
    void frame_ends(const chip::SensorFrame& frame) override { frames.push_back(frame); }
    void frame_breaks() override { ++breaks; }
    bool auxiliary_read(const chip::LaneSignal&, std::uint32_t,
                        std::span<std::uint8_t> bytes) override {
        std::ranges::fill(bytes, 0x77);
        return true;
    }
    bool auxiliary_write(std::uint32_t, std::span<const std::uint8_t>) override { return true; }
    bool trains(const chip::LaneSignal&) override { return true; }

    std::vector<chip::SensorFrame> frames;
    unsigned starts = 0, breaks = 0;
};
