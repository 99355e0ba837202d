// Finding the chip, and its settings. BMI262Fifo.cpp has its periods and frames.

#include "alwayson/OSPRY/sensors/BMI262.h"

#include "alwayson/OSPRY/board/OSPRYBoard.h"

#include <utility>

namespace bmi = bmi262_registers;

namespace {

constexpr std::uint32_t chip_rank = 110;
constexpr std::uint32_t start_up_time = 10; ///< milliseconds

constexpr OSPRYPair auxiliary_rates[] = {{0, 0x10}, {25, 4}, {50, 3}, {100, 2}, {200, 1}, {400, 0}};
constexpr OSPRYPair gyro_ranges[] = {{250, 3}, {500, 2}, {1000, 1}, {2000, 0}};
constexpr OSPRYPair narrow_accel_ranges[] = {{2, 3}, {4, 2}, {8, 1}, {16, 0}};
constexpr OSPRYPair middle_accel_ranges[] = {{3, 3}, {6, 2}, {13, 1}, {26, 0}};
constexpr OSPRYPair wide_accel_ranges[] = {{4, 3}, {8, 2}, {16, 1}, {32, 0}};

OSPRYPairs accel_ranges_of(std::uint8_t id, std::uint8_t revision) {
    if (id != bmi::bmi262 && id != bmi::bmi282) OSPRY_abort("BMI262", 215, id);
    if (id == bmi::bmi282 || revision == 33 || revision == 49) return wide_accel_ranges;
    return revision == 16 ? middle_accel_ranges : narrow_accel_ranges;
}

} // namespace

BMI262::BMI262(ComboAccel& accelService, ComboGyro& gyroService)
    : VemraAccelGyroCombo(accelService, gyroService),
      bus_(&OSPRY_spi_bus, {.addressMask = bmi::read_bit - 1u, .readBits = bmi::read_bit},
           zeph::board::inertial_channels.immediate, zeph::board::inertial_channels.script,
           zeph::board::inertial_pin) {}

OSPRYResult BMI262::get(std::uint8_t address, std::uint8_t& value) {
    return OSPRY_logged("BMI262", __LINE__,
                        bus_.readRegister(address, std::as_writable_bytes(std::span(&value, 1))));
}

OSPRYResult BMI262::put(std::uint8_t address, std::uint32_t value) {
    return OSPRY_logged("BMI262", __LINE__,
                        bus_.writeRegister(address, OSPRY_bytes_of(value).first(1)));
}

// --- the start --------------------------------------------------------------------------------

const char* BMI262::modelName() const { return id_ == bmi::bmi282 ? "BMI282" : "BMI262"; }

void BMI262::configureBus() {
    bus_.submit(SCMClient::immediate, &OSPRY_sensor_spi);
    bus_.submit(SCMClient::script, &OSPRY_sensor_spi);
    bus_.armPinTrigger(true);
    OSPRY_delay_ms(start_up_time);
}

OSPRYResult BMI262::probe(RunLoop*, std::uint32_t* rank) {
    *rank = chip_rank;
    configureBus();
    std::uint8_t maker = 0;
    OSPRYResult result = get(bmi::device, id_);
    if (result == OSPRY_OK) result = get(bmi::manufacturer, maker);
    if (result == OSPRY_OK) result = get(bmi::revision, revision_);
    if (result == OSPRY_OK && (maker != bmi::bosch || (id_ != bmi::bmi262 && id_ != bmi::bmi282)))
        result = OSPRY_ERR_NO_DEVICE;
    if (result != OSPRY_OK) {
        OSPRY_log(OSPRY_level::information, "BMI262", __LINE__,
                  "%s::probe -- Probe error=%x, ID=0x%x", "BMI262", result, id_);
        bus_.close();
        return result;
    }
    OSPRY_log(OSPRY_level::information, "BMI262", __LINE__,
              "%s::probe -- Found device with ID: 0x%x, Manufacture ID: 0x%x, Revision ID: 0x%x",
              modelName(), id_, maker, revision_);
    adoptSensors(chip_rank);
    return OSPRY_OK;
}

OSPRYResult BMI262::initRegisters() {
    std::uint32_t chosen = 0;
    auxiliary_ = 3;
    return put(bmi::interface, 0x10) || put(bmi::auxiliary, auxiliary_) ||
                   setAccelRange(8, &chosen) || put(bmi::gyro_filter, 2) ||
                   put(bmi::gyro_range, 0) || put(bmi::pin_mode, 7) ||
                   put(bmi::fifo_control, watermark_ | bmi::fifo_enable)
               ? OSPRY_ERR_GENERAL
               : OSPRY_OK;
}

void BMI262::registerCounters() {
    const auto read = [](void* counter, std::uint32_t, std::uint64_t*) {
        return *static_cast<const std::uint64_t*>(counter);
    };
    _kor_report_set_handler(&mismatch_report_, {0, "Nulvar_BMI262", "Mismatch_ODR_Packet_Count"},
                            read, &mismatched_frames_);
    _kor_report_set_handler(&invalid_report_, {0, "Nulvar_BMI262", "Invalid_Packet_Count"}, read,
                            &invalid_frames_);
}

