/*
 * Runs a time-of-flight chip through chains of register transfers in which the first failure stops
 * the rest. Bringing it up reads the NVM once, loads maps and trim, weighs the channels and writes
 * the working setup; later power-ups reuse what was read. A scan is started with the interrupt
 * armed and finished by turning raw counts into distance and rates, using the settings and the
 * oscillator's scale then in force. Calibration of delay and oscillator borrows the chip between
 * scans and puts it back afterwards. Failures there and in scans are counted in the shared error
 * record.
 */
#include "alwayson/proximity/VL62L0.h"

#include "alwayson/proximity/log.h"
#include "arch/big_endian.h"

#include <cmath>
#include <utility>

namespace {

namespace tof = vl62l0;

} // namespace

// --- sequences --------------------------------------------------------------------------------

VL62L0::Sequence& VL62L0::Sequence::write(std::uint8_t first, OSPRYBytes data) {
    // After a failure nothing more reaches the bus, so callers can chain steps and look at the
    // result once.
    if (result == OSPRY_OK) result = bus_.write(first, data);
    return *this;
}

VL62L0::Sequence& VL62L0::Sequence::write(std::initializer_list<Step> steps) {
    for (const Step& step : steps)
        if (write(step.number, OSPRY_bytes_of(step.value)).result == OSPRY_OK && step.pause != 0)
            OSPRY_delay_us(step.pause);
    return *this;
}

VL62L0::Sequence& VL62L0::Sequence::read(std::uint8_t first, std::span<std::byte> data) {
    if (result == OSPRY_OK) result = bus_.read(first, data);
    return *this;
}

// Registers that stand as numbers here have no known meaning: the values are their maker's.

VL62L0::Sequence& VL62L0::Sequence::reset() {
    // Leaves the oscillator running for the NVM steps that init and powerUp chain on; configure
    // turns it off again.
    return write({{tof::soft_reset, 1},
                  {tof::soft_reset, 0},
                  {tof::interface, 24},
                  {13, 12},
                  {tof::gain_latch, 4},
                  {tof::operating_mode, tof::normal_mode},
                  {117, 0},
                  {193, 0}})
        .oscillator(true);
}

VL62L0::Sequence& VL62L0::Sequence::oscillator(bool on) {
    if (!on) return write({{tof::oscillator, tof::oscillator_off}, {197, 0}, {12, 0}, {20, 0}});
    return write({{tof::command, 0},
                  {20, 1},
                  {12, 14},
                  {197, 1, 17},
                  {tof::oscillator, tof::oscillator_on, 75}});
}

// Closing undoes the steps of opening in reverse order. Callers have the oscillator on before they
// open it.
VL62L0::Sequence& VL62L0::Sequence::nvm(bool on) {
    if (on)
        return write(
            {{tof::sequencer, tof::open_nvm}, {tof::nvm_power, 1, 50}, {tof::nvm_clock, 1}});
    return write({{tof::nvm_clock, 0}, {tof::nvm_power, 0}, {tof::sequencer, tof::run_normally}});
}

/// Whole words, into their places.
VL62L0::Sequence& VL62L0::Sequence::readNvm(std::size_t first, std::size_t end,
                                            VL62L0Nvm::Image& image) {
    // Bytes 6 to 18, for instance, take words 1 to 4 and so fill bytes 4 to 19 of the image.
    // Neighbours in a shared word are overwritten too, and the image must reach to the end of the
    // last word.
    for (auto word = static_cast<std::uint8_t>(first / 4); word * 4u < end; ++word)
        write({{tof::nvm_address, word}, {tof::nvm_strobe, 0}, {tof::nvm_strobe, 1}})
            .read(tof::nvm_data, OSPRY_room_of(image).subspan(word * 4, 4));
    return *this;
}

VL62L0::Sequence& VL62L0::Sequence::standby() {
    return write({{2, 2}, {7, 1}, {8, 1}, {tof::weigh, 1}, {19, 0}, {197, 1}});
}

// The chip takes the step relative to the NVM's base step, while delay_step_ is absolute: callers
// subtract the base first. The second byte goes along in the same transfer.
VL62L0::Sequence& VL62L0::Sequence::delayStep(std::uint8_t aboveBase) {
    return write(tof::delay_step, OSPRY_bytes_of(std::array{aboveBase, tof::measure_delay}));
}

// --- power ------------------------------------------------------------------------------------

