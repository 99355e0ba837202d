/*
 * Ties each command number of the client's task to the types of its arguments and its answer, in
 * one list for those who send and the task that handles them.
 */
#pragma once
// The commands of the client's task.

#include "camera/bases/command.h"
#include "camera/filters/nexo/CNexoClient.h"

struct CNexoClient::Commands {
    template <typename... Arguments>
    using Command = camera::NowCommand<Arguments...>;
    using Word = std::uint32_t;

    static constexpr Head now{true};
    static constexpr Command<Word, Word> PropertyWrite{0};
    static constexpr Command<Word, camera::Answer<Word>> PropertyRead{1};
    static constexpr Command<camera::Answer<SharedMem>> GetIpcSharedBuffer{2};
    static constexpr Command<void*, Word, camera::Answer<int>> ReturnIpcSharedBuffer{3};
    static constexpr Command<SapInfo> RegIpcSap{4};
    // These carry a pointer to the caller's own Request, which must outlive the command and any
    // wait that follows it.
    static constexpr Command<Request*> GetProgramDescription{5}, LoadProgram{6}, UnloadProgram{7},
        CallProcedure{8}, Withdraw{9};
    static constexpr Command<void*> UnRegIpcSap{10};
};
