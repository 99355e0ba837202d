// A sensor's power, periods and test modes. UmbelSensorRequests.cpp has its tables.

#include "alwayson/OSPRY/sensors/UmbelSensor.h"

#include "alwayson/OSPRY/endpoints/SharedMemoryEndpoint.h"
#include "alwayson/OSPRY/sensors/Systick.h"

#include <utility>

namespace {

constexpr char umbel[] = "UmbelSensor";
constexpr std::uint32_t sensors_are_suspended = 1; ///< a reason to pause systick's watchdogs

constinit std::uint32_t suspended_sensors = 0;
constinit OSPRYServiceRecord* systick_record = nullptr;

void announce_value(const OSPRYService& sensor, std::uint64_t code, std::uint32_t value) {
    OSPRY_service_broadcast(OSPRY_notification::value_changed, code, OSPRY_bytes_of(value),
                            sensor.record);
}

bool has_failed(OSPRYResult result) {
    return result != OSPRY_OK && result != OSPRY_ERR_UNSUPPORTED;
}

} // namespace

UmbelSensor::List UmbelSensor::List::keysOf(OSPRYPairs table) {
    List list;
    for (const OSPRYPair& pair : table.first(std::min(table.size(), list.values.size())))
        list.values[list.count++] = pair.key;
    return list;
}

void UmbelSensor::start(RunLoop*) {
    if (!systick_record) OSPRY_service_find_by_name("systick", &systick_record);
    controller.start();
}

void UmbelSensor::registerPowerLog(const char* name) {
    static constexpr const char* power_modes[] = {"OFF", "LNM", "LPM"};
    static constexpr std::uint32_t batch_intervals[] = {
        1'000'000, 500'000, 200'000, 100'000, 50'000, 20'000, 10'000, 5000, 2000, 1000};
    check = ComponentCheck::bind(name, this);
    OSPRY_string_append(log_group_, sizeof log_group_, "%s power", name);
    const auto key = reinterpret_cast<std::uintptr_t>(record);
    power_log_.setUp(PowerStateLog::off_on);
    power_log_.publish({key, "Zeph Sensors", name});
    power_mode_log_.setUp(power_modes);
    power_mode_log_.publish({key + 1, log_group_, "power mode"});
    period_log_.setUpValues(getPeriodList().all());
    period_log_.publish({key + 2, log_group_, "sample interval"});
    batch_log_.setUpValues(batch_intervals);
    batch_log_.publish({key + 3, log_group_, "batch interval"});
    controller.primaryClient = endpoint;
}

void UmbelSensor::setIdentity(std::uint8_t identity, const char* vendor, const char* model,
                              const char* version) {
    identity_ = identity;
    vendor_ = vendor;
    model_ = model;
    version_ = version;
}

std::uint32_t UmbelSensor::lookupPeriod(std::uint32_t period) const {
    return periodTable.empty() ? period : OSPRY_table_first_at_most(periodTable, period).key;
}

// --- power ------------------------------------------------------------------------------------

OSPRYResult UmbelSensor::powerOn() {
    if (const OSPRYResult result = preparePower(true); has_failed(result)) return result;
    if (const OSPRYResult result = setEnabled(true)) return OSPRY_fail(umbel, 905, result);
    powered_ = true;
    power_log_.enter(1);
    sequence[0] = sequence[1] = 0;
    accept_after_ = OSPRY_get_current_timestamp() + settlingTime;
    return OSPRY_OK;
}

void UmbelSensor::powerOff() {
    if (!std::exchange(powered_, false)) return;
    if (OSPRY_logged(umbel, 934, setEnabled(false)) || has_failed(preparePower(false))) return;
    power_log_.enter(0);
    accept_after_ = 0;
}

void UmbelSensor::followClients(std::uint32_t period) {
    if (period == 0) {
        // A sensor that was switched off by force still has its period to give up.
        if (!powered_ && period_ == 0) return;
        setSampleInterval(0, 1);
        setBatchInterval(0);
        setReportInterval(0);
        setInterruptUsers(false);
        return powerOff();
    }
    if (!powered_ && OSPRY_logged(umbel, 987, powerOn())) return;
    // Each time, since the chip may have missed it when power came.
    if (OSPRY_logged(umbel, 990, setInterruptUsers(true))) return;
    latency_ = controller.effectiveLatency();
    updatePowerModeRequest(false);
    OSPRY_logged(umbel, 1000, requestPeriodAndLatency(period, latency_));
}

