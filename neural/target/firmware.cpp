// From the environment to the controller that serves the host's commands.

#include "neural/target/firmware.h"

#include "neural/controller/target/CNexoControllerFiske.h"
#include "pellum/make.h"
#include "pellum/objects/CRoot.h"
#include "pellum/tasks/CTaskPool.h"
#include "pellum/version.h"
#include "platform/kedri/registers.h"
#include "platform/korvo/CPlatformEnvironment.h"

// The texts are placeholders.
static constexpr sVersionRecord about = [] {
    sVersionRecord it = {};
    const auto set = []<std::size_t to, std::size_t from>(char(&field)[to],
                                                          const char(&text)[from]) {
        std::copy_n(text, from, field);
    };
    it.ram_size = kedri::ram_size;
    it.shared_base = kedri::shared_base;
    it.shared_size = kedri::shared_size;
    it.extra_heap_size_min = kedri::extra_heap_size_min;
    set(it.disclaimer, "Made for one tablet's neural accelerator");
    set(it.application, "neural-fw");
    set(it.compile_mode, "release");
    set(it.link_date, "Jan 1 2020");
    set(it.link_time, "00:00:00");
    set(it.release, "1.0");
    set(it.toolchain_name, "gcc");
    set(it.toolchain_version, __VERSION__);
    set(it.toolchain_type, "GCC");
    return it;
}();
extern "C" constinit const sVersionRecord version_record = about;

namespace {

CNEXOController::Channel channel(const char* name) {
    return {CEnvironment::ChannelManagerGet(name), CEnvironment::ChannelIndexGet(name)};
}

/// "MAIN" lives only while it builds the controller.
void target_task() {
    constexpr int priority = 20;
    const CNEXOController::Channels channels = {channel("IO"), channel("IO_T2H"),
                                                channel("BUF_H2T"), channel("BUF_T2H")};
    pellum::create<CNexoControllerFiske>("controller", "NEXO", CRoot::Instance(), priority,
                                         channels, false);
    CLogger::Print("Heap used: %ld bytes\n", static_cast<long>(CPlatformEnvironment::HeapUsed()));
    CTaskPool::Instance()->Terminate(0);
}

void go_application() {
    constexpr int priority = 64;
    constexpr std::size_t stack = 1024;
    const TASK task =
        CTaskPool::Instance()->Spawn("MAIN", priority, stack, target_task, nullptr, true);
    PELLUM_CHECK(ASSERT, task != 0);
}

} // namespace

CEnvironment& neural::start() {
    constexpr std::size_t boot_arguments = 12;
    CPlatformEnvironment* const environment =
        CPlatformEnvironment::Create(boot_arguments, true, false, true);
    go_application();
    return *environment;
}
