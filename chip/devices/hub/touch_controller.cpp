#include "chip/devices/hub/touch_controller.h"

#include "alwayson/board.h"
#include "arch/wrapper/uart_registers.h"
#include "chip/surroundings/surroundings.h"

#include <algorithm>
#include <numeric>

namespace chip::hub {

namespace {

namespace touch_frame = zeph::touch::frame;

constexpr std::uint64_t touch_byte_ticks = 10 * 24'000'000ull / zeph::board::touch_baud_rate;
/// The port interrupts for so many bytes at a time.
constexpr std::size_t touch_burst = 8;

std::uint8_t sum_from(const TouchController::Bytes& bytes, std::size_t first) {
    return static_cast<std::uint8_t>(
        std::accumulate(bytes.begin() + static_cast<std::ptrdiff_t>(first), bytes.end(), 0));
}

std::uint8_t upper_byte(std::size_t value) { return static_cast<std::uint8_t>(value >> 8); }
std::uint8_t lower_byte(std::size_t value) { return static_cast<std::uint8_t>(value); }

} // namespace

TouchController::Bytes TouchController::frame(Kind kind, const Bytes& data, std::uint8_t control,
                                              std::uint8_t status) {
    const std::size_t length = data.size() + 2;
    Bytes bytes{touch_frame::sync, static_cast<std::uint8_t>(kind), control, upper_byte(length),
                lower_byte(length)};
    bytes.push_back(-sum_from(bytes, 0));
    bytes.push_back(0);
    bytes.push_back(status);
    std::ranges::copy(data, std::back_inserter(bytes));
    bytes.push_back(-sum_from(bytes, touch_frame::header_size));
    return bytes;
}

void TouchController::tap(std::uint16_t x, std::uint16_t y, zeph::touch::Gesture gesture,
                          Kind kind) {
    send(kind, {gesture, upper_byte(x), lower_byte(x), upper_byte(y), lower_byte(y)});
}

void TouchController::send_bytes(const Bytes& bytes, std::uint64_t delay) {
    const std::uint64_t start =
        std::max(clock_.now() + 24 * delay, line_.empty() ? 0 : line_.back().arrival);
    for (std::size_t i = 0; i < bytes.size(); ++i) {
        const std::size_t burst_end = std::min((i / touch_burst + 1) * touch_burst, bytes.size());
        line_.push_back({start + burst_end * touch_byte_ticks, bytes[i]});
    }
    if (!line_.empty()) clock_.set_alarm(*this, line_.front().arrival);
}

void TouchController::ring() {
    std::string arrived;
    for (; !line_.empty() && line_.front().arrival <= clock_.now(); line_.pop_front())
        arrived += static_cast<char>(line_.front().byte);
    if (port_.read(uart_registers::control, 4) & uart_registers::receive_mode) port_.type(arrived);
    clock_.set_alarm(*this, line_.empty() ? Clock::never : line_.front().arrival);
}

void TouchController::write(std::uint64_t offset, unsigned bytes, std::uint64_t value) {
    port_.write(offset, bytes, value);
    while (heard_count_ < port_.output().size())
        hear(static_cast<std::uint8_t>(port_.output()[heard_count_++]));
}

void TouchController::hear(std::uint8_t byte) {
    using namespace touch_frame;
    heard_.push_back(byte);
    if (heard_[0] != touch_frame::sync ||
        (heard_.size() == header_size && sum_from(heard_, 0) != 0))
        return heard_.clear();
    if (heard_.size() < overhead || heard_.size() <= header_size + (heard_[3] << 8 | heard_[4]))
        return;

    const Bytes whole = std::move(heard_);
    heard_.clear();
    if (sum_from(whole, header_size) != 0) return;
    const Kind kind{whole[1]};
    requests.push_back(
        {seconds_of(clock_.now()), kind, {whole.begin() + data_offset, whole.end() - 1}, whole});
    const std::uint8_t control = solicited | ((whole[2] + manner.sequence_error) & sequence_bits);
    if (!manner.is_silent)
        send_bytes(frame(kind, manner.data, control, manner.status), manner.delay);
}

} // namespace chip::hub