void UmbelSensor::setClientPeriod(std::uint32_t period, const void* client) {
    controller.setClientPeriod(period, client);
    const std::uint32_t wanted = controller.effectivePeriod();
    const bool was_sampling = period_ != 0, had_host = host_period_ != 0;
    if (client && client == endpoint) host_period_ = period;
    const bool has_host = host_period_ != 0;

    const auto note = [this](bool sensorChanged, ComponentCheck::Event ofSensor, bool hostChanged,
                             ComponentCheck::Event ofHost) {
        if (!check) return;
        const std::uint64_t now = OSPRY_get_current_timestamp();
        check->sampleArrived(now);
        if (sensorChanged) check->record(ofSensor, now);
        if (hostChanged) check->record(ofHost, now);
    };
    note(was_sampling && wanted == 0, ComponentCheck::disabled, had_host && !has_host,
         ComponentCheck::host_disabled);
    followClients(wanted);
    note(!was_sampling && period_ != 0, ComponentCheck::enabled, !had_host && has_host,
         ComponentCheck::host_enabled);
}

OSPRYResult UmbelSensor::setLatency(OSPRYRequest& request) {
    controller.setClientLatency(request.word(), request.sender);
    const std::uint32_t wanted = controller.effectiveLatency();
    const bool is_host = endpoint && request.sender == endpoint;
    if (std::exchange(latency_, wanted) == wanted) {
        if (is_host) setBatchInterval(batch_interval_); // its doorbells go by its own latency
        return OSPRY_OK;
    }
    if (powered_) requestPeriodAndLatency(controller.effectivePeriod(), latency_);
    if (is_host) endpoint->flushDoorbell();
    return OSPRY_OK;
}

void UmbelSensor::updatePowerModeRequest(bool apply) {
    const std::uint32_t wanted =
        power_mode_override_ != 0 ? power_mode_override_ : controller.powerModeRequest();
    if (std::exchange(power_mode_request_, wanted) != wanted && apply && powered_)
        requestPeriodAndLatency(controller.effectivePeriod(), latency_);
}

// --- suspension and test modes ----------------------------------------------------------------

void UmbelSensor::setSuspended(bool on) {
    if (!on && suspended_sensors == 0) OSPRY_abort(umbel, 748);
    const std::uint32_t count =
        __atomic_add_fetch(&suspended_sensors, on ? 1 : -1, __ATOMIC_ACQ_REL);
    if (systick_record && count == (on ? 1 : 0)) Systick::get().pause(sensors_are_suspended, on);
    if (on) return powerOff();
    period_ = 0;
    setClientPeriod(0, nullptr);
}

OSPRYResult UmbelSensor::checkLocked(std::uint32_t id, const char* file, std::uint32_t line) const {
    if (!locked_ || id == zeph::property::locked) return OSPRY_OK;
    return OSPRY_fail(file, line, OSPRY_ERR_NOT_READY);
}

OSPRYResult UmbelSensor::setLocked(OSPRYRequest& request) {
    const bool wanted = request.word() != 0;
    if (wanted == locked_) return OSPRY_OK;
    if (controller.mode != SensorTestMode::none) return OSPRY_ERR_EXCLUSIVE;
    setSuspended(locked_ = wanted);
    return OSPRY_OK;
}

OSPRYResult UmbelSensor::prepareTestMode(SensorTestMode, SensorTestMode to, const OSPRYRequest&) {
    using enum SensorTestMode;
    constexpr SensorTestMode known[] = {none, suspended, active, no_clients, dither, host_only};
    return std::ranges::count(known, to) != 0 ? OSPRY_OK : OSPRY_ERR_UNSUPPORTED;
}

void UmbelSensor::leaveTestMode(SensorTestMode mode) {
    if (mode == SensorTestMode::active) setClientPeriod(0, testClient());
    if (mode == SensorTestMode::suspended) setSuspended(false);
    if (mode == SensorTestMode::dither) controller.ditherLevel = controller.usual_dither;
    setClientPeriod(0, nullptr);
}

