/*
 * Runs a barometer that either measures periodically or is triggered by a timer, and publishes
 * what it measures. probe() settles the board's variant, on which everything later depends;
 * setUp() then reads the coefficients, sets the registers and starts the read script. After a
 * measurement the script fetches six bytes and signals a source, whose handler takeResults()
 * converts and publishes them. One timer serves both kinds, for mode changes or for triggers. An
 * interval of 0 means off, and the handlers look at it to see whether to go on.
 */
#include "alwayson/OSPRY/pressure/BMP284.h"

#include "alwayson/OSPRY/board/OSPRYBoard.h"
#include "alwayson/kernel/patches.h"

#include <bit>
#include <utility>

namespace bmp = bmp284_registers;
using zeph::board::Barometer;

namespace {

/// The codes are the control register, then the configuration. Only the variant has the last.
constexpr OSPRYPair periodic_rates[] = {
    {4'000'000, 0x54e0}, {2'000'000, 0x54c0}, {1'000'000, 0x54a0}, {500'000, 0x5480},
    {200'000, 0x5440},   {100'000, 0x5420},   {40'000, 0x5400},    {8000, 0x2800}};
// These codes are all 0 because the timer makes the period and the chip needs no setting for it.
constexpr OSPRYPair triggered_rates[] = {{4'000'000, 0}, {2'000'000, 0}, {1'000'000, 0},
                                         {500'000, 0},   {200'000, 0},   {100'000, 0},
                                         {40'000, 0},    {10'000, 0},    {8333, 0}};
// Without the variant the tables end at 40'000: the periodic one loses 8000, the triggered one
// 10'000 and 8333.
constexpr std::size_t usual_rates = 7;
// In microseconds, counted from the last mode change of the periodic kind.
constexpr std::uint64_t mode_change_spacing = 50'000;
/// Far longer than any measurement. A trigger that the chip hasn't heard is then repeated.
constexpr std::uint64_t longest_answer_time = 100'000;

constexpr IOSMBDevice barometer_addressing{.addressMask = bmp::read_bit - 1u,
                                           .readBits = bmp::read_bit};

// The script's completion does no more than this; reading the result is left to the source's
// handler.
void signal_source(void* source) { static_cast<RunLoopEventSource*>(source)->signal(); }

using DataBytes = std::array<std::uint8_t, 6>;

// Pressure comes first, temperature three bytes later. The bytes 12 34 56 (hex) give 0x12345 in
// the legacy layout, which drops the low four bits of the last byte, and 0x563412 in the other.
bmp::Counts counts_of(const DataBytes& bytes, bool isLegacy) {
    const auto number = [&](std::size_t at) {
        const std::uint32_t a = bytes[at], b = bytes[at + 1], c = bytes[at + 2];
        return isLegacy ? a << 12 | b << 4 | c >> 4 : a | b << 8 | c << 16;
    };
    return {number(0), number(3)};
}

} // namespace

BMP284::BMP284()
    : bus_(&OSPRY_spi_bus, barometer_addressing, zeph::board::barometer_channels.immediate,
           zeph::board::barometer_channels.script, zeph::board::barometer_pin),
      trigger_bus_(&OSPRY_spi_bus, barometer_addressing, SCMClient::no_channel,
                   zeph::board::barometer_trigger_channel) {}

// --- the start --------------------------------------------------------------------------------

OSPRYResult BMP284::probe(RunLoop*, std::uint32_t* rank) {
    constexpr std::uint8_t second_revision = 0x40;
    board_ = std::bit_cast<Barometer>(OSPRY_patch_barometer.value);
    bus_.submit(SCMClient::immediate, &OSPRY_sensor_spi);
    std::uint8_t id = 0, revision = 0;
    // The first read that fails skips the later ones, so its result is the one returned.
    OSPRYResult result = OSPRY_logged("BMP284", 114, get(bmp::device, id));
    if (result == OSPRY_OK) result = OSPRY_logged("BMP284", 117, get(bmp::version, version_));
    if (result == OSPRY_OK) result = OSPRY_logged("BMP284", 120, get(bmp::revision, revision));
    if (result == OSPRY_OK && (id != bmp::device_id || version_ != bmp::version_id)) {
        OSPRY_log(OSPRY_level::information, "BMP284", __LINE__,
                  "%s::probe -- Unknown device ID 0x%x", modelName(), id << 8 | version_);
        result = OSPRY_ERR_NO_DEVICE;
    }
    // The rank moves whether or not the chip was found: up by 10 for an active-high variant, down
    // by 10 for an active-low one. Other boards leave it alone.
    if (board_.is_variant) {
        if (result == OSPRY_OK && board_.needs_revision && revision < second_revision)
            result = OSPRY_ERR_NO_DEVICE;
        *rank = isActiveHigh() ? *rank + 10 : *rank - 10;
    }
    OSPRY_log(OSPRY_level::information, "BMP284", __LINE__, "%s device %sfound", modelName(),
              result == OSPRY_OK ? "" : "NOT ");
    if (result != OSPRY_OK) bus_.close();
    return result;
}

OSPRYResult BMP284::readCoefficients() {
    if (board_.is_variant) {
        std::array<std::uint8_t, 2> marks;
        if (const OSPRYResult result = get(bmp::revision, marks)) return result;
        // The low two bits of two neighbouring registers choose the layout. A 1 in either means
        // floating coefficients, 3 then 0 means the legacy ones, and anything else is refused. For
        // example 0x43 and 0x00 give 3 and 0, so legacy.
        const unsigned first = marks[0] & 3, second = marks[1] & 3;
        if (first == 1 || second == 1) return get(bmp::floating_coefficients, floating_);
        if (first != 3 || second != 0) return OSPRY_ERR_UNSUPPORTED;
    }
    // Filling this optional also tells takeResults() which byte order and which formula to use;
    // for floating coefficients it has to stay empty.
    return get(bmp::legacy_coefficients, legacy_.emplace());
}

OSPRYResult BMP284::initRegisters() {
    // The two mode bits are 0 in each of these values, so the chip is left asleep and a mode can
    // be added later with a plain OR.
    control_ = board_.kind == Barometer::periodic ? 0x54 : board_.is_fast ? 0x24 : 0x4c;
    const std::pair<std::uint8_t, std::uint8_t> values[] = {
        {bmp::configuration, 0},
        {bmp::control, control_},
        {bmp::latch, 1},
        {bmp::output, 1},
        {bmp::interrupts, 0},
        {bmp::pin_mode, isActiveHigh() ? bmp::active_high : bmp::active_low}};
    for (const auto& [address, value] : values)
        if (const OSPRYResult result = put(address, value)) return result;
    return OSPRY_OK;
}

OSPRYResult BMP284::setUp(RunLoop* loop) {
    if (const OSPRYResult result = readCoefficients()) return OSPRY_fail("BMP284", 229, result);
    if (const OSPRYResult result = initRegisters()) return OSPRY_fail("BMP284", 315, result);
    const bool is_periodic = board_.kind == Barometer::periodic;
    periodTable = is_periodic ? OSPRYPairs(periodic_rates) : triggered_rates;
    if (!board_.is_variant) periodTable = periodTable.first(usual_rates);
    setIdentity(version_, "Bosch", modelName(), "0");
    _kor_report_set_handler(
        &spurious_report_, {0, "Bosch_BMP284", "Spurious_ints"},
        [](void* self, std::uint32_t, std::uint64_t*) {
            return static_cast<BMP284*>(self)->spurious_;
        },
        this);

    // Kinds beyond these two get a handler as well, but setEnabled() and requestPeriodAndLatency()
    // refuse them, so the timer is never armed for them.
    is_periodic ? timer_.init<&BMP284::changeState>(this) : timer_.init<&BMP284::trigger>(this);
    results_.init<&BMP284::takeResults>(this);
    loop->addEventSource(&timer_);
    loop->addEventSource(&results_);

    // Only now does the pin have its polarity.
    bus_.submit(SCMClient::script, &OSPRY_sensor_spi);
    bus_.armPinTrigger(isActiveHigh());
    // One run sends the address of the data and reads six bytes, three for each count.
    read_steps_[0] = BusOperation::with_value(BusOperation::address_to_read, bmp::data);
    read_steps_[1] = BusOperation::reading(sizeof(DataBytes));
    bus_.startScript({read_steps_, {signal_source, &results_}, 1, 1, true});
    if (board_.kind == Barometer::triggered) loadTriggerScript(loop);
    return OSPRY_OK;
}

OSPRYResult BMP284::getProperty(std::uint32_t id, OSPRYRequest& request) {
    return id == chip_kind ? request.answerWord(board_.kind) : Pressure::getProperty(id, request);
}

std::span<const std::uint8_t> BMP284::getRegisterDumpList() const {
    static constexpr std::uint8_t addresses[] = {0x80, 0x81, 0xef, 0xef, 0xf0, 0xf1, 0xf2, 0xf3,
                                                 0xf4, 0xf5, 0xfd, 0xfe, 0xa3, 0xa4, 0xa4};
    return addresses;
}

void BMP284::printState(std::uint32_t level, OSPRYTextStream& text) {
    constexpr std::uint32_t present = 3;
    Pressure::printState(level, text);
    // Goes from the oldest stop to the latest, since the next slot to be overwritten holds the
    // oldest. A time of 0 marks a slot not used yet.
    for (std::size_t i = 0; level == present && i < stops_.size(); ++i)
        if (const auto [interval, time] = stops_[(next_stop_ + i) % stops_.size()]; time != 0)
            text.putField("triggers every ", interval)
                .putField(" until ms ", static_cast<std::uint32_t>(time / 1000))
                .endLine();
}

// --- sampling ---------------------------------------------------------------------------------

OSPRYResult BMP284::setEnabled(bool on) {
    if (board_.kind > Barometer::triggered) return OSPRY_ERR_UNSUPPORTED;
    // This only lets the chip report its data. Measuring begins when a period is requested.
    if (on) return put(bmp::interrupts, bmp::data_ready);
    if (board_.kind == Barometer::triggered) {
        // Has to come before the interval is cleared, or the record would hold 0.
        stops_[next_stop_] = {interval_, OSPRY_get_current_timestamp()};
        next_stop_ = (next_stop_ + 1) % stops_.size();
    }
    interval_ = 0;
    pending_code_.reset();
    // With no code pending, changeState() stays asleep once it gets there.
    if (board_.kind == Barometer::periodic) headFor(State::sleep);
    // A measurement that has been triggered still has to be heard of.
    if (unanswered_triggers_ != 0) return OSPRY_OK;
    // If an answer is still due, triggerAnswered() does these last two steps later. The periodic
    // kind keeps its timer, which still has to bring about the sleep.
    if (board_.kind == Barometer::triggered) timer_.cancel();
    return put(bmp::interrupts, 0);
}

// The latency is ignored. The period taken from the table, not the wanted one, is what gets
// reported back.
OSPRYResult BMP284::requestPeriodAndLatency(std::uint32_t wanted, std::uint32_t) {
    if (board_.kind > Barometer::triggered) return OSPRY_ERR_UNSUPPORTED;
    const auto [period, code] = OSPRY_table_first_at_most(periodTable, wanted);
    if (const std::uint32_t before = std::exchange(interval_, period); before != period) {
        if (board_.kind == Barometer::periodic) {
            pending_code_ = code;
            // A running chip is sent to sleep first; changeState() finds the pending code there
            // and heads for normal by itself.
            headFor(state_ == State::sleep ? State::normal : State::sleep);
        } else if (unanswered_triggers_ == 0) {
            // From off, the first trigger is due at once; otherwise the new period counts from the
            // last trigger. While an answer is due nothing is armed here, as triggerAnswered()
            // will use the new interval.
            armTimerFor(before == 0 ? 0 : triggered_at_ + period);
        }
    }
    setSampleInterval(period, 1);
    setBatchInterval(period);
    setReportInterval(period);
    return OSPRY_OK;
}

// Takes an absolute time, and one that has passed means now. The maximum keeps the unsigned
// difference from wrapping: for 1'100'000 at 1'250'000 the delay is 0.
void BMP284::armTimerFor(std::uint64_t time) {
    const std::uint64_t now = OSPRY_get_current_timestamp();
    timer_.cancel();
    timer_.arm(std::max(time, now) - now, 0);
}

void BMP284::takeResults() {
    DataBytes bytes;
    for (std::uint64_t read_at = 0;
         bus_.readResult(std::as_writable_bytes(std::span(bytes)), &read_at);) {
        // Comes before the check for empty counts, because even a spurious result ends the wait
        // and arms the next trigger.
        if (board_.kind == Barometer::triggered) triggerAnswered();
        const bmp::Counts counts = counts_of(bytes, legacy_.has_value());
        if (counts.pressure == 0 && counts.temperature == 0) {
            ++spurious_;
            continue;
        }
        const auto [pascal, celsius] =
            legacy_ ? legacy_->compensate(counts) : floating_.compensate(counts);
        publishPressure(OSPRY_ticks_to_us(read_at), pascal, celsius);
    }
    bus_.kick();
}

// --- the periodic kind: it takes a new configuration only in its sleep --------------------------

void BMP284::headFor(State target) {
    // A newer target replaces one not reached yet. If the last change was at 2'000'000 and this is
    // called at 2'010'000, the timer fires 40'000 later.
    target_ = target;
    armTimerFor(changed_at_ + mode_change_spacing);
}

void BMP284::changeState() {
    if (!target_) KOR_abort("invalid state %d", 3);
    state_ = *std::exchange(target_, std::nullopt);
    changed_at_ = OSPRY_get_current_timestamp();
    const auto set = [this](std::uint8_t address, std::uint32_t value) {
        if (put(address, value)) interval_ = 0; // so that the same one can be asked for again
    };
    if (state_ == State::sleep) {
        set(bmp::control, control_);
        set(bmp::latch, 0);
        set(bmp::latch, 1);
        // So a new rate costs a running chip at least one spacing of sleep.
        if (pending_code_) headFor(State::normal);
        return;
    }
    // The code 0x54e0 splits into control 0x54 and standby bits 0xe0. Control is written without
    // its mode only if it differs from before, and the mode follows in a write of its own, here as
    // 0x57.
    if (const auto code = std::exchange(pending_code_, std::nullopt)) {
        set(bmp::configuration, *code & bmp::standby_time);
        if (std::exchange(control_, static_cast<std::uint8_t>(*code >> 8)) != *code >> 8)
            set(bmp::control, control_);
    }
    set(bmp::control, control_ | bmp::normal);
}

// --- the triggered kind -----------------------------------------------------------------------

void BMP284::loadTriggerScript(RunLoop* loop) {
    trigger_written_.init<&BMP284::triggerWritten>(this);
    loop->addEventSource(&trigger_written_);
    // For example 0x4c becomes 0x4d: one measurement, with the other settings unchanged.
    forced_control_ = control_ | bmp::forced;
    trigger_steps_[0] = BusOperation::with_value(BusOperation::address_to_write, bmp::control);
    trigger_steps_[1] = BusOperation::writing(OSPRY_bytes_of(forced_control_));
    trigger_bus_.submit(SCMClient::script, &OSPRY_sensor_spi);
    armTriggerScript();
}

/// Also ends a run that hangs, and drops a trigger that still waits for the bus.
void BMP284::armTriggerScript() {
    trigger_bus_.startScript({trigger_steps_, {signal_source, &trigger_written_}});
    // A signal left by the run just ended must not be taken for one from the new run.
    trigger_written_.clearPending();
}

// The timer calls this when a measurement is due, and also when an answer hasn't come in time.
void BMP284::trigger() {
    if (interval_ == 0) return triggerAnswered(); // the last answer is lost, and no more are wanted
    // The block takes a second trigger only when the first one's run has begun.
    if (unanswered_triggers_++ != 0) armTriggerScript();
    triggered_at_ = OSPRY_get_current_timestamp();
    trigger_bus_.trigger();
    // Until the answer comes the timer guards against its loss; triggerAnswered() then arms it for
    // the next period instead.
    armTimerFor(triggered_at_ + longest_answer_time);
}

/// A run that has failed leaves no result.
void BMP284::triggerWritten() {
    // The script only writes, so there are no bytes to fetch, just whether it succeeded.
    const bool is_written = trigger_bus_.readResult({});
    trigger_bus_.kick();
    failed_triggers_ = is_written ? 0 : failed_triggers_ + 1;
    if (is_written) return;
    // One failure is passed over; a second in a row stops the firmware.
    if (failed_triggers_ > 1) KOR_abort("K2-Bosch control channel write failures \n");
    // No measurement will follow, so the wait ends here and the next trigger keeps to the
    // interval.
    triggerAnswered();
}

void BMP284::triggerAnswered() {
    // Exactly one trigger for each answer is normal. Two triggers before an answer log 1, and an
    // answer without a trigger logs -1.
    if (const std::uint32_t count = std::exchange(unanswered_triggers_, 0); count != 1)
        OSPRY_log(OSPRY_level::information, "BMP284", __LINE__,
                  "Additional/Missed callback _trigger_ref_count = %d, _fm_currTriggerTs = %llu",
                  static_cast<int>(count) - 1, static_cast<unsigned long long>(triggered_at_));
    // Counting from the trigger keeps the measuring time out of the period: triggered at 1'000'000
    // and answered at 1'020'000, an interval of 40'000 leaves a delay of 20'000.
    if (interval_ != 0) return armTimerFor(triggered_at_ + interval_);
    // Sampling was switched off during the wait, and this finishes what setEnabled() left open.
    timer_.cancel();
    put(bmp::interrupts, 0);
}
