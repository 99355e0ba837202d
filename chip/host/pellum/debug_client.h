#pragma once
// Asks a firmware's debug agent. Each call waits for its answer, and has none when the request has
// failed: status() tells why.

#include "chip/host/pellum/command_sender.h"
#include "pellum/debug/wire.h"

namespace chip {

class DebugClient {
  public:
    using Command = pellum::debug::Command;
    using Status = pellum::debug::Status;
    using Handle = std::uint32_t;

    explicit DebugClient(PellumHost& host) : sender_(host, "DEBUG") {}

    /// What the last request has come to; nothing when the firmware has stayed silent.
    std::optional<Status> status() const { return status_; }
    /// From now on the firmware's log tells of each request.
    void print(bool prints) { prints_ = prints; }

    // --- objects ---
    struct Object {
        Handle handle;
        std::string name;
        std::uint32_t level;
        std::uint32_t children;
    };
    std::optional<Object> root() { return known(Command::root); }
    std::optional<Object> environment() { return known(Command::environment); }
    std::optional<Object> find(std::string_view name);
    std::vector<Object> children(Handle object); ///< the newest first
    std::optional<std::uint32_t> level(Handle object) { return value(Command::level, object); }
    // Both answer the previous level.
    std::optional<std::uint32_t> set_level(Handle object, std::uint32_t level) {
        return value(Command::set_level, object, level);
    }
    std::optional<std::uint32_t> set_levels(Handle top, std::uint32_t level) {
        return value(Command::set_levels, top, level);
    }
    bool special_function(Handle object, const std::array<std::uint64_t, 4>& arguments);

    // --- state machines ---
    struct Machine {
        Handle handle;
        std::string name;
    };
    std::vector<Machine> machines();
    std::optional<Handle> find_machine(std::string_view table);
    std::optional<std::uint32_t> machine_level(Handle machine) {
        return value(Command::machine_level, machine);
    }
    std::optional<std::uint32_t> set_machine_level(Handle machine, std::uint32_t level) {
        return value(Command::set_machine_level, machine, level);
    }

    // --- texts, cut to the capacity with their NUL; with 0 they go to the firmware's log ---
    static constexpr std::uint32_t plenty = 64 << 10;
    std::optional<std::string> report(Command command, std::uint32_t capacity = plenty);
    std::optional<std::string> report_on(Command command, Handle handle,
                                         std::uint32_t capacity = plenty);

    // --- measurements ---
    /// Up to eight events, in the architecture's common numbers.
    bool start_counters(std::span<const std::uint32_t> events);
    std::optional<pellum::debug::StopCounters> stop_counters();
    std::optional<pellum::debug::UnitTests> unit_tests();

    /// Any request, with `room` bytes behind it, whose answer goes to `text`.
    template <typename Record>
    std::optional<Record> ask(Command command, Record record, std::size_t room = 0,
                              std::string* text = nullptr) {
        record.header = {.unused = 0, .command = command, .status = {}, .print = prints_};
        const bool done = exchange(std::as_writable_bytes(std::span(&record, 1)), room, text);
        return done ? std::optional(record) : std::nullopt;
    }
    /// For requests that the host builds by itself.
    CommandSender& sender() { return sender_; }

  private:
    bool exchange(std::span<std::byte> record, std::size_t room, std::string* text);
    std::optional<Object> known(Command command);
    std::optional<std::uint32_t> value(Command command, Handle handle, std::uint32_t value = 0);

    CommandSender sender_;
    std::optional<Status> status_;
    bool prints_ = false;
};

} // namespace chip