bool VL62L0::isFound() {
    std::uint8_t identity = 0, revision = 0;
    sequence()
        .write({{tof::interface, 24}})
        .read(tof::identity, OSPRY_room_of(identity))
        .read(tof::revision, OSPRY_room_of(revision));
    const bool found = identity == tof::identity_value && revision >= tof::oldest_revision;
    QUENTI_LOG(information, "%s device %sfound.", "VL62L0", found ? "" : "NOT ");
    return found;
}

// The order matters: load writes the trim of oscillator_, which comes from the parsed NVM, and
// configure derives its timing from the same oscillator and reads the status that load has stored.
OSPRYResult VL62L0::init() {
    if (!isFound()) return OSPRY_ERR_NO_DEVICE;
    VL62L0Nvm::Image image{};
    if (const OSPRYResult result =
            sequence().reset().nvm(true).readNvm(0, image.size(), image).nvm(false).result)
        return result;
    const std::uint8_t* const id = &image[tof::nvm::identification];
    QUENTI_LOG(information, "rev ctrl: %x %x %x %x", id[0], id[1], id[2], id[3]);
    nvm_ = VL62L0Nvm::parse(image);
    oscillator_ = nvm_.oscillator[channel_];
    settings_.channelMap = nvm_.defaultMap;
    if (const OSPRYResult result = load()) return result;
    if (const OSPRYResult result = weighChannels()) return result;
    return configure();
}

/// Gives the chip its maps and its trim, and lets it test itself.
OSPRYResult VL62L0::load() {
    const OSPRYBytes enabled = OSPRY_bytes_of(nvm_.enabledMap);
    std::uint8_t status[2] = {};
    Sequence steps = sequence();
    steps.write(tof::enabled_first, enabled.first(6))
        .write(tof::enabled_middle, enabled.subspan(6, 6))
        .write(tof::enabled_last, enabled.last(6))
        .write(tof::channel_map, OSPRY_bytes_of(nvm_.defaultMap))
        .write({{tof::trim, oscillator_.trim},
                {15, 144},
                {53, 7},
                {tof::sequencer, tof::run_validation, 750}})
        .read(tof::interrupt_status, OSPRY_room_of(status));
    // Kept for configure, which looks in it for whether the chip keeps its delay.
    status_ = status[0];
    // The test counts as failed only when both bytes carry the bit. A bus failure shows up in the
    // result below instead, as the sequence holds on to it.
    if (status[0] & status[1] & tof::validation_failed) return OSPRY_ERR_DEVICE;
    return steps.write({{tof::sequencer, tof::run_normally}}).result;
}

// Lets one group of two channels through at a time and takes the sum of their two readings as the
// group's weight, scaled down for the attenuated groups. This leaves the gain mask on the last
// group; configure opens it to 255 again.
OSPRYResult VL62L0::weighChannels() {
    Sequence steps = sequence();
    for (std::size_t group = 0; group < tof::channel_groups; ++group) {
        std::uint8_t channels[2] = {};
        steps
            .write({{tof::gain_mask, static_cast<std::uint8_t>(1 << group)},
                    {tof::gain_latch, 0},
                    {tof::weigh, 1, 5},
                    {tof::weigh, 0}})
            .read(tof::channel_weight, OSPRY_room_of(channels));
        weights_.groups[group] = static_cast<float>(channels[0] + channels[1]) *
                                 (group < ChannelWeights::full_groups ? 1 : tof::attenuated_weight);
    }
    return steps.result;
}

OSPRYResult VL62L0::configure() {
    constexpr std::uint8_t pulse_shape[] = {0x09, 0x82};
    // Makes the next apply write every setting, because the chip no longer has those that
    // settings_ names.
    holds_settings_ = false;
    settings_.timing = defaultTiming();
    Sequence steps = sequence();
    steps.oscillator(false)
        .write({{tof::gain_mask, 255}})
        .standby()
        .write({{14, 11}, {6, 5}, {36, 3}, {37, 3}, {196, 69}, {24, 3}, {23, 62}})
        .write({{93, 2}, {94, 5}, {95, 1}, {96, 5}, {97, 5}, {98, 2}, {99, 2}})
        .write(107, OSPRY_bytes_of(pulse_shape))
        .write(104, OSPRY_bytes_of(pulse_shape))
        .write(tof::timing, OSPRY_bytes_of(settings_.timing))
        .write({{100, 12}});
    // A step found by an earlier recalibration survives only if the chip says that it keeps its
    // delay. Otherwise the search starts over from the NVM's step, which then has to be written to
    // the chip as well.
    if (!(status_ & tof::keeps_delay) || delay_step_ == 0) delay_step_ = initialDelayStep();
    if (!(status_ & tof::keeps_delay)) steps.delayStep(delay_step_ - nvm_.baseStep);
    powered_ = steps.result == OSPRY_OK;
    return steps.result;
}

