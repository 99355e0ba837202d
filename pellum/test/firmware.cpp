#include "pellum/test/firmware.h"

#include "chip/native/machine.h"
#include "pellum/CLogger.h"
#include "pellum/CObject.h"
#include "pellum/CObjectTree.h"
#include "pellum/CTaskPool.h"
#include "pellum/pools.h"
#include "pellum/profile.h"

#include <cstdio>
#include <gtest/gtest.h>
#include <memory>
#include <sanitizer/lsan_interface.h>

namespace pellum::test {

namespace {

int append_to_log(const char* format, va_list arguments) {
    char* text = nullptr;
    const int length = vasprintf(&text, format, arguments);
    log() += text;
    std::free(text);
    return length;
}

/// As after a reset: a run that has stopped in the middle leaves its objects behind.
void forget_last_run() {
    CObjectTree::base = nullptr;
    CObjectTree::MutexGet = CObjectTree::MutexGive = nullptr;
    log().clear();
}

std::string run_on_machine(const std::function<void()>& body) {
    forget_last_run();
    chip::Machine machine(
        [&](std::uint64_t) {
            const CLogger logger(append_to_log, vsnprintf);
            CObject::infoOutputterDefault = CLogger::Print;
            start_kernel();
            start_pools(nullptr);
            start_clock();
            body();
            stop_pools();
        },
        chip::Starts::again);
    const std::shared_ptr<void> clock = connect_clock(machine);
    machine.run();
    return machine.stop_text();
}

} // namespace

void run(const std::function<void()>& body) { EXPECT_EQ(run_on_machine(body), "") << log(); }

std::string stop_of(const std::function<void()>& body) {
    __lsan_disable();
    const std::string text = run_on_machine(body);
    __lsan_enable();
    return text;
}

TASK spawn(Urgency urgency, std::function<void()> body, const char* label) {
    using Body = std::function<void()>;
    const auto entry = [] {
        const std::unique_ptr<Body> own(static_cast<Body*>(CTaskPool::InqTaskArg()));
        (*own)();
    };
    auto* const argument = new Body(std::move(body));
    const TASK task = CTaskPool::Instance()->SpawnPrivate(label, priority(urgency), nullptr, 1024,
                                                          entry, argument, true);
    if (task == 0) delete argument;
    return task;
}

int milliseconds(int count) { return count * 1000 / static_cast<int>(profile.time_unit_us); }

std::string& log() {
    static std::string text;
    return text;
}

} // namespace pellum::test
