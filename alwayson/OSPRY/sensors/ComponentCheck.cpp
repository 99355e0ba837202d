#include "alwayson/OSPRY/sensors/ComponentCheck.h"

#include "alwayson/OSPRY/sensors/UmbelSensor.h"

#include <cstdio>
#include <utility>

ComponentCheck* ComponentCheck::bind(const char* name, UmbelSensor* service) {
    static constinit ComponentCheck checks[] = {"accel", "gyro", "compass", "pressure"};
    for (ComponentCheck& check : checks)
        if (std::strcmp(check.name_, name) == 0) {
            check.service_ = service;
            return &check;
        }
    return nullptr;
}

void ComponentCheck::record(std::size_t event, std::uint64_t time) {
    if (event >= events) OSPRY_abort("ComponentCheck", 116, event);
    if (!service_) OSPRY_abort("ComponentCheck", 118);
    entries_[event] = {time, service_->lastSampleTime(), service_->sampleCount(),
                       service_->controller.primaryDeliveries};
}

void ComponentCheck::sampleArrived(std::uint64_t time) {
    if (std::exchange(locked_up_, false)) return record(recovery, time);
    constexpr std::uint64_t grace = 250'000; // microseconds
    if (service_->samplePeriod() != 0 &&
        time > last_sample_ + 2 * std::uint64_t{service_->latency()} + grace) {
        record(lockup, time);
        locked_up_ = true;
    }
    last_sample_ = time;
}

void ComponentCheck::print(std::size_t event, OSPRYTextStream& text) const {
    constexpr const char* names[events] = {"enable", "disabl", "ap en", "ap dis",
                                           "lockup", "recvr",  "now"};
    if (event >= events) OSPRY_abort("ComponentCheck", 133, event);
    const Entry& entry = entries_[event];
    char line[64] = "";
    OSPRY_string_append(line, sizeof line, "%-6s: ts=%llu samples=%u/%u last=%llu", names[event],
                        static_cast<unsigned long long>(entry.time), entry.samples, entry.delivered,
                        static_cast<unsigned long long>(entry.last_sample));
    text.putString(line).endLine();
}
