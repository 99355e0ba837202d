#pragma once
// What a channel's capture filter tells the controller, as data on the channel's notification pipe.

#include <cstdint>

enum eNotificationId : std::uint32_t {
    NOTIFICATION_FRAMEDONE_TIMEOUT,
    NOTIFICATION_CONTEXT_SWITCH, ///< the filter waits for ISPConfigured()
    NOTIFICATION_FOCUS_DRIVER_INIT_FAILED,
    NOTIFICATION_TOT,
};

struct sContextSwitchParams {
    std::uint32_t words[2];
};

struct sNotificationMsg {
    eNotificationId id;
    sContextSwitchParams contextSwitch;
};
static_assert(sizeof(sNotificationMsg) == 12);
