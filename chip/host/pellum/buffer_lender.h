#pragma once
// Lends buffers to the pools of a firmware, and hears when they come back. The firmware must have
// the pool, and should have a free descriptor in it: it takes no other buffer until it has.

#include "chip/host/pellum/pellum_host.h"
#include "pellum/lending/wire.h"

namespace chip {

class BufferLender {
  public:
    using Buffer = pellumInterProcBuffDescr;
    /// One message of the firmware's.
    struct Return {
        std::vector<Buffer> buffers;      ///< one without planes keeps the place of a missing one
        std::optional<std::uint32_t> pin; ///< of buffers that were shown
        std::vector<std::byte> extra;
    };
    using Listener = std::function<void(const Return&)>;

    BufferLender(PellumHost& host, Listener listener);
    ~BufferLender();
    BufferLender(const BufferLender&) = delete;
    BufferLender& operator=(const BufferLender&) = delete;

    // False while the channel is full.
    /// A buffer of one plane.
    bool lend(std::uint32_t pool, std::uint64_t address, std::uint32_t tag);
    /// One to eight of any kind, in one message.
    bool lend(std::span<const Buffer> buffers);
    /// Waits until everything that was lent is in its pool.
    bool settle();

    /// A slow host: it hears of returns but keeps their messages, until the firmware has none left.
    void withhold_acknowledgements(bool withholds);

  private:
    bool has_room();
    bool send(const RingMessage& slot);
    void take(const RingMessage& slot);
    void acknowledge();
    void forget_earlier_life();

    static constexpr std::size_t most = 64; ///< lendings on their way

    PellumHost& host_;
    Channel& to_firmware_;
    Channel& from_firmware_;
    const Listener listener_;
    SharedMemory messages_; ///< one for each lending on its way
    unsigned life_ = 0;
    std::size_t sent_ = 0;
    std::size_t acknowledged_ = 0;
    bool withholds_ = false;
    std::vector<std::uint32_t> withheld_;
};

} // namespace chip
