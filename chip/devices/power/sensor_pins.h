#pragma once
// The pins of the camera's sensor-control block: four gates for the sensors' clocks, and ten
// general pins. A general pin is an output, such as a sensor's reset, or an external interrupt
// input; then its word says how it triggers.

#include "chip/coprocessor.h"
#include "chip/devices/core/registers.h"

#include <functional>

namespace chip {

class SensorPins {
  public:
    explicit SensorPins(Coprocessor& coprocessor);

    /// By its offset in the block: the gates' words lie from 0x200, the general pins' from 0x4000.
    std::uint32_t word(std::uint32_t offset);
    bool clock_runs(std::uint32_t offset) { return (word(offset) & 1) == 0; }
    bool is_high(std::uint32_t offset) { return (word(offset) & 1) != 0; }
    Registers& general() { return general_; }

    /// What the loss of power does: the clocks stop and the outputs fall.
    void reset();
    /// Called after every write.
    void listen(std::function<void()> listener) { listener_ = std::move(listener); }

  private:
    class Words final : public Registers {
      public:
        Words(SensorPins& pins, const char* name, std::span<const RegisterDescription> words)
            : Registers(name, words), pins_(pins) {}
        void write(std::uint64_t offset, unsigned bytes, std::uint64_t value) override;

      private:
        SensorPins& pins_;
    };
    void changed();

    Words gates_;
    Words general_;
    std::function<void()> listener_;
};

} // namespace chip
