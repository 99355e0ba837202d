// The sensor's frames and their times.

#include "chip/devices/sensor/image_sensor.h"

#include <algorithm>

namespace chip {

namespace {

// The two PLLs, at the same places in every chip.
constexpr Place pixel_divider = {0x0301, 1}, pixel_predivider = {0x0304, 1};
constexpr Place pixel_multiplier = {0x0306, 2};
constexpr Place lane_predivider = {0x0305, 1}, lane_multiplier = {0x030c, 2};
constexpr std::uint64_t pixels_a_cycle = 2;
/// MHz with 8 fraction bits. Most boards feed 12 MHz, and their drivers don't say so.
constexpr Place input_clock_place = {0x0124, 2};
// The same 8 fraction bits as the register: 12 << 8 is 3072, which input_clock() turns into 3072 *
// 1'000'000 / 256 = 12'000'000 Hz.
constexpr std::uint64_t usual_input_clock = 12 << 8;
constexpr std::uint64_t link_rate_step = 200'000;
constexpr std::uint64_t lane_clock_step = 6'000'000;

constexpr Place pattern_mode = {0x0600, 2};
/// By Bayer.
constexpr Place solid_colours[] = {{0x0602, 2}, {0x0604, 2}, {0x0608, 2}, {0x0606, 2}};

constexpr std::uint32_t sync_leader = 2;
/// From the start command to the first row's exposure.
constexpr double waking_seconds = 0.001;

SensorFrame::Pattern pattern_of(std::uint32_t mode) {
    using enum SensorFrame::Pattern;
    return mode == 0 ? none : mode == 1 ? solid : mode <= 3 ? bars : noise;
}

// Rounds to the nearest tick by adding a half and cutting off the fraction, so the time must not
// be negative.
std::uint64_t whole_ticks(double time) { return static_cast<std::uint64_t>(time + 0.5); }

} // namespace

// The order of the members in the class matters here: `layout_` is taken from `chip_`, and `rom_`
// is made from `layout_` and `module.boot`, so all of these have to be declared before it.
ImageSensor::ImageSensor(Clock& clock, const SensorChip& chip, SensorModule made, unsigned camera)
    : module(std::move(made)), clock_(clock), chip_(chip), camera_(camera) {}

ImageSensor::~ImageSensor() {
    // Takes back the alarm, so that the clock can't ring a sensor that is gone. If a frame is
    // being sent, the port is still told that it breaks, so a connected port must be alive here.
    halt();
    if (partner_ != nullptr) partner_->partner_ = nullptr;
}

void ImageSensor::pair_with(ImageSensor& other) {
    partner_ = &other;
    other.partner_ = this;
}

// A frame that is being sent runs to its end even when muted; ring() then calls update() again,
// which stops the cycle.
void ImageSensor::mute(bool muted) {
    muted_ = muted;
    update();
}

// --- what the registers say ---------------------------------------------------------------------

std::uint64_t ImageSensor::input_clock() const {
    const std::uint64_t said = get(input_clock_place);
    return (said != 0 ? said : usual_input_clock) * 1'000'000 / 256;
}

std::optional<ImageSensor::Timing> ImageSensor::timing() const {
    const bool has_pll = !layout_.pixel_clock && layout_.fixed_pixel_clock == 0;
    const std::uint64_t divider = has_pll ? get(pixel_predivider) * get(pixel_divider) : 1;
    // With 12 MHz, a multiplier of 350, a predivider of 4 and a divider of 5, the rate is 2 *
    // 12'000'000 * 350 and the divider 20, which makes 420 million pixel clocks a second.
    const std::uint64_t rate = has_pll ? pixels_a_cycle * input_clock() * get(pixel_multiplier)
                               : layout_.pixel_clock ? get(layout_.pixel_clock)
                                                     : layout_.fixed_pixel_clock;
    // Paired rows halve the line and double the count, so the frame takes as long as before: 6000
    // clocks by 1000 lines become 3000 by 2000.
    const bool in_pairs = layout_.bins_in_pairs && (get(layout_.bin_y.place) & layout_.bin_y.bits);
    const std::uint32_t line =
        get(layout_.line_length) / (in_pairs || layout_.doubled_line ? 2 : 1);
    const std::uint32_t lines = get(layout_.frame_length) * (in_pairs ? 2 : 1);
    // Registers that still hold zeros give no timing. That makes programmed() empty, and no caller
    // has to divide by a zero line or rate.
    if (divider == 0 || rate == 0 || line == 0 || lines == 0) return std::nullopt;
    return Timing{line, lines, static_cast<double>(divider) / static_cast<double>(rate)};
}

Exposure ImageSensor::exposure_of(const ExposurePlaces& places, const Timing& timing) const {
    const std::uint32_t parts = get(places.lines);
    // The parts may end within a line. At 16 parts a line, a register of 40 gives 2.5 lines of
    // time, while `lines` below is cut to 2.
    double clocks = static_cast<double>(parts) * timing.line_clocks / layout_.exposure_parts;
    // An unused entry has a line length of 0 and never matches, since timing() refuses such lines.
    for (const SensorChip::Fine& fine : chip_.fine)
        if (fine.line_length == timing.line_clocks) clocks += fine.clocks;
    const std::uint32_t digital_gain =
        places.digital_gain ? get(places.digital_gain) : layout_.unit_digital_gain;
    return {.lines = parts / layout_.exposure_parts,
            .seconds = clocks * timing.clock_seconds,
            .analog_gain = layout_.analog_gain(get(places.analog_gain)),
            .digital_gain = static_cast<double>(digital_gain) / layout_.unit_digital_gain};
}

LaneSignal ImageSensor::signal() const {
    const unsigned lanes = (get(layout_.lanes) & 7) + layout_.lanes_added;
    if (chip_.has_link()) return {lanes, get(layout_.link.rate) * link_rate_step};
    // The 10 is 64 bits wide because the product passes 32 bits from a pixel clock of about 430
    // MHz.
    if (layout_.pixel_clock) return {lanes, std::uint64_t{10} * get(layout_.pixel_clock)};
    if (layout_.usual_lane_clock != 0) {
        const std::uint64_t said = get(layout_.lane_clock);
        // The multiple has 8 fraction bits, so 256 stands for one step of 6 MHz and 384 for 9 MHz.
        return {lanes, lane_clock_step * (said != 0 ? said : layout_.usual_lane_clock) / 256};
    }
    const std::uint32_t divider = std::max(get(lane_predivider), 1u);
    return {lanes, input_clock() * get(lane_multiplier) / divider};
}

std::optional<SensorFrame> ImageSensor::programmed() const {
    const std::optional<Timing> timing = this->timing();
    if (!timing || (layout_.width && (get(layout_.width) == 0 || get(layout_.height) == 0)))
        return std::nullopt;
    const auto factor = [this](SensorLayout::Binning it) {
        return get(it.place) & it.bits ? 2u : 1u;
    };

    SensorFrame frame;
    frame.camera = camera_;
    frame.number = frames_;
    frame.array_width = chip_.array_width;
    frame.array_height = chip_.array_height;
    frame.bin_x = factor(layout_.bin_x);
    frame.bin_y = factor(layout_.bin_y);
    // The crop counts pixels after binning, so it is scaled back to the array: a start of 8 and a
    // crop of 10 with a factor of 2 give 28.
    frame.x = get(layout_.x_start) + frame.bin_x * get(layout_.crop_x);
    frame.y = get(layout_.y_start) + frame.bin_y * get(layout_.crop_y);
    frame.width = get(layout_.width);
    frame.height = get(layout_.height);
    if (!layout_.width) {
        const SensorLayout::Protection& rows = layout_.protection;
        // With 8 protecting rows on either side of a 1000 row array, the switch moves the picture
        // to row 8 and leaves 984 rows.
        const bool is_whole = !is_on(rows.off);
        frame.y = is_whole ? 0 : rows.rows_above;
        frame.width = chip_.array_width;
        frame.height = chip_.array_height - (is_whole ? 0 : rows.rows_above + rows.rows_below);
    }

    frame.pedestal = chip_.pedestal;
    frame.stuck = module.stuck;
    frame.has_global_shutter = layout_.has_global_shutter || module.has_global_shutter;
    if (frame.bin_x == 1 && frame.bin_y == 1) frame.focus_pixels = chip_.focus_pixels;
    frame.exposure = exposure_of(layout_.exposure, *timing);
    const std::uint32_t interval = get(layout_.second_interval);
    // An interval of 2 gives frames 0, 2, 4 and so on a second exposure. The test for 0 has to
    // come before the remainder, which would divide by it.
    const bool has_second = layout_.has_second.address != 0
                                ? is_on(layout_.has_second)
                                : interval != 0 && interval != 0xff && frames_ % interval == 0;
    if (has_second && get(layout_.second_lag) != 0) {
        frame.second = exposure_of(layout_.second, *timing);
        frame.second_lag = get(layout_.second_lag);
    }
    frame.pattern = pattern_of(get(pattern_mode));
    for (std::size_t colour = 0; colour < frame.solid.size(); ++colour)
        frame.solid[colour] = static_cast<std::uint16_t>(get(solid_colours[colour]) & 0x3ff);
    frame.signal = signal();

    // A frame is never too short for its exposure, or for its rows.
    const std::uint32_t lines =
        std::max({timing->frame_lines, frame.exposure.lines + layout_.margin,
                  frame.second_lag + frame.height + 1});
    frame.line_seconds = timing->line_clocks * timing->clock_seconds;
    // The longest of the three needs wins. With 3000 lines programmed, an exposure of 4000 and a
    // margin of 20, the frame lasts at least 4020 lines.
    frame.period_seconds = lines * frame.line_seconds;
    return frame;
}

bool ImageSensor::lanes_are_on() const {
    // An enable the chip hasn't got counts as on, so a chip without a link passes.
    return std::ranges::all_of(layout_.link.enables,
                               [this](Place enable) { return !enable || get(enable) != 0; });
}

bool ImageSensor::follows() const { return get(layout_.sync_mode) == layout_.sync_follower; }

/// A follower, too, has to be started before it heeds its leader's pulse.
bool ImageSensor::is_streaming() const {
    return select_ == Select::streaming && has_power() && is_open() && lanes_are_on() &&
           (!rom_ || rom_->has_booted()) && !(layout_.halt.address != 0 && is_on(layout_.halt)) &&
           !muted_;
}

// --- the cycle of frames ------------------------------------------------------------------------

/// After anything that may start or stop the stream. Standby lets the current frame end.
void ImageSensor::update() {
    if (phase_ != Phase::idle) {
        // Only the loss of the lanes breaks a frame halfway. Any other stop waits until ring() has
        // ended the frame and calls this again in the blanking.
        if (!lanes_are_on() || (phase_ != Phase::sending && !is_streaming())) halt();
        return;
    }
    // A follower stays idle here; take_sync_pulse() starts its frames.
    if (!is_streaming() || follows()) return;
    exposing_ = programmed();
    if (!exposing_) return;
    phase_ = Phase::waking;
    // The first frame can only be read out once its exposure is over: with 10 ms of exposure it
    // starts 11 ms from now.
    next_start_ = static_cast<double>(clock_.now()) +
                  (waking_seconds + exposing_->exposure.seconds) * ticks_a_second;
    clock_.set_alarm(*this, whole_ticks(next_start_));
}

// The old phase is noted first, since the port hears of a break only if a frame was under way.
// Dropping `exposing_` keeps an old exposure out of the next stream's first frame.
void ImageSensor::halt() {
    const bool was_sending = phase_ == Phase::sending;
    phase_ = Phase::idle;
    exposing_.reset();
    clock_.set_alarm(*this, Clock::never);
    if (was_sending && port_ != nullptr) port_->frame_breaks();
}

void ImageSensor::ring() {
    if (phase_ != Phase::sending) {
        // A sensor that follows doesn't start by its own clock. If no pulse came in the blanking,
        // it goes idle and takes the next one whenever it comes.
        if (follows())
            phase_ = Phase::idle;
        else
            start_frame(next_start_);
        return;
    }
    phase_ = Phase::blanking;
    // The alarm has to be set before update(), which may halt the sensor and take the alarm back.
    clock_.set_alarm(*this, frame_.next);
    if (port_ != nullptr) port_->frame_ends(frame_);
    update();
}

void ImageSensor::start_frame(double time) {
    const std::optional<SensorFrame> wanted = programmed();
    if (!wanted) return halt();
    SensorFrame frame = *wanted;
    // The exposure lags one frame behind the gains. If it goes from 1000 to 2000 lines during
    // frame 5, frame 6 still carries 1000 and frame 7 is the first with 2000. A follower's first
    // frame has nothing before it and keeps what the registers say.
    if (exposing_) {
        const auto keep_time = [](Exposure& exposure, const Exposure& begun) {
            exposure.lines = begun.lines;
            exposure.seconds = begun.seconds;
        };
        keep_time(frame.exposure, exposing_->exposure);
        if (frame.second && exposing_->second) keep_time(*frame.second, *exposing_->second);
    }
    // Keeps `wanted`, not `frame`, whose times were just replaced by the older ones. pulse_flash()
    // needs this new exposure too.
    exposing_ = wanted;

    const double readout = (frame.second_lag + frame.height) * frame.line_seconds;
    // Adds to the unrounded start, so rounding never piles up: a period of 1000.4 ticks from 0
    // gives starts at 1000, 2001 and 3001.
    next_start_ = time + frame.period_seconds * ticks_a_second;
    frame.start = whole_ticks(time);
    frame.end = whole_ticks(time + readout * ticks_a_second);
    frame.next = whole_ticks(next_start_);
    pulse_flash(frame);

    // Stored only after pulse_flash(), which reads the frame before from `frame_`, and before the
    // listener, the port and the partner are called.
    frame_ = frame;
    ++frames_;
    phase_ = Phase::sending;
    clock_.set_alarm(*this, frame_.end);
    if (listener_) listener_(frame_);
    if (port_ != nullptr) port_->frame_starts(frame_);
    if (partner_ != nullptr && get(layout_.sync_mode) == sync_leader)
        partner_->take_sync_pulse(time);
}

/// A trigger fires once, counted in lines from the start of the next frame, or from the start of
/// the exposure that begins during that frame.
void ImageSensor::pulse_flash(SensorFrame& frame) {
    // The last pulse is carried over, as it may reach into this frame.
    frame.flash_from = frame_.flash_from;
    frame.flash_until = frame_.flash_until;
    if (!flash_wanted_ || get(layout_.flash.enable) == 0) return;
    // Cleared only past the test above, so a trigger given while the flash is disabled waits for a
    // later frame.
    flash_wanted_ = false;
    const double line = frame.line_seconds * ticks_a_second;
    const double beyond = 1u << layout_.flash.bits;
    double delay = get(layout_.flash.delay) * line;
    if (get(layout_.flash.mode) == layout_.flash.from_exposure) {
        // Takes the sign from the top half of the range: with 18 bits, 262'134 lies above 131'072
        // and means 10 lines early.
        if (get(layout_.flash.delay) >= beyond / 2) delay -= beyond * line;
        // The next frame's exposure ends where that frame starts, so with a period of 33 ms and an
        // exposure of 10 ms it begins 23 ms into this one.
        delay += (frame.period_seconds - exposing_->exposure.seconds) * ticks_a_second;
    }
    frame.flash_from = whole_ticks(double(frame.start) + delay);
    frame.flash_until = frame.flash_from + whole_ticks(get(layout_.flash.width) * line);
}

/// A follower lets pulses pass until its own frame is nearly over.
void ImageSensor::take_sync_pulse(double time) {
    if (!follows() || !is_streaming() || phase_ == Phase::sending) return;
    // An eighth of the period: at 800 ticks, a pulse up to 100 ticks early is taken and an earlier
    // one passes. A leader at twice the rate thus starts a frame here with every other pulse.
    const double tolerance = frame_.period_seconds * ticks_a_second / 8;
    if (phase_ == Phase::blanking && time < next_start_ - tolerance) return;
    start_frame(time);
}

} // namespace chip
