#pragma once
// A clock of the generator, which selects one of a few divided sources. Counted by its users; on
// the audio run loop.

#include "alwayson/audio/hardware/devices.h"

namespace audio {

struct PMGRClkGenSource {
    static OSPRYResult getSourceFrequency(Code sourceID, std::uint64_t& frequency);

    Code identifier;
    std::uint64_t hertz;
};

class PMGRClkGenClock {
  public:
    struct DividedSource {
        std::uint32_t select;
        Code source;
        std::uint32_t divider;
    };
    constexpr PMGRClkGenClock(std::uint32_t offset, std::span<const DividedSource> sources)
        : offset_(offset), mDividedSources(sources) {}

    static OSPRYResult getInstance(std::uint32_t registerOffset, PMGRClkGenClock*& instance);

    OSPRYResult getSource(Code& sourceID, std::uint64_t& frequency) const;
    /// Takes the nearest divider. A clock that runs keeps its source.
    OSPRYResult setSource(Code sourceID, std::uint64_t frequency);
    OSPRYResult enable(bool on);
    bool isEnabled() const { return users_ != 0; }
    void setGate(bool on) const { change(regs::clocks::no_gate, on ? 0 : ~0u); }

  private:
    std::uint32_t getSrcSelVal() const;
    void setSrcSelVal(std::uint32_t select) const;
    void change(std::uint32_t mask, std::uint32_t value) const;

    const std::uint32_t offset_;
    const std::span<const DividedSource> mDividedSources;
    std::uint32_t users_ = 0;
};

} // namespace audio
