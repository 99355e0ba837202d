#include "alwayson/OSPRY/services/BexilService.h"

#include "alwayson/OSPRY/core/ospry.h"

using zeph::board::projector_pin;

OSPRYResult BexilService::setUp(RunLoop* loop) {
    pin_.init<&BexilService::pinChanged>(this);
    pin_.setPin(projector_pin);
    pin_.setConfig(0, kor_gpio::level_high);
    pin_.oneShot = true; // a level would interrupt until the handler has run
    published_.init<&BexilService::reportLatched>(this);
    timer_.init<&BexilService::timerExpired>(this);
    loop->addEventSource(&pin_);
    loop->addEventSource(&published_);
    loop->addEventSource(&timer_);
    return OSPRY_OK;
}

void BexilService::publish() {
    OSPRYService::publish();
    pin_.enable();
    published_.signal();
}

void BexilService::report(bool unplugged) {
    OSPRY_log(OSPRY_level::information, "Bexil", __LINE__, "warning : %s B2B %s detected",
              record->name, unplugged ? "unplug" : "plug");
    OSPRY_service_publish(record, report_type,
                          zeph::wake::projector_loose << OSPRY_report::reason_shift |
                              OSPRY_report::wake,
                          event_time_, &unplugged, 1);
}

void BexilService::force(bool unplugged) {
    forced_ = unplugged;
    event_time_ = OSPRY_get_current_timestamp();
    report(unplugged);
}

void BexilService::pinChanged() {
    dev_gpio& controller = OSPRY_gpio_controller_for(projector_pin);
    bool is_high = false;
    controller.read_level(OSPRY_gpio_pin_index(projector_pin), &is_high);
    if (!is_high) return pin_.enable();
    event_time_ = pin_.timestamp;
    latched_ = true;
    controller.configure(OSPRY_gpio_pin_index(projector_pin), kor_gpio::off | kor_gpio::keep_pull);
    published_.clearPending();
    report(true);
}

void BexilService::reportLatched() {
    if (latched_) report(true);
}

OSPRYResult BexilService::getProperty(std::uint32_t id, OSPRYRequest& request) {
    return id == latch ? request.answerWord(latched_) : OSPRYService::getProperty(id, request);
}

OSPRYResult BexilService::setProperty(std::uint32_t id, OSPRYRequest& request) {
    if (id != forced_state && id != unplug_after) return OSPRYService::setProperty(id, request);
    if (!request.hasWord(0)) return OSPRY_ERR_BAD_ARGUMENT;
    if (id == unplug_after)
        timer_.arm(request.word() * std::uint64_t{1'000'000}, 0);
    else if (forced_ != (request.word() != 0))
        force(!forced_);
    return OSPRY_OK;
}
