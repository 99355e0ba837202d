// The chip's periods, and the way of its frames from the FIFO to the two sensors.

#include "alwayson/OSPRY/sensors/BMI262.h"

#include <tuple>
#include <utility>

namespace bmi = bmi262_registers;

// --- periods ----------------------------------------------------------------------------------

OSPRYResult BMI262::writePower() {
    return put(bmi::power, duty_bits_ | (mode_ ? mode_ | rate_code_ : 0));
}

OSPRYResult BMI262::setInterruptEnable(bool on) {
    return put(bmi::interrupts, on ? bmi::watermark_interrupt : 0);
}

OSPRYResult BMI262::setEnabledSensors(std::uint32_t mask) {
    const std::uint8_t mode = mask == 0               ? 0
                              : mask == accelerometer ? bmi::accel_only
                                                      : bmi::both_sensors;
    // The modes differ after a write that has failed.
    if (std::exchange(mode_, mode) == mode && mask == enabled_sensors) return OSPRY_OK;
    if (const OSPRYResult result = writePower()) return result;
    if (mask == 0) {
        // After the last frame, or that would be the first of the next start.
        if (const OSPRYResult result = flushFifo()) return result;
        fifo_source_.disableAndClear();
        bus_.stop();
    }
    enabled_sensors = mask;
    armScript();
    return OSPRY_OK;
}

/// The BMI282 can let the slower of two sensors sleep between its samples. True on a change.
bool BMI262::chooseDutyFactors(const Periods& wanted, std::uint32_t period) {
    static constexpr OSPRYPair factors[] = {{2, 0}, {4, 1}, {8, 2}, {16, 3}};
    constexpr std::uint32_t duty_cycled = 2;
    const bool is_possible = id_ == bmi::bmi282 && wanted.accel != 0 && wanted.gyro != 0;
    const auto choose = [&](const UmbelSensor& sensor, std::uint32_t own, std::uint32_t& factor,
                            std::uint8_t cycles, unsigned shift) {
        const std::uint32_t before =
            std::exchange(factor, is_possible && sensor.powerModeRequest() == duty_cycled
                                      ? std::max(sensor.lookupPeriod(own) / period, 1u)
                                      : 1);
        duty_bits_ =
            static_cast<std::uint8_t>(factor < 2 ? duty_bits_ & ~cycles : duty_bits_ | cycles);
        if (factor >= 2)
            averaging_ = static_cast<std::uint8_t>((averaging_ & ~(3u << shift)) |
                                                   OSPRY_table_first_at_least(factors, factor).code
                                                       << shift);
        return factor != before;
    };
    const bool gyro_changed = choose(gyro, wanted.gyro, gyro_duty, bmi::gyro_cycles, 0);
    return choose(accel, wanted.accel, accel_duty, bmi::accel_cycles, 4) || gyro_changed;
}

OSPRYResult BMI262::setSamplePeriod(const Periods& wanted) {
    const auto [period, code] = OSPRY_table_first_at_most(accel.periodTable, wanted.chip);
    const std::tuple before{accel_duty, gyro_duty, rate_code_};
    const bool duty_changed = chooseDutyFactors(wanted, period);
    if (period == sample_period && !duty_changed) return setWatermark(period, wanted.latency);

    rate_code_ = static_cast<std::uint8_t>(code);
    OSPRYResult result = duty_changed ? put(bmi::averaging, averaging_) : OSPRY_OK;
    if (result == OSPRY_OK) result = writePower();
    if (result != OSPRY_OK) {
        std::tie(accel_duty, gyro_duty, rate_code_) = before; // so that it can be asked for again
        return result;
    }
    tellPeriod(period, accel_duty, gyro_duty);
    // Frames of the rate before would get the wrong times.
    if (rate_code_ != std::get<2>(before)) watermark_ = 0;
    return setWatermark(period, wanted.latency);
}

// --- the FIFO ---------------------------------------------------------------------------------

OSPRYResult BMI262::setWatermark(std::uint32_t period, std::uint32_t latency) {
    const std::uint32_t frames =
        period == 0 || latency == 0 ? most_frames : std::clamp(latency / period, 1u, most_frames);
    if (std::exchange(watermark_, frames) != frames) {
        if (const OSPRYResult result = flushFifo()) {
            watermark_ = 0; // none that a request asks for, so the next one writes it again
            return result;
        }
        armScript();
    }
    forEachEnabled([interval = frames * period](InertialSensor& sensor) {
        sensor.setBatchInterval(interval);
        sensor.setReportInterval(interval);
    });
    return OSPRY_OK;
}

OSPRYResult BMI262::flushFifo() {
    if (const OSPRYResult result = put(bmi::fifo_control, watermark_)) return result;
    return put(bmi::fifo_control, watermark_ | bmi::fifo_enable);
}

/// What the script before has read and nobody has taken is dropped.
void BMI262::armScript() {
    if (watermark_ == 0 || enabled_sensors == 0) return;
    read_steps_[0] = BusOperation::with_value(BusOperation::address_to_read, bmi::fifo_data);
    read_steps_[1] = BusOperation::reading(static_cast<std::uint16_t>(watermark_ * sizeof(Frame)));
    fifo_source_.enable();
    const auto signal = [](void* source) { static_cast<RunLoopEventSource*>(source)->signal(); };
    // Frames that wait in the chip while the loop is busy would get the time of their late reading.
    constexpr std::size_t other_words = 3; // the reading's time, and the register's address
    const std::size_t entry = sizeof(std::uint32_t) * (read_steps_[1].length + other_words);
    const auto entries = static_cast<std::uint32_t>(sizeof results_ / entry);
    bus_.startScript({read_steps_, {signal, &fifo_source_}, 1, entries, true});
}

void BMI262::drainFifo() {
    constexpr std::uint32_t fastest = 800; // frames a second
    Frame frames[most_frames];
    std::optional<std::uint64_t> batch_time;
    for (std::uint64_t read_at = 0;
         bus_.readResult(std::as_writable_bytes(std::span(frames)), &read_at);) {
        if (!batch_time) batch_time = OSPRY_ticks_to_us(read_at);
        // The last frame has set the script off. A client may change the settings meanwhile.
        const std::uint64_t interval = OSPRY_us_to_ticks(second() / (fastest >> rate_code_));
        const std::size_t count = read_steps_[1].length / sizeof(Frame);
        for (std::size_t i = 0; i < count; ++i)
            takeFrame(frames[i], OSPRY_ticks_to_us(read_at - (count - 1 - i) * interval));
    }
    if (batch_time)
        forEachEnabled([&](InertialSensor& sensor) { sensor.batchComplete(*batch_time); });
    bus_.kick();
}

OSPRY_SAMPLE_PATH void BMI262::takeFrame(const Frame& frame, std::uint64_t time) {
    if (frame.header == Frame::invalid) {
        ++invalid_frames_;
        return;
    }
    constexpr unsigned slowest_code = 4;
    const unsigned code = frame.flags >> Frame::rate_shift & bmi::rate;
    if ((code > slowest_code ? 0 : code) != rate_code_) ++mismatched_frames_;
    if (frame.flags & Frame::has_temperature)
        temperature_ = frame.temperature * (65536 / 512) + 25 * 65536;
    if ((frame.flags & Frame::has_gyro) && (enabled_sensors & gyroscope))
        gyro.takeSample(time, temperature_, {frame.gyro[0], frame.gyro[1], frame.gyro[2]});
    if ((frame.flags & Frame::has_accel) && (enabled_sensors & accelerometer))
        accel.takeSample(time, temperature_, {frame.accel[0], frame.accel[1], frame.accel[2]});
}
