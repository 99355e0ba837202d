#pragma once

#include "chip/devices/core/register_memory.h"
#include "chip/devices/core/scratch_wrapper.h"
#include "chip/devices/encoder/encoder_hardware.h"

namespace chip {

/// Everything around the encoder's coprocessor, attached in one line.
class EncoderBoard {
  public:
    explicit EncoderBoard(Coprocessor& coprocessor);

    /// What the loss of power does.
    void reset();

    ScratchWrapper& wrapper() { return wrapper_; }
    EncoderHardware& hardware() { return hardware_; }

  private:
    /// The wrapper's registers lie between the encoder's.
    struct Section final : Device {
        Section(Device& all, std::uint64_t from) : whole(all), first(from) {}
        std::uint64_t read(std::uint64_t offset, unsigned bytes) override {
            return whole.read(first + offset, bytes);
        }
        void write(std::uint64_t offset, unsigned bytes, std::uint64_t value) override {
            whole.write(first + offset, bytes, value);
        }
        Device& whole;
        const std::uint64_t first;
    };

    ScratchWrapper wrapper_;
    EncoderHardware hardware_;
    Section resets_, stages_;
    RegisterMemory doorbells_without_host_;
};

} // namespace chip
