/*
 * Serves the host's requests to a light sensor and leaves the chip to the derived class. init()
 * opens the bus and has to come before any register access; start() then ties the wake hints to
 * the run loop. A request finds its handler in a table by property id. The setters change the
 * shared state and, where the chip is concerned, call a virtual method such as
 * setALSReportInterval() or applyGain().
 */
#include "alwayson/light/ALSZephDriver.h"

#include "alwayson/OSPRY/core/forwarding.h"
#include "alwayson/OSPRY/core/report_descriptor.h"

#include <bit>
#include <utility>

namespace {

// The descriptor and matchUsage() have to name the same pair.
constexpr std::uint16_t light_usage_page = 0xff00;
constexpr std::uint8_t light_usage = 4;

bool flag_in(const OSPRYRequest& request) { return request.read<std::uint8_t>() != 0; }

} // namespace

OSPRYResult ALSZephDriver::init(RunLoop* loop) {
    const OSPRYBoard& board = OSPRYBoard::get();
    const auto channels = board.channels(place_.kind);
    if (!channels) return OSPRY_ERR_NO_DEVICE;
    // Filled only here, because the channels and the pin come from the board; readRegister() and
    // writeRegister() need it.
    bus_.emplace(static_cast<I2CSCMController*>(board.scriptBusForKind(place_.kind)),
                 place_.addressByte, channels->immediate, channels->script, board.pin(place_.pin));
    if (const OSPRYResult result = bus_->open()) return result;
    residency_.setUp(PowerStateLog::off_on);
    return OSPRYService::init(loop);
}

void ALSZephDriver::start(RunLoop* loop) {
    ALS_LOG("%s", "systemReady");
    wake_.init<&ALSZephDriver::alsWakeUpCallback>(this);
    loop->addEventSource(&wake_);
    if (OSPRYServiceRecord* const hints = OSPRY_service_named("wakehint"))
        OSPRY_service_register_data_callback(
            hints,
            [](void* wake, const OSPRYReport&) {
                // Leaves the work to the run loop, where alsWakeUpCallback() can't come between
                // the steps of another request.
                static_cast<RunLoopEventSource*>(wake)->signal();
            },
            &wake_, this);
    updateResidency();
    if (!residency_.publish({0, "Zeph Sensors", "als"}))
        OSPRY_log(OSPRY_level::error, "ALS", __LINE__, "Couldn't register ioreporters");
}

bool ALSZephDriver::matchUsage(std::uint32_t page, std::uint32_t usage) {
    return page == light_usage_page && usage == light_usage;
}

OSPRYResult ALSZephDriver::getReportDescriptor(OSPRYRequest& request) {
    ALS_LOG("%s\n", "getReportDescriptor");
    auto descriptor =
        OSPRY_report_descriptor(light_usage_page, light_usage, sizeof(zeph::light::Report));
    descriptor.end()[-2] = 0; // the input is an array
    return request.answer(descriptor);
}

LightSensorDriver::Information ALSZephDriver::information() {
    // Has to match Information in size: 24 bytes, without padding. The arrays start out as zeros
    // and each copy spares the last byte, so a name that is too long is cut and still ends in a
    // zero.
    struct {
        std::uint32_t identifier;
        char family[10], part[6], revision[4];
    } all{identity_.identifier, {}, {}, {}};
    std::strncpy(all.family, identity_.family, sizeof all.family - 1);
    std::strncpy(all.part, identity_.part, sizeof all.part - 1);
    std::strncpy(all.revision, identity_.revision, sizeof all.revision - 1);
    return std::bit_cast<Information>(all);
}

// --- properties -------------------------------------------------------------------------------

OSPRYResult ALSZephDriver::getProperty(std::uint32_t id, OSPRYRequest& request) {
    using Self = ALSZephDriver;
    namespace p = zeph::light::property;
    static constexpr OSPRYHandler<Self> properties[] = {
        {p::raw_mode, 1, [](Self& self, OSPRYRequest& r) { return r.answer(self.raw_mode_); }},
        {p::test_mode, 1, [](Self& self, OSPRYRequest& r) { return r.answer(self.test_mode_); }},
        {p::name, 1, OSPRY_method<&Self::getName>},
        {p::identifier, 4,
         [](Self& self, OSPRYRequest& r) { return r.answer(self.identity_.identifier); }},
        {p::sensor_count, 4, [](Self&, OSPRYRequest& r) { return r.answerWord(1); }},
        {p::interface_version, 4, [](Self&, OSPRYRequest& r) { return r.answerWord(5); }},
        {p::operating_mode, 1,
         [](Self& self, OSPRYRequest& r) { return r.answer(self.operating_mode_); }},
    };
    // Empty when the table has no such id; the base class then answers.
    if (const auto result = OSPRY_answer(properties, *this, id, request)) return *result;
    return LightSensorService::getProperty(id, request);
}

