/*
 * Turns arriving pictures into the frames to send: `next()` once for each picture, `rest()` after
 * the last. `waiting_` counts the newest pictures whose final frame is still held back, in both
 * modes. Without rate control, `plan()` must run in coding order, because each call changes the
 * references that the next one sees.
 */
#include "chip/host/encoder/frame_order.h"

#include <algorithm>

namespace chip {

std::vector<PlannedFrame> FrameOrder::next() {
    const unsigned number = pictures_++;
    if (settings_.rate_control != MIREL_RC_OFF) {
        if (settings_.look_ahead == 0) return {{.number = number}};
        std::vector<PlannedFrame> frames{{.number = number, .pass = PASS_LOOK_AHEAD}};
        // With a look-ahead of 2, picture 2 raises `waiting_` to 3, so picture 3 - 3 = 0 gets its
        // second pass and `waiting_` falls back to 2.
        if (++waiting_ > settings_.look_ahead)
            frames.push_back({.number = pictures_ - waiting_--, .pass = PASS_SECOND});
        return frames;
    }

    const unsigned place = number % settings_.idr_period;
    if (place == 0) return {plan(number, FRAME_TYPE_IDR)};
    // No B frame may wait for an IDR frame.
    if (waiting_ == settings_.b_frames || place + 1 == settings_.idr_period)
        return close_group(number);
    ++waiting_;
    return {};
}

std::vector<PlannedFrame> FrameOrder::rest() {
    std::vector<PlannedFrame> frames;
    // The last waiting picture becomes the anchor. With 5 and 6 waiting, P 6 goes first, then B 6
    // - 1 = 5.
    if (settings_.rate_control == MIREL_RC_OFF && waiting_ > 0) {
        --waiting_;
        return close_group(pictures_ - 1);
    }
    for (; waiting_ > 0; --waiting_)
        frames.push_back({.number = pictures_ - waiting_, .pass = PASS_SECOND});
    return frames;
}

std::vector<PlannedFrame> FrameOrder::close_group(unsigned number) {
    // The anchor is planned before its B frames so that they find it in `held_` as their later
    // reference.
    std::vector<PlannedFrame> frames{plan(number, FRAME_TYPE_P)};
    for (; waiting_ > 0; --waiting_)
        frames.push_back(plan(number - waiting_, FRAME_TYPE_B));
    return frames;
}

PlannedFrame FrameOrder::plan(unsigned number, FrameType type) {
    if (type == FRAME_TYPE_IDR) {
        held_.clear();
        last_idr_ = number;
        frame_num_ = 0;
        ++idrs_;
    }
    PlannedFrame frame{.number = number,
                       .type = type,
                       .order = static_cast<int>(number - last_idr_),
                       .frame_num = frame_num_,
                       .idr_id = idrs_ % 2,
                       .held = held_};
    // Takes the lowest buffer that no held picture occupies, so one more buffer than
    // `held_pictures()` is enough.
    while (std::ranges::count(held_, frame.buffer, &PlannedFrame::Reference::buffer))
        ++frame.buffer;
    for (const PlannedFrame::Reference& reference : held_) {
        auto& list = reference.order < frame.order ? frame.l0 : frame.l1;
        if (list.size() < settings_.references) list.push_back(reference);
    }
    // B frames are never held, so their buffer is free again for the next frame.
    if (type == FRAME_TYPE_B) return frame;

    ++frame_num_;
    held_.insert(held_.begin(), {frame.buffer, frame.order});
    if (held_.size() > settings_.held_pictures()) held_.pop_back();
    return frame;
}

} // namespace chip