// Tries until the chip answers with its identity, a millisecond apart. The NVM is opened and
// closed without being read, since nvm_ and the weights still hold from init, which must have run
// before. The selected channel and its trim stay too: load writes them back.
OSPRYResult VL62L0::powerUp() {
    constexpr int attempts = 29;
    std::uint8_t identity = 0;
    for (int attempt = 0; attempt < attempts && identity != tof::identity_value; ++attempt) {
        sequence()
            .write({{tof::power_switch, tof::power_on, 70}, {tof::interface, 24}})
            .read(tof::identity, OSPRY_room_of(identity));
        OSPRY_delay_us(1000);
    }
    if (identity != tof::identity_value) return OSPRY_ERR_NO_DEVICE;
    if (const OSPRYResult result = sequence().reset().nvm(true).nvm(false).result) return result;
    if (const OSPRYResult result = load()) return result;
    return configure();
}

// The driver counts as unpowered from the start, even if all three attempts fail. The command
// write has a sequence of its own, so that its failure can't keep the power switch from being
// written.
OSPRYResult VL62L0::powerDown() {
    constexpr int attempts = 3;
    powered_ = false;
    sequence().write({{tof::command, 0}});
    for (int attempt = 1;; ++attempt) {
        const OSPRYResult result = sequence().write({{tof::power_switch, tof::power_off}}).result;
        OSPRY_delay_us(1000);
        if (result == OSPRY_OK || attempt == attempts) return result;
    }
}

OSPRYResult VL62L0::readSerialNumber(VL62L0Nvm::SerialNumber& serial) {
    constexpr std::size_t first = tof::nvm::serial_number, size = 13;
    // Fresh bytes go into a copy, so a failed read can't spoil nvm_. The serial number is then
    // parsed from whatever the copy holds, and is worth something only if the result is OSPRY_OK.
    VL62L0Nvm::Image image = nvm_.image;
    const OSPRYResult result =
        sequence().oscillator(true).nvm(true).readNvm(first, first + size, image).result;
    serial = VL62L0Nvm::parse(image).serialNumber;
    // Scans would go wrong in what mode a failure leaves behind: each step is tried.
    for (const OSPRYResult end : {sequence().nvm(false).result, sequence().oscillator(false).result,
                                  sequence().standby().result})
        if (end != OSPRY_OK) errors_.count(zeph::proximity::write_errors);
    return result;
}

bool VL62L0::isProtected(std::size_t number) {
    // A placeholder: those that reach the NVM, the power, the oscillator or the emitter's drive.
    constexpr std::uint8_t numbers[] = {5,  9,  12,  15,  17,  20,  38, 39,
                                        46, 53, 104, 105, 107, 108, 254};
    // A number above 255 is judged by the register it wraps round to: 309 counts as 53.
    return std::ranges::count(numbers, number % 256) != 0;
}

// --- settings ---------------------------------------------------------------------------------

void VL62L0::apply(const Settings& wanted) {
    // The wanted settings become the current ones even if a write fails below. holds_settings_
    // then turns false, and the next call writes them all rather than the differences. The gain
    // mask isn't written here: startScan sends it with each scan.
    const Settings before = std::exchange(settings_, wanted);
    const auto differs = [&](auto field) {
        return !holds_settings_ || before.*field != wanted.*field;
    };
    Sequence steps = sequence();
    if (differs(&Settings::channelMap))
        steps.write(tof::channel_map, OSPRY_bytes_of(wanted.channelMap));
    if (differs(&Settings::shortIntegration))
        steps.write({{tof::integration,
                      wanted.shortIntegration ? tof::short_integration : tof::long_integration}});
    if (differs(&Settings::window)) {
        // Without a window, the last two go back to their usual values. The others are
        // placeholders.
        const auto size = static_cast<std::uint8_t>(wanted.window);
        const auto edge = static_cast<std::uint8_t>(wanted.window >> 8);
        // A window of 0x0120 gives 32, 1 and 6; a window of 0 gives 0, 3 and 5.
        steps.write({{tof::window_low, size},
                     {tof::window_high, edge != 0 ? edge : std::uint8_t{3}},
                     {tof::window_shape, static_cast<std::uint8_t>(5 + (size != 0))}});
    }
    if (differs(&Settings::timing)) steps.write(tof::timing, OSPRY_bytes_of(wanted.timing));
    holds_settings_ = steps.result == OSPRY_OK;
    if (!holds_settings_) errors_.count(zeph::proximity::write_errors);
}

