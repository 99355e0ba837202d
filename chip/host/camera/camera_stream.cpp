/*
 * Configures a channel, lends it buffers and counts the raw frames that return in them. What
 * configure learns, the size of the metadata and of the frames, is what start sizes its buffers
 * by, so configure has to succeed first. From start on, the channel's deliveries go through take,
 * and wait_for_frames watches the counter that take moves.
 */
#include "chip/host/camera/camera_stream.h"

namespace chip {

bool RawBuffers::configure(std::uint32_t configuration) {
    const auto described =
        camera_.ask<CISP_CMD_CH_CAMERA_CONFIG_GET>(channel_, {.configuration = configuration});
    if (described) configuration_ = described.record;
    return described && camera_.ask<CISP_CMD_CH_LOCAL_RAW_BUFFER_ENABLE>(channel_, {.enable = 0});
}

bool RawBuffers::lend(unsigned count) {
    sCIspCmdChBufferPoolInfoSet pool = {.type = CISP_POOL_RAW, .dataBlocks = 1};
    // Rows are padded to 64 bytes: a width of 1,000 takes 2,000 bytes and gets a stride of 2,048.
    pool.planes[0].plain = {stride() * configuration_.height, stride()};
    return camera_.ask<CISP_CMD_CH_BUFFER_POOL_CONFIG_SET>(channel_, pool) &&
           camera_.lend(channel_, CISP_POOL_RAW, count, {pool.planes[0].plain.size});
}

std::uint16_t RawFrame::at(std::uint32_t x, std::uint32_t y) const {
    std::uint16_t sample;
    std::memcpy(&sample, &memory[std::size_t{y} * stride + sizeof(sample) * x], sizeof(sample));
    return sample;
}

bool CameraStream::configure(std::uint32_t configuration) {
    const auto info = camera_.ask<CISP_CMD_CH_INFO_GET>(channel_);
    if (info) info_ = info.record;
    return info &&
           camera_.ask<CISP_CMD_CH_CAMERA_CONFIG_SELECT>(channel_,
                                                         {.configuration = configuration}) &&
           raw_.configure(configuration);
}

bool CameraStream::start(unsigned buffers) {
    // The listener is set before anything is lent, so that no buffer can come back unheard.
    camera_.listen(channel_, [this](const CameraHost::Delivery& delivery) { take(delivery); });
    return camera_.lend(channel_, CISP_POOL_META, buffers, {info_.metaData.size}) &&
           raw_.lend(buffers) && camera_.ask<CISP_CMD_CH_START>(channel_);
}

bool CameraStream::standby(bool enter) {
    return bool{camera_.ask<CISP_CMD_CH_STANDBY>(channel_, {.enter = enter})};
}

bool CameraStream::stop() { return camera_.stop_channel(channel_); }

bool CameraStream::wait_for_frames(unsigned count) {
    // The goal counts from now: with 10 frames seen and 5 wanted it is 15. Each turn waits for one
    // change of the counter.
    for (const unsigned goal = frames_ + count; frames_ < goal;)
        if (!camera_.host().wait([this, before = frames_] { return frames_ != before; }))
            return false;
    return true;
}

void CameraStream::take(const CameraHost::Delivery& delivery) {
    if (on_delivery) on_delivery(delivery);
    if (!delivery.pin) return; // not shown: the firmware has had no use for them
    const RawFrame raw = raw_.frame_in(delivery);
    // Metadata without a raw buffer is no frame and leaves the counter as it was.
    if (raw.memory.empty()) return;
    ++frames_;
    if (on_frame) on_frame(raw);
}

} // namespace chip
