#pragma once
// What the hub and its host tell each other: mailbox messages, rings, packets, commands and
// reports. Everything is little-endian, and fields may be unaligned.

#include "arch/round_up.h"
#include "pellum/mediabus/ring_layout.h"

#include <cstddef>
#include <cstdint>

// --- results ----------------------------------------------------------------------------------

using OSPRYResult = std::uint32_t;

inline constexpr OSPRYResult OSPRY_OK = 0;
inline constexpr OSPRYResult OSPRY_ERR_GENERAL = 0xe00002bc;
inline constexpr OSPRYResult OSPRY_ERR_NO_MEMORY = 0xe00002bd;
inline constexpr OSPRYResult OSPRY_ERR_NO_DEVICE = 0xe00002c0;
inline constexpr OSPRYResult OSPRY_ERR_NOT_PERMITTED = 0xe00002c1;
inline constexpr OSPRYResult OSPRY_ERR_BAD_ARGUMENT = 0xe00002c2;
inline constexpr OSPRYResult OSPRY_ERR_LOCKED_WRITE = 0xe00002c4;
inline constexpr OSPRYResult OSPRY_ERR_EXCLUSIVE = 0xe00002c5; ///< another mode is in force
inline constexpr OSPRYResult OSPRY_ERR_UNSUPPORTED = 0xe00002c7;
inline constexpr OSPRYResult OSPRY_ERR_INTERNAL = 0xe00002c9;
inline constexpr OSPRYResult OSPRY_ERR_BUS_JAMMED = 0xe00002ca;
inline constexpr OSPRYResult OSPRY_ERR_NOT_WRITABLE = 0xe00002cf;
inline constexpr OSPRYResult OSPRY_ERR_MISALIGNED = 0xe00002d0;
inline constexpr OSPRYResult OSPRY_ERR_BUSY = 0xe00002d5;
inline constexpr OSPRYResult OSPRY_ERR_TIMEOUT = 0xe00002d6;
inline constexpr OSPRYResult OSPRY_ERR_OFFLINE = 0xe00002d7;
inline constexpr OSPRYResult OSPRY_ERR_NOT_READY = 0xe00002d8;
inline constexpr OSPRYResult OSPRY_ERR_NO_CHANNELS = 0xe00002da;
inline constexpr OSPRYResult OSPRY_ERR_NO_SPACE = 0xe00002db;
inline constexpr OSPRYResult OSPRY_ERR_UNDERRUN = 0xe00002e7;
inline constexpr OSPRYResult OSPRY_ERR_OVERRUN = 0xe00002e8;
inline constexpr OSPRYResult OSPRY_ERR_DEVICE = 0xe00002e9;
inline constexpr OSPRYResult OSPRY_ERR_ABORTED = 0xe00002eb;
inline constexpr OSPRYResult OSPRY_ERR_NOT_FOUND = 0xe00002f0;

// --- waking the host --------------------------------------------------------------------------

/// Why the hub has woken its host. Hosts know these numbers.
namespace zeph::wake {
enum Reason : std::uint32_t {
    scheduled = 1, ///< at a time that the host has named
    gesture = 7,
    phrase = 9,
    audio_hint = 11, ///< a connected device has begun to play or to speak
    touch = 24,
    projector_loose = 25,
    charger = 27,
};
}

// --- packets ----------------------------------------------------------------------------------

/// Starts every ring entry's payload; sub-packets follow.
struct [[gnu::packed]] ZephTlPacketHeader {
    static constexpr std::uint8_t current_version = 2;

    std::uint8_t version = current_version;
    std::uint16_t sequence = 0;
    std::uint8_t reserved[5] = {};
    std::uint64_t timestamp = 0; ///< of a report's sending; otherwise 0
};
static_assert(sizeof(ZephTlPacketHeader) == 16 && offsetof(ZephTlPacketHeader, timestamp) == 8);

enum class ZephPacketKind : std::uint8_t {
    report,
    command,
    response,
    shared_command, ///< request and reply lie in the host's memory
    data_with_acknowledgement,
    acknowledgement,
};

/// Starts every report, and every sub-packet.
struct [[gnu::packed]] OSPRYReportHeader {
    static constexpr std::uint16_t response_bit = 0x80; ///< of the type
    static constexpr std::uint16_t woke_host = 0x8000;  ///< of the reserved field

