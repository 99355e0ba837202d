/*
 * Hands a test's body over to a firmware task and drives the host until that task is done or the
 * machine has stopped. stop_of fills task_body before it starts the host, because firmware_main's
 * task calls whatever stands there.
 */
#include "camera/test/rig.h"

#include "pellum/port/port.h"
#include "pellum/tasks/CTaskPool.h"
#include "pellum/version.h"
#include "platform/lindu/CPlatformEnvironment.h"
#include "platform/lindu/native/reset.h"
#include "platform/lindu/start.h"
#include "platform/lindu/test/task_firmware.h"

namespace {

constexpr int log_delay = 5; // ticks in which the host fetches what has been printed

std::function<void()> task_body;

} // namespace

extern "C" void firmware_main() {
    lindu::run_on_task("TEST", [] { task_body(); });
}

namespace camera::test {

Rig::Rig()
    : machine(lindu::reset, chip::Starts::again),
      host(machine, {wrapper.scratch(), wrapper.doorbells()}, version_record) {
    host.log().listen([this](LogKind, std::string_view line) { log += line; });
}

std::string Rig::stop_of(const std::function<void()>& body) {
    bool done = false;
    // The first sleep lets the output of the start arrive, so that clearing the log leaves only
    // what the body prints.
    task_body = [&] {
        pellum::port::sleep(log_delay);
        log.clear();
        body();
        pellum::port::sleep(log_delay);
        done = true;
    };
    EXPECT_TRUE(host.start(offer));
    while (!done && !machine.stopped()) // the machine has a limit of its own
        host.wait([&] { return done; });
    return machine.stop_text();
}

} // namespace camera::test
