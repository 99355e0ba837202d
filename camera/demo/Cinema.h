/*
 * Two callbacks on one channel feed two lists: finished pictures go to `shown`, and the middle
 * samples of raw frames to `levels_`. `wait_for` runs the host until the lists are equally long,
 * then joins them by index. `record` stores the newest raw frame and metadata as files after such
 * a wait, and `play` names those files to the firmware before it starts the same stream.
 */
#pragma once
// Films raw frames with their metadata into the host's files, and has the firmware replay them.

#include "camera/records/host/sections.h"
#include "chip/host/camera/camera_stream.h"
#include "chip/host/camera/preview_stream.h"

namespace camera::demo {

class Cinema {
  public:
    struct Frame {
        std::uint64_t time = 0;
        std::uint32_t origin = 0; ///< as its metadata says
        unsigned level = 0;       ///< of the raw frame's middle
        unsigned luma = 0;        ///< of the picture's
    };

    Cinema(chip::CameraHost& camera, std::uint16_t channel, std::uint32_t configuration)
        : camera_(camera), channel_(channel), configuration_(configuration),
          preview_(camera, channel), stream_(camera, channel) {
        // Both callbacks hold `this`, so the object has to stay where it was built.
        stream_.on_delivery = [this](const auto& it) { take(it); };
        stream_.on_frame = [this](const chip::CameraStream::RawFrame& it) {
            levels_.push_back(it.at(it.width / 2, it.height / 2));
            raw_.assign(it.memory.begin(), it.memory.end());
        };
    }

    /// Keeps one frame in every few; `change` is called before each.
    bool record(const std::string& name, unsigned frames, auto change) {
        if (!start()) return false;
        for (unsigned number = 0; number < frames; ++number) {
            change();
            // The count is a total since the start, hence the sum: at least three more frames pass
            // after `change`. As the lists then have equal lengths, `raw_` and `block_` belong to
            // the same frame, and `shown.back()` has its level.
            if (!wait_for(shown.size() + 3)) return false;
            const std::string base = name + "-" + std::to_string(number);
            camera_.rpc().files[base + ".raw"] = raw_;
            camera_.rpc().files[base + ".meta"] = block_;
            filmed.push_back(shown.back());
        }
        return stop();
    }

    bool order(const std::string& name, unsigned frames, bool loop) {
        sCIspCmdChReplay replay = {.frames = frames, .loopback = loop};
        // The record starts out zeroed and its last byte is left alone, so the name stays
        // terminated. A longer name is cut.
        name.copy(replay.name, sizeof(replay.name) - 1);
        return camera_.ask<CISP_CMD_RPC_ENABLE>({.enable = 1}) &&
               camera_.ask<CISP_CMD_CH_REPLAY>(channel_, replay);
    }
    bool play(const std::string& name, unsigned frames, bool loop) {
        return order(name, frames, loop) && start();
    }

    bool start() {
        // Both lists are emptied together, or their indices would no longer match. `filmed` is
        // kept, so that a replay can be compared with it.
        shown.clear();
        levels_.clear();
        return stream_.configure(configuration_) &&
               preview_.set_output(preview_.preview, width, height) &&
               camera_.lend(channel_, CISP_POOL_RENDERED, 3, {luma_size, luma_size / 2}) &&
               stream_.start();
    }
    bool stop() { return stream_.stop(); }

    /// Until so many have been shown since the start, each with its raw frame.
    bool wait_for(std::size_t count) {
        // A frame's picture and its raw data come through separate callbacks, so one list can be
        // ahead of the other for a while.
        if (!camera_.host().wait(
                [&] { return shown.size() >= count && levels_.size() == shown.size(); }))
            return false;
        for (std::size_t i = 0; i < shown.size(); ++i)
            shown[i].level = levels_[i];
        return true;
    }

    std::vector<Frame> filmed, shown;

  private:
    static constexpr std::uint32_t width = 640, height = 360, luma_size = width * height;

    void take(const chip::CameraHost::Delivery& it) {
        const auto picture = it.of(CISP_POOL_RENDERED), metadata = it.of(CISP_POOL_META);
        if (picture.empty() || metadata.empty()) return;
        block_.assign(metadata.begin(), metadata.end());
        const HostBlock block(block_.data(), block_.size());
        // The luma index is the picture's middle: (230400 + 640) / 2 = 115520, which is row 180,
        // column 320.
        shown.push_back({.time = block.header()->timestamp.value(),
                         .origin = block.section<sCIspMetaDataSharedInput>()->origin,
                         .luma = std::to_integer<unsigned>(picture[(luma_size + width) / 2])});
    }

    chip::CameraHost& camera_;
    const std::uint16_t channel_;
    const std::uint32_t configuration_;
    chip::PreviewStream preview_;
    chip::CameraStream stream_;
    std::vector<unsigned> levels_;
    std::vector<std::byte> raw_, block_; ///< the newest
};

} // namespace camera::demo