    std::uint32_t payloadSize = 0;
    std::uint8_t version = 2;
    std::uint8_t subtype = 0;    ///< the kind, in the high nibble
    std::uint16_t type = 0;      ///< of a report, or a command's code
    std::uint16_t value = 0;     ///< a response repeats its command's
    std::uint64_t timestamp = 0; ///< microseconds
    std::uint16_t reserved = 0;
    std::uint32_t replyCapacity = 0;

    constexpr ZephPacketKind kind() const { return static_cast<ZephPacketKind>(subtype >> 4); }
    static constexpr std::uint8_t subtype_of(ZephPacketKind kind) {
        return static_cast<std::uint8_t>(static_cast<unsigned>(kind) << 4);
    }
};
static_assert(sizeof(OSPRYReportHeader) == 24 && offsetof(OSPRYReportHeader, timestamp) == 10);
using ZephSubPacketHeader = OSPRYReportHeader;

namespace zeph {

/// The longest reply that a response carries itself.
inline constexpr std::size_t reply_capacity = 228;

struct [[gnu::packed]] SharedCommand {
    std::uint32_t word = 0;
    std::uint64_t reply_address = 0;
    std::uint64_t request_address = 0;
    std::uint32_t reply_size = 0; ///< 0: no such region
    std::uint32_t request_size = 0;
};
static_assert(sizeof(SharedCommand) == 28);

/// Follows the status in its response.
struct [[gnu::packed]] SharedResponse {
    std::uint64_t reply_address = 0;
    std::uint64_t unused = 0;
    std::uint32_t reply_length = 0;
    std::uint32_t unused_2 = 0;
};
static_assert(sizeof(SharedResponse) == 24);

// --- endpoints and their mailbox messages -----------------------------------------------------

struct EndpointName {
    std::uint32_t number;
    const char* name;
};
inline constexpr EndpointName host_endpoints[] = {
    {6, "misc"},        {7, "accel"},
    {8, "gyro"},        {9, "compass"},
    {10, "pressure"},   {11, "aggregate1"},
    {12, "vqa"},        {13, "devmotion"},
    {14, "aggregate2"}, {15, "zeph-audio"},
    {16, "profile"},    {18, "prox"},
    {19, "als"},        {20, "zeph-voicetrigger"},
    {21, "devmotion6"}, {22, "devmotion10"},
    {23, "ttw"},        {26, "wireless_chrg"},
    {27, "als2"},
};

enum class MessageType : std::uint8_t {
    // To the host.
    hello = 0x80,
    doorbell = 0x85,
    started = 0x86,
    stopped = 0x87,
    extra_step = 0x88,
    memory_wanted = 0x89,
    command_ring = 0x8a,
    report_ring = 0x8b,
    store_ring = 0x8c,
    // From the host.
    hello_answer = 0xa0,
    memory_granted = 0xa1,
    commands_waiting = 0xa2,
    start = 0xa3,
    stop = 0xa4,
    extra_step_done = 0xa5,
};

struct Message {
    std::uint64_t word;

    static constexpr Message make(MessageType type, std::uint64_t value = 0) {
        return {std::uint64_t{static_cast<std::uint8_t>(type)} << 48 | (value & value_bits)};
    }
    constexpr MessageType type() const { return static_cast<MessageType>(word >> 48 & 0xff); }
    constexpr std::uint64_t value() const { return word & value_bits; }

    static constexpr std::uint64_t value_bits = 0xffff'ffff'ffff;
};

inline constexpr std::uint64_t protocol_version = 8;

/// A part of an endpoint's shared area, as the value of a message.
struct Region {
    static constexpr std::uint32_t unit = 64;

    std::uint32_t offset = 0, size = 0;

