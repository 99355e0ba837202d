#pragma once
// What a firmware and its host say to each other over the endpoints that the kernel serves by
// itself.

#include "arch/tag.h"

#include <cstddef>
#include <cstdint>

/// Where a buffer lies that both share. Bits 0 to 43 are the address, above it stands the size, in
/// one of two units.
struct kor_buffer_message {
    static constexpr std::uint64_t address_bits = (std::uint64_t{1} << 44) - 1;
    static constexpr unsigned count_shift = 44;
    static constexpr std::uint64_t small_unit = 4 << 10, in_small_units = std::uint64_t{1} << 52;
    static constexpr std::uint64_t large_unit = 1 << 20, in_large_units = std::uint64_t{1} << 53;
    static constexpr std::uint64_t most = 0xff; ///< units

    std::uint64_t value;

    /// Address 0 asks the host for such a buffer. The size is rounded up.
    static constexpr kor_buffer_message make(std::uint64_t address, std::uint64_t size) {
        const bool is_small = size <= most * small_unit;
        const std::uint64_t unit = is_small ? small_unit : large_unit;
        const std::uint64_t count = (size + unit - 1) / unit;
        return {(address & address_bits) | (count < most ? count : most) << count_shift |
                (is_small ? in_small_units : in_large_units)};
    }
    constexpr std::uint64_t address() const { return value & address_bits; }
    constexpr std::size_t size() const {
        const std::uint64_t count = value >> count_shift & most;
        return value & in_small_units   ? count * small_unit
               : value & in_large_units ? count * large_unit
                                        : 0;
    }
};

/// The type stands in bits 52 to 55, what it needs below.
namespace kor_management {

enum class Type : std::uint8_t {
    nothing = 0,
    hello = 1,
    hello_reply = 2,
    ping = 3,
    pong = 4,
    endpoint = 5,               ///< start or stop one
    firmware_power = 6,         ///< the host asks for a state
    firmware_power_reached = 7, ///< the firmware is in it
    endpoint_map = 8,           ///< those that the firmware has; those that the host starts
    power_reference = 10,       ///< 0: stay awake, 1: no longer
    host_power = 11,            ///< announced by the host, repeated by the firmware
    reserved = 15,
};
inline constexpr unsigned type_shift = 52;
inline constexpr std::uint64_t content = (std::uint64_t{1} << type_shift) - 1;

constexpr std::uint64_t make(Type type, std::uint64_t fields) {
    return static_cast<std::uint64_t>(type) << type_shift | (fields & content);
}
constexpr Type type_of(std::uint64_t message) {
    return static_cast<Type>(message >> type_shift & 0xf);
}

/// What hello and its reply must agree on.
inline constexpr std::uint16_t protocol_version = 10;

inline constexpr std::uint32_t stop_endpoint = 1, start_endpoint = 2;

/// Power states have codes of their own here. Two pairs of sleeps differ in bit 9 only.
enum class Power : std::uint32_t {
    off = 0x000,
    sleep_3 = 0x001,
    sleep_4 = 0x003,
    reduced = 0x010,
    on = 0x020,
    sleep_8 = 0x201,
    sleep_7 = 0x203,
};

} // namespace kor_management

/// The host's orders. All else on that endpoint is about buffers.
enum class kor_crashlog_command : std::uint64_t {
    crash = 34,
    snapshot = 64, ///< writes a log and goes on
    clear = 0x10000,
};

/// The head of a log line in shared memory; the message follows.
struct kor_syslog_entry {
    static constexpr std::uint32_t cut = 1u << 31; ///< the message was longer

    std::uint32_t type; ///< the writer's flags
    std::uint32_t zero;
    char source[24]; ///< the end of the file's name, a colon, and the line

    char* message() { return reinterpret_cast<char*>(this + 1); }
};
static_assert(sizeof(kor_syslog_entry) == 32);

/// Reports in shared memory: this head, then a record for each and its values.
struct kor_io_reports {
    static constexpr std::uint32_t expected_magic = arch::tag("IORb");

    std::uint32_t magic;
    std::uint32_t records;
    std::uint64_t time; ///< of the latest refresh, in microseconds
};
static_assert(sizeof(kor_io_reports) == 16);

struct kor_io_record {
    static constexpr std::uint32_t names_changed = 1 << 0;

    enum Kind : std::uint32_t {
        single = 1,
        detailed = 2, ///< named values, each with a word more
        named = 3,
    };
    /// A value in words: itself, then a detail, then its name, as far as the kind has them.
    static constexpr std::uint32_t words_of(std::uint32_t kind) {
        return kind == single ? 1 : kind == detailed ? 3 : kind == named ? 2 : 0;
    }

    std::uint64_t key;
    std::uint32_t kind;
    std::uint32_t unit;
    char name[16];
    char group[16];
    std::uint64_t scale;
    std::uint64_t unused[2];
    std::uint32_t values;
    std::uint32_t flags;
};
static_assert(sizeof(kor_io_record) == 80);
