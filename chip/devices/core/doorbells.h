#pragma once
// Doorbells between the host and a coprocessor: each side sets the other's bits and clears its own.

#include "chip/device.h"

#include <span>
#include <vector>

namespace chip {

class Doorbells final : public Device {
  public:
    /// The host's bit n raises line n.
    explicit Doorbells(std::span<Line* const> lines) : lines_(lines.begin(), lines.end()) {}

    std::uint64_t read(std::uint64_t offset, unsigned bytes) override;
    void write(std::uint64_t offset, unsigned bytes, std::uint64_t value) override;
    /// Nobody has rung.
    void reset();
    /// Up while the firmware has rung and the host hasn't taken it.
    void connect_host(Line& line) { host_ = &line; }

    // For the host's driver.
    void ring(unsigned bell) { write(host_sets, 4, 1u << bell); }
    /// What the firmware has rung since the last call, a bit for each.
    std::uint32_t take();

    static constexpr std::uint64_t host_sets = 0x0;
    static constexpr std::uint64_t firmware_clears = 0x4;
    static constexpr std::uint64_t firmware_sets = 0x8;
    static constexpr std::uint64_t host_clears = 0xc;

  private:
    void report();

    std::vector<Line*> lines_;
    Line* host_ = nullptr;
    std::uint32_t for_firmware_ = 0;
    std::uint32_t for_host_ = 0;
};

} // namespace chip
