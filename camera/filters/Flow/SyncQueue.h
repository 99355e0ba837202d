#pragma once
// Depth is computed from the frames of two cameras, so what goes to the depth filter goes in pairs:
// in the order of admission, both or none, and with a pair of stills only between two pairs. An
// infrared frame's dots tell by themselves what is near, so it also goes without a colour frame.

#include "camera/bases/HeldBuffer.h"
#include "camera/records/frame_info.h"

#include <array>
#include <optional>

namespace flow {

enum eSyncedBuffer : std::size_t {
    SYNCED_BUF_PDE,
    SYNCED_BUF_METADATA,
    SYNCED_BUF_HOST_METADATA,
    SYNCED_BUF_PICTURE,
    SYNCED_BUF_TOT,
};

struct sFlowSyncBuffer {
    using Buffers = std::array<HeldBuffer, SYNCED_BUF_TOT>;
    enum State : std::uint8_t { OPEN, DROPPED, COMPLETE, STILL };

    std::uint32_t serial = 0;
    std::size_t channel = 0;
    std::uint32_t tag = 0;
    State state = OPEN;
    bool isFirst = false; ///< of its pair
    sFrameExtraInfo frame = {};
    Buffers buffers;
    std::uint64_t since = 0; ///< when a still began to wait for its partner
};

class SyncQueue {
  public:
    /// Of a still for its partner.
    static constexpr std::uint32_t longest_wait_ms = 1000;

    /// Keeps a frame's place. Answers its record's number, or 0 when the queue is full.
    std::uint32_t Open(std::size_t channel, const sFrameExtraInfo& frame, std::uint32_t tag);
    // Both ignore a record that is no longer open.
    void Complete(std::uint32_t serial, sFlowSyncBuffer::Buffers buffers);
    void Drop(std::uint32_t serial);
    /// Waits for the other camera's with the same tag. One that has lost its partner is discarded
    /// when a later one comes. False: too many wait.
    bool AddStill(std::size_t channel, const sFrameExtraInfo& frame, std::uint32_t tag,
                  sFlowSyncBuffer::Buffers buffers);
    /// There may be no later one, and the host gets a photograph only when nobody holds it.
    void DiscardLateStills();

    /// The next that is to be sent, or that was dropped.
    std::optional<sFlowSyncBuffer> Next();
    /// Discards a channel's records, and with them their partners.
    void Purge(std::size_t channel);
    void Clear();

    /// The place of the next record in its pair, unless that is lost.
    int Order() const { return awaitsPartner_ ? 1 : 0; }
    std::size_t Size() const { return frames_.size; }
    std::size_t StillsSize() const { return stills_.size + lone_.size; }

    bool enabled = false;

  private:
    template <std::size_t capacity>
    struct Records {
        std::array<sFlowSyncBuffer, capacity> items;
        std::size_t size = 0;

        std::span<sFlowSyncBuffer> all() { return {items.data(), size}; }
        bool push(sFlowSyncBuffer record);
        sFlowSyncBuffer take(std::size_t index);
    };
    sFlowSyncBuffer* FindOpen(std::uint32_t serial);

    Records<12> frames_;
    Records<8> stills_; ///< in pairs
    Records<8> lone_;   ///< all of one camera
    std::uint32_t serial_ = 0;
    // Of the last record. A partner is known by its tag, as either may be lost on its way.
    std::size_t lastChannel_ = 0;
    std::uint32_t lastTag_ = 0;
    bool awaitsPartner_ = false;
    bool dropPartner_ = false;  ///< the first of the current pair was dropped
    bool stillFollows_ = false; ///< the first of a pair of stills has gone
};

} // namespace flow
