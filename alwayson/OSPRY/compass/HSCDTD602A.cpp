/*
 * Drives the magnetometer that gathers packets in its FIFO. requestPeriodAndLatency() turns the
 * latency into a watermark, and armScript() sets up a read of just that many packets. drainFifo()
 * gives each packet its time, and isUsable() and isSpike() decide which go on to takeSample(). The
 * watermark, the length of the read and the rate code must agree with what is in the FIFO, so a
 * change of watermark or rate stops the script, flushes the FIFO and arms the script again.
 */
#include "alwayson/OSPRY/compass/HSCDTD602A.h"

#include "arch/saturate.h"

#include <cmath>
#include <utility>

namespace d602 = hscdt_registers::d602;

HSCDTD602A::HSCDTD602A()
    : AlpsCompass({"HSCDTD602A", zeph::board::compass_602_channels, zeph::board::compass_pin, false,
                   true}) {}

OSPRYResult HSCDTD602A::probe(RunLoop*, std::uint32_t*) {
    configureBus();
    std::uint8_t maker = 0;
    get(d602::device, identity); // the first access only selects the chip's SPI interface
    // The result of the first access is ignored; from here on a failure ends the sequence and goes
    // to endProbe().
    OSPRYResult result = get(d602::device, identity);
    if (result == OSPRY_OK) result = get(d602::maker, maker);
    if (result == OSPRY_OK) result = get(d602::revision, revision_);
    // Either id is enough for the chip to count as known.
    return endProbe(result, identity == d602::device_id || maker == d602::maker_id);
}

