#include "alwayson/touch/frames.h"

#include <algorithm>

namespace {

namespace touch_frame = zeph::touch::frame;

/// Makes the bytes sum to 0 by the last of them.
void balance(std::span<std::byte> bytes) {
    unsigned sum = 0;
    for (const std::byte each : bytes.first(bytes.size() - 1))
        sum += static_cast<unsigned>(each);
    bytes.back() = static_cast<std::byte>(-sum);
}

} // namespace

std::span<const std::byte> TouchFrame::write(std::span<std::byte> buffer) const {
    using namespace touch_frame;
    if (buffer.size() < data.size() + overhead) return {};
    const std::span frame = buffer.first(data.size() + overhead);
    const std::size_t length = data.size() + data_offset - header_size;
    const std::size_t control =
        (solicited ? touch_frame::solicited : 0u) | (sequence & sequence_bits);
    const std::size_t start[data_offset] = {touch_frame::sync,
                                            static_cast<std::size_t>(kind),
                                            control,
                                            length >> 8,
                                            length,
                                            0,
                                            operation,
                                            status};
    std::ranges::transform(start, frame.begin(),
                           [](std::size_t value) { return static_cast<std::byte>(value); });
    std::ranges::copy(data, frame.begin() + data_offset);
    balance(frame.first(header_size));
    balance(frame.subspan(header_size));
    return frame;
}

void TouchFrameParser::take(std::span<const std::byte> bytes) {
    if (bytes.size() > room()) return reset();
    for (const std::byte each : bytes)
        ring_[(first_ + count_++) % ring_size] = each;
}

void TouchFrameParser::reset() {
    first_ = count_ = 0;
    ++counts.resets;
}

void TouchFrameParser::drop(std::size_t count) {
    first_ = (first_ + count) % ring_size;
    count_ -= count;
}

void TouchFrameParser::giveUp() {
    if (count_ == 0) return;
    ++counts.bad_frames;
    drop(1);
}

bool TouchFrameParser::sumsToZero(std::size_t from, std::size_t to) const {
    std::uint8_t sum = 0;
    for (; from < to; ++from)
        sum += at(from);
    return sum == 0;
}

std::optional<TouchFrame> TouchFrameParser::next() {
    using namespace touch_frame;
    for (;; giveUp()) {
        while (count_ != 0 && at(0) != touch_frame::sync)
            drop(1);
        if (count_ < header_size) return std::nullopt;
        const std::size_t size = header_size + (at(3) << 8 | at(4)) + 1;
        if (!sumsToZero(0, header_size) || size < overhead || size > ring_size) continue;
        if (count_ < size) return std::nullopt;
        if (!sumsToZero(header_size, size)) continue;

        const std::span data = std::span(data_).first(size - overhead);
        for (std::size_t i = 0; i < data.size(); ++i)
            data[i] = std::byte{at(data_offset + i)};
        const TouchFrame frame{zeph::touch::Kind{at(1)},
                               (at(2) & solicited) != 0,
                               static_cast<std::uint8_t>(at(2) & sequence_bits),
                               at(header_size),
                               at(header_size + 1),
                               data};
        drop(size);
        return frame;
    }
}
