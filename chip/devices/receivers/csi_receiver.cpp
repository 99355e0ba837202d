/*
 * Models a CSI receiver between a sensor and a front end. The driver sets it up through two
 * register blocks, the core and the wrapper, and each write ends in `update()`, which sets the
 * interrupt line and breaks off a frame if the receiver was stopped. When a frame starts, its
 * signal and shape are compared with the registers. A frame that agrees goes on to the front end,
 * another raises error bits and an interrupt. `passing_` ties the two sides together: without it,
 * a frame's end isn't passed on.
 */
#include "chip/devices/receivers/csi_receiver.h"

#include "camera/drivers/MIPI/csi_registers.h"

#include <utility>

namespace chip {

namespace {

namespace csi {

using namespace csi_registers;

// Receiver 2 has its core at 0x22bab4800 and its wrapper at 0x22babc000.
constexpr std::uint64_t first_core = 0x22bab4000, core_stride = 0x400;
constexpr std::uint64_t first_wrapper = 0x22bab8000, wrapper_stride = 0x2000, block_size = 0x100;

constexpr std::uint32_t placeholder_version = 0x3132'302a;

/// The D-PHY's frequency ranges: the code for rates from so many Mbit/s on.
constexpr struct {
    std::uint16_t from;
    std::uint8_t code;
} ranges[] = {
    {0, 0x00},    {90, 0x10},   {100, 0x20},  {110, 0x30},  {120, 0x01},  {130, 0x11},
    {140, 0x21},  {150, 0x31},  {160, 0x02},  {170, 0x12},  {180, 0x22},  {190, 0x32},
    {205, 0x03},  {220, 0x13},  {235, 0x23},  {250, 0x33},  {275, 0x04},  {300, 0x14},
    {325, 0x25},  {350, 0x35},  {400, 0x05},  {450, 0x16},  {500, 0x26},  {550, 0x37},
    {600, 0x07},  {650, 0x18},  {700, 0x28},  {750, 0x39},  {800, 0x09},  {850, 0x19},
    {900, 0x29},  {950, 0x3a},  {1000, 0x0a}, {1050, 0x1a}, {1100, 0x2a}, {1150, 0x3b},
    {1200, 0x0b}, {1250, 0x1b}, {1300, 0x2b}, {1350, 0x3c}, {1400, 0x0c}, {1450, 0x1c},
    {1500, 0x2c}, {1550, 0x3d}, {1600, 0x0d}, {1650, 0x1d}, {1700, 0x2e}, {1750, 0x3e},
    {1800, 0x0e}, {1850, 0x1e}, {1900, 0x2f}, {1950, 0x3f}, {2000, 0x0f},
};

std::uint8_t range_of(std::uint64_t bits_a_second) {
    std::uint8_t code = 0;
    // The last match wins, so the table must stay in rising order. 1,440 Mbit/s get 0x0c, the code
    // from 1400 on; rates above 2000 keep 0x0f.
    for (const auto& range : ranges)
        if (bits_a_second / 1'000'000 >= range.from) code = range.code;
    return code;
}

} // namespace csi

} // namespace

CsiReceiver::CsiReceiver(Coprocessor& coprocessor, unsigned number, Line& interrupt)
    : interrupt_(interrupt) {
    core_.registers.write(csi::rx::version, 4, csi::placeholder_version);
    coprocessor.attach(csi::first_core + number * csi::core_stride, csi::block_size, core_);
    coprocessor.attach(csi::first_wrapper + number * csi::wrapper_stride, csi::block_size,
                       wrapper_);
}

// --- registers ----------------------------------------------------------------------------------

/// Reading the error word clears it.
std::uint64_t CsiReceiver::Core::read(std::uint64_t offset, unsigned bytes) {
    const std::uint64_t value = registers.read(offset, bytes);
    if (offset == csi::rx::errors_1) registers.write(offset, 4, 0);
    return value;
}

void CsiReceiver::Core::write(std::uint64_t offset, unsigned bytes, std::uint64_t value) {
    // Taken before the write, since an edge of the test clock shows only against the old value.
    const std::uint32_t control = word(csi::rx::test_control);
    registers.write(offset, bytes, value);
    if (offset == csi::rx::test_control) receiver.drive_test_interface(control, word(offset));
    receiver.update();
}

void CsiReceiver::Wrapper::write(std::uint64_t offset, unsigned bytes, std::uint64_t value) {
    // Writing a one clears that bit: 0b101 written with 0b001 leaves 0b100, and zeros change
    // nothing.
    if (offset == csi::wrap::interrupt_status || offset == csi::wrap::error_status)
        value = word(offset) & ~value;
    // The request is never stored, so whoever waits for the reset to end reads it as over.
    if (offset == csi::wrap::format) value &= ~std::uint64_t{csi::wrap::reset_request};
    registers.write(offset, bytes, value);
    receiver.update();
}

/// With the enable high, a falling clock takes a code; with it low, a rising clock takes that
/// code's data. The data of code 0 are the upper bits of the addresses that follow.
void CsiReceiver::drive_test_interface(std::uint32_t before, std::uint32_t control) {
    // The clear wins over any clock edge in the same write, and forgets the PHY's registers too.
    if (control & csi::rx::test_clear) {
        phy_.clear();
        test_code_ = test_page_ = 0;
        return;
    }
    if (((before ^ control) & csi::rx::test_clock) == 0) return;
    const bool rises = control & csi::rx::test_clock;
    const bool enabled = core_.word(csi::rx::test_data) & csi::rx::test_enable;
    // Code and data come from the data register as it stands at the edge, so the driver must write
    // that before it moves the clock.
    const auto byte = static_cast<std::uint8_t>(core_.word(csi::rx::test_data));
    if (!rises && enabled) test_code_ = byte;
    // After 0x01 as data of code 0, data for code 0x44 go to address 0x0144. The page stays until
    // it is written again or cleared.
    if (rises && !enabled)
        (test_code_ == 0 ? test_page_ : phy_[std::uint16_t(test_page_ << 8 | test_code_)]) = byte;
}

bool CsiReceiver::is_running() {
    // Bit 0 must be set in all four registers.
    return core_.word(csi::rx::phy_enable) & core_.word(csi::rx::phy_release) &
           core_.word(csi::rx::receiver_release) & wrapper_.word(csi::wrap::enable) & 1;
}

void CsiReceiver::update() {
    // The line follows status and enable together, so a status raised while disabled still
    // interrupts once it is enabled.
    interrupt_.set((wrapper_.word(csi::wrap::interrupt_status) &
                    wrapper_.word(csi::wrap::interrupt_enable)) != 0);
    if (is_running()) return;
    // After a stop the next frame must find the right range code again.
    locked_ = false;
    frame_breaks();
}

void CsiReceiver::report(std::uint32_t errors) {
    const auto raise = [](Block& block, std::uint64_t offset, std::uint32_t bits) {
        // Goes past `Wrapper::write()`, where ones would clear the bits instead of setting them.
        block.registers.write(offset, 4, block.word(offset) | bits);
    };
    raise(core_, csi::rx::errors_1, errors);
    raise(wrapper_, csi::wrap::error_status, errors);
    raise(wrapper_, csi::wrap::interrupt_status, csi::wrap::receiver_error);
    ++errors_;
    update();
}

// --- frames -------------------------------------------------------------------------------------

std::uint32_t CsiReceiver::disagreements(const SensorFrame& frame) {
    // Once locked, it stays so until the receiver stops, even if the range code changes.
    locked_ = locked_ || range_code() == csi::range_of(frame.signal.bits_a_second);
    const std::uint32_t expected_size = wrapper_.word(csi::wrap::size) & 0x3fff'3fff;
    // A format of 0 means 8 bits, 1 means 10, 2 means 12.
    const std::uint32_t expected_bits = 8 + 2 * (wrapper_.word(csi::wrap::format) & 0xff);
    std::uint32_t errors = 0;
    if ((core_.word(csi::rx::lanes) & 3) + 1 != frame.signal.lanes) errors |= lanes;
    if (!locked_) errors |= rate;
    if (expected_bits != frame.bits) errors |= format;
    // Rows above, width below: 1080 rows of 1920 pixels must read 0x0438'0780.
    if (expected_size != (frame.rows() << 16 | frame.width)) errors |= size;
    return errors;
}

void CsiReceiver::frame_starts(const SensorFrame& frame) {
    // A frame still passing has lost its end. The front end hears of that before it gets the new
    // one.
    frame_breaks();
    if (!is_running()) return;
    if (const std::uint32_t errors = disagreements(frame)) return report(errors);
    passing_ = true;
    if (front_end_ != nullptr) front_end_->frame_starts(frame);
}

void CsiReceiver::frame_ends(const SensorFrame& frame) {
    // Skips the end of a frame that was refused, broken off or begun while the receiver stood
    // still, so `frames_` counts only whole ones.
    if (!std::exchange(passing_, false)) return;
    ++frames_;
    if (front_end_ != nullptr) front_end_->frame_ends(frame);
}

void CsiReceiver::frame_breaks() {
    // The flag falls even without a front end, and a second call does nothing, so both `update()`
    // and `frame_starts()` may call this at any time.
    if (std::exchange(passing_, false) && front_end_ != nullptr) front_end_->frame_breaks();
}

} // namespace chip