OSPRYResult HSCDTD602A::setUp(RunLoop* loop) {
    static constexpr OSPRYPair periods[] = {{100'000, 3}, {20'000, 2}, {10'000, 1}, {5000, 0}};
    // In the order of the enum Counter, since name and counter are paired by index.
    static constexpr const char* counter_names[counter_count] = {
        "Mismatch_ODR_Packet_Count", "Invalid_Packet_Count", "Sample_Value_Jump",
        "Jump_Max_AxisVal",          "Rsvd_Bad_Bytes",       "Sample_Spikes"};
    OSPRYResult result = readFactoryMatrix(d602::cross_axis);
    if (result == OSPRY_OK) result = put(d602::pin_mode, 7);
    if (result == OSPRY_OK) result = put(d602::interrupts, 4);
    if (result == OSPRY_OK) result = put(d602::fifo_control, watermark_ | d602::fifo_enable);
    if (result == OSPRY_OK) result = setMode(0x20);
    if (result == OSPRY_OK) result = put(d602::fifo_control, watermark_ | d602::fifo_enable);
    if (result != OSPRY_OK) return OSPRY_fail("HSCDTD602A_scm", 71, result);

    // Needs the revision that probe() has read.
    if (d602::is_fine(revision_)) sensitivity = hscdt_registers::fine_sensitivity;
    periodTable = periods;
    setIdentity(identity, "ALPS", model.name, "0");
    const auto read = [](void* counter, std::uint32_t, std::uint64_t*) {
        return *static_cast<const std::uint64_t*>(counter);
    };
    for (std::size_t i = 0; i < counter_count; ++i)
        _kor_report_set_handler(&reports_[i], {0, model.name, counter_names[i]}, read,
                                &counters_[i]);
    results.init<&HSCDTD602A::drainFifo>(this);
    loop->addEventSource(&results);
    // The script can be armed before the chip measures, as the pin sets it off.
    armScript();
    return OSPRY_OK;
}

std::span<const std::uint8_t> HSCDTD602A::getRegisterDumpList() const {
    static constexpr std::uint8_t addresses[] = {0x00, 0x01, 0x02, 0x11, 0x14, 0x15, 0x16,
                                                 0x17, 0x1d, 0x25, 0x26, 0x28, 0x2c, 0x2d};
    return addresses;
}

// --- settings ---------------------------------------------------------------------------------

OSPRYResult HSCDTD602A::setMode(std::uint32_t mode) {
    const OSPRYResult result = put(d602::mode, mode);
    if (result == OSPRY_OK) mode_ = static_cast<std::uint8_t>(mode); // or it couldn't be asked for
    return result;
}

OSPRYResult HSCDTD602A::flushFifo() {
    // The first packet after a flush doesn't follow on the last one seen, so isSpike() mustn't
    // compare the two.
    previous_.reset();
    const std::uint32_t control = watermark_ | d602::fifo_enable;
    if (const OSPRYResult result = put(d602::fifo_control, control | d602::fifo_flush))
        return result;
    // Takes the flush bit back and leaves the FIFO enabled with its watermark.
    return put(d602::fifo_control, control);
}

OSPRYResult HSCDTD602A::setEnabled(bool on) {
    // The FIFO is enabled before measuring begins. On the way off the order is reversed: the mode
    // goes first and the flush last, so that no old packets are left for the next start.
    OSPRYResult result = on ? put(d602::fifo_control, watermark_ | d602::fifo_enable) : OSPRY_OK;
    if (result == OSPRY_OK)
        result = setMode((mode_ & 0xf0) | (on ? d602::low_noise | rate_code_ : 0));
    return result != OSPRY_OK || on ? result : flushFifo();
}

OSPRYResult HSCDTD602A::requestPeriodAndLatency(std::uint32_t wanted, std::uint32_t latency) {
    const auto [period, code] = OSPRY_table_first_at_most(periodTable, wanted);
    const bool saves_power = powerModeRequest() != 0 && powerModeRequest() != 2;
    // On leaving low noise for low power the hold-off lasts three and a half periods: 35'000 for a
    // period of 10'000.
    if (saves_power && (mode_ & d602::low_noise))
        holdOffTime = OSPRY_get_current_timestamp() + 3 * period + period / 2;
    // The upper four bits stay as setUp() wrote them; power mode and rate are put together anew.
    const std::uint32_t mode =
        (mode_ & 0xf0) | (saves_power ? d602::low_power : d602::low_noise) | code;
    // A failure returns before the rate code and the watermark change, so the same request can be
    // made again.
    if (mode != mode_)
        if (const OSPRYResult result = setMode(mode)) return result;
    // isUsable() checks packets against this code, so it changes only once the chip has the new
    // rate.
    const bool has_new_rate = std::exchange(rate_code_, static_cast<std::uint8_t>(code)) != code;
    setSampleInterval(period, 1);

    // No latency asks for the fullest batch, 48. Otherwise 100'000 at a period of 20'000 gives 5
    // packets, 3000 at 5000 gives 0 and is raised to 1, and 1'000'000 at 5000 gives 200 and is cut
    // to 48.
    const std::uint32_t watermark =
        latency == 0 ? most_packets : std::clamp(latency / period, 1u, most_packets);
    // Stored before the flush, because flushFifo() writes watermark_ to the chip.
    const std::uint32_t before = std::exchange(watermark_, watermark);
    // Packets of the rate before would get the wrong times.
    if (before != watermark || has_new_rate) {
        bus.stop();
        const OSPRYResult result = flushFifo();
        if (result != OSPRY_OK) watermark_ = before; // so that it can be asked for again
        // Runs after a failed flush too, as the script has been stopped. By then watermark_ is
        // back at its old value, and the length of the read follows it.
        armScript();
        if (result != OSPRY_OK) return result;
    }
    setBatchInterval(watermark * period);
    setReportInterval(watermark * period);
    return OSPRY_OK;
}

// --- packets ----------------------------------------------------------------------------------

void HSCDTD602A::armScript() {
    constexpr std::uint32_t batch_count = 8;
    read_steps[0] = BusOperation::with_value(BusOperation::address_to_read, d602::fifo_data);
    read_steps[1] = BusOperation::reading(static_cast<std::uint16_t>(watermark_ * sizeof(Packet)));
    // The fewer packets a read has, the larger the fourth argument: 8 at a watermark of 1, 2 at 4,
    // and never less than 1, as at 48.
    bus.startScript({read_steps, signalResults(), 1, std::max(batch_count / watermark_, 1u), true});
}

void HSCDTD602A::drainFifo() {
    // Room for the highest watermark that requestPeriodAndLatency() allows.
    Packet packets[most_packets];
    for (std::uint64_t read_at = 0;
         bus.readResult(std::as_writable_bytes(std::span(packets)), &read_at);) {
        // A client may change the settings meanwhile.
        const std::uint64_t last = OSPRY_ticks_to_us(read_at), period = samplePeriod();
        const std::size_t count = read_steps[1].length / sizeof(Packet);
        // The last packet gets the time of the read and each one before it a period less: with 4
        // packets 10'000 apart the first is 30'000 earlier. A dropped packet keeps its place, so
        // the times of the others don't shift.
        for (std::size_t i = 0; i < count; ++i)
            if (const Packet& packet = packets[i]; isUsable(packet))
                takeSample(last - (count - 1 - i) * period,
                           packet.flags & Packet::has_temperature ? packet.temperature << 11 : 0,
                           packet.field);
    }
    bus.kick();
}

bool HSCDTD602A::isUsable(const Packet& packet) {
    const auto drop = [this](Counter counter) {
        ++counters_[counter];
        OSPRY_fail(model.name, 1039, OSPRY_ERR_GENERAL);
        return false;
    };
    if (packet.status == Packet::invalid) return drop(invalid);
    // The shift comes before the mask. A packet of another rate is counted but not dropped for
    // that; it skips the checks of the reserved byte and for spikes.
    const bool has_other_rate = (packet.flags >> Packet::rate_shift & d602::rate) != rate_code_;
    if (has_other_rate)
        ++counters_[mismatched];
    else if (packet.reserved != Packet::filler)
        return drop(bad_reserved);
    // Logged but not counted, unlike the drops above.
    if (!(packet.flags & Packet::has_field)) {
        OSPRY_fail(model.name, 980, OSPRY_ERR_GENERAL);
        OSPRY_log(OSPRY_level::information, model.name, 1043,
                  "Compass Data Packet valid but compass field invalid");
        return false;
    }
    // isSpike() isn't called for a packet of another rate, so such a packet doesn't become the
    // previous field either.
    return has_other_rate || !isSpike(packet) || drop(spikes);
}

bool HSCDTD602A::isSpike(const Packet& packet) {
    constexpr float least_jump = 500, least_spike = 2400; // microtesla
    const Field field = microtesla(packet.field);
    // With no previous field the sample is compared with itself: the step is 0 and it passes,
    // however strong it is.
    const Field before = std::exchange(previous_, field).value_or(field);
    float step = 0, largest = 0;
    for (std::size_t i = 0; i < field.size(); ++i) {
        step = std::max(step, std::abs(field[i] - before[i]));
        largest = std::max(largest, std::abs(field[i]));
    }
    // The largest change on one axis decides, and exactly 500 still passes.
    if (step <= least_jump) return false;
    ++counters_[jumps];
    // Keeps the strongest axis value seen at a jump, not the step, in 16.16: 2400 becomes
    // 157'286'400.
    counters_[largest_jump] =
        std::max(counters_[largest_jump], arch::saturate<std::uint64_t>(largest * 65536));
    // A jump to a moderate field is counted but kept, and is what the next sample is compared
    // with.
    if (largest < least_spike) return false;
    // After 50, 3000, 60 the 3000 is dropped and the 60 starts afresh. If the spike were kept as
    // the previous field, the way back to 60 would count as another jump.
    previous_.reset();
    return true;
}
