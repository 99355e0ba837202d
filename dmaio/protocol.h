#pragma once
// What the host and the DMA-I/O firmware tell each other: messages of 64 bits, all over one
// endpoint of the mailbox, and records in the host's memory that messages refer to.

#include <array>
#include <bit>
#include <cstddef>
#include <cstdint>

namespace dmaio {

inline constexpr std::uint32_t mailbox_endpoint = 6;

struct dma_ep_msg {
    std::uint8_t endpoint; ///< a logical one, see below
    std::uint8_t tag;      ///< the host's name for a request, or for a buffer
    std::uint8_t opcode;   ///< dma_request or dma_reply
    std::uint8_t parameter;
    std::uint32_t data;

    bool operator==(const dma_ep_msg&) const = default;
};
static_assert(sizeof(dma_ep_msg) == 8 && offsetof(dma_ep_msg, data) == 4);

constexpr std::uint64_t to_word(const dma_ep_msg& message) {
    return std::bit_cast<std::uint64_t>(message);
}
constexpr dma_ep_msg from_word(std::uint64_t word) { return std::bit_cast<dma_ep_msg>(word); }

/// Logical endpoints. The others move data, one for each direction of a channel.
inline constexpr std::uint32_t endpoint_count = 220;
inline constexpr std::uint8_t control_endpoint = 0;
inline constexpr std::uint8_t perf_endpoint = 3;

namespace dma_request {
enum : std::uint8_t {
    hello = 1,
    version = 2,
    set_item = 3,     ///< parameter: dma_item
    configure = 5,    ///< data: the unit of a dma_configuration
    queue_buffer = 6, ///< data: the unit of a dma_buffer_header; parameter: flags below
    query = 7,
    stop = 8,
    pause = 9,
    resume = 10,
    reset_statistics = 15,
    publish_statistics = 16,
};
} // namespace dma_request

/// Parameter bits of dma_request::queue_buffer.
inline constexpr std::uint8_t accept_again = 1 << 1; ///< the host has seen the refusal
inline constexpr std::uint8_t loop = 1 << 2;         ///< start again at the end

namespace dma_reply {
enum : std::uint8_t {
    ack = 101,          ///< data: the request's opcode
    error = 102,        ///< parameter: dma_error
    info = 103,         ///< data: the value
    done = 104,         ///< of a buffer, with buffer_done and its bytes; of a stop: all zero
    query_answer = 105, ///< parameter: the tag of the buffer in progress; data: its bytes so far
};
} // namespace dma_reply
inline constexpr std::uint8_t buffer_done = 0x80; ///< parameter of dma_reply::done
inline constexpr std::uint32_t protocol_version = 8;

enum class dma_error : std::uint8_t {
    invalid_endpoint = 1, ///< data: its number
    unsupported_opcode = 2,
    invalid_configuration = 3, ///< or a repeated one
    missing_tag = 4,
    wrong_state = 5, ///< data: the state
    no_buffer_slot = 8,
    no_segment_list = 9,
};

/// What the host sets with dma_request::set_item. Memory is given by page number and size, in two
/// items.
namespace dma_item {
enum : std::uint8_t {
    segment_list = 1,
    segment_list_units = 2,
    responses = 11,
    response_slots = 12,
    statistics = 13, ///< of the endpoint Perf, as is its size; all the others of Control
    statistics_size = 14,
    log = 15,
    log_size = 16,
    register_windows = 26,
    register_windows_size = 27,
    device_table = 28,
    device_table_size = 29,
    wrapper_tunables = 30,
    wrapper_tunables_size = 31,
    shim_tunables = 32,
    shim_tunables_size = 33,
};
} // namespace dma_item
inline constexpr std::uint64_t item_page_size = 4096;

// --- the segment list -------------------------------------------------------------------------

/// The segment list is memory in units of this many bytes. Requests name the first unit of a
/// record.
inline constexpr std::uint32_t segment_unit = 12;
inline constexpr std::uint32_t most_segment_units = 87381; ///< 1 MiB

struct [[gnu::packed]] dma_configuration {
    std::uint64_t target;
    std::uint32_t fifo_size;
    std::uint32_t trigger;
    std::uint32_t limit;
    std::uint32_t reserved;
};
static_assert(sizeof(dma_configuration) == 24);

/// The segments follow.
struct [[gnu::packed]] dma_buffer_header {
    std::uint8_t unused[56];
    std::uint8_t flags;
    std::uint8_t unused_2[3];
    std::uint32_t segment_count;
    std::uint8_t unused_3[8];
};
static_assert(offsetof(dma_buffer_header, flags) == 56);
static_assert(offsetof(dma_buffer_header, segment_count) == 60);
static_assert(sizeof(dma_buffer_header) == 72);
inline constexpr std::uint8_t without_memory = 1 << 0; ///< of the flags

struct [[gnu::packed]] dma_segment {
    std::uint64_t address;
    std::uint32_t length;
};
static_assert(sizeof(dma_segment) == segment_unit);

// --- answers in memory ------------------------------------------------------------------------

/// Written when a buffer's end is reported. Ticks of the timebase.
struct dma_response {
    std::uint64_t queue_time;
    std::uint64_t completion_time;
};
static_assert(sizeof(dma_response) == 16);
inline constexpr std::uint32_t most_response_slots = 65536; ///< 1 MiB
inline constexpr std::uint32_t buffers_per_endpoint = 32;   ///< tags 1 to 32
constexpr std::uint32_t response_slot(std::uint32_t endpoint, std::uint32_t tag) {
    return endpoint * buffers_per_endpoint + tag - 1;
}

/// Where the time goes. Ticks of the timebase.
struct dma_perf_stats {
    std::uint64_t since_reset;
    std::uint64_t working; ///< the main loop's passes
    std::uint64_t waiting;
    std::uint64_t reserved;
    std::uint64_t in_service_interrupts;
    std::uint32_t passes;
    std::uint32_t waits;
    std::array<std::uint64_t, 100> in_shim; ///< by shim * 2 + 1 to the device, + 0 from it
};
static_assert(offsetof(dma_perf_stats, passes) == 40);
static_assert(offsetof(dma_perf_stats, in_shim) == 48);
static_assert(sizeof(dma_perf_stats) == 848);

// --- the board, as the host describes it ------------------------------------------------------

/// How many devices there are of each type.
struct dma_device_table {
    std::array<std::uint32_t, 8> counts;
};
static_assert(sizeof(dma_device_table) == 32);

struct dma_register_window {
    std::uint64_t address;
    std::uint64_t size;
};
struct dma_register_windows {
    dma_register_window power_manager;
    dma_register_window block_d;
    dma_register_window block_e;
};
static_assert(sizeof(dma_register_windows) == 48);

/// A masked write to a register.
struct dma_tunable {
    std::uint32_t offset;
    std::uint32_t size; ///< of the access, 4 or 8; 0: nothing to do
    std::uint64_t mask;
    std::uint64_t value;
};
static_assert(sizeof(dma_tunable) == 24);

} // namespace dmaio
