// The properties and commands that every sensor has.

#include "alwayson/OSPRY/endpoints/SharedMemoryEndpoint.h"
#include "alwayson/OSPRY/sensors/UmbelSensor.h"

namespace {

constexpr std::uint16_t sensor_vendor_id = 0x1209; ///< a placeholder
constexpr std::uint16_t sensor_product_id = 0x8104;

template <typename Service>
OSPRYResult refuse_request(Service&, OSPRYRequest&) {
    return OSPRY_ERR_UNSUPPORTED;
}

OSPRYResult answer_text(OSPRYRequest& request, const char* text) {
    if (!text) return OSPRY_ERR_UNSUPPORTED;
    return request.answerBytes(std::as_bytes(std::span(text, std::strlen(text) + 1)));
}

template <SensorController::Option option>
OSPRYResult answer_option(UmbelSensor& sensor, OSPRYRequest& request) {
    return request.answerWord((sensor.controller.options & option) != 0);
}

template <SensorController::Option option>
OSPRYResult set_option(UmbelSensor& sensor, OSPRYRequest& request) {
    sensor.controller.setOption(option, request.word() != 0);
    // The filter and the chip's period go together: it is made for the fast one.
    if (sensor.hasPower()) sensor.setClientPeriod(0, nullptr);
    return OSPRY_OK;
}

OSPRYResult answer_zero(UmbelSensor&, OSPRYRequest& request) { return request.answerWord(0); }

OSPRYResult answer_rates(UmbelSensor& sensor, OSPRYRequest& request) {
    constexpr std::uint32_t second = 1'000'000;
    const UmbelSensor::List periods = sensor.getPeriodList();
    for (const std::uint32_t period : periods.all())
        if (period <= second && request.answerWord(period != 0 ? second / period : 0))
            return OSPRY_ERR_NO_SPACE;
    return OSPRY_OK;
}

OSPRYResult ask_tester(UmbelSensor& sensor, OSPRYRequest& request) {
    OSPRYServiceRecord* tester = nullptr;
    if (!OSPRY_service_find_by_name("SensorTesterService", &tester)) return OSPRY_ERR_UNSUPPORTED;
    request.replyLength = request.reply.size();
    return OSPRY_service_get_property(tester, zeph::property::self_test, request.reply.data(),
                                      &request.replyLength, &sensor);
}

OSPRYResult read_sensor_registers(UmbelSensor& sensor, OSPRYRequest& request) {
    const auto access = request.read<zeph::RegisterAccess>();
    if (access.count > access.most) return OSPRY_fail("UmbelSensor", 637, OSPRY_ERR_BAD_ARGUMENT);
    if (access.count > request.reply.size()) return OSPRY_ERR_NO_SPACE;
    request.replyLength = access.count;
    return sensor.readRegisters(access.address, request.reply.first(access.count));
}

OSPRYResult write_sensor_registers(UmbelSensor& sensor, OSPRYRequest& request) {
    const auto access = request.read<zeph::RegisterAccess>();
    if (access.count > access.most || access.count > request.data.size() - sizeof access)
        return OSPRY_fail("UmbelSensor", 647, OSPRY_ERR_BAD_ARGUMENT);
    return sensor.writeRegisters(access.address, request.data.subspan(sizeof access, access.count));
}

zeph::ClientEntry describe_client(const SensorClient& client) {
    zeph::ClientEntry entry{{},
                            client.period,
                            client.latency,
                            client.motionThreshold,
                            client.motionDuration,
                            client.owner != nullptr,
                            client.periodic,
                            client.powerMode};
    const auto service =
        std::ranges::find_if(OSPRY_service_list, [&client](const OSPRYServiceRecord* record) {
            return client.owner == record->instance || client.owner == record->instance->endpoint;
        });
    if (!client.owner)
        OSPRY_string_append(entry.name, sizeof entry.name, "(null)");
    else if (service != OSPRY_service_list.end())
        OSPRY_string_append(entry.name, sizeof entry.name, "%s", (*service)->name);
    else
        OSPRY_string_append(entry.name, sizeof entry.name, "%p", client.owner);
    return entry;
}

} // namespace

