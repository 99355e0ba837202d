#include "alwayson/audio/keyword/FrameStacker.h"

#include "alwayson/audio/dsp/lanes.h"

namespace nde {

bool FrameStacker::setup(const Shape& shape, Arena& arena) {
    if (shape.frames == 0 || shape.elements == 0) return false;
    const std::uint64_t span = shape.skipNewest + (shape.frames - 1) * (shape.gap + 1ull);
    if (span >= arena.left()) return false;
    shape_ = shape;
    delay_ = shape.centred ? (span + 1) / 2 : 0;
    lead_ = shape.centred ? delay_ : span;
    return arena.take(ring_, shape.elements * (span + 1));
}

void FrameStacker::reset() { write_ = pushed_ = 0; }

void FrameStacker::append(const float* frame) {
    dsp::copy(&ring_[write_], frame, shape_.elements);
    write_ += shape_.elements;
    if (write_ == ring_.size()) write_ = 0;
}

bool FrameStacker::push(const float* frame) {
    for (std::uint32_t copies = pushed_ == 0 ? lead_ + 1 : 1; copies > 0; --copies)
        append(frame);
    if (pushed_ <= delay_) ++pushed_;
    return pushed_ > delay_;
}

void FrameStacker::output(float* stacked) const {
    if (outputSize() == ring_.size()) {
        dsp::copy(dsp::copy(stacked, &ring_[write_], ring_.size() - write_), ring_.data(), write_);
        return;
    }
    const std::size_t step = (shape_.gap + 1ull) * shape_.elements;
    for (std::size_t frame = 0; frame < shape_.frames; ++frame)
        stacked =
            dsp::copy(stacked, &ring_[(write_ + frame * step) % ring_.size()], shape_.elements);
}

} // namespace nde