// Starts from the channel's NVM values. What trimOscillator found for the channel before is
// dropped, as it lives only in oscillator_. The number must be an index into the NVM's oscillator
// table.
void VL62L0::selectChannel(std::uint8_t number) {
    channel_ = number;
    oscillator_ = nvm_.oscillator[number];
    if (sequence().write({{tof::trim, oscillator_.trim}}).result != OSPRY_OK)
        errors_.count(zeph::proximity::write_errors);
}

// Microseconds for one cycle, in which each pulse, lit or ambient, takes six units of the
// oscillator's scale.
float VL62L0::cycleTime(bool isShort) const {
    const auto [pulses, ambient_pulses] = tof::Integration::of(isShort);
    return oscillator_.scale() * 6 * static_cast<float>(pulses + ambient_pulses);
}

// Reckons with the long integration whatever the settings say. If 401.7 cycles fit into the 10,000
// microseconds, the second byte is 400.7 / 4, cut to 100. Cutting keeps the scan within the limit.
VL62L0::Timing VL62L0::defaultTiming() const {
    const auto [pulses, ambient_pulses] = tof::Integration::of(false);
    const float cycles = 10'000 * oscillator_.megahertz * 64 / (6 * (pulses + ambient_pulses));
    return {2, static_cast<std::uint8_t>((cycles - 1) / 4)};
}

// The added one matches finishScan, which also counts one cycle more than the number it reads.
std::uint64_t VL62L0::scanDuration() const {
    return static_cast<std::uint64_t>(cycleTime(settings_.shortIntegration) *
                                      static_cast<float>(settings_.timing.value() + 1));
}

// --- the delay --------------------------------------------------------------------------------

std::uint8_t VL62L0::initialDelayStep() const { return nvm_.baseStep + nvm_.stepCount; }

/// The lowest step whose count reaches the target, as far as ten moves get.
std::uint8_t VL62L0::findDelayStep(Sequence& steps) {
    constexpr int most_moves = 10;
    const std::uint8_t base = nvm_.baseStep;
    // Starts from the last known step, but at least one above the base, so that there is room for
    // a move down.
    std::uint8_t step = std::max<int>(std::min(delay_step_, tof::last_delay_step), base + 1);
    // Sets the step, waits for the measurement and reads its count. Once a transfer has failed,
    // this returns 0 without waiting, and the caller throws the step away.
    const auto count = [&] {
        std::uint8_t bytes[4] = {};
        if (steps.delayStep(step - base).result == OSPRY_OK) OSPRY_delay_us(1037);
        steps.read(tof::delay_count, OSPRY_room_of(bytes));
        return arch::big_endian(bytes);
    };

    const std::uint32_t first = count();
    if (first == tof::delay_target || first == tof::delay_overflow) return step;
    for (int moves = 0; moves < most_moves; ++moves) {
        // The first count alone decides the direction. Going down from 45 with 44 still over the
        // target and 43 under it gives 44; going up from 40 with 41 under and 42 over gives 42.
        // After a move down the chip is left one step below the answer, which recalibrateTiming
        // then writes.
        if (first > tof::delay_target) {
            if (step == base) break;
            if (--step; count() <= tof::delay_target) return step + 1;
        } else {
            if (step >= tof::last_delay_step) break;
            if (++step; count() >= tof::delay_target) break;
        }
    }
    return step;
}

