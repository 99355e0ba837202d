#pragma once
// Registers that read back what was written. The description of a block gives its reset values.

#include "chip/device.h"

#include <array>
#include <span>
#include <vector>

namespace chip {

struct RegisterDescription {
    const char* name;
    std::uint32_t offset;
    std::uint8_t bytes = 4;
    std::uint64_t reset = 0;
    bool read_only = false; ///< for the firmware
};

/// Registers of 32 bits, one behind the other.
template <std::size_t count>
constexpr auto words(const char* name) {
    std::array<RegisterDescription, count> all{};
    for (std::uint32_t i = 0; i < count; ++i)
        all[i] = {name, 4 * i};
    return all;
}

class Registers : public Device {
  public:
    Registers(const char* block, std::span<const RegisterDescription> descriptions);

    bool has(std::uint64_t offset) const;
    std::uint64_t read(std::uint64_t offset, unsigned bytes) override;
    void write(std::uint64_t offset, unsigned bytes, std::uint64_t value) override;

    /// The value as the hardware itself sees and changes it.
    std::uint64_t& operator[](std::uint64_t offset) { return at(offset).value; }
    void reset();

  private:
    struct Register {
        RegisterDescription description;
        std::uint64_t value;
    };
    Register& at(std::uint64_t offset);
    Register& at(std::uint64_t offset, unsigned bytes);

    const char* block_;
    std::vector<Register> registers_; ///< by offset
};

} // namespace chip
