#pragma once
// What the tests of this room share.

#include "camera/drivers/POWER/CPowerSupply.h"
#include "camera/system/CSystemConfiguratorFiske.h"
#include "camera/test/rig.h"
#include "pellum/port/port.h"

#include <cstdarg>
#include <gmock/gmock.h>

namespace camera::test {

using testing::HasSubstr;
using testing::Not;

/// Shows what only subclasses see.
struct Configurator : CSystemConfiguratorFiske {
    Configurator() : CSystemConfiguratorFiske("Sys", nullptr, false) {}
    using CSystemConfigurator::gpioCfg_;
};

struct PoweredBoard : Rig {
    using Body = std::function<void(Configurator&)>;

    /// Between power-on and power-off.
    void powered(const Body& body) { EXPECT_EQ(stop_while_powered(body), "") << log; }
    std::string stop_while_powered(const Body& body) {
        return stop_of([&] {
            const auto system = std::make_unique<Configurator>();
            if (CPowerSupply::Instance() != nullptr) CPowerSupply::Instance()->WaitHWReady();
            settle();
            body(*system);
        });
    }
    /// What has been logged since the last call.
    std::string said() {
        settle();
        return std::exchange(log, "");
    }
    /// Until the host has all of the log.
    void settle() {
        for (std::size_t size = ~0ul; size != log.size();) {
            size = log.size();
            pellum::port::sleep(2);
        }
    }
};

inline std::string printed;
inline int print_to_string(const char* format, ...) {
    char line[256];
    va_list arguments;
    va_start(arguments, format);
    const int length = std::vsnprintf(line, sizeof(line), format, arguments);
    va_end(arguments);
    printed += line;
    return length;
}

inline std::string info_of(CObject& object) {
    object.Info(print_to_string);
    return std::exchange(printed, "");
}

} // namespace camera::test