// Measures under a short timing of its own, so the scan's timing has to come back afterwards. The
// old step stays in use if any transfer of the search failed.
void VL62L0::recalibrateTiming() {
    Sequence steps = sequence();
    steps.write(tof::timing, OSPRY_bytes_of(Timing{0, 0x15}));
    if (const std::uint8_t found = findDelayStep(steps); steps.result == OSPRY_OK)
        delay_step_ = found;

    std::uint8_t cleared = 0;
    // A fresh sequence, because the first one would skip these steps after a failure. Reading the
    // status clears what the measurement left there, and a local variable takes it so that status_
    // still tells of the last scan.
    Sequence ending = sequence();
    ending.write(tof::timing, OSPRY_bytes_of(settings_.timing))
        .read(tof::interrupt_status, OSPRY_room_of(cleared))
        .delayStep(delay_step_ - nvm_.baseStep);
    // Can only take the flag away: a success here says nothing of settings that failed earlier.
    holds_settings_ &= ending.result == OSPRY_OK;
    if (steps.result != OSPRY_OK || ending.result != OSPRY_OK)
        errors_.count(zeph::proximity::recalibration_errors);
}

// --- the oscillator ---------------------------------------------------------------------------

/// In megahertz; 0 after a failure.
float VL62L0::measureFrequency() {
    if (const OSPRYResult result = bus.takePin()) {
        QUENTI_LOG(error, "Configuring GPIO on SOC for oscillator trim returned error 0x%X",
                   result);
        return 0;
    }
    // Has the chip count its own cycles during a pulse whose length the host knows. 4,000 cycles
    // in 0.001 s make 4 MHz. Early returns leave pin, mode and oscillator as they are, for
    // trimOscillator to put back.
    Sequence steps = sequence();
    if (const OSPRYResult result = steps.oscillator(true).result) {
        QUENTI_LOG(error, "Enabling Oscillator returned error 0x%X", result);
        return 0;
    }
    steps.write({{tof::pulse_route_a, 1},
                 {tof::pulse_route_b, 1, 110},
                 {tof::operating_mode, tof::pulse_mode},
                 {tof::pulse_enable, tof::count_pulse}});
    if (const OSPRYResult result = bus.startPulse()) {
        QUENTI_LOG(error, "Generation of Pulse returned error: 0x%X", result);
        return 0;
    }
    OSPRY_delay_us(1100);

    const float seconds = bus.pulseLength();
    std::uint8_t bytes[2] = {};
    steps.read(tof::pulse_count, OSPRY_room_of(bytes));
    // Stays 0 if a transfer above failed, which the check below then reports.
    const std::uint32_t cycles = arch::big_endian(bytes);
    if (cycles != 0 && seconds != 0) return static_cast<float>(cycles) / seconds / 1e6f;
    QUENTI_LOG(error,
               "Quenti oscillator trim attempted and failed! Invalid number of clock cycles");
    return 0;
}

void VL62L0::trimTo(float megahertz) {
    // Each step of trim shifts the frequency by the fraction trim_step, and a lower trim is
    // faster. The tolerance is wider than half a step, so that a correction doesn't overshoot into
    // the other loop. Were a step 1 % and the target 4 MHz, 3.94 would lie below 3.97; one step
    // down makes it 3.9794, which is near enough.
    const float target = oscillator_.megahertz, tolerance = 0.75f * tof::trim_step * target;
    std::uint8_t trim = oscillator_.trim;
    for (; megahertz < target - tolerance && trim > 0; --trim)
        megahertz *= 1 + tof::trim_step;
    for (; megahertz > target + tolerance && trim < tof::last_trim; ++trim)
        megahertz *= 1 - tof::trim_step;
    // If the chip didn't take the new trim, the old trim and ratio stay in force, so the scale
    // isn't changed for a trim that was never set.
    if (trim != oscillator_.trim && sequence().write({{tof::trim, trim}}).result != OSPRY_OK)
        return errors_.count(zeph::proximity::write_errors);
    oscillator_.trim = trim;
    // Makes up for what whole steps can't reach. The frequency is the predicted one, not measured
    // again: 4 / 3.9794 stretches the period by about 0.5 %.
    oscillator_.periodRatio = target / megahertz;
}

void VL62L0::trimOscillator() {
    if (const float megahertz = measureFrequency(); megahertz != 0) {
        trimTo(megahertz);
    } else {
        errors_.count(zeph::proximity::trim_errors);
        errors_.set(zeph::proximity::error_flag::trim);
    }
    // As after reading the serial number.
    const OSPRYResult normal =
        sequence().write({{tof::pulse_enable, 0}, {tof::operating_mode, tof::normal_mode}}).result;
    // Comes after the write that ends the pulse mode, and also when measuring failed at any point.
    bus.releasePin();
    for (const OSPRYResult end :
         {normal, sequence().write({{tof::pulse_route_a, 0}, {tof::pulse_route_b, 0}}).result,
          sequence().oscillator(false).result, sequence().standby().result})
        if (end != OSPRY_OK) errors_.count(zeph::proximity::write_errors);
}

