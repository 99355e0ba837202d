#pragma once
// A run of the pipeline from memory, as the models of its stages see it.

#include "chip/devices/isp/pixels.h"

#include <bitset>

namespace chip::isp {

using Sections = std::bitset<ISPHWFISKESectionId_MaxNbr>;

struct Job {
    Coprocessor& coprocessor;
    eDataSource source;
    Bank& bank;
    Sections sections; ///< of the source and of all its destinations

    /// The channel that brings the source's pixels.
    std::uint32_t input() const;
    bool is_enabled(std::uint32_t channel) const { return isp::is_enabled(bank, channel); }
    /// Whether the channel is on, and the picture that it is set up for can be moved: it isn't
    /// empty, and if it is compressed it has a header and the room.
    bool moves(std::uint32_t channel) const;

    // These refuse a channel that is off.
    std::uint32_t require(std::uint32_t channel) const;
    PixelReader reader(std::uint32_t channel) const;
    /// Of a compressed picture it also reports where the payload ends, in the channel's registers.
    /// The tiles of a warp each begin where those say, and lie back to back.
    PixelWriter writer(std::uint32_t channel) const;
    std::span<std::byte> buffer(std::uint32_t linear_channel) const;
};

/// The model of what a section computes; Isp::plug() puts it in.
class Stage {
  public:
    virtual ~Stage() = default;
    /// When a job through the section starts.
    virtual void prepare(const Job&, std::uint32_t /*section*/) {}
    /// When a job through the section ends, while time is held: reads the bank and memory, writes
    /// the section's outputs, result registers and result tables.
    virtual void finish(const Job& job, std::uint32_t section) = 0;
};

/// A raw scaler whose stages are all bypassed: its unscaled output is the job's input.
class RawCopy final : public Stage {
  public:
    void finish(const Job& job, std::uint32_t section) override;
};

} // namespace chip::isp
