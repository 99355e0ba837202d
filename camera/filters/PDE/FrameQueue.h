#pragma once
// Frames that wait for the depth engine, in the order of each channel.

#include "camera/filters/PDE/DepthFrame.h"
#include "camera/records/channels.h"

#include <optional>
#include <utility>

class FrameQueue {
  public:
    static constexpr std::size_t depth = 14; ///< of each channel

    /// False, and the frame is lost: its channel has too many.
    bool Push(DepthFrame frame) {
        const std::size_t channel = frame.channel;
        Channel& queue = channels_[channel];
        if (queue.count == depth) return false;
        queue.frames[(queue.first + queue.count++) % depth] = std::move(frame);
        // The only channel with frames is the next one.
        bool alone = true;
        for (const Channel& other : channels_)
            alone = alone && (&other == &queue || other.count == 0);
        if (alone) next_ = channel;
        return true;
    }

    /// The oldest of a channel; the channels take turns. `may_go` says whether it needn't wait on.
    template <typename MayGo>
    std::optional<DepthFrame> Pop(MayGo may_go) {
        for (std::size_t i = 0; i < channels_.size(); ++i) {
            const std::size_t channel = (next_ + i) % channels_.size();
            Channel& queue = channels_[channel];
            if (queue.count == 0 || !may_go(std::as_const(queue.frames[queue.first]))) continue;
            next_ = (channel + 1) % channels_.size();
            --queue.count;
            const std::size_t taken = std::exchange(queue.first, (queue.first + 1) % depth);
            return std::exchange(queue.frames[taken], {});
        }
        return std::nullopt;
    }

    void Clear() {
        for (Channel& queue : channels_) {
            for (DepthFrame& frame : queue.frames)
                frame = {};
            queue.count = 0;
        }
        next_ = 0;
    }
    std::size_t Count(std::size_t channel) const { return channels_[channel].count; }

  private:
    struct Channel {
        std::array<DepthFrame, depth> frames;
        std::size_t first = 0, count = 0;
    };
    std::array<Channel, ISP_CAMERA_CHANNEL_TOT> channels_;
    std::size_t next_ = 0;
};
