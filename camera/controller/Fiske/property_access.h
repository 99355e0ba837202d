#pragma once
// A write or a read of a property, on its way to whoever keeps that (properties.cpp).

#include "camera/controller/Fiske/CDSControllerFiske.h"

namespace camera::property {

struct Access {
    CDSControllerFiske& controller;
    sDSCChannelInfo& channel;
    std::uint32_t id;
    std::uint32_t& value;
    bool writes;

    std::uint32_t bits(unsigned first, unsigned count) const {
        return value >> first & ((1u << count) - 1);
    }
    sDSCChannelInfoCresk& cresk() const { return controller.channelInfoCresk[channel.id]; }
    int Refuse(const char* reason) const { return controller.Refuse(channel, reason); }
};

// Those of the board and of the tools for debugging: board_properties.cpp.
int board_setting(Access& it);
int bus_setting(Access& it);
int event_loggers(Access& it);
int bandwidth_monitor(Access& it);
int task_profiler(Access& it);
int memory_map(Access& it);
int test_condition(Access& it);

} // namespace camera::property