OSPRYResult UmbelSensor::listClients(OSPRYRequest& request) {
    constexpr std::uint32_t only_the_sum = 0xffffffff;
    std::span<const SensorClient> clients = controller.clients.all();
    const std::uint32_t index = request.word();
    if (request.hasWord(0) && index != only_the_sum) {
        if (index >= clients.size()) return OSPRY_ERR_BAD_ARGUMENT;
        clients = clients.subspan(index, 1);
    } else {
        const zeph::ClientEntry sum{"<aggregate>",
                                    controller.minimumInterval(),
                                    controller.effectiveLatency(),
                                    0,
                                    0,
                                    1,
                                    0,
                                    0};
        if (request.answer(sum)) return OSPRY_ERR_NO_MEMORY;
        if (request.hasWord(0)) return OSPRY_OK;
    }
    for (const SensorClient& client : clients)
        if (request.answer(describe_client(client))) return OSPRY_ERR_NO_MEMORY;
    return OSPRY_OK;
}

OSPRYResult UmbelSensor::dumpRegisters(OSPRYRequest& request) {
    const auto addresses = getRegisterDumpList();
    if (request.reply.size() < 4 + 4 * addresses.size())
        return OSPRY_fail("UmbelSensor", 1262, OSPRY_ERR_BAD_ARGUMENT);
    request.answerWord(static_cast<std::uint32_t>(addresses.size()));
    for (const std::uint32_t address : addresses) {
        std::byte value{};
        if (const OSPRYResult result = readRegisters(address, {&value, 1})) return result;
        request.answerWord(address | static_cast<std::uint32_t>(value) << 16);
    }
    return OSPRY_OK;
}

OSPRYResult UmbelSensor::getState(std::uint32_t level, OSPRYRequest& request) {
    OSPRYTextStream text(request.reply);
    printState(level, text);
    request.replyLength = text.length();
    return OSPRY_OK;
}

OSPRYResult UmbelSensor::getProperty(std::uint32_t id, OSPRYRequest& request) {
    using namespace zeph::property;
    using S = UmbelSensor;
    using R = OSPRYRequest;
    using C = SensorController;
    static constexpr OSPRYHandler<S> properties[] = {
        {interval, 4, [](S& s, R& r) { return r.answerWord(s.period_); }},
        {raw_output, 4, [](S& s, R& r) { return r.answerWord(s.raw_output_); }},
        {vendor, 0, [](S& s, R& r) { return answer_text(r, s.vendor_); }},
        {model, 0, [](S& s, R& r) { return answer_text(r, s.model_); }},
        {identity, 4, [](S& s, R& r) { return r.answerWord(s.identity_); }},
        {version, 0, [](S& s, R& r) { return answer_text(r, s.version_); }},
        {firmware_version, 0, [](S& s, R& r) { return answer_text(r, s.version_); }},
        {self_test, 0, ask_tester},
        {rates, 0, answer_rates},
        {filter_enabled, 4, answer_option<C::filter_enabled>},
        {filter_active, 4, answer_option<C::filter_active>},
        {clamp_to_filter, 4, answer_option<C::clamp_to_filter>},
        {only_when_due, 4, answer_option<C::only_when_due>},
        {settling_time, 4, [](S& s, R& r) { return r.answerWord(s.settlingTime); }},
        {chip_value, 4, OSPRY_method<&S::getProperty51Value>},
        {power_mode, 4, OSPRY_method<&S::getPowerMode>},
        {locked, 4, [](S& s, R& r) { return r.answerWord(s.locked_); }},
        {register_dump, 0, OSPRY_method<&S::dumpRegisters>},
        {state_text + 0, 0, [](S& s, R& r) { return s.getState(0, r); }},
        {state_text + 1, 0, [](S& s, R& r) { return s.getState(1, r); }},
        {state_text + 2, 0, [](S& s, R& r) { return s.getState(2, r); }},
        {state_text + 3, 0, [](S& s, R& r) { return s.getState(3, r); }},
        {delivery, 4, [](S& s, R& r) { return r.answerWord(s.delivery_); }},
        {periods, 0, [](S& s, R& r) { return r.answerWords(s.getPeriodList().all()); }},
        {batch_interval, 4, [](S& s, R& r) { return r.answerWord(s.batch_interval_); }},
        {intervals, 20,
         [](S& s, R& r) {
             SensorClientTable& clients = s.controller.clients;
             return r.answer(std::array{s.report_interval_, s.latency_,
                                        clients.query(SensorClient::Value::period, s.endpoint),
                                        clients.query(SensorClient::Value::latency, s.endpoint),
                                        s.period_ != 0 ? s.report_interval_ : 0});
         }},
        {test_mode, 73,
         [](S& s, R& r) {
             r.answer(s.controller.mode);
             return r.answer(std::array<std::byte, 69>{});
         }},
        {power_mode_request, 4,
         [](S& s, R& r) { return r.answerWord(s.controller.powerModeRequest()); }},
        {second_lock, 4, [](S& s, R& r) { return r.answerWord(s.second_lock_); }},
        {vendor_id, 2, [](S&, R& r) { return r.answer(sensor_vendor_id); }},
        {product_id, 2, [](S&, R& r) { return r.answer(sensor_product_id); }},
        // What other kinds of sensors have.
        {timing, 4, answer_zero},
        {38, 4, answer_zero},
        {49, 4, answer_zero},
        {matrix, 0, refuse_request},
        {24, 0, refuse_request},
        {vector, 0, refuse_request},
        {29, 0, refuse_request},
        {68, 0, refuse_request},
    };
    if (const auto result = OSPRY_answer(properties, *this, id, request)) return *result;
    return OSPRYService::getProperty(id, request);
}

