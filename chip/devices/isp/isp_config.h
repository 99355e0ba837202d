#pragma once
// The configuration block of the camera's ISP: which chip this is, the time code, the interrupts of
// all blocks, and the starting of data sources. The models of those blocks listen for starts and
// report here. All other registers keep what is written.

#include "chip/coprocessor.h"
#include "chip/devices/core/interrupt_controller.h"
#include "chip/devices/core/register_memory.h"

#include <functional>

namespace chip {

class IspConfig final : public Device {
  public:
    /// What a data source is started with. Sources and destinations have the firmware's numbers.
    struct Route {
        unsigned source;
        unsigned bank;
        std::uint32_t destinations; ///< bit 0 is the first; none at all stops the source
        bool to(unsigned destination) const;
    };
    /// Hears of every start. False leaves the go bit set, until take_go(): it isn't ready.
    using Listener = std::function<bool(const Route&)>;

    IspConfig(Coprocessor& coprocessor, InterruptController& interrupts);

    std::uint64_t read(std::uint64_t offset, unsigned bytes) override;
    void write(std::uint64_t offset, unsigned bytes, std::uint64_t value) override;
    /// What the loss of power does: the time code stands still at 0.
    void reset();
    /// A register, without side effects.
    std::uint32_t word(std::uint64_t offset) {
        return static_cast<std::uint32_t>(registers_.read(offset, 4));
    }

    // --- time ---
    std::uint64_t time_code();
    void set_time_code(std::uint64_t code);
    /// A frame starts at this sensor interface.
    void stamp_frame(unsigned interface);

    // --- interrupts ---
    /// Sets bits of a source (interrupt_registers.h), enabled or not; they stay until they are
    /// cleared.
    void raise(unsigned source, std::uint32_t bits);
    /// The same by register, for blocks that span sources and for the bus errors.
    void raise_status(std::uint64_t offset, std::uint32_t bits);

    // --- data sources ---
    void listen(Listener listener) { listeners_.push_back(std::move(listener)); }
    /// Disconnects the blocks behind this one, for a test that plays their part.
    void forget_listeners() { listeners_.clear(); }
    /// As the source's registers stand.
    Route route(unsigned source);
    void take_go(unsigned source);
    /// The source and its destinations count as busy from begin() to finish(), which also reports
    /// the source done unless it is told not to.
    void begin(const Route& route);
    void finish(unsigned source, bool interrupt = true);

    // --- the few registers outside the block ---
    RegisterMemory& front_end() { return front_end_; }
    RegisterMemory& interface_queues() { return interface_queues_; }
    RegisterMemory& bandwidth_override() { return bandwidth_override_; }
    /// Whether a sensor interface can receive. Until the queues are dealt out, all can.
    bool has_queues(unsigned interface);

    /// Generation 9, in its later revision.
    std::uint32_t identification = 0x0009'01d5;

  private:
    void set_word(std::uint64_t offset, std::uint32_t value) { registers_.write(offset, 4, value); }
    void start(unsigned source);
    void update_lines();

    Clock& clock_;
    InterruptController& interrupts_;
    RegisterMemory registers_;
    RegisterMemory front_end_, interface_queues_, bandwidth_override_, latency_override_;
    std::vector<Listener> listeners_;
    std::vector<Route> busy_;
    std::uint64_t high_lines_ = 0; ///< bit 0 is the first line
    std::uint64_t code_ = 0;       ///< at the time `since_`, when the timer was last configured
    std::uint64_t since_ = 0;
};

} // namespace chip
