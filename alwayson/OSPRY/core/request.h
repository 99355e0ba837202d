#pragma once
// A command or a property on its way through a service, and the tables in which services say what
// they do for each.

#include "alwayson/wire.h"

#include <algorithm>
#include <cstring>
#include <optional>
#include <span>
#include <type_traits>

using OSPRYBytes = std::span<const std::byte>;
/// Data in several pieces.
using OSPRYPieces = std::span<const OSPRYBytes>;

template <typename T>
requires std::is_trivially_copyable_v<T> OSPRYBytes OSPRY_bytes_of(const T& value) {
    return {reinterpret_cast<const std::byte*>(&value), sizeof value};
}

template <typename T>
requires std::is_trivially_copyable_v<T> std::span<std::byte> OSPRY_room_of(T& value) {
    return {reinterpret_cast<std::byte*>(&value), sizeof value};
}

inline std::size_t OSPRY_iovec_length(OSPRYPieces pieces) {
    std::size_t length = 0;
    for (const OSPRYBytes piece : pieces)
        length += piece.size();
    return length;
}

/// For a function that runs for every sample. What it calls is inlined, and it goes without a
/// stack guard: it must copy nothing into its frame whose length it hasn't checked.
#define OSPRY_SAMPLE_PATH [[gnu::no_stack_protector, gnu::flatten]]

/// Most of what the hub copies is a few dozen unaligned bytes, for which a call costs more than the
/// work. The two don't overlap.
inline void OSPRY_copy(std::byte* to, const std::byte* from, std::size_t size) {
    constexpr std::size_t step = 16;
    if (size - step > 3 * step) [[unlikely]] {
        if (size != 0) std::memcpy(to, from, size);
        return;
    }
    // From both ends; the middle may be copied twice.
    std::memcpy(to, from, step);
    std::memcpy(to + (size - step), from + (size - step), step);
    if (size <= 2 * step) return;
    std::memcpy(to + step, from + step, step);
    std::memcpy(to + (size - 2 * step), from + (size - 2 * step), step);
}

/// Copies the pieces one after another as far as they fit, and answers how many bytes that were.
inline std::size_t OSPRY_iovec_copy(std::span<std::byte> to, OSPRYPieces pieces) {
    std::size_t used = 0;
    for (const OSPRYBytes piece : pieces) {
        const std::size_t taken = std::min(piece.size(), to.size() - used);
        OSPRY_copy(to.data() + used, piece.data(), taken);
        used += taken;
    }
    return used;
}

/// Neither the data nor the reply can be used beyond their ends through this. Both may lie in the
/// host's memory, and last only as long as the call.
struct OSPRYRequest {
    OSPRYBytes data{};
    std::span<std::byte> reply{};
    /// A service object or an endpoint: who a sensor's client is. May be null.
    const void* sender = nullptr;
    std::size_t replyLength = 0;
    /// With a packet that is handed on unparsed: the flags of its ring entry.
    std::uint32_t entryFlags = 0;

    /// Bytes behind the end read as zeros.
    template <typename T>
    T read(std::size_t offset = 0) const {
        T value{};
        if (offset < data.size())
            std::memcpy(static_cast<void*>(&value), data.data() + offset,
                        std::min(sizeof value, data.size() - offset));
        return value;
    }
    std::uint32_t word(std::size_t index = 0) const { return read<std::uint32_t>(4 * index); }
    bool hasWord(std::size_t index) const { return data.size() >= 4 * (index + 1); }

    /// Adds to the reply: all of it, or nothing and OSPRY_ERR_NO_SPACE.
    OSPRYResult answerBytes(OSPRYBytes bytes) {
        if (bytes.size() > reply.size() - replyLength) return OSPRY_ERR_NO_SPACE;
        replyLength += OSPRY_iovec_copy(reply.subspan(replyLength), {&bytes, 1});
        return OSPRY_OK;
    }
    template <typename T>
    OSPRYResult answer(const T& value) {
        return answerBytes(OSPRY_bytes_of(value));
    }
    OSPRYResult answerWord(std::uint32_t value) { return answer(value); }
    OSPRYResult answerWords(std::span<const std::uint32_t> values) {
        return answerBytes(std::as_bytes(values));
    }
};

/// One row of a service's table of commands, of properties to set, or of properties to get.
template <typename Service>
struct OSPRYHandler {
    std::uint32_t id;
    /// Less data than this is a bad argument; for a property to get, less room for the reply.
    std::uint32_t least;
    OSPRYResult (*run)(Service& service, OSPRYRequest& request);
};

/// Makes a member function a row's handler.
template <auto method, typename Service>
OSPRYResult OSPRY_method(Service& service, OSPRYRequest& request) {
    return (service.*method)(request);
}

/// Runs the row of that id, if there is one. `given` is what the row's least length is compared to.
template <typename Service, std::size_t rows>
std::optional<OSPRYResult> OSPRY_run_row(const OSPRYHandler<Service> (&table)[rows],
                                         Service& service, std::uint32_t id, OSPRYRequest& request,
                                         std::size_t given) {
    const auto row = std::ranges::find(table, id, &OSPRYHandler<Service>::id);
    if (row == std::end(table)) return std::nullopt;
    return given < row->least ? OSPRY_ERR_BAD_ARGUMENT : row->run(service, request);
}
/// For commands, and properties to set.
template <typename Table, typename Service>
auto OSPRY_serve(const Table& table, Service& service, std::uint32_t id, OSPRYRequest& request) {
    return OSPRY_run_row(table, service, id, request, request.data.size());
}
/// For properties to get.
template <typename Table, typename Service>
auto OSPRY_answer(const Table& table, Service& service, std::uint32_t id, OSPRYRequest& request) {
    return OSPRY_run_row(table, service, id, request, request.reply.size());
}
