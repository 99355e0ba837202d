// The demonstration's firmware, with its mailbox where the benchmark listens.

#include "kernel/bench/mailbox_place.h"
#include "kernel/demo/demo.h"
#include "kernel/devices/decrementer.h"
#include "kernel/devices/mailbox.h"
#include "kernel/devices/timebase.h"
#include "kernel/devices/timesync.h"
#include "kernel/devices/wrapper_config.h"
#include "kernel/devices/wrapper_icu.h"
#include "kernel/image.h"

namespace {

constexpr std::uint32_t wrapper_window = 0x5c000, mailbox_window = 0x4000;
constexpr kor_platform_device devices[] = {
    {&KOR_dev_wisp_config, 0, wrapper_window},
    {&_kor_wrapper_icu, 0, wrapper_window},
    {&_kor_timebase},
    {&_kor_decrementer},
    {&KOR_dev_timesync_0},
    {&_kor_inbox, mailbox_place, mailbox_window},
    {&_kor_outbox, mailbox_place, mailbox_window},
};
constexpr kor_image image{.client_version = "mailbox benchmark",
                          .platform = {.devices = devices},
                          .endpoints = korvo_demo::endpoints};

} // namespace

KOR_IMAGE(image)

int main() {
    korvo_demo::main();
    return 0;
}
