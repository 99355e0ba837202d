/*
 * Runs a body as a firmware in a forked process and brings its last words and its log back.
 * life_of() forks; the child goes through live() and run_on_machine(), which starts kernel, pools
 * and clock in that order, runs the body and takes the pools down again. The child writes the stop
 * text, a zero byte and the log into a pipe, and the parent splits them there. Both use log(), but
 * after the fork that is one string in each process.
 */
#include "pellum/test/firmware.h"

#include "chip/native/machine.h"
#include "pellum/objects/CLogger.h"
#include "pellum/objects/CObject.h"
#include "pellum/objects/CObjectTree.h"
#include "pellum/port/port.h"
#include "pellum/profile.h"
#include "pellum/tasks/CMailboxPool.h"
#include "pellum/tasks/CQueuePool.h"
#include "pellum/tasks/CResourcePool.h"
#include "pellum/tasks/CSemaphorePool.h"
#include "pellum/tasks/CSignalPool.h"
#include "pellum/tasks/CTaskPool.h"
#include "pellum/tasks/CTimerPool.h"
#include "pellum/tasks/pools.h"

#include <algorithm>
#include <array>
#include <cstdio>
#include <gtest/gtest.h>
#include <memory>
#include <stdexcept>
#include <sys/wait.h>
#include <unistd.h>

// The compiler brings this function but not its header.
extern "C" std::size_t __sanitizer_get_current_allocated_bytes();

namespace pellum::test {

namespace {

int append_to_log(const char* format, va_list arguments) {
    char* text = nullptr;
    const int length = vasprintf(&text, format, arguments);
    log() += text;
    std::free(text);
    return length;
}

/// Without the log's.
std::size_t memory_in_use() {
    // The log grows while a body runs, and its buffer would look like a leak. A short string lives
    // inside the object and owns no heap memory; a longer one owns its capacity and one byte for
    // the end.
    const std::size_t within_itself = std::string().capacity();
    const std::size_t capacity = log().capacity();
    return __sanitizer_get_current_allocated_bytes() -
           (capacity > within_itself ? capacity + 1 : 0);
}

void wait_for_tasks() {
    while (CTaskPool::Instance()->Running() > 0)
        port::sleep(milliseconds(1));
}

/// A firmware never does that, but nothing may be left behind a test.
void stop_pools() {
    delete CTaskPool::Instance();
    delete CTimerPool::Instance();
    delete CSignalPool::Instance();
    delete CSemaphorePool::Instance();
    // The mutex goes back to the resource pool after the tree's Initialize with nulls and before
    // that pool is deleted, so its handle is fetched first.
    const PELLUMMUTEX tree_resource = CObjectTree::mutexHandle;
    CObjectTree::Initialize(nullptr, nullptr, 0);
    CResourcePool::Instance()->ObjectReturn(tree_resource);
    delete CResourcePool::Instance();
    delete CMailboxPool::Instance();
    delete CQueuePool::Instance();
}

std::string run_on_machine(const std::function<void()>& body) {
    chip::Machine machine([&](std::uint64_t) {
        const CLogger logger(append_to_log, vsnprintf);
        CObject::infoOutputterDefault = CLogger::Print;
        start_kernel();
        start_pools(nullptr);
        start_clock();
        const std::size_t before = memory_in_use();
        body();
        // A spawned task owns its body on the heap until it ends, so counting earlier would report
        // bytes that are still in use.
        wait_for_tasks();
        EXPECT_EQ(memory_in_use(), before) << "bytes have not come back";
        stop_pools();
        EXPECT_EQ(CObjectTree::base, nullptr) << "some object is still there";
    });
    const std::shared_ptr<void> clock = connect_clock(machine);
    machine.run();
    return machine.stop_text();
}

/// The life of a firmware that began with a fork: says by its exit whether all was well, and writes
/// down its last words and its log.
[[noreturn]] void live(const std::function<void()>& body, int report) {
    std::string text;
    try {
        text = run_on_machine(body);
    } catch (const std::exception& reason) {
        ADD_FAILURE() << reason.what() << "\n" << log();
    }
    text += '\0' + log();
    for (std::size_t written = 0; written < text.size();)
        written +=
            static_cast<std::size_t>(write(report, text.data() + written, text.size() - written));
    std::fflush(stdout);
    _exit(testing::Test::HasFailure());
}

/// A firmware's static data are right once a process, so each gets one of its own.
std::string life_of(const std::function<void()>& body) {
    int report[2];
    if (pipe(report) != 0) throw std::runtime_error("no pipe");
    std::fflush(stdout);
    log().clear();
    const pid_t firmware = fork();
    if (firmware == 0) live(body, report[1]);
    // With this end still open in the parent, read() below would wait for ever instead of
    // returning 0.
    close(report[1]);

    std::string text;
    std::array<char, 4096> part;
    // Reading to the end comes before waitpid(): a child with more text than the pipe holds blocks
    // in write() until someone reads, and would not exit.
    for (ssize_t size; (size = read(report[0], part.data(), part.size())) > 0;)
        text.append(part.data(), static_cast<std::size_t>(size));
    close(report[0]);
    int status = 0;
    waitpid(firmware, &status, 0);
    EXPECT_EQ(status, 0) << "the firmware's process has failed, see above";

    // For "abc", a zero byte and "log", end is 3 and the log starts at 4. Without a zero byte, as
    // from a child that died early, all is stop text and the log is empty.
    const std::size_t end = std::min(text.find('\0'), text.size());
    log() = text.substr(std::min(end + 1, text.size()));
    return text.substr(0, end);
}

} // namespace

void run(const std::function<void()>& body) { EXPECT_EQ(life_of(body), "") << log(); }

std::string stop_of(const std::function<void()>& body) { return life_of(body); }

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

// Rounds down: with a time unit of 10000 us, 25 gives 2 and 5 gives 0.
int milliseconds(int count) { return count * 1000 / static_cast<int>(profile.time_unit_us); }

std::string& log() {
    static std::string text;
    return text;
}

} // namespace pellum::test
