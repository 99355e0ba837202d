#pragma once
// How the front end is reached: by a script controller, which fetches a scan's results before it
// interrupts, or by a plain I2C controller and the pin's own interrupt.

#include "alwayson/OSPRY/board/OSPRYBoard.h"
#include "alwayson/OSPRY/bus/I2CDevice.h"
#include "alwayson/OSPRY/bus/SCMClient.h"
#include "alwayson/OSPRY/core/utilities.h"
#include "alwayson/kernel/timing_source.h"
#include "alwayson/proximity/vl62l0_registers.h"

class VL62L0Bus {
  public:
    /// The registers that tell of a scan.
    struct Completion {
        std::uint8_t status;
        std::uint8_t results[vl62l0::results_size];
        std::uint8_t attenuated_channels, whole_channels;
    };

    /// False when the board has no bus for it.
    bool open(const OSPRYBoard& board);
    bool usesScript() const { return script_.has_value(); }

    // From any thread. They log their failures.
    OSPRYResult read(std::uint8_t first, std::span<std::byte> data);
    OSPRYResult write(std::uint8_t first, OSPRYBytes data);

    /// The interrupt is disabled at first. The rest of the class is for this loop's thread.
    void attach(RunLoop* loop, RunLoopEventSource::Handler handler, void* context);
    void enableInterrupt();
    void disableInterrupt();
    /// After an interrupt. The time is the scan's end.
    bool readCompletion(Completion& completion, std::uint64_t& time);

    // The interrupt's pin also brings the chip a pulse of known length.
    OSPRYResult takePin();
    void releasePin();
    OSPRYResult startPulse() {
        pulse_->collect();
        return pulse_->start();
    }
    /// In seconds; 0 while the pulse goes on.
    float pulseLength();

  private:
    class ReferencePulse final : public OSPRYBusyOperation {
      public:
        explicit ReferencePulse(OSPRYPin pin)
            : source_(OSPRY_gpio_controller_for(pin), OSPRY_gpio_pin_index(pin)) {}
        /// Takes note of a pulse that has ended. Its thread sleeps meanwhile, so no loop does that.
        void collect();

      private:
        void begin(std::uint32_t) override { source_.start(timeLimit, &ended_); }

        dev_timing_source source_;
        kor_event_source ended_;
    };

    template <typename Bytes, typename Transfer>
    OSPRYResult inBlocks(const char* what, std::uint8_t first, Bytes data, Transfer transfer);
    OSPRYResult configurePin(std::uint32_t mode) const;

    std::optional<SCMI2CDevice> script_;
    std::optional<I2CDevice> plain_;
    BusDevice* device_ = nullptr;
    std::size_t block_size_ = 0; ///< of a transfer; 0: no limit
    kor_lock lock_{};
    OSPRYPin pin_ = OSPRY_no_pin;
    GpioRunLoopEventSource interrupt_;
    std::optional<ReferencePulse> pulse_;
};
