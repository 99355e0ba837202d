#pragma once
// Keeps a raw frame with its metadata, and has the firmware make the picture again.

#include "camera/records/host/sections.h"
#include "chip/host/camera/camera_stream.h"
#include "chip/host/camera/preview_stream.h"

namespace camera::demo {

class Darkroom {
  public:
    static constexpr std::uint32_t width = 640, height = 360, luma_size = width * height;

    Darkroom(chip::CameraHost& camera, std::uint16_t channel)
        : camera_(camera), channel_(channel), preview_(camera, channel), stream_(camera, channel) {}

    /// Streams so many frames, and keeps the last. Without a configuration in the last one.
    bool expose(std::optional<std::uint32_t> configuration, unsigned frames) {
        stream_.on_delivery = [this](const chip::CameraHost::Delivery& it) {
            if (it.of(CISP_POOL_RENDERED).empty() || it.of(CISP_POOL_META).empty()) return;
            keep(original, it.of(CISP_POOL_RENDERED));
            keep(block, it.of(CISP_POOL_META));
        };
        stream_.on_frame = [this](const chip::CameraStream::RawFrame& it) {
            keep(raw, it.memory);
            stride = it.stride;
        };
        const bool taken =
            (!configuration || stream_.configure(*configuration)) &&
            preview_.set_output(preview_.preview, width, height) &&
            camera_.lend(channel_, CISP_POOL_RENDERED, 3, {luma_size, luma_size / 2}) &&
            (!arrange || arrange()) && stream_.start() && stream_.wait_for_frames(frames);
        stream_.on_delivery = nullptr;
        stream_.on_frame = nullptr;
        return taken && stream_.stop() && !block.empty();
    }

    bool open() {
        return preview_.set_output(preview_.preview, width, height) &&
               camera_.ask<CISP_CMD_CH_RAW_FRAME_PROCESS_START>(channel_);
    }
    bool close() { return bool{camera_.ask<CISP_CMD_CH_RAW_FRAME_PROCESS_STOP>(channel_)}; }

    /// Sends `raw` and `block`. False: no picture has come of them.
    bool develop() {
        constexpr std::uint64_t patience = 200 * 24'000; // ticks
        constexpr std::byte unwritten{0xFF};
        chip::Coprocessor& core = camera_.host().coprocessor();
        if (memory_.size < raw.size() + 2 * room) memory_ = core.lend(raw.size() + 2 * room);
        if (!memory_ || block.size() > room) return false;
        const std::span<std::byte> all(memory_.data, memory_.size);
        const auto output = all.subspan(room, luma_size * 3 / 2);
        std::ranges::copy(block, all.begin());
        std::ranges::fill(output, unwritten);
        std::ranges::copy(raw, all.begin() + 2 * room);

        const auto at = static_cast<std::uint32_t>(memory_.address);
        sCIspCmdChRawFrameProcess frame = {
            .rawData = {at + 2 * room, std::uint32_t(raw.size()), stride, 0},
            .metaData = {at, std::uint32_t(block.size()), 0}};
        if (names_output) {
            frame.output = {at + room, luma_size, width, 0};
            frame.secondPlane = {at + room + luma_size, luma_size / 2, width};
        }
        accepted = bool{camera_.ask<CISP_CMD_CH_RAW_FRAME_PROCESS>(channel_, frame)};
        const std::uint64_t end = core.now() + patience;
        camera_.host().wait([&] { return core.now() >= end; });
        keep(developed, output);
        keep(returned_block, all.first(block.size()));
        return accepted && output.back() != unwritten;
    }

    /// The mean difference between the samples of the two pictures.
    double difference() const {
        double sum = 0;
        for (std::size_t i = 0; i < developed.size(); ++i)
            sum += std::abs(int(developed[i]) - int(original[i]));
        return sum / double(developed.size());
    }
    HostBlock recorded() { return {block.data(), block.size()}; }

    std::function<bool()> arrange; ///< the host's settings for a stream, before it starts
    std::vector<std::byte> raw, block, returned_block;
    std::uint32_t stride = 0;
    bool names_output = true; ///< otherwise the picture needs a buffer that the host has lent
    bool accepted = false;    ///< the firmware's answer to the last frame
    std::vector<std::byte> original, developed; ///< luma, then chroma

  private:
    static constexpr std::uint32_t room = 0x80000; ///< for the block, and for the picture

    static void keep(std::vector<std::byte>& to, std::span<const std::byte> from) {
        to.assign(from.begin(), from.end());
    }

    chip::CameraHost& camera_;
    const std::uint16_t channel_;
    chip::PreviewStream preview_;
    chip::CameraStream stream_;
    chip::SharedMemory memory_ = {}; ///< stays lent
};

} // namespace camera::demo
