/*
 * Builds, checks and queues the frames of the modem's link. To send, `begin`, `append` and
 * `finish` run in that order, and `finish` writes the header and the CRC around the payload; the
 * packet then waits in a queue until it is sent, and `complete` frees it. On reception `fill` adds
 * bytes, `parse` moves through its states to a good or bad frame, and `consume` has to follow
 * before the next one is looked for. The queue links packets through their own `next`, so a packet
 * can be in one queue at a time.
 */
#include "alwayson/OSPRY/baseband/BasebandPacket.h"

#include "alwayson/kernel/log.h"

#include <array>

using zeph::modem::frame_overhead;

namespace {

// Computed by the compiler: what eight shifts do to each possible low byte. Byte 1, for example,
// gives 0xc0c1.
constexpr auto crc_steps = [] {
    constexpr std::uint16_t reflected_polynomial = 0xa001;
    std::array<std::uint16_t, 256> steps{};
    for (std::uint16_t byte = 0; byte < steps.size(); ++byte) {
        std::uint16_t crc = byte;
        for (int bit = 0; bit < 8; ++bit)
            crc = crc >> 1 ^ (crc & 1 ? reflected_polynomial : 0);
        steps[byte] = crc;
    }
    return steps;
}();

std::uint16_t crc16_modbus(OSPRYBytes bytes) {
    std::uint16_t crc = 0xffff;
    for (const std::byte byte : bytes)
        crc = crc >> 8 ^ crc_steps[(crc ^ static_cast<std::uint8_t>(byte)) & 0xff];
    return crc;
}

constinit std::byte wake_blob_room[zeph::modem::longest_wake_blob]{};
constinit OSPRYBytes wake_blob;
constinit std::uint8_t control_sequence = 0;

} // namespace

void BasebandPacket::setCompletion(Completion completion, void* context) {
    completion_ = completion;
    context_ = context;
}

void BasebandPacket::complete(OSPRYResult status) {
    // Another thread may take the packet as soon as it is free.
    const Completion completion = completion_;
    void* const context = context_;
    // Pairs with the acquire in `claim`, so the next owner sees what was written before. The
    // completion runs after it and may find the packet already taken again.
    __atomic_store_n(&in_use_, false, __ATOMIC_RELEASE);
    if (completion) completion(context, status, *this);
}

// --- writing ----------------------------------------------------------------------------------

void BasebandPacket::begin(std::uint8_t type, bool urgent) {
    // `magic` keeps its default; `finish` fills in length and sequence.
    header_ = {.type = type, .flags = urgent ? header_.urgent : std::uint8_t{0}};
    payload_length_ = length_ = 0;
}

void BasebandPacket::append(OSPRYBytes data) {
    if (payload_length_ + data.size() + frame_overhead <= buffer_.size())
        OSPRY_copy(&buffer_[sizeof header_ + payload_length_], data.data(), data.size());
    // Counts data that was left out too, which is how `finish` finds out.
    payload_length_ += data.size();
}

void BasebandPacket::finish(std::uint8_t sequence) {
    length_ = payload_length_ + frame_overhead;
    if (length_ > buffer_.size()) OSPRY_abort("BasebandPacket", 63, length_);
    header_.length = static_cast<std::uint16_t>(length_);
    header_.sequence = sequence;
    // Before the CRC, which covers the header as well.
    std::memcpy(buffer_.data(), &header_, sizeof header_);
    const std::uint16_t crc = crc16_modbus(buffer_.first(length_ - sizeof crc));
    // Low byte first on a little-endian core, and that order makes the CRC over the whole frame
    // come out as 0 in `check`.
    std::memcpy(&buffer_[length_ - sizeof crc], &crc, sizeof crc);
}

void BasebandPacket::buildControl(zeph::modem::Control value, Completion completion,
                                  void* context) {
    claim();
    begin(zeph::modem::link_control, false);
    append(OSPRY_bytes_of(value));
    if (value == zeph::modem::wake) append(wake_blob);
    // The first control packet gets 1, and 0 follows 255.
    finish(__atomic_add_fetch(&control_sequence, 1, __ATOMIC_RELAXED));
    setCompletion(completion, context);
}

OSPRYResult BasebandPacket::setWakeBlob(OSPRYBytes blob) {
    if (blob.size() > sizeof wake_blob_room)
        return OSPRY_fail("BasebandPacket", 35, OSPRY_ERR_BAD_ARGUMENT);
    // An empty blob clears the old one; a wake then carries its value alone.
    wake_blob = {wake_blob_room, OSPRY_iovec_copy(wake_blob_room, {&blob, 1})};
    return OSPRY_OK;
}