OSPRYResult UmbelSensor::setProperty(std::uint32_t id, OSPRYRequest& request) {
    using namespace zeph::property;
    using S = UmbelSensor;
    using R = OSPRYRequest;
    using C = SensorController;
    static constexpr OSPRYHandler<S> properties[] = {
        {interval, 4,
         [](S& s, R& r) {
             s.setClientPeriod(r.word(), r.sender);
             return OSPRY_OK;
         }},
        {power_off, 0,
         [](S& s, R&) {
             s.powerOff();
             return OSPRY_OK;
         }},
        {raw_output, 4,
         [](S& s, R& r) {
             s.raw_output_ = r.word() != 0;
             return OSPRY_OK;
         }},
        {zeph::property::latency, 4, OSPRY_method<&S::setLatency>},
        {filter_enabled, 4, set_option<C::filter_enabled>},
        {clamp_to_filter, 4, set_option<C::clamp_to_filter>},
        {only_when_due, 4, set_option<C::only_when_due>},
        {periodic, 4,
         [](S& s, R& r) {
             s.controller.clients.set(SensorClient::Value::periodic, r.word(), r.sender);
             return OSPRY_OK;
         }},
        {locked, 4, OSPRY_method<&S::setLocked>},
        {delivery, 4,
         [](S& s, R& r) {
             s.delivery_ = r.word();
             return OSPRY_OK;
         }},
        {test_mode, 4, OSPRY_method<&S::setTestMode>},
        {power_mode_request, 4,
         [](S& s, R& r) {
             s.controller.setClientPowerMode(r.word(), r.sender);
             s.updatePowerModeRequest(true);
             return OSPRY_OK;
         }},
        {second_lock, 1,
         [](S& s, R& r) {
             s.second_lock_ = r.read<std::uint8_t>();
             return OSPRY_OK;
         }},
        {power_mode_override, 4,
         [](S& s, R& r) {
             s.power_mode_override_ = r.word();
             s.updatePowerModeRequest(true);
             return OSPRY_OK;
         }},
        // What other kinds of sensors have.
        {38, 0, [](S&, R&) { return OSPRY_OK; }},
        {detect_motion, 0, refuse_request},
        {10, 0, refuse_request},
        {matrix, 0, refuse_request},
        {24, 0, refuse_request},
        {vector, 0, refuse_request},
        {29, 0, refuse_request},
    };
    if (const OSPRYResult refusal = checkLocked(id, "UmbelSensor", 544)) return refusal;
    if (const auto result = OSPRY_serve(properties, *this, id, request)) return *result;
    return OSPRYService::setProperty(id, request);
}

OSPRYResult UmbelSensor::processCommand(std::uint32_t code, OSPRYRequest& request) {
    static constexpr OSPRYHandler<UmbelSensor> commands[] = {
        {zeph::command::read_registers, sizeof(zeph::RegisterAccess), read_sensor_registers},
        {zeph::command::write_registers, sizeof(zeph::RegisterAccess), write_sensor_registers},
        {zeph::command::list_clients, 0, OSPRY_method<&UmbelSensor::listClients>},
    };
    if (const auto result = OSPRY_serve(commands, *this, code, request)) return *result;
    return OSPRYService::processCommand(code, request);
}
