#pragma once
// The host's driver for the neural accelerator, with the devices around its coprocessor. Calls that
// wait serve the firmware meanwhile; they answer nothing, or false, when it stays silent.

#include "chip/devices/kedri/kedri_wrapper.h"
#include "chip/devices/neural/neural_hardware.h"
#include "chip/host/neural/back_channel.h"
#include "chip/host/pellum/command_sender.h"

namespace chip {

class NeuralHost {
  public:
    explicit NeuralHost(Coprocessor& coprocessor);

    // --- power ---
    /// A cold start, up to the first command that is answered.
    bool boot();
    /// The same, and then the firmware gets the power manager and is started.
    bool start();
    bool suspend(); ///< the coprocessor then loses its power
    bool resume();
    bool power_down();

    // --- any command ---
    /// The answer has the command's shape; its header has the status.
    template <typename Record>
    std::optional<Record> ask(eCQelCmdID id, Record record = {}) {
        record.header = {0, id, 0};
        return commands_.ask(record);
    }
    using Status = std::optional<std::uint16_t>;
    Status tell(eCQelCmdID id);
    Status tell(eCQelCmdID id, std::uint32_t word);
    Status set(std::uint32_t property, std::uint32_t value);

    // --- programs: nothing, or false, also when the firmware refuses ---
    std::optional<std::uint32_t> load(const sCQelCmdProgramLoad& program);
    bool unload(std::uint32_t program);
    std::optional<std::uint32_t> create_process(std::uint32_t program);
    bool terminate(std::uint32_t program, std::uint32_t process);
    /// For all debug events of the program's, or for so many.
    std::optional<std::uint32_t> statistics_size(std::uint32_t program,
                                                 std::optional<std::uint32_t> events = {});
    /// True when it is accepted. Its end then comes as an event.
    bool call(const sCQelCmdProcedureCall& call);
    /// The kind of the event that has ended the call.
    std::optional<std::uint32_t> wait_for_end(std::uint64_t uuid);

    template <typename Condition>
    bool wait(Condition condition) {
        return link_.wait(condition);
    }
    void rest(unsigned milliseconds);

    Coprocessor& coprocessor() { return link_.coprocessor(); }
    KedriWrapper& wrapper() { return wrapper_; }
    NeuralHardware& hardware() { return hardware_; }
    PellumHost& link() { return link_; }
    CommandSender& commands() { return commands_; }
    BackChannel& back_channel() { return back_channel_; }

  private:
    /// Ends the waiting of a host for whom nothing else would happen.
    struct Wakener final : Alarm {
        void ring() override {}
    };
    /// Sends a command that takes the firmware down, and waits for that.
    bool send_down(eCQelCmdID id);

    KedriWrapper wrapper_;
    NeuralHardware hardware_;
    PellumHost link_;
    CommandSender commands_{link_, "IO"};
    BackChannel back_channel_{link_};
    bool is_back_ = false; ///< the command that took it down has been answered
};

} // namespace chip
