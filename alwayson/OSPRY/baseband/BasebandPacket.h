#pragma once
// The buffer of one frame of the modem's link. It is either written and sent, or filled from the
// line and parsed.

#include "alwayson/OSPRY/core/request.h"
#include "alwayson/modem_wire.h"

class BasebandPacket {
  public:
    using Completion = void (*)(void* context, OSPRYResult status, BasebandPacket& packet);
    enum class Parsed { bad, frame, incomplete };

    static constexpr std::size_t control_capacity =
        zeph::modem::frame_overhead + 1 + zeph::modem::longest_wake_blob;

    explicit BasebandPacket(std::span<std::byte> buffer) : buffer_(buffer) {}

    /// Gives the packet to one caller, on any thread, until it completes.
    bool claim() { return !__atomic_exchange_n(&in_use_, true, __ATOMIC_ACQUIRE); }
    void setCompletion(Completion completion, void* context);
    void complete(OSPRYResult status);

    std::uint8_t type() const { return header_.type; }
    std::uint8_t sequence() const { return header_.sequence; }
    bool isUrgent() const { return header_.flags & header_.urgent; }
    OSPRYBytes payload() const { return buffer_.subspan(sizeof header_, payload_length_); }
    /// While receiving, all that is buffered.
    OSPRYBytes frame() const { return buffer_.first(length_); }

    // --- writing ---
    void begin(std::uint8_t type, bool urgent);
    /// What doesn't fit is left out, and `finish` then stops the firmware.
    void append(OSPRYBytes data);
    void finish(std::uint8_t sequence);
    void buildControl(zeph::modem::Control value, Completion completion, void* context);

    /// What a control packet that wakes the modem carries. On the link's run loop.
    static OSPRYResult setWakeBlob(OSPRYBytes blob);
    static OSPRYResult getWakeBlob(OSPRYRequest& request);

    // --- receiving ---
    /// Buffers as many as there is room for, and answers how many.
    std::size_t fill(OSPRYBytes bytes);
    /// A frame, good or bad, stays until it is consumed.
    Parsed parse();
    zeph::modem::Control classify() const;
    void markBad() { state_ = State::bad; }
    void consume();
    void reset();

    BasebandPacket* next = nullptr; ///< in the queue

  private:
    enum class State { hunting, header, body, good, bad };

    bool hunt();
    State check();
    void drop(std::size_t count);

    const std::span<std::byte> buffer_;
    zeph::modem::FrameHeader header_{};
    std::size_t payload_length_ = 0, length_ = 0;
    State state_ = State::hunting;
    bool in_use_ = false;
    Completion completion_ = nullptr;
    void* context_ = nullptr;
};

template <std::size_t capacity>
class BufferedBasebandPacket final : public BasebandPacket {
  public:
    BufferedBasebandPacket() : BasebandPacket(room_) {}

  private:
    std::byte room_[capacity];
};

/// Safe everywhere.
class BasebandPacketQueue {
  public:
    bool empty() const { return head_ == nullptr; }
    void append(BasebandPacket& packet);
    void prepend(BasebandPacket& packet);
    /// Null when it is empty.
    BasebandPacket* pop();
    /// False when the packet isn't in it.
    bool remove(BasebandPacket& packet);

  private:
    BasebandPacket* head_ = nullptr;
    BasebandPacket** end_ = &head_;
};
