#include "chip/demo/recorder.h"

#include "camera/records/host_metadata.h"
#include "chip/host/camera/shading.h"

namespace chip::demo {

namespace {

constexpr std::uint16_t wide = 0;
constexpr std::uint32_t binned = 8; // the sensor's configuration

VideoPicture planes_of(const PreviewStream::Picture& preview) {
    VideoPicture picture(preview.width, preview.height);
    for (unsigned y = 0; y < picture.height; ++y)
        std::memcpy(picture.line(0, y).data(), &preview.luma[y * preview.stride], picture.width);
    for (const unsigned plane : {1, 2})
        for (unsigned y = 0; y < picture.height_of(plane); ++y)
            for (std::size_t at = y * preview.stride + plane - 1;
                 std::uint8_t & sample : picture.line(plane, y)) {
                sample = std::to_integer<std::uint8_t>(preview.chroma[at]);
                at += 2;
            }
    return picture;
}

} // namespace

Recorder::Recorder(WholeChip& chip) : chip_(chip), preview_(camera_, wide) {
    preview_.on_picture = [this](const PreviewStream::Picture& picture) { take(picture); };
}

bool Recorder::start() {
    constexpr unsigned buffers = 6;
    first_of_take_ = pictures_.size();
    last_frame_.reset();
    reading_ = {};
    session_.emplace(chip_.encoder.host, SessionSettings{.codec = MIREL_CODEC_HEVC,
                                                         .width = width,
                                                         .height = height,
                                                         .qp = 22,
                                                         .frame_rate = frame_rate});
    return check(session_->open(), "the encoder refuses the session") &&
           check(camera_.start(1 << wide) && start_shading_and_tones(camera_, wide) &&
                     preview_.configure(binned, width, height) &&
                     camera_.ask<CISP_CMD_CH_AE_FRAME_RATE_MAX_SET>(wide,
                                                                    {.value = frame_rate << 8}) &&
                     camera_.ask<CISP_CMD_CH_AE_FRAME_RATE_MIN_SET>(wide,
                                                                    {.value = frame_rate << 8}) &&
                     preview_.start(buffers),
                 "the camera doesn't stream");
}

bool Recorder::place_lens(std::uint8_t position) {
    return check(bool{camera_.ask<CISP_CMD_CH_FOCUS_POSITION_SET>(wide, {.position = position})},
                 "the camera refuses to move its lens");
}

bool Recorder::focus_once() {
    return check(camera_.ask<CISP_CMD_VEMRA_CH_AF_PEAK_PREDICT_ENABLE_SET>(wide, {.value = 1}) &&
                     camera_.ask<CISP_CMD_CH_AF_ONE_SHOT>(wide),
                 "the camera refuses to focus");
}

void Recorder::take(const PreviewStream::Picture& picture) {
    const HeldTime held(chip_.cores.camera);
    pictures_.push_back(planes_of(picture));
    const HostBlock block(picture.metadata.data(), picture.metadata.size());
    const std::uint32_t frame = block.header()->frameCount;
    is_whole_ &= !picture.overrun && frame == last_frame_.value_or(frame - 1) + 1;
    last_frame_ = frame;
    if (const auto* it = block.section<sCIspMetaDataSharedAE>()) reading_.exposure = *it;
    if (const auto* it = block.section<sCIspMetaDataSharedAWB>()) reading_.balance = *it;
    if (const auto* it = block.section<sCIspMetaDataSharedAF>(); it && it->metaDataValid)
        reading_.focus = *it;
}

bool Recorder::hand_over() {
    while (handed_over_ < pictures_.size())
        if (!check(session_->encode(pictures_[handed_over_++]), "the encoder takes no frame"))
            return false;
    return check(is_whole_, "the camera has dropped or spoilt a frame");
}

bool Recorder::next() {
    return check(chip_.wait([this] { return handed_over_ < pictures_.size(); }),
                 "no preview comes") &&
           hand_over();
}

bool Recorder::stop() {
    if (!check(preview_.stop() && camera_.stop(), "the camera doesn't stop") || !hand_over() ||
        !check(session_->finish() && session_->stop() == MIREL_STATUS_SUCCESS,
               "the encoder doesn't stop"))
        return false;
    const auto coded = std::ranges::count_if(session_->frames(), [](const auto& frame) {
        return frame.status == MIREL_STATUS_SUCCESS && frame.bytes != 0;
    });
    stream_.insert(stream_.end(), session_->stream().begin(), session_->stream().end());
    session_.reset();
    return check(first_of_take_ + coded == pictures_.size(), "the encoder has lost a frame");
}

void Recorder::set_detail(Detail detail) {
    chip_.camera.board.front_end().set_detail(detail);
    chip_.camera.board.isp().set_detail(detail);
}

std::vector<std::byte> strip_of(std::span<const VideoPicture> pictures) {
    const std::uint32_t width = Recorder::width * pictures.size();
    return png_of(width, Recorder::height, [&](std::uint32_t x, std::uint32_t y) {
        const VideoPicture& picture = pictures[x / Recorder::width];
        x %= Recorder::width;
        return rgb_of(
            {picture.line(0, y)[x], picture.line(1, y / 2)[x / 2], picture.line(2, y / 2)[x / 2]});
    });
}

} // namespace chip::demo
