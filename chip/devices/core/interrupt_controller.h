#pragma once
// The interrupt controller of a coprocessor core. Firmware reads from the event register which
// interrupt comes next; that line is then masked until firmware clears its mask.

#include "chip/device.h"

#include <array>

namespace chip {

class InterruptController final : public Device {
  public:
    explicit InterruptController(Line& processor);

    // Identifiers: the kind, and a number below it.
    static constexpr std::uint32_t external = 0x10000; ///< 128 lines
    static constexpr std::uint32_t internal = 0x40000; ///< 12 events, masked where they arise
    static constexpr std::uint32_t local = 0x70000;    ///< 16 sources of the core, masked by eights

    /// The input that firmware knows as `identifier`.
    Line& line(std::uint32_t identifier);

    std::uint64_t read(std::uint64_t offset, unsigned bytes) override;
    void write(std::uint64_t offset, unsigned bytes, std::uint64_t value) override;
    /// As after power was lost; the levels of the inputs stay.
    void reset();

  private:
    // One bit for each input: four banks of external lines, then the internal ones, then the local.
    static constexpr std::size_t banks = 6;
    using Bits = std::array<std::uint32_t, banks>;

    class Input : public Line {
      public:
        void set(bool level) override { controller->set(bank, bit, level); }
        InterruptController* controller;
        std::uint8_t bank;
        std::uint8_t bit;
    };

    void set(std::size_t bank, unsigned bit, bool level);
    std::uint32_t ready(std::size_t bank) const;
    std::uint32_t take_next();
    void mask(std::size_t bank, unsigned bit);
    void update();

    Line& processor_;
    std::array<std::array<Input, 32>, banks> inputs_;
    Bits levels_{};
    Bits triggered_; ///< by firmware
    Bits masks_;
    std::array<std::uint32_t, 2> local_settings_;
    std::uint32_t pulse_;
    std::size_t last_bank_;
    unsigned last_bit_;
};

} // namespace chip