OSPRYResult ALSZephDriver::setProperty(std::uint32_t id, OSPRYRequest& request) {
    using Self = ALSZephDriver;
    namespace p = zeph::light::property;
    static constexpr OSPRYHandler<Self> properties[] = {
        {p::interval, 4, OSPRY_method<&Self::setInterval>},
        {p::gain, 4, OSPRY_method<&Self::setGain>},
        {p::raw_mode, 1,
         [](Self& self, OSPRYRequest& r) {
             self.raw_mode_ = flag_in(r);
             return OSPRY_OK;
         }},
        {p::calibration, 1, OSPRY_method<&Self::setCalibration>},
        {p::test_mode, 1, OSPRY_method<&Self::setTestMode>},
        {p::bus_control, 1,
         [](Self& self, OSPRYRequest&) {
             self.bus_->clearStatistics();
             return OSPRY_OK;
         }},
        {p::operating_mode, 2, OSPRY_method<&Self::setOperatingMode>},
        {p::dynamic_control, 1,
         [](Self& self, OSPRYRequest& r) {
             self.dynamic_control_ = flag_in(r);
             return OSPRY_OK;
         }},
        {p::override_all, 1, OSPRY_method<&Self::setOverrides>},
        {p::log_level, 4, OSPRY_method<&Self::setLogLevel>},
        {p::report_offsets, 1, OSPRY_method<&Self::setOffsetReporting>},
    };
    if (const auto result = OSPRY_serve(properties, *this, id, request)) return *result;
    // Ids from first_override on stand for the channels in order, and the value replaces that
    // channel's count from now on: first_override + 2 is blue. An id in the range but past the
    // last channel is accepted without effect.
    if (id < p::first_override || id >= p::override_all)
        return OSPRYService::setProperty(id, request);
    if (!request.hasWord(0)) return OSPRY_ERR_BAD_ARGUMENT;
    if (const std::size_t channel = id - p::first_override; channel < overrides_.size())
        overrides_[channel] = {request.read<std::uint16_t>(), true};
    return OSPRY_OK;
}

OSPRYResult ALSZephDriver::getName(OSPRYRequest& request) {
    // Leaves room for the terminator: in a reply of five bytes, Talquin2 becomes Talq and a zero.
    // The reply needs at least one byte.
    const std::size_t length = strnlen(identity_.family, request.reply.size() - 1);
    request.answerBytes(std::as_bytes(std::span(identity_.family, length)));
    return request.answer('\0');
}

OSPRYResult ALSZephDriver::setInterval(OSPRYRequest& request) {
    const std::uint32_t interval = request.word();
    ALS_LOG("%s: set report interval %d, _wakeHintMode = %d", record->name, interval,
            wake_hint_mode_);
    // Restarting would throw away the conversion under way and any boost, so an interval that
    // gives the same cycles is just accepted. During a wake hint's run, a nonzero interval is
    // accepted in the same way and isn't stored.
    if (interval != 0 && (wake_hint_mode_ || (powered_ && integratesFor(interval))))
        return OSPRY_OK;
    wake_hint_mode_ = false;
    if (interval == 0) operating_mode_ = OperatingMode::off;
    // interval_ keeps its value when the host sends 0, but powered_ is false after that, so the
    // same interval sent again does start the sensor.
    const OSPRYResult result =
        interval != 0 ? setALSReportInterval(interval) : setSensorEnabled(false);
    updateResidency();
    return result;
}

// Counts only in test mode. The highest bit set picks the gain: 6, binary 110, gives gain 2. With
// the sensor off, only gain_ changes.
OSPRYResult ALSZephDriver::setGain(OSPRYRequest& request) {
    const std::uint32_t bits = request.word() & ((1u << zeph::light::gains) - 1);
    if (!test_mode_ || bits == 0) return OSPRY_OK;
    gain_ = static_cast<std::uint8_t>(std::bit_width(bits) - 1);
    ALS_LOG("%s - newGain = 2^%d\n", record->name, gain_);
    return powered_ ? applyGain() : OSPRY_OK;
}

OSPRYResult ALSZephDriver::setTestMode(OSPRYRequest& request) {
    ALS_LOG("%s: Set test mode.", record->name);
    // The exchange runs first, so !test_mode_ sees the new flag; ends is true only for a change
    // from on to off.
    const bool ends = std::exchange(test_mode_, flag_in(request)) && !test_mode_;
    // Entering and leaving both go back to the reference gain; changes tells whether another one
    // was in use.
    const bool changes = std::exchange(gain_, reference_gain_) != reference_gain_;
    if (!powered_) return OSPRY_OK;
    // Its limits of gain and time end with it.
    if (ends && interval_ != 0) return setALSReportInterval(interval_);
    // Otherwise the chip would go on with a gain that the reports don't know of.
    return changes ? applyGain() : OSPRY_OK;
}

OSPRYResult ALSZephDriver::setCalibration(OSPRYRequest& request) {
    ALS_LOG("%s: Recieve calibration data.", record->name);
    return loadALSCalibrationData(request.data);
}

OSPRYResult ALSZephDriver::setOperatingMode(OSPRYRequest& request) {
    ALS_LOG("%s: AP requested mode %d, current = %d", record->name, request.read<std::uint16_t>(),
            static_cast<int>(operating_mode_));
    // Only kept for the host to read back. The chip's settings don't change, and the next choice
    // of mode overwrites it.
    operating_mode_ = request.read<OperatingMode>();
    return OSPRY_OK;
}

OSPRYResult ALSZephDriver::setOverrides(OSPRYRequest& request) {
    // Switches all channels but keeps their values. A channel that never got one counts as 0 while
    // its override is on.
    for (Override& each : overrides_)
        each.is_on = flag_in(request);
    ALS_LOG("%s: channel override turned %s \n", record->name, flag_in(request) ? "on" : "off");
    return OSPRY_OK;
}

OSPRYResult ALSZephDriver::setLogLevel(OSPRYRequest& request) {
    log_level_ = request.word();
    ALS_LOG("%s Setting log level = %d", record->name, log_level_);
    return OSPRY_OK;
}

OSPRYResult ALSZephDriver::setOffsetReporting(OSPRYRequest& request) {
    reports_offsets_ = flag_in(request);
    ALS_LOG("%s: AZ offsets reporting turned %s \n", record->name, reports_offsets_ ? "on" : "off");
    return OSPRY_OK;
}
