#pragma once
// What surrounds the coprocessors of the neural accelerator and of the encoder: the wrapper that
// every core has, scratch registers, doorbells that share one interrupt line, and a serial port.

#include "chip/devices/core/doorbells.h"
#include "chip/devices/core/uart.h"
#include "chip/devices/core/wrapper.h"

namespace chip {

class ScratchWrapper {
  public:
    struct Settings {
        std::uint64_t wrapper, core, scratch_registers, console_uart; ///< addresses
        std::uint64_t host_sets, firmware_clears, firmware_sets, host_clears;
        unsigned doorbell_line;
        std::uint64_t ticks_a_microsecond; ///< of the time code
    };
    ScratchWrapper(Coprocessor& coprocessor, const Settings& settings);

    /// What the loss of power does. The scratch registers keep what they have.
    void reset();

    Wrapper& core() { return core_; }
    Line& line(unsigned number) { return core_.interrupt(InterruptController::external + number); }
    Registers& scratch() { return scratch_; }
    Doorbells& doorbells() { return doorbells_; }
    Uart& console() { return console_; }

  private:
    /// Up while any doorbell is rung. The doorbells set it at each change.
    struct SharedLine final : Line {
        explicit SharedLine(ScratchWrapper& its_wrapper) : wrapper(its_wrapper) {}
        void set(bool) override;
        ScratchWrapper& wrapper;
    };
    /// One of the doorbells' four registers, which may lie far apart.
    struct DoorbellRegister final : Device {
        DoorbellRegister(Doorbells& all, std::uint64_t which) : doorbells(all), offset(which) {}
        std::uint64_t read(std::uint64_t, unsigned bytes) override {
            return doorbells.read(offset, bytes);
        }
        void write(std::uint64_t, unsigned bytes, std::uint64_t value) override {
            doorbells.write(offset, bytes, value);
        }
        Doorbells& doorbells;
        const std::uint64_t offset;
    };

    void set_clock();

    const Settings settings_;
    Wrapper core_;
    Registers scratch_;
    SharedLine any_doorbell_{*this};
    Doorbells doorbells_;
    std::array<DoorbellRegister, 4> doorbell_registers_;
    Uart console_;
};

} // namespace chip
