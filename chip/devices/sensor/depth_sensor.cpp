/*
 * Plays a depth sensor on its register bus: it takes transmitter banks and commands, and sends one
 * frame for each trigger it accepts. Bank bytes go into a written copy, and a commit command
 * carries them over to the committed copy that callers see. A trigger starts a frame and sets an
 * alarm on the clock, and ring ends the frame when the alarm goes off. While sending_ holds a
 * frame, the port is owed an end or a break.
 */
#include "chip/devices/sensor/depth_sensor.h"

#include <utility>

namespace chip {

namespace {

constexpr std::uint16_t model = 0x0590, revision = 0x0008, reset = 0x0103;
constexpr std::uint16_t command_word = 0x01fc, command_end = 0x01ff;
constexpr std::uint16_t trigger_place = 0x01f8, trigger_source = 0x4004, refusal = 0x01e6;
constexpr std::uint16_t bank_window = 0x0300;
constexpr std::uint16_t memory_status = 0x3201, memory_page = 0x3202, memory_data = 0x3204,
                        page_size = 64;
constexpr std::uint16_t link_state = 0x02c4, link_status = 0x0110;

constexpr std::uint32_t width = 128, height = 256;
constexpr std::uint64_t readout = 24'000; ///< ticks: a millisecond. A placeholder.

/// The usual CRC-16 with another polynomial, from a table of nibbles.
std::uint16_t checksum(std::span<const std::uint8_t> bytes) {
    std::uint16_t table[16] = {};
    // Each entry is a nibble after four shifts, low bit first: 1 becomes 0xb400, 0x5a00, 0x2d00
    // and at last 0x1680.
    for (unsigned i = 0; i < 16; ++i) {
        unsigned entry = i;
        for (int bit = 0; bit < 4; ++bit)
            entry = entry & 1 ? entry >> 1 ^ 0xb400 : entry >> 1;
        table[i] = static_cast<std::uint16_t>(entry);
    }
    std::uint16_t sum = 0;
    for (const std::uint8_t byte : bytes) {
        // The low nibble goes in before the high one, to match the table's bit order.
        sum = static_cast<std::uint16_t>(sum >> 4 ^ table[(sum ^ byte) & 15]);
        sum = static_cast<std::uint16_t>(sum >> 4 ^ table[(sum ^ byte >> 4) & 15]);
    }
    return sum;
}

} // namespace

DepthSensor::DepthSensor(Clock& clock, std::uint8_t made) : clock_(clock), revision_(made) {}
// The clock must not ring a sensor that is gone.
DepthSensor::~DepthSensor() { clock_.set_alarm(*this, Clock::never); }

void DepthSensor::restart() {
    clock_.set_alarm(*this, Clock::never);
    // Empties sending_ before the port hears of the break, so a frame isn't also ended later.
    if (std::exchange(sending_, std::nullopt) && port_ != nullptr) port_->frame_breaks();
    selected_ = 0;
    written_ = committed_ = {};
    triggers_.clear();
}

void DepthSensor::store(std::uint16_t address, std::uint8_t value) {
    if (address >= bank_window && address < bank_window + bank_size) {
        written_[selected_][address - bank_window] = value;
        return;
    }
    // Returns before the value is stored, so the reset register doesn't keep its 1.
    if (address == reset && value == 1) {
        forget();
        return restart();
    }
    SmbusRegisters::store(address, value);
    // The last byte of the command word sets it off, so the other three have to be written before
    // it. The byte is stored first because the command is read back from the registers.
    if (address == command_end) run_command(number(command_word, 4));
    if (address == trigger_place && value == 1) trigger();
}

/// Selects a bank, or makes what has been written hold.
void DepthSensor::run_command(std::uint32_t command) {
    constexpr std::uint32_t select = 1, commit = 2, shift = 3, unchecked = 0x10000;
    Bank& bank = written_[selected_];
    // The top byte says what to do. 0x01020000 selects bank 2, for instance.
    switch (command >> 24) {
    case select:
        selected_ = command >> 16 & (banks - 1);
        break;
    case commit:
        // The low 16 bits carry the checksum, unless bit 16 waives it. On a mismatch the committed
        // copy stays as it was.
        if (!(command & unchecked) && checksum(bank) != (command & 0xffff))
            (*this)[refusal] = 1;
        else
            committed_[selected_] = bank;
        break;
    case shift:
        // Adds one offset to bytes 2 to 145 and another to bytes 146 to 289. Sums wrap at 256, so
        // 0xff takes one away. Only the written copy changes, until the next commit.
        for (std::size_t spot = 0; spot < 144; ++spot) {
            bank[2 + spot] = static_cast<std::uint8_t>(bank[2 + spot] + (command >> 16 & 0xff));
            bank[146 + spot] = static_cast<std::uint8_t>(bank[146 + spot] + (command & 0xff));
        }
        break;
    }
}

std::uint8_t DepthSensor::fetch(std::uint16_t address) {
    if (address <= 1) return static_cast<std::uint8_t>(address == 0 ? model >> 8 : model);
    if (address == revision) return revision_;
    if (address >= bank_window && address < bank_window + bank_size)
        return written_[selected_][address - bank_window];
    if (address == memory_status) return 1;
    if (address >= memory_data && address < memory_data + page_size) {
        // Page 2 with offset 5 reads byte 2 * 64 + 5 = 133. Places past the end of nvm read as 0.
        const std::size_t at = number(memory_page) * page_size + address - memory_data;
        return at < nvm.size() ? nvm[at] : 0;
    }
    if (address == link_state) return is_streaming() ? 'M' : 'Y';
    if (address == link_status) return is_streaming() ? 3 : 0;
    return SmbusRegisters::fetch(address);
}

/// A trigger that comes during a frame is lost.
void DepthSensor::trigger() {
    if (!is_streaming() || number(trigger_source) == 0 || sending_) return;
    SensorFrame frame;
    // Read before this trigger is added, so frames count from 0 after each reset.
    frame.number = static_cast<std::uint32_t>(triggers_.size());
    frame.array_width = frame.width = width;
    frame.array_height = frame.height = height;
    frame.start = clock_.now();
    frame.end = frame.next = frame.start + readout;
    frame.bits = 8;
    frame.pedestal = 16;
    frame.signal.lanes = 1;
    triggers_.push_back(frame.start);
    // Set before the port is told, so that a trigger from within frame_starts is lost like others
    // during a frame.
    sending_ = frame;
    clock_.set_alarm(*this, frame.end);
    if (port_ != nullptr) port_->frame_starts(frame);
}

void DepthSensor::ring() {
    // Cleared first, so that the port may already trigger the next frame from within frame_ends.
    const auto frame = std::exchange(sending_, std::nullopt);
    if (frame && port_ != nullptr) port_->frame_ends(*frame);
}

} // namespace chip