    constexpr std::uint64_t value() const {
        return std::uint64_t{offset / unit} << 32 | std::uint64_t{size / unit} << 16 | 0xcafe;
    }
    static constexpr Region from(std::uint64_t value) {
        return {static_cast<std::uint32_t>(value >> 32 & 0xffff) * unit,
                static_cast<std::uint32_t>(value >> 16 & 0xffff) * unit};
    }
};

/// Values of the doorbell. While the host sleeps, it carries the reason for waking it.
namespace doorbell {
inline constexpr std::uint32_t new_reports = 0;
inline constexpr std::uint32_t half_full = 2;
inline constexpr std::uint32_t service_report = 16;
} // namespace doorbell

// --- rings ------------------------------------------------------------------------------------

/// Where a ring has its words, after capacity and version, and what its entries are multiples of.
struct RingLayout {
    std::uint32_t read_index, write_index, entries, granule;
};
inline constexpr RingLayout wide_ring{offsetof(sIOPRingBuffer_t, _rdptr),
                                      offsetof(sIOPRingBuffer_t, _wrptr), sizeof(sIOPRingBuffer_t),
                                      sIOPRingBuffer_t::line};
inline constexpr RingLayout narrow_ring{8, 12, 16, 4};

constexpr std::uint32_t ring_version_word(std::uint32_t version) {
    return version << sIOPRingBuffer_t::versionShift | IOP_RINGBUFFER_VERSION;
}

inline constexpr std::uint32_t ring_magic = 'Z' | 'E' << 8 | 'P' << 16 | 'H' << 24;

/// Before each entry's payload. In version 6 the magic comes last.
struct RingEntryHeader {
    static constexpr std::uint32_t no_doorbell = 1 << 0, doorbell_now = 1 << 2; ///< flags

    std::uint32_t magic = ring_magic;
    std::uint32_t length = 0;
    std::uint32_t channel = 0;
    std::uint32_t flags = 0;
};
static_assert(sizeof(RingEntryHeader) == sizeof(sIOPRingBufferMsgHeaderV2_t));

// --- commands ---------------------------------------------------------------------------------

namespace command {
inline constexpr std::uint32_t report_descriptor = 1;
inline constexpr std::uint32_t read_registers = 2;
inline constexpr std::uint32_t write_registers = 3;
inline constexpr std::uint32_t set_property = 4;
inline constexpr std::uint32_t request_6 = 6;
inline constexpr std::uint32_t request_7 = 7;
/// What those two are to the services that speak in HID reports.
inline constexpr std::uint32_t get_report = request_6, set_report = request_7;
inline constexpr std::uint32_t get_property = 10;
inline constexpr std::uint32_t set_property_by_name = 16;
inline constexpr std::uint32_t get_property_by_name = 17;
inline constexpr std::uint32_t open_client = 25;
inline constexpr std::uint32_t close_client = 26;
inline constexpr std::uint32_t list_clients = 57;
/// Codes from here on carry pointers, and are the firmware's own.
inline constexpr std::uint32_t first_internal = 256;
} // namespace command

/// Starts the data of both register commands.
struct [[gnu::packed]] RegisterAccess {
    static constexpr std::size_t most = 128;
    std::uint16_t address;
    std::uint8_t count;
};

struct [[gnu::packed]] OpenClient {
    static constexpr std::uint32_t ping_pong = 0; ///< the kind that brings a region

    std::uint64_t id;
    std::uint32_t kind;
    std::uint64_t address;
    std::uint32_t size;
    std::uint32_t capacity; ///< of a sample
};
static_assert(sizeof(OpenClient) == 28);

/// A client's region: a control word with the offset of the half written last, then two halves.
struct PingPongLayout {
    static constexpr std::uint64_t control_size = 64;
    struct [[gnu::packed]] Header {
        std::uint64_t value;
        std::uint32_t length;
    };
    static constexpr std::uint64_t half_size(std::uint64_t capacity) {
        return arch::round_up(capacity + sizeof(Header), 64);
    }
    static constexpr std::uint64_t size(std::uint64_t capacity) {
        return control_size + 2 * half_size(capacity);
    }
};

// --- reports ----------------------------------------------------------------------------------

namespace report {
inline constexpr std::uint16_t announcement = 0xc0;
inline constexpr std::uint16_t rotation = 0xc1;
inline constexpr std::uint16_t acceleration = 0xc2;
inline constexpr std::uint16_t magnetic_field = 0xc3;
inline constexpr std::uint16_t event = 0xc4;
inline constexpr std::uint16_t raw_acceleration = 0xd3; ///< unfiltered; for other services only
} // namespace report

struct Announcement {
    char name[32];
    std::uint32_t id;
    std::uint32_t flags;
    std::uint32_t unused;
};
static_assert(sizeof(Announcement) == 44);

/// Values are 16.16: g, degrees a second or microtesla, and degrees Celsius.
struct [[gnu::packed]] AxisSample {
    static constexpr std::uint32_t sample = 0, event = 1; ///< the index