OSPRYResult UmbelSensor::setTestMode(OSPRYRequest& request) {
    using enum SensorTestMode;
    const SensorTestMode from = controller.mode, to{request.word()};
    if (from != none && to != none && from != to) return OSPRY_ERR_EXCLUSIVE;
    if (const OSPRYResult result = prepareTestMode(from, to, request))
        return OSPRY_fail(umbel, 1082, result);
    controller.mode = to;

    const char *const vendor = vendor_ ? vendor_ : "", *const model = model_ ? model_ : "";
    if (to == none) {
        leaveTestMode(from);
    } else if (to == suspended) {
        if (from != suspended) setSuspended(true);
    } else if (to == active) {
        const std::uint32_t interval = request.hasWord(1) ? request.word(1) : 10'000;
        OSPRY_log(OSPRY_level::information, umbel, 1113,
                  "%s %s: activating active test mode [interval: %d]", vendor, model,
                  static_cast<int>(interval));
        setClientPeriod(interval, testClient());
    } else if (to == no_clients || to == host_only) {
        setClientPeriod(0, nullptr);
    } else if (to == dither) {
        controller.ditherKind = request.hasWord(1) ? request.word(1) : 0;
        controller.ditherLevel = request.hasWord(2) ? request.word(2) : controller.usual_dither;
        OSPRY_log(OSPRY_level::information, "SensorController", 91,
                  "%s %s: activating FingerID test mode [mode=%d level=%d amplitude: %d]", vendor,
                  model, static_cast<int>(controller.ditherKind),
                  static_cast<int>(controller.ditherLevel), controller.ditherAmplitude());
    }
    return OSPRY_OK;
}

// --- what the chip's driver tells -------------------------------------------------------------

void UmbelSensor::setSampleInterval(std::uint32_t period, std::uint32_t factor) {
    if (factor == 0) OSPRY_abort(umbel, 866);
    period_log_.enterValue(period * factor);
    power_mode_log_.enter(period == 0 ? 0 : factor < 2 ? 1 : 2);
    if (std::exchange(period_, period) == period) return;
    controller.servicePeriodChanged(period);
    announce_value(*this, OSPRY_notification::sample_rate, period != 0 ? 1'000'000 / period : 0);
}

void UmbelSensor::setBatchInterval(std::uint32_t interval) {
    batch_interval_ = interval;
    batch_log_.enterValue(period_ != 0 ? interval : 0);
    const std::uint32_t period = controller.clients.query(SensorClient::Value::period, endpoint);
    const std::uint32_t latency = controller.clients.query(SensorClient::Value::latency, endpoint);
    if (!endpoint) return;
    // One doorbell for the host's reports of as many whole batches as its latency allows. Without
    // samples there are only events, of which the host hears at once.
    const bool has_batches = interval != 0 && period != 0 && period_ != 0;
    endpoint->setDoorbellBatching(has_batches ? latency / interval * interval / period : 0);
}

void UmbelSensor::setReportInterval(std::uint32_t interval) {
    report_interval_ = interval;
    announce_value(*this, OSPRY_notification::report_interval, interval);
}

bool UmbelSensor::acceptSample(std::uint64_t time) {
    if ((period_ == 0 && controller.mode == SensorTestMode::none) ||
        (delivery_ == 0 && !deliversAll))
        return false;
    ++sequence[0];
    return time > accept_after_ && time > holdOffTime;
}

void UmbelSensor::batchComplete(std::uint64_t time) {
    if (systick_record)
        OSPRY_service_notify(systick_record, OSPRY_notification::batch_complete, time, {}, record);
}

// --- looking into it --------------------------------------------------------------------------

void UmbelSensor::notify(std::uint32_t kind, std::uint64_t argument, OSPRYBytes data,
                         const void* sender) {
    if (kind != OSPRY_notification::about_to_stop || !check)
        return OSPRYService::notify(kind, argument, data, sender);
    const auto addresses = getRegisterDumpList();
    for (std::size_t i = 0; i < std::min(addresses.size(), check->registers.size()); ++i)
        readRegisters(addresses[i], {&check->registers[i], 1});
}

void UmbelSensor::printState(std::uint32_t level, OSPRYTextStream& text) {
    constexpr std::uint32_t present = 3;
    if (check && level < present) {
        check->print(2 * level, text);
        check->print(2 * level + 1, text);
    }
    if (level != present) return;
    if (check) {
        check->record(ComponentCheck::now, OSPRY_get_current_timestamp());
        check->print(ComponentCheck::now, text);
    }
    text.putField("power=[", powered_).putString("]").endLine();
}