// --- scans ------------------------------------------------------------------------------------

/// The pin stays low until the status has been read.
OSPRYResult VL62L0::dropResult() {
    const OSPRYResult result = bus.read(tof::interrupt_status, OSPRY_room_of(status_));
    // A failed read leaves the flag set, and startScan tries again before the next scan.
    has_old_result_ = result != OSPRY_OK;
    return result;
}

OSPRYResult VL62L0::startScan() {
    // An old result would pass for this scan's as soon as the interrupt is enabled.
    if (const OSPRYResult result = has_old_result_ ? dropResult() : OSPRY_OK) {
        errors_.count(zeph::proximity::read_errors);
        return result;
    }
    // Armed before the start is written, so that the end of even a quick scan isn't missed.
    bus.enableInterrupt();
    // Mask and start go out in one transfer, the mask first, so the scan begins with the wanted
    // groups.
    const std::uint8_t start[] = {settings_.gainMask, tof::start_scan};
    const OSPRYResult result = bus.write(tof::gain_mask, OSPRY_bytes_of(start));
    if (result == OSPRY_OK) return result;
    bus.disableInterrupt();
    errors_.count(zeph::proximity::write_errors);
    return result;
}

// Relies on the integration and the oscillator being those the scan began with: neither apply nor
// a trim may come between startScan and this. On failure it returns a measurement with isValid
// false.
VL62L0::Measurement VL62L0::finishScan() {
    bus.disableInterrupt();
    Measurement scan;
    VL62L0Bus::Completion read{};
    if (!bus.readCompletion(read, scan.finishedAt)) {
        QUENTI_LOG(error, "ReadOne failure");
        errors_.count(zeph::proximity::read_errors);
        // The result may still be waiting in the chip, and would hold the pin low into the next
        // scan.
        dropResult();
        return scan;
    }
    status_ = read.status;
    if (!(status_ & tof::has_results)) {
        QUENTI_LOG(error, "Bad condition");
        errors_.count(zeph::proximity::bad_conditions);
        return scan;
    }

    const std::span<const std::uint8_t> bytes = read.results;
    // Six counts of four bytes fill bytes 0 to 23; the number of cycles follows in three. Bytes 00
    // 01 90 there mean 400, hence 401 cycles, so the divisions below never meet zero cycles.
    for (std::size_t i = 0; i < scan.counts.size(); ++i)
        scan.counts[i] = arch::big_endian(bytes.subspan(4 * i, 4));
    const auto cycles = static_cast<float>(arch::big_endian(bytes.subspan(24, 3)) + 1);
    const auto [pulses, ambient_pulses] = tof::Integration::of(settings_.shortIntegration);
    const float scale = oscillator_.scale(), lit = static_cast<float>(pulses) * cycles;
    const auto count = [&](std::size_t i) { return static_cast<float>(scan.counts[i]); };

    scan.wholeChannels = read.whole_channels;
    scan.attenuatedChannels = read.attenuated_channels;
    scan.weight = read.whole_channels + tof::attenuated_weight * read.attenuated_channels;
    scan.isValid = scan.weight > 0;
    // Both counts are sums over all lit pulses, so their difference is divided by those. It is
    // taken in 64 bits because it can be negative: 100 less 150 must give -50 and not wrap. Half
    // of the light's way is the distance.
    scan.distance = scale * static_cast<float>(std::int64_t{scan.counts[0]} - scan.counts[3]) /
                    lit * tof::light_speed / 2;
    scan.signal = count(1) / (scale * 6 * lit);
    // Ambient light is collected for four units of scale in each ambient pulse, against six in a
    // lit one, and has its own number of pulses.
    scan.ambient = count(2) / (scale * 4 * static_cast<float>(ambient_pulses) * cycles);
    scan.reference = count(4) / (scale * 6 * lit);
    scan.referencePhase = count(3) / lit;
    // From the cycles that the chip really ran, where scanDuration goes by the settings.
    scan.duration = cycleTime(settings_.shortIntegration) * cycles;
    return scan;
}