OSPRYResult BMI262::setUp(RunLoop* loop) {
    static constexpr OSPRYPair periods[] = {
        {20'000, 4}, {10'000, 3}, {5000, 2}, {2500, 1}, {1250, 0}};
    configureBus();
    bus_.setBuffers(commands_, results_);
    accel_ranges_ = accel_ranges_of(id_, revision_);
    const std::array<InertialSensor*, 2> sensors{&accel, &gyro};
    if (const OSPRYResult result = initRegisters()) {
        // The two have been set up already, in the trust that there is a chip.
        for (InertialSensor* const sensor : sensors)
            sensor->record->flags |= OSPRYServiceRecord::failed;
        return result;
    }
    fifo_source_.init<&BMI262::drainFifo>(this);
    loop->addEventSource(&fifo_source_);
    for (InertialSensor* const sensor : sensors) {
        sensor->periodTable = periods;
        sensor->setIdentity(id_, "Bosch", modelName(), "0");
        sensor->applyDefaults();
    }
    registerCounters();
    return OSPRY_OK;
}

// --- ranges and rates -------------------------------------------------------------------------

BMI262::List BMI262::getAuxRates() const { return List::keysOf(auxiliary_rates); }
BMI262::List BMI262::getGyroRanges() const { return List::keysOf(gyro_ranges); }

OSPRYResult BMI262::setRange(std::uint8_t address, OSPRYPairs table, std::uint32_t wanted,
                             std::uint32_t& range, std::uint32_t* chosen) {
    const OSPRYPair setting = OSPRY_table_first_at_least(table, wanted);
    std::uint8_t before = 0;
    if (const OSPRYResult result = get(address, before)) return result;
    if (const OSPRYResult result = put(address, (before & ~bmi::range) | setting.code))
        return result;
    *chosen = setting.key;
    if (std::exchange(range, setting.key) == setting.key || enabled_sensors == 0) return OSPRY_OK;
    // Frames that wait were measured in the range before, and would be scaled by the new one.
    const OSPRYResult result = flushFifo();
    armScript();
    return result;
}

OSPRYResult BMI262::setAccelRange(std::uint32_t g, std::uint32_t* chosen) {
    return setRange(bmi::accel_range, accel_ranges_, g, accel_range_, chosen);
}

OSPRYResult BMI262::setGyroRange(std::uint32_t degreesPerSecond, std::uint32_t* chosen) {
    return setRange(bmi::gyro_range, gyro_ranges, degreesPerSecond, gyro_range_, chosen);
}

OSPRYResult BMI262::setAuxRate(std::uint32_t hertz, std::uint32_t* chosen) {
    const OSPRYPair setting = OSPRY_table_first_at_least(auxiliary_rates, hertz);
    auxiliary_ = static_cast<std::uint8_t>((auxiliary_ & ~bmi::auxiliary_rate) | setting.code);
    *chosen = setting.key;
    return put(bmi::auxiliary, auxiliary_);
}

OSPRYResult BMI262::getSetting(std::uint8_t address, std::uint8_t field, OSPRYPairs table,
                               std::uint32_t* value) {
    std::uint8_t bits = 0;
    if (const OSPRYResult result = get(address, bits)) return result;
    const auto setting = OSPRY_table_find_code(table, bits & field);
    if (!setting) return OSPRY_ERR_NOT_FOUND;
    *value = setting->key;
    return OSPRY_OK;
}

OSPRYResult BMI262::getAccelRange(std::uint32_t* g) {
    return getSetting(bmi::accel_range, bmi::range, accel_ranges_, g);
}

OSPRYResult BMI262::getGyroRange(std::uint32_t* degreesPerSecond) {
    return getSetting(bmi::gyro_range, bmi::range, gyro_ranges, degreesPerSecond);
}

OSPRYResult BMI262::getAuxRate(std::uint32_t* hertz) {
    return getSetting(bmi::auxiliary, bmi::auxiliary_rate, auxiliary_rates, hertz);
}

std::int32_t BMI262::accelCountsToG(std::int32_t count) const {
    return static_cast<std::int32_t>(std::int64_t{accel_range_} * 2 * count >> 16);
}

std::int32_t BMI262::gyroCountsToDps(std::int32_t count) const {
    const std::int64_t factor = gyro_range_ == 250    ? 499
                                : gyro_range_ == 500  ? 999
                                : gyro_range_ == 1000 ? 1998
                                                      : 3997;
    return static_cast<std::int32_t>(factor * count >> 16);
}

// --- looking into it --------------------------------------------------------------------------

OSPRYResult BMI262::getPowerMode(OSPRYRequest& request) {
    std::uint8_t power = 0, averaging = 0;
    if (const OSPRYResult result = get(bmi::power, power)) return result;
    const std::uint32_t mode = power < bmi::accel_cycles ? 1 : 2;
    if (request.reply.size() < 12) return request.answerWord(mode);
    if (const OSPRYResult result = get(bmi::averaging, averaging)) return result;
    return request.answer(std::array{mode,
                                     power & bmi::accel_cycles ? 2u << (averaging >> 4 & 3) : 0,
                                     power & bmi::gyro_cycles ? 2u << (averaging & 3) : 0});
}

std::span<const std::uint8_t> BMI262::getRegisterDumpList() const {
    using namespace bmi;
    static constexpr std::uint8_t addresses[] = {
        manufacturer, device,     interrupts, power,  auxiliary, accel_range,
        gyro_filter,  gyro_range, averaging,  status, fifo_data, fifo_control};
    return addresses;
}

void BMI262::printState(std::uint32_t level, OSPRYTextStream& text) {
    VemraAccelGyroCombo::printState(level, text);
    if (level != 0) return;
    text.putString("power-mode=");
    text.putField("[accel: pm=", duty_bits_ & bmi::accel_cycles ? 2 : 1)
        .putField(", dc=", accel_duty);
    text.putString("], ");
    text.putField("[gyro: pm=", duty_bits_ & bmi::gyro_cycles ? 2 : 1).putField(", dc=", gyro_duty);
    text.putString("]").endLine();
}
