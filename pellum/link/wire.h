#pragma once
// What a firmware and its host see of each other: the scratch registers' roles, the host's block of
// boot arguments, the table of named channels, their rings, and the buffer of log lines. All words
// are little-endian.

#include <cstddef>
#include <cstdint>

/// Proves that the other side is alive and speaks the same language. Its complement is the host's
/// answer.
inline constexpr std::uint32_t pellum_handshake_word = 0x08042006;
/// Lies in scratch register 0 while nobody holds what the token stands for.
inline constexpr std::uint32_t pellum_token = 0x02030100;

/// Registers that both sides read and write.
namespace pellum::scratch {
inline constexpr unsigned answer = 0;          ///< channels; boot arguments; table; then the token
inline constexpr unsigned table_size = 1;      ///< bytes that the host provides at least
inline constexpr unsigned descriptor_size = 2; ///< bytes
inline constexpr unsigned ready = 3;           ///< smallest extra heap; then the host's readiness
inline constexpr unsigned published = 4;       ///< a flag of the firmware's for the host
inline constexpr unsigned progress = 6;        ///< of the application
inline constexpr unsigned handshake = 7;       ///< not 0 at a reset: the firmware was suspended
inline constexpr unsigned total = 8;
} // namespace pellum::scratch

/// What the host lends. Additional words follow the block, as many as its last word says.
struct sBootArgs {
    std::uint32_t physical_base; ///< of the firmware's image
    std::uint32_t channel_memory;
    std::uint32_t shared_base;
    std::uint32_t shared_size;
    std::uint32_t extra_heap_base;
    std::uint32_t extra_heap_size;
    std::uint32_t platform_id;
    std::uint32_t log_buffer; ///< 0: none
    std::uint32_t log_buffer_size;
    std::uint32_t log_entry_size;
    std::uint32_t channel_memory_size;
    std::uint32_t unused[4];
    std::uint32_t additional_words;
};
static_assert(sizeof(sBootArgs) == 64);
static_assert(offsetof(sBootArgs, log_buffer) == 28);
static_assert(offsetof(sBootArgs, channel_memory_size) == 40);
static_assert(offsetof(sBootArgs, additional_words) == 60);

/// As the firmware sees it.
enum CChannelManagerType : std::uint32_t {
    CHANNEL_HOST_TO_TARGET = 0,
    CHANNEL_TARGET_TO_HOST = 1,
    CHANNEL_TERMINAL = 2, ///< to the host, which only hands back empty slots
};

struct pellumIOPChannelDescriptor {
    char name[64]; ///< ends with a NUL, unless it is full
    CChannelManagerType direction;
    std::uint32_t group; ///< channels of one group share a doorbell
    std::uint32_t slots;
    std::uint32_t ring; ///< address of the slots
    std::uint8_t unused[176];
};
static_assert(sizeof(pellumIOPChannelDescriptor) == 256);
static_assert(offsetof(pellumIOPChannelDescriptor, direction) == 64);
static_assert(offsetof(pellumIOPChannelDescriptor, ring) == 76);

/// A slot of a ring: one message.
struct pellumIOPMessageEntry {
    static constexpr std::uint32_t owner = 1;   ///< says whose slot it is
    static constexpr std::uint32_t one_way = 2; ///< set by the sender of a terminal channel
    static constexpr std::uint32_t flags = owner | one_way;

    std::uint32_t address; ///< a multiple of 4, with the flags in its low bits
    std::uint32_t size;
    std::uint32_t argument;
    std::uint32_t unused[13];
};
static_assert(sizeof(pellumIOPMessageEntry) == 64);
static_assert(offsetof(pellumIOPMessageEntry, argument) == 8);

/// What a slot of "TERMINAL" points to.
struct sTerminalEntry {
    char text[128];
};
static_assert(sizeof(sTerminalEntry) == 128);

/// The argument of a slot that carries a log line.
enum class LogKind : std::uint32_t { print = 0, debug = 1, error = 2, assertion = 3, log = 4 };

/// The first entry of the buffer of log lines that the host may lend. Both offsets count from the
/// buffer's start; it is empty when they are equal.
struct sSharedLogHeader {
    std::uint32_t write; ///< the entry that the firmware fills next
    std::uint32_t read;  ///< the oldest one that nobody has taken
};
static_assert(sizeof(sSharedLogHeader) == 8);
