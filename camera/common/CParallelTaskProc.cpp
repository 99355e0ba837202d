#include "camera/common/CParallelTaskProc.h"

#include "camera/common/trace.h"

namespace {

constexpr std::size_t task_stack = 1024;

constexpr camera::NowCommand<CParallelTaskProc::Job, void*, void*> Run{0};
constexpr camera::NowCommand<> Synchronise{1};

} // namespace

CParallelTaskProc::CParallelTaskProc(const char* name, CObject* parent, int priority)
    : CFilter(name, parent, priority, 1, 0, 0) {
    Spawn(task_stack, 0, nullptr, true);
}

int CParallelTaskProc::Submit(Job jobFunc, void* first, void* second) {
    PELLUM_CHECK(PRE, jobFunc != nullptr);
    const CScopedLock guard(mutex_);
    PELLUM_CHECK(ASSERT, jobPending_ == false);
    sCIOObjectCmd cmd = Run.build(*this, {true}, jobFunc, first, second);
    jobPending_ = true;
    return Cmd(&cmd, 0);
}

int CParallelTaskProc::Wait() {
    const CScopedLock guard(mutex_);
    PELLUM_CHECK(ASSERT, jobPending_);
    const int rc = Synchronise.send(*this, {true});
    PELLUM_CHECK(ASSERT, rc == 0);
    jobPending_ = false;
    return 0;
}

int CParallelTaskProc::CmdProcessor(std::size_t opcode, std::size_t size, std::size_t,
                                    void* arguments) {
    static constexpr camera::Handlers<2> handlers{
        Run.on<&CParallelTaskProc::CmdRun>(), Synchronise.on<&CParallelTaskProc::CmdSynchronise>()};
    PELLUM_CHECK_TEXT(ASSERT, "0", handlers[opcode] != nullptr);
    handlers[opcode](this, opcode, size, arguments);
    return 0;
}

void CParallelTaskProc::CmdRun(const camera::NowHead&, Job job, void* first, void* second) {
    TracePoint(KTRACE_EVENT_PARALLELTASK_JOB_STARTED);
    job(first, second);
    TracePoint(KTRACE_EVENT_PARALLELTASK_JOB_DONE);
}
