#pragma once
// The host's driver for the encoder's firmware: its handshake, commands and notifications. Calls
// that wait let the firmware run, and give up after some seconds of its time.

#include "chip/devices/core/scratch_wrapper.h"
#include "chip/host/encoder/shared_region.h"
#include "chip/host/pellum/command_sender.h"
#include "encoder/records/notifications.h"

namespace chip {

class EncoderHost {
  public:
    /// A notification, whatever its form.
    struct Answer {
        MirelCompletion what;
        std::uint32_t client, tag, error;
        std::uint32_t number = 0; ///< of the slice, or of a COMPLETE's frame
        std::uint32_t plane = 0;
    };
    using Listener = std::function<void(const Answer&)>;

    EncoderHost(Coprocessor& coprocessor, ScratchWrapper& wrapper);
    ~EncoderHost();
    EncoderHost(const EncoderHost&) = delete;
    EncoderHost& operator=(const EncoderHost&) = delete;

    /// From the reset to open channels; also after `power_down`.
    bool start();
    bool power_down();

    /// Gives the command a new tag and sends a copy. Answers the tag, or 0 when the firmware takes
    /// no more.
    template <typename Command>
    std::uint32_t send(Command& command) {
        return send_tagged(std::as_writable_bytes(std::span(&command, 1)));
    }
    /// The same for the bytes of any command, at least a header.
    std::uint32_t send_tagged(std::span<std::byte> command);
    /// As they are.
    bool send_bytes(std::span<const std::byte> command);
    /// For the last answer to that tag: reports of slices don't count.
    std::optional<Answer> wait_for(std::uint32_t tag);
    template <typename Command>
    std::optional<Answer> ask(Command command) {
        return wait_for(send(command));
    }
    template <typename Condition>
    bool wait(Condition condition) {
        return pellum_.wait(condition);
    }

    /// Hears a client's answers as they come. Null ends that.
    void listen(std::uint32_t client, Listener listener);
    /// All so far, in their order. Callers may clear them.
    std::vector<Answer>& answers() { return answers_; }
    /// A host that doesn't read leaves the notifications in their ring.
    void read_notifications(bool reads);

    /// The firmware's image, heap and channels, where no buffer of a command may lie.
    bool is_firmwares(std::uint64_t address, std::size_t size) const;
    /// For its channels, log and memory. Its addresses are the firmware's.
    PellumHost& pellum() { return pellum_; }
    /// For buffers, with the device's addresses.
    Coprocessor& coprocessor() { return coprocessor_; }

  private:
    /// A command's buffer. The firmware reads an INIT until it has answered it.
    struct Sent {
        SharedMemory buffer;
        std::uint32_t tag;
        bool is_handed_back, needs_answer;
    };

    std::uint64_t& scratch(unsigned number) { return wrapper_.scratch()[4 * number]; }
    bool hear_doorbell();
    bool exchange(std::uint64_t address);
    void take(const RingMessage& message);
    void release_buffers();

    Coprocessor& coprocessor_;
    ScratchWrapper& wrapper_;
    SharedRegion region_;
    SharedMemory extra_heap_;
    PellumHost pellum_;
    CommandSender commands_;
    std::vector<Sent> sent_;
    std::uint32_t last_tag_ = 0;
    std::uint64_t last_sent_ = 0, last_handed_back_ = 0; ///< commands, counted
    std::vector<Answer> answers_;
    std::map<std::uint32_t, Listener> listeners_;
};

} // namespace chip
