#pragma once
// Sends commands to a firmware on a channel where the host speaks first. Each answer comes in the
// buffer of its command. Several may be on their way, and overtake each other.

#include "chip/host/pellum/pellum_host.h"

#include <cstring>
#include <type_traits>

namespace chip {

class CommandSender {
  public:
    using Answer = std::span<const std::byte>; ///< empty when the firmware has refused the command

    CommandSender(PellumHost& host, std::string_view channel);
    ~CommandSender();
    CommandSender(const CommandSender&) = delete;
    CommandSender& operator=(const CommandSender&) = delete;

    /// The answer may have up to `room` bytes. False while the channel is full.
    bool send(std::span<const std::byte> command, std::size_t room,
              std::function<void(Answer)> listener);
    /// Sends and waits. Nothing when the firmware stays silent.
    std::optional<std::vector<std::byte>> ask(std::span<const std::byte> command, std::size_t room);
    /// For commands that are answered in their own shape. Nothing when refused, too.
    template <typename Command>
    requires std::is_trivially_copyable_v<Command> std::optional<Command>
    ask(const Command& command) {
        const auto answer = ask(std::as_bytes(std::span(&command, 1)), sizeof(Command));
        if (!answer || answer->size() != sizeof(Command)) return std::nullopt;
        Command result;
        std::memcpy(&result, answer->data(), sizeof(Command));
        return result;
    }

    /// As it stands, in memory of the caller's.
    bool post(const RingMessage& command, Channel::Receiver listener) {
        return post(command, std::move(listener), {});
    }

  private:
    struct Sent {
        std::uint32_t address;
        Channel::Receiver listener;
        SharedMemory buffer; ///< of the sender's own
    };
    bool post(const RingMessage& command, Channel::Receiver listener, const SharedMemory& buffer);
    void take(const RingMessage& answer);
    void forget_earlier_life();
    SharedMemory take_buffer(std::size_t size);
    void put_back(const SharedMemory& buffer);

    PellumHost& host_;
    Channel& channel_;
    unsigned life_ = 0;
    std::vector<Sent> sent_;
    std::vector<SharedMemory> free_buffers_;
};

} // namespace chip
