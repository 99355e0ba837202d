// What is counted. No timer interrupts.

#include "chip/monitor/bench/firmware.h"
#include "pellum/bench/results.h"
#include "pellum/buffers/CBufferPoolStatic.h"
#include "pellum/filters/CFilter.h"
#include "pellum/filters/CPipe.h"
#include "pellum/objects/CRoot.h"
#include "pellum/tasks/CTaskPool.h"

#include <new>

namespace {

constexpr int urgent = 20;

template <typename Round>
void measure(Operation operation, bool among_many, Round round) {
    // Few and many land in neighbouring slots: command is 1, so its two results go to 2 and 3.
    bench::measure(result_of(operation, among_many), 10'000, round);
}

/// From one task to a more urgent one, which waits for the next again.
void messages(bool among_many) {
    auto* const pipe = new (std::nothrow) CPipe("PIPE", CRoot::Instance(), 4);
    pipe->AttachFilter(pipe);
    // It captures nothing, so it can serve as a plain task function; the pipe reaches it as the
    // task's argument instead.
    const auto consume = [] {
        pellumMsg message;
        while (static_cast<CPipe*>(CTaskPool::InqTaskArg())->Pend(&message, PELLUM_FOR_EVER) == 0)
            ;
    };
    CTaskPool::Instance()->Spawn("CONSUMER", urgent, 1024, consume, pipe, true);
    pellumMsg sent = {};
    sent.header = pellumMsgHeader(pellumMsgKind::data, 0, sizeof(sent.data));
    measure(message, among_many, [&] { pipe->Post(&sent, 0); });
}

/// Sent, run by the object's task, and its result back with the sender.
void commands(bool among_many) {
    struct Doubler final : CFilter {
        using CFilter::CFilter;
        int CmdProcessor(std::size_t, std::size_t, std::size_t, void* arguments) override {
            // The answer overwrites the argument in place: on a little-endian processor 21 arrives
            // in the first byte and 42 goes back, while the other three bytes stay as they are.
            auto& bytes = *static_cast<std::uint8_t(*)[4]>(arguments);
            bytes[0] = static_cast<std::uint8_t>(bytes[0] * 2);
            return 0;
        }
    };
    auto* const filter = new (std::nothrow) Doubler("FILTER", CRoot::Instance(), urgent, 1, 0, 0);
    filter->Spawn(1024, 0, nullptr, true);
    measure(command, among_many, [&] {
        // Built anew in each round, so that each one starts from 21 and not from the last answer.
        // Building is counted, too.
        constexpr std::uint32_t number = 21;
        sCIOObjectCmd cmd = filter->CmdBuild(1, &number, sizeof(number));
        filter->Cmd(&cmd, PELLUM_FOR_EVER);
    });
}

// Here the pool grows along with the number of objects, to 10,000 buffers. Each round gives its
// buffer back before the next begins, so Get(0) finds one without waiting.
void buffers(bool among_many) {
    constexpr std::size_t size = 64;
    auto* const pool = new (std::nothrow)
        CBufferPoolStatic("POOL", CRoot::Instance(), among_many ? 10'000 : 10, 1, &size, &size);
    measure(buffer, among_many, [&] { pool->Get(0)->Release(); });
}

} // namespace

// Few must come first: nothing made here is deleted, so the second pass runs on top of the first
// one's objects, tasks and pools.
void count_operations() {
    for (const bool among_many : {false, true}) {
        for (int i = 0; i < (among_many ? 10'000 : 10); ++i)
            new (std::nothrow) CObject("OBJECT", CRoot::Instance());
        messages(among_many);
        commands(among_many);
        buffers(among_many);
    }
}
