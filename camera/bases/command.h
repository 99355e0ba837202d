#pragma once
// The commands that a filter takes from other tasks. A row says all there is to know about one: its
// opcode, and the types of its arguments in the order in which they travel.
//
//     inline constexpr Command<ChannelHead, std::uint32_t, Answer<std::uint16_t>> GainFor{47};
//
// The filter's base has a method for each, which sends it and waits:
//
//     int CXBase::GainFor(std::size_t channel, std::uint32_t exposure, std::uint16_t* gain) {
//         return x_command::GainFor.send(*this, {channel, true}, exposure, gain);
//     }
//
// The filter has a handler, which gets the same on its own task, and a table that finds it:
//
//     void CX::CmdGainFor(const ChannelHead& head, std::uint32_t exposure, std::uint16_t& gain);
//     constexpr Handlers<48> handlers{x_command::GainFor.on<&CX::CmdGainFor>(), ...};
//
// Arguments lie as in a structure that starts with the head: each aligned to its own size, and the
// whole to the largest.
//
// A handler that can't do what it is asked refuses, before it has changed anything. That logs an
// error, and the sender's method answers -1 and leaves its variables alone:
//
//     if (exposure == 0) return CAMERA_REFUSE("%s: an exposure of 0", NameGet());
//
// CmdProcessor() itself always answers 0: anything else stops the task.

#include "arch/round_up.h"
#include "pellum/containers/CMsgQueue.h"
#include "pellum/filters/CIOObject.h"
#include "pellum/objects/CLogger.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <initializer_list>
#include <type_traits>
#include <utility>

#define CAMERA_REFUSE(...) (PELLUM_ERROR(DbgLevelGet(), __VA_ARGS__), CmdRefuse())

namespace camera {

// What a filter's commands start with: for which of its channels, and whether they run at once or
// with the next trigger.
struct ChannelHead {
    std::uint64_t channel;
    bool now;
};
struct NowHead {
    bool now;
};

/// The sender gives a pointer to a variable. The handler finds its value, and what the handler
/// makes of it goes back.
template <typename T>
struct Answer {};

/// Whether a type takes an address along. Records with pointers say so themselves.
template <typename T>
inline constexpr bool has_address = std::is_pointer_v<T>;

/// A row of a filter's table.
struct Handler {
    std::size_t opcode;
    sEntry::Handler run;
};

template <std::size_t opcodes>
struct Handlers {
    sEntry::Handler by_opcode[opcodes] = {};

    constexpr Handlers(std::initializer_list<Handler> rows) {
        for (const Handler& row : rows)
            by_opcode[row.opcode] = row.run;
    }
    /// Null: there is none.
    sEntry::Handler operator[](std::size_t opcode) const {
        return opcode < opcodes ? by_opcode[opcode] : nullptr;
    }
};

/// A record's head, or another part of it: handlers get records wherever they lie.
template <typename T>
T load(const void* from) {
    T value;
    std::memcpy(&value, from, sizeof(value));
    return value;
}

namespace detail {

template <typename T>
struct Argument {
    using Value = T;
    using Sent = const T&;
    static const T* address(Sent argument) { return &argument; }
    static void take(Sent, const std::byte*) {}
};
template <typename T>
struct Argument<Answer<T>> {
    using Value = T;
    using Sent = T*;
    static const T* address(Sent argument) { return argument; }
    static void take(Sent argument, const std::byte* from) {
        std::memcpy(argument, from, sizeof(*argument));
    }
};
template <typename T>
using Value = typename Argument<T>::Value;
template <typename T>
using Sent = typename Argument<T>::Sent;

/// Where each argument lies, and behind the last the size of the whole.
template <std::size_t count>
struct Layout {
    std::size_t place[count + 1];
};
template <std::size_t count>
constexpr Layout<count> lay_out(std::size_t head, std::size_t alignment,
                                std::array<std::size_t, count> sizes,
                                std::array<std::size_t, count> alignments) {
    Layout<count> layout{};
    std::size_t end = head;
    for (std::size_t i = 0; i < count; ++i) {
        layout.place[i] = arch::round_up(end, alignments[i]);
        end = layout.place[i] + sizes[i];
        alignment = std::max(alignment, alignments[i]);
    }
    layout.place[count] = arch::round_up(end, alignment);
    return layout;
}

} // namespace detail

template <typename Head, typename... Arguments>
struct Command {
    std::int32_t opcode;

    static constexpr auto layout = detail::lay_out<sizeof...(Arguments)>(
        sizeof(Head), alignof(Head), {sizeof(detail::Value<Arguments>)...},
        {alignof(detail::Value<Arguments>)...});
    static constexpr std::size_t size = layout.place[sizeof...(Arguments)];
    static_assert(size <= sizeof(pellumMsgCmd::arguments));

    /// For those who don't wait for ever. An address stays good only as long as the sender waits,
    /// so a command with one always runs at once.
    sCIOObjectCmd build(CIOObject& filter, Head head, detail::Sent<Arguments>... arguments) const {
        if constexpr ((has_address<detail::Value<Arguments>> || ...) && requires { head.now; })
            head.now = true;
        std::byte record[size] = {};
        std::memcpy(record, &head, sizeof(head));
        const std::size_t* place = layout.place;
        (std::memcpy(record + *place++, detail::Argument<Arguments>::address(arguments),
                     sizeof(detail::Value<Arguments>)),
         ...);
        return filter.CmdBuild(opcode, record, size);
    }

    /// Answers what Cmd() does. Only a command that has run changes the sender's variables.
    int send(CIOObject& filter, Head head, detail::Sent<Arguments>... arguments) const {
        sCIOObjectCmd cmd = build(filter, head, arguments...);
        const int rc = filter.Cmd(&cmd, PELLUM_FOR_EVER);
        if (rc != 0) return rc;
        const std::size_t* place = layout.place;
        (detail::Argument<Arguments>::take(arguments, cmd.message.command.arguments + *place++),
         ...);
        return 0;
    }

    template <auto method>
    constexpr Handler on() const {
        return {static_cast<std::size_t>(opcode), handle<method>};
    }

  private:
    template <auto method>
    static void handle(void* filter, std::size_t, std::size_t, void* record) {
        auto* const bytes = static_cast<std::byte*>(record);
        [&]<std::size_t... i>(std::index_sequence<i...>) {
            call(method, static_cast<CIOObject*>(filter), bytes,
                 load<detail::Value<Arguments>>(bytes + layout.place[i])...);
        }
        (std::index_sequence_for<Arguments...>());
    }
    template <typename Filter, typename... Parameters>
    static void call(void (Filter::*method)(Parameters...), CIOObject* filter, std::byte* record,
                     detail::Value<Arguments>... values) {
        (static_cast<Filter*>(filter)->*method)(load<Head>(record), values...);
        const std::size_t* place = layout.place;
        (std::memcpy(record + *place++, &values, sizeof(values)), ...);
    }
};

template <typename... Arguments>
using NowCommand = Command<NowHead, Arguments...>;

} // namespace camera
