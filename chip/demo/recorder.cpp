#include "chip/demo/recorder.h"

namespace chip::demo {

bool Recorder::start() {
    first_of_take_ = camera_.pictures().size();
    session_.emplace(chip_.encoder.host, SessionSettings{.codec = MIREL_CODEC_HEVC,
                                                         .width = Previews::width,
                                                         .height = Previews::height,
                                                         .qp = 22,
                                                         .frame_rate = Previews::frame_rate});
    session_->on_frame = [this](const auto&, const auto&) { on_coded(); };
    return check(session_->open(), "the encoder refuses the session") && camera_.start();
}

bool Recorder::hand_over() {
    while (handed_over_ < camera_.pictures().size())
        if (!check(session_->encode(camera_.pictures()[handed_over_++]),
                   "the encoder takes no frame"))
            return false;
    return check(camera_.missing() == 0, "the camera has dropped or spoilt a frame");
}

bool Recorder::next() {
    return check(chip_.wait([this] { return handed_over_ < camera_.pictures().size(); }),
                 "no preview comes") &&
           hand_over();
}

bool Recorder::stop() {
    if (!camera_.stop() || !hand_over() ||
        !check(session_->finish() && session_->stop() == MIREL_STATUS_SUCCESS,
               "the encoder doesn't stop"))
        return false;
    const auto coded = std::ranges::count_if(session_->frames(), [](const auto& frame) {
        return frame.status == MIREL_STATUS_SUCCESS && frame.bytes != 0;
    });
    stream_.insert(stream_.end(), session_->stream().begin(), session_->stream().end());
    session_.reset();
    return check(first_of_take_ + coded == camera_.pictures().size(),
                 "the encoder has lost a frame");
}

std::vector<std::byte> strip_of(std::span<const VideoPicture> pictures) {
    constexpr std::uint32_t width = Previews::width;
    return png_of(width * pictures.size(), Previews::height, [&](std::uint32_t x, std::uint32_t y) {
        const VideoPicture& picture = pictures[x / width];
        x %= width;
        return rgb_of(
            {picture.line(0, y)[x], picture.line(1, y / 2)[x / 2], picture.line(2, y / 2)[x / 2]});
    });
}

} // namespace chip::demo
