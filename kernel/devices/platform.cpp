#include "kernel/devices/platform.h"

#include "kernel/devices/decrementer.h"
#include "kernel/devices/mailbox.h"
#include "kernel/devices/timebase.h"
#include "kernel/devices/timesync.h"
#include "kernel/devices/wrapper_config.h"
#include "kernel/devices/wrapper_icu.h"

namespace {

using Sleep = kor_platform_device::Sleep;
constexpr std::uint32_t wrapper_window = 0x5c000;
constexpr std::uint32_t mailbox = 0x4000, mailbox_window = 0x4000;

} // namespace

constinit const kor_platform_device _kor_standard_devices[] = {
    {&KOR_dev_wisp_config, 0, wrapper_window, Sleep::when_context_is_lost},
    {&_kor_wrapper_icu, 0, wrapper_window, Sleep::when_context_is_lost},
    {&_kor_timebase},
    {&_kor_decrementer},
    {.device = &KOR_dev_timesync_0, .sleep = Sleep::always},
    {&_kor_inbox, mailbox, mailbox_window},
    {&_kor_outbox, mailbox, mailbox_window},
};
