/*
 * Queues the camera's previews and feeds them to an encoder session, whose stream it passes on in
 * pieces. The camera's callback fills waiting_; next() and stop() empty it through hand_over(). A
 * take is start(), then next() as often as wanted, then stop(), which drains both ends before it
 * compares the counts. Two helpers draw a frame around a face and join pictures into one PNG.
 */
#include "chip/demo/recorder.h"

namespace chip::demo {

bool Recorder::start() {
    session_.emplace(chip_.encoder.host, SessionSettings{.codec = MIREL_CODEC_HEVC,
                                                         .width = Previews::width,
                                                         .height = Previews::height,
                                                         .qp = 22,
                                                         .frame_rate = Previews::frame_rate});
    session_->on_frame = [this](const EncoderSession::Frame& frame, const auto&) {
        // A frame that failed or came out empty isn't counted, so stop() will report it, but
        // on_coded hears of it all the same.
        coded_ += frame.status == MIREL_STATUS_SUCCESS && frame.bytes != 0;
        on_coded();
    };
    return check(session_->open(), "the encoder refuses the session") && camera_.start();
}

bool Recorder::hand_over() {
    // A picture leaves the queue after the encoder has accepted it; a refused one stays at the
    // front. The listener sees it before the encoder does.
    for (; !waiting_.empty(); waiting_.pop_front()) {
        on_picture(waiting_.front());
        if (!check(session_->encode(waiting_.front()), "the encoder takes no frame")) return false;
    }
    pass_on_stream();
    return check(camera_.missing() == 0, "the camera has dropped or spoilt a frame");
}

void Recorder::pass_on_stream() {
    if (!session_->stream().empty()) on_stream(session_->stream());
    // Drops what has just been passed on, so that the next piece begins where this one ended.
    session_->forget();
}

bool Recorder::next() {
    return check(chip_.wait([this] { return !waiting_.empty(); }), "no preview comes") &&
           hand_over();
}

// The order matters: the camera stops first so that the queue can't grow, the rest is encoded, and
// finish() brings out the last frames. Their bytes must be passed on before the session goes.
bool Recorder::stop() {
    if (!camera_.stop() || !hand_over() ||
        !check(session_->finish() && session_->stop() == MIREL_STATUS_SUCCESS,
               "the encoder doesn't stop"))
        return false;
    pass_on_stream();
    session_.reset();
    // Both counts run on from take to take: after two takes of 4 frames, 8 is compared with 8.
    return check(coded_ == camera_.count(), "the encoder has lost a frame");
}

void frame(VideoPicture& picture, const Previews::Face& face) {
    constexpr std::uint8_t green[] = {150, 44, 21};
    for (unsigned y = 0; y < picture.height; ++y)
        for (unsigned x = 0; x < picture.width; ++x) {
            // Two pixels share their colour, and so do two rows.
            const auto across = static_cast<float>(x & ~1u), down = static_cast<float>(y & ~1u);
            // Above zero outside the face, below zero inside, zero on its edge. Pixels within 1 of
            // the edge are painted: with left = 100 these are columns 100 and 101, with left = 101
            // columns 100 to 103.
            const float outside = std::max(
                {face.left - across, across - face.right, face.top - down, down - face.bottom});
            if (std::abs(outside) > 1) continue;
            picture.line(0, y)[x] = green[0];
            for (const unsigned plane : {1, 2})
                picture.line(plane, y / 2)[x / 2] = green[plane];
        }
}

std::vector<std::byte> strip_of(std::span<const VideoPicture> pictures) {
    constexpr std::uint32_t width = Previews::width;
    return png_of(width * pictures.size(), Previews::height, [&](std::uint32_t x, std::uint32_t y) {
        // Column 800 of the strip belongs to picture 800 / 352 = 2, at its column 96. The pictures
        // must have the size of the previews.
        const VideoPicture& picture = pictures[x / width];
        x %= width;
        return rgb_of(
            {picture.line(0, y)[x], picture.line(1, y / 2)[x / 2], picture.line(2, y / 2)[x / 2]});
    });
}

} // namespace chip::demo
