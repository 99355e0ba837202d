#pragma once
// What the packets of the always-on processor mean, and those for it.

#include "alwayson/camera_link_wire.h"
#include "camera/records/motion.h"

#include <cstring>
#include <optional>
#include <span>

namespace camera::always_on {

inline constexpr std::size_t headers_size =
    sizeof(ZephTlPacketHeader) + sizeof(ZephSubPacketHeader);
inline constexpr std::size_t longest_packet = 256;
inline constexpr std::uint16_t rate_was_set = 132, rate_is = 138;

struct Packet {
    std::uint16_t type, sequence;
    bool umbel; ///< from an older hub: its sequence has eight bits
    std::span<const std::byte> payload;
    bool isWhole = true; ///< the message has nothing else

    /// A word of the payload; 0 behind its end.
    std::uint32_t word(std::size_t index) const {
        std::uint32_t value = 0;
        if (payload.size() >= (index + 1) * sizeof(value))
            std::memcpy(&value, payload.data() + index * sizeof(value), sizeof(value));
        return value;
    }
    /// An answer starts with its status.
    std::span<const std::byte> data() const { return payload.subspan(sizeof(std::uint32_t)); }
};

/// Nothing when the packet is damaged.
std::optional<Packet> unpack(std::span<const std::byte> bytes);
std::optional<Packet> unpack_umbel(std::span<const std::byte> bytes);

/// Nothing when it is too short to have an attitude and gravity.
std::optional<sMotionDataMeta> motion_record(std::span<const std::byte> sample, bool raw);

/// A message to the hub, but for its sequence.
class Message {
  public:
    Message(ZephPacketKind kind, std::uint16_t type) {
        header_.version = 0;
        header_.subtype = OSPRYReportHeader::subtype_of(kind);
        header_.type = type;
        if (kind == ZephPacketKind::command) header_.replyCapacity = 256;
    }
    template <typename T>
    Message& operator<<(const T& part) {
        return append({reinterpret_cast<const std::byte*>(&part), sizeof(part)}, sizeof(part));
    }
    /// With zeros up to `size`.
    Message& append(std::span<const std::byte> bytes, std::size_t size) {
        std::ranges::copy(bytes, bytes_ + headers_size + header_.payloadSize);
        header_.payloadSize += static_cast<std::uint32_t>(size);
        return *this;
    }
    /// Zeros that don't count as payload.
    Message& pad(std::size_t size) { return padding_ = size, *this; }
    std::span<const std::byte> finish(std::uint16_t sequence) {
        const ZephTlPacketHeader transport;
        header_.value = sequence;
        std::memcpy(bytes_, &transport, sizeof(transport));
        std::memcpy(bytes_ + sizeof(transport), &header_, sizeof(header_));
        return {bytes_, headers_size + header_.payloadSize + padding_};
    }

  private:
    ZephSubPacketHeader header_;
    std::size_t padding_ = 0;
    std::byte bytes_[longest_packet] = {};
};

} // namespace camera::always_on
