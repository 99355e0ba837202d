#include "camera/test_controller/TestServices.h"

#include "arch/tag.h"
#include "camera/common/CParallelTaskProc.h"
#include "camera/common/CTimeProfiler.h"
#include "camera/common/SysUtil.h"
#include "camera/common/TaskProfiler.h"
#include "camera/common/rpc/CRPCClient.h"
#include "camera/drivers/FE/CConfigDrv.h"
#include "pellum/board.h"
#include "pellum/link/CSharedMemory.h"
#include "pellum/make.h"
#include "pellum/tasks/CSemaphorePool.h"

#include <algorithm>
#include <cstring>

namespace camera {

namespace {

constexpr int profile_depth = 256;
constexpr int worker_priority = 110;

std::uint32_t ask_host(std::uint32_t value) {
    constexpr std::uint32_t tag = arch::tag("TEST");
    auto* const word = static_cast<std::uint32_t*>(CSharedMemory::Malloc(sizeof(value), tag));
    if (word == nullptr) return 0;
    *word = value;
    _sRPCUserRequestCmd request = {};
    request.sem = CSemaphorePool::Instance()->ObjectAcquire();
    request.id = test_procedure;
    request.buf[request.nbrOfBuf++] = {pellum::board.address_of(word), sizeof(value), 0};
    CRPCClient::instance->SendUserRequest(&request);
    CSemaphorePool::Instance()->Return(request.sem);
    value = *word;
    CSharedMemory::Free(word);
    return value;
}

std::uint32_t write_and_read_back(std::uint32_t size) {
    const HeapArray<std::byte> written(size, "written"), read(size, "read");
    for (std::uint32_t i = 0; i < size; ++i)
        written[i] = test_file_byte(i);
    CRPCClient& client = *CRPCClient::instance;
    sCIspCmdBackChannelDbgRPCFileInfo file = {};
    file.nameLen = sizeof(test_file) - 1;
    std::memcpy(file.name, test_file, file.nameLen);
    if (client.FileWrite(file.name, file.nameLen, written.get(), size, false) != 0 ||
        client.FileInfo(&file) != 0 || file.info.size != size ||
        client.FileRead(file.name, file.nameLen, read.get(), size, 0) != 0)
        return 0;
    return std::equal(read.get(), read.get() + size, written.get()) ? size : 0;
}

/// One measurement, which ends with the profiler.
void profile_tasks(std::uint32_t period) {
    TaskProfiler::Start();
    TaskProfiler::mInstance->SetFrequency(period);
    TaskProfiler::Stop();
}

} // namespace

TestServices::TestServices(CObject* controller, int priority, CChannelManager* toHost,
                           std::size_t index)
    : CObject("Services", controller) {
    auto* const profiler =
        pellum::create<CTimeProfiler>("profiler != 0", "TimeProfiler", this, profile_depth);
    pellum::create<CRPCClient>("client != 0", "RPCDaemon", this, priority, toHost, index);
    profiler->ProfilingBegin();
}

void TestServices::Run(TestCommand& command) {
    CRPCClient& client = *CRPCClient::instance;
    std::uint32_t& value = command.value;
    switch (command.opcode) {
    case TestOpcode::call_host:
        value = ask_host(value);
        break;
    case TestOpcode::enable_rpc:
        client.Enable(1);
        client.PropertyWrite(CRPCClient::traceMaskProperty, value);
        break;
    case TestOpcode::write_file:
        value = write_and_read_back(value);
        break;
    case TestOpcode::trace:
        for (std::uint32_t left = value; left > 0; --left)
            client.TracePost2Host(rpc::firmware_trace_channel, test_trace_type, ++traced_, 0, 0, 0);
        break;
    case TestOpcode::work:
        value = Work(value);
        break;
    case TestOpcode::profile_tasks:
        profile_tasks(value);
        break;
    case TestOpcode::show_profile:
        CTimeProfiler::instance->Show();
        break;
    default:
        break;
    }
}

std::uint32_t TestServices::Work(std::uint32_t milliseconds) {
    const auto job = [](void* time, void*) { ISP_delay(0, *static_cast<std::int32_t*>(time)); };
    CParallelTaskProc workers[] = {{"ParallelTask0", this, worker_priority},
                                   {"ParallelTask1", this, worker_priority}};
    const std::uint64_t start = IspCounterMicrosecondsGet();
    for (CParallelTaskProc& worker : workers)
        worker.Submit(job, &milliseconds, nullptr);
    for (CParallelTaskProc& worker : workers)
        worker.Wait();
    return static_cast<std::uint32_t>(IspCounterMicrosecondsGet() - start);
}

void TestServices::BeforeSleep() { CRPCClient::instance->Suspend(); }
void TestServices::AfterSleep() { CConfigDrv::Instance(nullptr)->Reset(); }

} // namespace camera
