#pragma once
// What surrounds the core of every coprocessor: its control block, the wrapper with configuration,
// interrupt controller and mailbox, and the host's window on the mailbox.

#include "chip/coprocessor.h"
#include "chip/devices/core/interrupt_controller.h"
#include "chip/devices/core/mailbox.h"
#include "chip/devices/core/registers.h"

namespace chip {

class Wrapper {
  public:
    /// In what the coprocessors of the chip differ.
    struct Settings {
        std::uint64_t wrapper = 0x236400000; ///< addresses
        std::uint64_t core = 0x236000000;
        /// The interrupts of the physical and the virtual timer; 0 where nothing is connected.
        std::array<std::uint32_t, 2> timers = {0, InterruptController::local};
    };
    explicit Wrapper(Coprocessor& coprocessor) : Wrapper(coprocessor, Settings{}) {}
    Wrapper(Coprocessor& coprocessor, const Settings& settings);

    /// An input of the interrupt controller, for the devices of one coprocessor only.
    Line& interrupt(std::uint32_t identifier) { return interrupts_.line(identifier); }
    /// What a deep sleep does: every register is as after power-on.
    void reset();
    Mailbox& mailbox() { return mailbox_; }
    /// For a neighbour that raises interrupts here.
    InterruptController& interrupts() { return interrupts_; }
    Registers& core() { return core_; }
    Registers& configuration() { return configuration_; }

  private:
    /// Configuration and interrupt controller share one block of addresses.
    class Page : public Device {
      public:
        Page(Registers& configuration, Device& interrupts)
            : configuration_(configuration), interrupts_(interrupts) {}
        std::uint64_t read(std::uint64_t offset, unsigned bytes) override;
        void write(std::uint64_t offset, unsigned bytes, std::uint64_t value) override;

      private:
        Device& owner(std::uint64_t offset);
        Registers& configuration_;
        Device& interrupts_;
    };

    Mailbox::Events events(std::uint32_t levels, std::uint32_t errors);

    Registers core_;
    Registers configuration_;
    InterruptController interrupts_;
    Page page_{configuration_, interrupts_};
    Mailbox mailbox_;
    MailboxHostWindow host_window_;
};

} // namespace chip
