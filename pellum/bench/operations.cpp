// What is counted. It runs where one instruction takes a nanosecond, and so counts instructions by
// the clock; no timer interrupts.

#include "arch/mmio.h"
#include "arch/processor.h"
#include "pellum/bench/results.h"
#include "pellum/buffers/CBufferPoolStatic.h"
#include "pellum/filters/CFilter.h"
#include "pellum/filters/CPipe.h"
#include "pellum/objects/CRoot.h"
#include "pellum/tasks/CTaskPool.h"

#include <new>

namespace {

constexpr int urgent = 20;
std::uintptr_t results_register = 0;

template <typename Round>
void measure(Operation operation, bool among_many, Round round) {
    constexpr unsigned rounds = 10'000;
    const std::uint64_t start = arch::counter();
    for (unsigned i = 0; i < rounds; ++i)
        round();
    const std::uint64_t ticks = arch::counter() - start;
    arch::write32(results_register + result_offset(operation, among_many),
                  static_cast<std::uint32_t>(ticks * 1'000'000 /
                                             (arch::counter_frequency() / 10'000) / rounds));
}

/// From one task to a more urgent one, which waits for the next again.
void messages(bool among_many) {
    auto* const pipe = new (std::nothrow) CPipe("PIPE", CRoot::Instance(), 4);
    pipe->AttachFilter(pipe);
    const auto consume = [] {
        pellumMsg message;
        while (static_cast<CPipe*>(CTaskPool::InqTaskArg())->Pend(&message, PELLUM_FOR_EVER) == 0)
            ;
    };
    CTaskPool::Instance()->Spawn("CONSUMER", urgent, 1024, consume, pipe, true);
    pellumMsg message = {};
    message.header = pellumMsgHeader(pellumMsgKind::data, 0, sizeof(message.data));
    measure(Operation::message, among_many, [&] { pipe->Post(&message, 0); });
}

/// Sent, run by the object's task, and its result back with the sender.
void commands(bool among_many) {
    struct Doubler final : CFilter {
        using CFilter::CFilter;
        int CmdProcessor(std::size_t, std::size_t, std::size_t, void* arguments) override {
            auto& bytes = *static_cast<std::uint8_t(*)[4]>(arguments);
            bytes[0] = static_cast<std::uint8_t>(bytes[0] * 2);
            return 0;
        }
    };
    auto* const filter = new (std::nothrow) Doubler("FILTER", CRoot::Instance(), urgent, 1, 0, 0);
    filter->Spawn(1024, 0, nullptr, true);
    measure(Operation::command, among_many, [&] {
        constexpr std::uint32_t number = 21;
        sCIOObjectCmd cmd = filter->CmdBuild(1, &number, sizeof(number));
        filter->Cmd(&cmd, PELLUM_FOR_EVER);
    });
}

void buffers(bool among_many) {
    constexpr std::size_t size = 64;
    auto* const pool = new (std::nothrow)
        CBufferPoolStatic("POOL", CRoot::Instance(), among_many ? 10'000 : 10, 1, &size, &size);
    measure(Operation::buffer, among_many, [&] { pool->Get(0)->Release(); });
}

} // namespace

void count_operations(std::uintptr_t results) {
    results_register = results;
    for (const bool among_many : {false, true}) {
        for (int i = 0; i < (among_many ? 10'000 : 10); ++i)
            new (std::nothrow) CObject("OBJECT", CRoot::Instance());
        messages(among_many);
        commands(among_many);
        buffers(among_many);
    }
}
