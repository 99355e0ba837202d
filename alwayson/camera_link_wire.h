#pragma once
// The three links between the hub and the camera's firmware: what crosses them behind the headers
// of wire.h, and how the host sets them up.

#include "alwayson/motion/wire.h"

/// What the proximity service tells the camera.
struct sQuentiState {
    enum Type : std::uint8_t { proximity_report, detection_mode };

    std::uint64_t timestamp = 0;
    std::uint16_t proximity = 0;
    std::uint8_t unused[4] = {};
    Type type = proximity_report;
    std::uint8_t mode = 0;
    std::uint8_t unused_2[8] = {};
};
static_assert(sizeof(sQuentiState) == 24 && offsetof(sQuentiState, type) == 14);

inline constexpr std::uint16_t kOspryPacketTypeQuentiStateReport = 234;

namespace zeph::link {

enum Index : std::uint32_t { motion, control, tarsa, count };

/// Holds the registers that interrupt the camera.
inline constexpr std::uint64_t doorbell_page = 0x22b44c000, doorbell_page_size = 0x1000;

// Types of packets. A request starts with a word of zeros; its answer has bit 7 set, and starts
// with the status.
inline constexpr std::uint16_t ping = 0, ping_answer = 128;
inline constexpr std::uint16_t motion_sample = 200;
inline constexpr std::uint16_t i2c_read = 32, i2c_write = 33;
inline constexpr std::uint16_t subscribe_proximity = 32, unsubscribe_proximity = 33,
                               subscribe_detection = 34, unsubscribe_detection = 35;
inline constexpr std::uint16_t projector_message = 196;

using MotionSample = zeph::motion::StabilisationRecord;

/// A write's bytes follow.
struct [[gnu::packed]] I2CRequest {
    std::uint32_t flags;
    std::uint8_t bus, device;
    std::uint16_t address;
    std::uint8_t count;
};

/// What a projector tells the proximity service.
struct ProjectorMessage {
    std::uint64_t time = 0; ///< microseconds by the camera's clock
    std::uint16_t kind = 2;
    std::uint8_t id = 0, state = 0;
    std::uint32_t value = 0;
};
static_assert(sizeof(ProjectorMessage) == 16);

/// An older hub's packets, on the link for motion only. A CRC-16 of all before it ends them.
struct UmbelPacketHeader2 {
    std::uint8_t unused[3] = {}, type = 0;
    std::uint16_t size = 0; ///< of the whole packet
    std::uint8_t unused_2 = 0, sequence = 0;
};
static_assert(sizeof(UmbelPacketHeader2) == 8);

// --- for the host, through the service "galdrincontrol" ---

// Properties.
inline constexpr std::uint32_t hexdump = 73, last_payload = 74, statistics = 83, enabled = 208,
                               configuration = 211, motion_option = 212, motion_rate = 213;
/// A command. Like a ping, it starts with a byte that names the link.
inline constexpr std::uint16_t read_ping = 27;

struct Configuration {
    Index index = motion;
    std::uint32_t unused = 0;
    std::uint64_t doorbell_address = 0;
    std::uint32_t doorbell_value = 0, unused_2 = 0;
    std::uint64_t from_camera = 0;
    std::uint32_t from_camera_size = 0, unused_3[4] = {};
    std::uint32_t interrupt = 0; ///< the hub's external line
    std::uint64_t to_camera = 0;
    std::uint32_t to_camera_size = 0, unused_4 = 0;
};
static_assert(sizeof(Configuration) == 72 && offsetof(Configuration, interrupt) == 52);

struct Statistics {
    std::uint32_t sendCount = 0, latencyMin = 0, latencyMax = 0;
};

struct PingRecord {
    std::uint64_t sent_at = 0, camera_time = 0, answered_at = 0;
    std::uint8_t answered = 0, count = 0;
    std::byte bytes[70] = {};
};
static_assert(sizeof(PingRecord) == 96);

} // namespace zeph::link
