#include "pellum/debug/CDebugAgent.h"

#include "pellum/check.h"
#include "pellum/debug/commands.h"
#include "pellum/link/HostMemory.h"
#include "pellum/objects/CObjectTree.h"
#include "pellum/port/port.h"

#include <algorithm>
#include <cstdio>
#include <optional>

namespace debug = pellum::debug;
using debug::Command;
using debug::Status;

char* CDebugAgent::debugBuffer = nullptr;
std::uint32_t CDebugAgent::debugBufferAvailable = 0;
std::uint32_t CDebugAgent::debugBufferFilled = 0;

CDebugAgent::CDebugAgent(const char* name, CObject* parent, int priority, CChannelManager* chMan,
                         std::size_t index, PlatformCommands platform)
    : CObject(name, parent), chMan_(chMan), platform_(platform) {
    constexpr std::size_t stack = 1536;
    PELLUM_CHECK(PRE, chMan != 0);
    ch_ = chMan->RegisterByIndex(index, task_.Signal());
    PELLUM_CHECK(ASSERT, ch_ != 0);
    task_.Start<&CDebugAgent::Task>(this, priority, stack);
}

CDebugAgent::~CDebugAgent() {
    task_.Stop();
    chMan_->Unregister(ch_);
}

void CDebugAgent::Task() {
    const SEMA semaphores[] = {task_.Signal(), task_.End(), 0};
    while (pellum::port::wait_any(semaphores) != task_.End()) {
        std::uint64_t address;
        std::uint32_t size, argument;
        while (IOProcessorChannelReceive(ch_, &address, &size, &argument) == 0) {
            if (!Serve(address, size, &argument)) size = 0;
            const int rc =
                IOProcessorChannelSend(ch_, static_cast<std::uint32_t>(address), size, argument);
            PELLUM_CHECK(ASSERT, rc == 0, (void)0);
        }
    }
}

/// False when there is no place for a status.
bool CDebugAgent::Serve(std::uint64_t address, std::uint32_t size, std::uint32_t* argument) {
    const pellum::HostMemory memory(address, size);
    const std::span<std::byte> bytes = memory.bytes();
    if (bytes.size() < offsetof(debug::Header, status) + sizeof(Status)) return false;
    const Status status = size < sizeof(debug::Header) ? Status::failed : Run(bytes, argument);
    PrintInto({}); // the memory is the host's again
    std::memcpy(&bytes[offsetof(debug::Header, status)], &status, sizeof(status));
    return true;
}

Status CDebugAgent::Run(std::span<std::byte> bytes, std::uint32_t* argument) {
    const debug::Request request(NameGet(), bytes);
    // What the host asks about may be on its way out. Special functions may wait for other tasks.
    std::optional<CObjectTree::Guard> guard;
    if (request.command() != Command::special_function) guard.emplace();
    // clang-format off
    switch (request.command()) {
    case Command::configuration:      return request.serve(debug::configuration);
    case Command::task_times:
    case Command::task_times_verbose: return request.serve(debug::task_times);
    case Command::tasks:              return request.serve(debug::tasks);
    case Command::root:               return request.serve(debug::root);
    case Command::object_by_name:     return request.serve(debug::object_by_name);
    case Command::children:           return request.serve(debug::children);
    case Command::child:              return request.serve(debug::child);
    case Command::object_list:        return request.serve(debug::object_list);
    case Command::info:               return request.serve(debug::info);
    case Command::info_recursive:     return request.serve(debug::info_recursive);
    case Command::level:              return request.serve(debug::level);
    case Command::set_level:          return request.serve(debug::set_level);
    case Command::set_levels:         return request.serve(debug::set_levels);
    case Command::machines:           return request.serve(debug::machines);
    case Command::machine:            return request.serve(debug::machine);
    case Command::machine_by_name:    return request.serve(debug::machine_by_name);
    case Command::machine_level:      return request.serve(debug::machine_level);
    case Command::set_machine_level:  return request.serve(debug::set_machine_level);
    case Command::machine_log:        return request.serve(debug::machine_log);
    case Command::interrupts:         return request.serve(debug::interrupts);
    case Command::kernel_objects:     return request.serve(debug::kernel_objects);
    case Command::mmu_log:            return request.serve(debug::mmu_log);
    case Command::unit_tests:         return request.serve(debug::unit_tests);
    case Command::environment:        return request.serve(debug::environment);
    case Command::special_function:   return request.serve(debug::special_function);
    case Command::heap:
    case Command::start_counters:
    case Command::stop_counters:      return platform_ != nullptr ? platform_(request) : Status::done;
    }
    // clang-format on
    return static_cast<Status>(CustomCmdProcess(reinterpret_cast<debug::Header*>(bytes.data()),
                                                static_cast<unsigned>(bytes.size()), argument));
}

int CDebugAgent::CustomCmdProcess(sCDebugAgentCmdHdr*, unsigned, unsigned*) {
    return static_cast<int>(Status::unknown);
}

void CDebugAgent::PrintInto(std::span<char> room) {
    debugBuffer = room.data();
    debugBufferAvailable = static_cast<std::uint32_t>(room.size());
    debugBufferFilled = 0;
    if (!room.empty()) room[0] = '\0'; // some reports have nothing to say
}

int CDebugAgent::Print(const char* format, ...) {
    if (debugBufferAvailable == 0) return 0;
    va_list arguments;
    va_start(arguments, format);
    const int count =
        std::vsnprintf(debugBuffer + debugBufferFilled, debugBufferAvailable, format, arguments);
    va_end(arguments);
    const std::uint32_t written = std::min(static_cast<std::uint32_t>(count), debugBufferAvailable);
    debugBufferFilled += written;
    debugBufferAvailable -= written;
    return count;
}
