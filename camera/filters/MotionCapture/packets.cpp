/*
 * Turns the bytes of a message into a Packet, and the payload of a sample into a motion record,
 * checking sizes before it reads. unpack takes the packets with two headers, unpack_umbel the
 * older ones, which end in a checksum. A Packet views the caller's bytes and must not outlive
 * them, while a record is a copy of its own.
 */
#include "camera/filters/MotionCapture/packets.h"

#include <algorithm>

namespace camera::always_on {

namespace {

// Copies because a field may lie at any address. The caller has checked that the whole of T is
// inside `bytes`.
template <typename T>
T read(std::span<const std::byte> bytes, std::size_t at = 0) {
    T value;
    std::memcpy(&value, bytes.data() + at, sizeof(value));
    return value;
}

// Takes the lowest bit first, with the reversed polynomial 0xA001. No bytes at all give the start
// value 0xFFFF.
std::uint16_t crc16_modbus(std::span<const std::byte> bytes) {
    unsigned crc = 0xFFFF;
    for (const std::byte byte : bytes) {
        crc ^= std::to_integer<unsigned>(byte);
        for (int bit = 0; bit < 8; ++bit)
            crc = crc >> 1 ^ (crc & 1 ? 0xA001 : 0);
    }
    return static_cast<std::uint16_t>(crc);
}

_sQuaternion quaternion(const zeph::motion::Quaternion& q) { return {q.w, q.x, q.y, q.z}; }
_sVector3d vector(const zeph::motion::Vector& v) { return {v.x, v.y, v.z}; }

} // namespace

std::optional<Packet> unpack(std::span<const std::byte> bytes) {
    if (bytes.size() < headers_size) return std::nullopt;
    const auto header = read<ZephSubPacketHeader>(bytes, sizeof(ZephTlPacketHeader));
    const std::span payload = bytes.subspan(headers_size);
    // With 12 bytes behind the headers, a payloadSize of 8 gives a payload of 8 that is not whole,
    // and one of 16 gives nothing.
    if (header.payloadSize > payload.size()) return std::nullopt;
    return Packet{header.type, header.value, false, payload.first(header.payloadSize),
                  header.payloadSize == payload.size()};
}

std::optional<Packet> unpack_umbel(std::span<const std::byte> bytes) {
    using Header = zeph::link::UmbelPacketHeader2;
    constexpr std::size_t crc_size = sizeof(std::uint16_t);
    // At least one byte of payload must lie between the header and the checksum.
    if (bytes.size() <= sizeof(Header) + crc_size) return std::nullopt;
    const auto header = read<Header>(bytes);
    const std::span covered = bytes.first(bytes.size() - crc_size);
    // The size in the header counts the whole message, header and checksum included; the checksum
    // covers all but itself.
    if (header.size != bytes.size() ||
        read<std::uint16_t>(bytes, covered.size()) != crc16_modbus(covered))
        return std::nullopt;
    if (header.type != rate_was_set && header.type != rate_is)
        return Packet{header.type, header.sequence, true, covered.subspan(sizeof(Header))};
    // Answers lie in it as in a newer hub's packet.
    if (covered.size() < headers_size) return std::nullopt;
    // The number is taken from `value`, where Message::finish puts that of a request, and not from
    // the older header.
    const auto answer = read<ZephSubPacketHeader>(covered, sizeof(ZephTlPacketHeader));
    return Packet{header.type, answer.value, true, covered.subspan(headers_size)};
}

std::optional<sMotionDataMeta> motion_record(std::span<const std::byte> bytes, bool raw) {
    using Sample = zeph::link::MotionSample;
    static_assert(offsetof(Sample, attitude) == 10 && offsetof(Sample, predicted) == 26 &&
                  offsetof(Sample, gravity) == 42 && offsetof(Sample, flags) == 57 &&
                  offsetof(Sample, accelerationTime) == 58 &&
                  offsetof(Sample, biasUncertainty) == 78 && offsetof(Sample, rotationRate) == 82);
    constexpr std::size_t with_acceleration = offsetof(Sample, rotationRate),
                          with_rotation = sizeof(Sample);
    if (bytes.size() < offsetof(Sample, unused)) return std::nullopt;
    Sample sample;
    // A short sample fills just the front, so what did not come reads as zero.
    std::memset(static_cast<void*>(&sample), 0, sizeof(sample));
    std::memcpy(static_cast<void*>(&sample), bytes.data(), std::min(bytes.size(), sizeof(sample)));
    // The sender's own size may claim more than has come, so the smaller one decides. If 82 bytes
    // arrive, the acceleration is used and the rotation stays zero, whatever is claimed.
    const std::size_t size = std::min<std::size_t>(sample.size, bytes.size());

    sMotionDataMeta record = {};
    record.zephTime = sample.time;
    // A raw record carries the sample's bytes as they came, with its time; the decoded fields stay
    // zero.
    if (raw) {
        record.kind = MOTION_DATA_RAW;
        std::memcpy(record.RawSample().data(), &sample, record.RawSample().size());
        return record;
    }
    record.kind = MOTION_DATA_PROCESSED;
    record.sampleTag = sample.state;
    record.attitude = quaternion(sample.attitude);
    record.gravity = vector(sample.gravity);
    record.predictedAttitude = quaternion(sample.predicted);
    if (size >= with_acceleration) {
        record.acceleration = vector(sample.acceleration);
        record.accelerationFlag = sample.flags;
        record.bias = sample.biasUncertainty;
        record.status = sample.unused[0];
    }
    if (size >= with_rotation) record.rotation = vector(sample.rotationRate);
    return record;
}

} // namespace camera::always_on