OSPRYResult BasebandPacket::getWakeBlob(OSPRYRequest& request) {
    if (request.reply.size() < wake_blob.size())
        return OSPRY_fail("BasebandPacket", 49, OSPRY_ERR_BAD_ARGUMENT);
    return request.answerBytes(wake_blob);
}

// --- receiving --------------------------------------------------------------------------------

std::size_t BasebandPacket::fill(OSPRYBytes bytes) {
    // Answers 0 when the buffer is full; `receive` then marks the packet bad, so that `consume`
    // makes room.
    const std::size_t taken = OSPRY_iovec_copy(buffer_.subspan(length_), {&bytes, 1});
    length_ += taken;
    return taken;
}

void BasebandPacket::drop(std::size_t count) {
    length_ -= count;
    if (count != 0) std::memmove(buffer_.data(), buffer_.data() + count, length_);
}

/// Drops what lies before a frame. Without one the last bytes stay: they may begin its magic.
bool BasebandPacket::hunt() {
    static constexpr zeph::modem::FrameHeader blank;
    const OSPRYBytes magic = OSPRY_bytes_of(blank.magic), buffered = frame();
    if (buffered.size() < magic.size()) return false;
    const auto found = std::ranges::search(buffered, magic);
    // If the magic is found at offset 3 of 10 bytes, 3 are dropped and 7 stay.
    drop(found.empty() ? buffered.size() - magic.size()
                       : static_cast<std::size_t>(found.begin() - buffered.begin()));
    return !found.empty();
}

BasebandPacket::State BasebandPacket::check() {
    zeph::modem::FrameHeader header;
    std::memcpy(&header, buffer_.data(), sizeof header);
    // Such a frame could never be completed, and waiting for it would block reception.
    if (header.length > buffer_.size()) return State::bad;
    if (length_ < header.length) return State::body;
    // Over a frame and its own check value, the CRC is 0.
    if (header.length < frame_overhead || crc16_modbus(buffer_.first(header.length)) != 0)
        return State::bad;
    // Taken over only now, so a bad frame shows a blank type and an empty payload.
    header_ = header;
    payload_length_ = header.length - frame_overhead;
    return State::good;
}

BasebandPacket::Parsed BasebandPacket::parse() {
    // Each step falls into the next, so one call can get from hunting to a whole frame. `body` is
    // checked again on each call until enough bytes are there.
    if (state_ == State::hunting && hunt()) state_ = State::header;
    if (state_ == State::header && length_ >= sizeof header_) state_ = State::body;
    if (state_ == State::body) state_ = check();
    return state_ == State::good  ? Parsed::frame
           : state_ == State::bad ? Parsed::bad
                                  : Parsed::incomplete;
}

zeph::modem::Control BasebandPacket::classify() const {
    if (type() != zeph::modem::link_control || payload().empty()) return zeph::modem::none;
    const auto value = static_cast<zeph::modem::Control>(payload()[0]);
    return value <= zeph::modem::sleep ? value : zeph::modem::none;
}

void BasebandPacket::consume() {
    if (state_ != State::good && state_ != State::bad) OSPRY_abort("BasebandPacket", 253);
    // The length of a bad frame means nothing: the next one may begin right behind its header.
    const std::size_t count =
        state_ == State::good ? payload_length_ + frame_overhead : sizeof header_;
    if (count > length_) OSPRY_abort("BasebandPacket", 254, count);
    drop(count);
    header_ = {};
    payload_length_ = 0;
    state_ = State::hunting;
}

void BasebandPacket::reset() {
    header_ = {};
    payload_length_ = length_ = 0;
    state_ = State::hunting;
}

// --- the queue --------------------------------------------------------------------------------

void BasebandPacketQueue::append(BasebandPacket& packet) {
    const arch::IrqMask masked;
    packet.next = nullptr;
    *end_ = &packet;
    // `end_` points at the last `next`, or at `head_` when the queue is empty, so appending needs
    // no special case.
    end_ = &packet.next;
}

void BasebandPacketQueue::prepend(BasebandPacket& packet) {
    const arch::IrqMask masked;
    if (empty()) end_ = &packet.next;
    packet.next = head_;
    head_ = &packet;
}

BasebandPacket* BasebandPacketQueue::pop() {
    // Held over both the look and the removal, so two callers can't get the same packet.
    const arch::IrqMask masked;
    BasebandPacket* const first = head_;
    if (first) remove(*first);
    return first;
}

bool BasebandPacketQueue::remove(BasebandPacket& packet) {
    const arch::IrqMask masked;
    BasebandPacket** link = &head_;
    while (*link && *link != &packet)
        link = &(*link)->next;
    if (!*link) return false;
    *link = packet.next;
    // Without this, `end_` would point into the removed packet. When it was the only one, `link`
    // is `&head_`.
    if (!packet.next) end_ = link;
    return true;
}