    std::uint16_t sequence;
    std::uint32_t index;
    std::int32_t x, y, z;
    std::int32_t temperature;
};
static_assert(sizeof(AxisSample) == 22);

/// 16.16: kilopascal, and degrees Celsius.
struct [[gnu::packed]] PressureSample {
    std::uint16_t sequence;
    std::int32_t pressure, temperature;
};
static_assert(sizeof(PressureSample) == 10);

/// What the accelerometer's ping-pong clients get.
struct [[gnu::packed]] FastPathSample {
    std::uint32_t type = report::raw_acceleration;
    std::uint64_t unused = 0x7fff'ffff'ffff'ffff;
    AxisSample sample{};
};
static_assert(sizeof(FastPathSample) == 34);

// --- sensors ----------------------------------------------------------------------------------

namespace property {
inline constexpr std::uint32_t interval = 0; ///< microseconds; 0 leaves
inline constexpr std::uint32_t auxiliary_rate = 4;
inline constexpr std::uint32_t range = 6;
inline constexpr std::uint32_t detect_motion = 9;
inline constexpr std::uint32_t matrix = 11;
inline constexpr std::uint32_t power_off = 12;
inline constexpr std::uint32_t raw_output = 13;
inline constexpr std::uint32_t vendor = 15;
inline constexpr std::uint32_t model = 16;
inline constexpr std::uint32_t identity = 17;
inline constexpr std::uint32_t version = 18;
inline constexpr std::uint32_t firmware_version = 19;
inline constexpr std::uint32_t latency = 22; ///< microseconds
inline constexpr std::uint32_t self_test = 23;
inline constexpr std::uint32_t timing = 25;
inline constexpr std::uint32_t vector = 26;
inline constexpr std::uint32_t rates = 33;
inline constexpr std::uint32_t filter_enabled = 34;
inline constexpr std::uint32_t clamp_to_filter = 35;
inline constexpr std::uint32_t only_when_due = 36;
inline constexpr std::uint32_t orientation = 39;
inline constexpr std::uint32_t filter_active = 43;
inline constexpr std::uint32_t settling_time = 45;
inline constexpr std::uint32_t unit = 48;
inline constexpr std::uint32_t periodic = 50;
inline constexpr std::uint32_t chip_value = 51;
inline constexpr std::uint32_t power_mode = 52;
inline constexpr std::uint32_t locked = 53;
inline constexpr std::uint32_t choices =
    54; ///< the accelerometer's periods, the gyroscope's ranges
inline constexpr std::uint32_t auxiliary_rates = 55;
inline constexpr std::uint32_t register_dump = 56;
inline constexpr std::uint32_t state_text = 57; ///< and the three after it, by level
inline constexpr std::uint32_t delivery = 61;
inline constexpr std::uint32_t periods = 63;
inline constexpr std::uint32_t batch_interval = 64;
inline constexpr std::uint32_t intervals = 67;
inline constexpr std::uint32_t sensor_information = 69;
inline constexpr std::uint32_t test_mode = 80;
inline constexpr std::uint32_t fast_path_size = 81;
inline constexpr std::uint32_t statistics_enabled = 82;
inline constexpr std::uint32_t statistics = 83;
inline constexpr std::uint32_t power_mode_request = 84;
inline constexpr std::uint32_t motion_detector = 85;
inline constexpr std::uint32_t second_lock = 88;
inline constexpr std::uint32_t power_mode_override = 89;
inline constexpr std::uint32_t vendor_id = 90;
inline constexpr std::uint32_t product_id = 91;
inline constexpr std::uint32_t power_notify = 208;
inline constexpr std::uint32_t controller_request = 218;
inline constexpr std::uint32_t client_test = 240;
} // namespace property

/// An entry of a sensor's list of clients.
struct [[gnu::packed]] ClientEntry {
    char name[12];
    std::uint32_t period, latency, motion_threshold, motion_duration;
    std::uint8_t has_owner, periodic, power_mode;
};
static_assert(sizeof(ClientEntry) == 31);

struct AxisStatistics {
    struct Extremes {
        std::int32_t least, most;
    };
    struct Times {
        std::uint32_t least, most;
    };
    std::uint32_t samples;
    Extremes axes[3];
    Times interval, latency;
    std::uint32_t events;
};
static_assert(sizeof(AxisStatistics) == 48);

/// The tags of a state text's items.
enum class TextItem : std::uint8_t { number = 0, text = 2, end_of_line = 3 };

} // namespace zeph
