/*
 * Runs phase detection on one frame's buffers, on this processor or on the host, and follows the
 * task through its states. take hands it an update, process holds the input planes and starts the
 * work, and the task is DONE either within process or later, when remoteDone has raised the signal
 * and handleSignal has picked up the results. After FINALIZED, reset gives the update back and the
 * task is idle again; abort and kill are the shorter ways there. Parameters and results live in
 * the pool's update, while the task's own buffer is what the host gets.
 */
#include "camera/filters/Algorithm/PDAF/clock.h"
#include "camera/filters/Algorithm/PDAF/pixelengine/PDAFPixelEngine.h"
#include "camera/filters/Algorithm/PDAF/taskmanager/TaskPool.h"
#include "pellum/board.h"
#include "pellum/memory/cached.h"
#include "pellum/objects/CLogger.h"
#include "pellum/tasks/CSemaphorePool.h"
#include "rtxc/arm.h"

#include <cstdarg>
#include <cstdio>
#include <cstring>

namespace PDAF::PixelEngine {
namespace {

namespace port = pellum::port;

/// What each input mode takes, and which procedure of the host's does it.
struct Mode {
    const char* name;
    std::size_t planes;
    std::uint32_t procedure;
};
// The mode number that process gets is the index here. The number of planes must be 1, 2 or 4, as
// run_here picks its routine by it.
constexpr Mode modes[] = {{"FPC+AFE", 2, 15},
                          {"FPC+AFE-DUAL", 4, 17},
                          {"AFE", 1, 14},
                          {"AFE-DUAL", 2, 15},
                          {"SHIFTMAP", 1, 14}};

std::uint8_t* cached(const CBuffer& buffer) {
    return static_cast<std::uint8_t*>(pellum::cached(buffer.DataPointer()));
}

const char* name_of(rpc::Status status) {
    constexpr const char* names[] = {"OK",
                                     "ERROR_TIMEOUT",
                                     "ERROR_NO_RESOURCE",
                                     "ERROR_PARAMETER",
                                     "ERROR_FILE_ACCESS",
                                     "ERROR_OTHERS",
                                     "ERROR_ISP_TEAR_DOWN"};
    return status < std::size(names) ? names[status] : "UNKNOWN";
}

} // namespace

Task::~Task() {
    PELLUM_CHECK_TEXT(PRE, "this->_state == Task::State::DISABLED", state_ == State::DISABLED);
}

// The signal stays the caller's; the semaphore for blocking calls is the task's own, and deinit
// returns just that one.
void Task::init(TaskPool* pool, SEMA signal) {
    PELLUM_CHECK_TEXT(PRE, "signal != (SEMA)0", signal != 0);
    setState(State::IDLE);
    pPool_ = pool;
    signal_ = signal;
    semaWait_ = CSemaphorePool::Instance()->ObjectAcquire();
    PELLUM_CHECK_TEXT(PRE, "this->_semaWait != (SEMA)0", semaWait_ != 0);
}

void Task::deinit() {
    setState(State::DISABLED);
    CSemaphorePool::Instance()->Return(semaWait_);
    semaWait_ = signal_ = 0;
    pPool_ = nullptr;
}

// --- its states ----------------------------------------------------------------------------------

void Task::setState(State state) {
    const auto bit = [](State it) { return 1u << static_cast<unsigned>(it); };
    // One row per state to be entered, in the enum's order, with a bit mask of the states it may
    // be entered from. So IDLE can follow all but RUNNING, and DONE just RUNNING.
    const struct {
        unsigned before;
        const char* text;
    } rules[states] = {
        {bit(State::IDLE), "this->_state == Task::State::IDLE"},
        {~bit(State::RUNNING), "this->_state != Task::State::RUNNING"},
        {bit(State::IDLE), "this->_state == Task::State::IDLE"},
        {bit(State::RUNNING), "this->_state == Task::State::RUNNING"},
        {bit(State::DONE), "this->_state == Task::State::DONE"},
    };
    const auto& [before, text] = rules[static_cast<std::size_t>(state)];
    PELLUM_CHECK_TEXT(PRE, text, (before & bit(state_)) != 0);
    // Buffers are held in RUNNING and in no other state. So process fills buffers_ before it
    // enters RUNNING, and releaseBuffers has to run before DONE.
    PELLUM_CHECK_TEXT(PRE, "this->isHoldingBuffers()",
                      isHoldingBuffers() == (state == State::RUNNING));
    PELLUM_CHECK_TEXT(PRE, "this->_bufUpdate == nullptr",
                      state > State::IDLE || bufUpdate_ == nullptr);
    timestamps_[static_cast<std::size_t>(state)] = microseconds();
    state_ = state;
    if (state == State::FINALIZED) log_update();
}

// No Retain here: the task takes over the caller's reference, and give_back releases it.
void Task::take(std::uint32_t channel, std::uint64_t frame, CBuffer* update) {
    channel_ = channel;
    frame_ = frame;
    bufUpdate_ = update;
}

/// Its update goes back to the pool, and so does the task.
void Task::give_back() {
    if (bufUpdate_ != nullptr) bufUpdate_->Release();
    // The pointer has to be null before the state becomes IDLE, or setState's check fails.
    take(~0u, ~0ull, nullptr);
    doAbort_ = false;
    setState(State::IDLE);
}

void Task::reset() {
    PELLUM_CHECK_TEXT(PRE, "this->_state == Task::State::FINALIZED", state_ == State::FINALIZED);
    // Logged first, as give_back wipes the channel and frame that the line shows.
    log("RESET");
    give_back();
}

// A running task can't let go of its update, as the host may be writing into it. It is only
// marked, and handleSignal gives it back when the host is done. False tells the caller that this
// is still to come.
bool Task::abort() {
    PELLUM_CHECK_TEXT(ASSERT, "false", state_ != State::DISABLED);
    doAbort_ = state_ == State::RUNNING;
    if (doAbort_) return false;
    log("ABORT");
    give_back();
    return true;
}

void Task::kill() {
    log("KILL");
    if (state_ == State::RUNNING) {
        log("WAIT", " (DONE)");
        port::wait(signal_, PELLUM_FOR_EVER); // the host writes into the update until then
        log("SIGRECV", " (DONE)");
        // Does what handleSignal would, without fetching results; once the state is DONE, abort
        // gives the task back instead of marking it.
        releaseBuffers();
        setState(State::DONE);
    }
    abort();
}

bool Task::isHoldingBuffers() const {
    return std::ranges::any_of(buffers_, [](const CBuffer* it) { return it != nullptr; });
}

void Task::releaseBuffers() {
    for (std::size_t i = 0; i < std::size(buffers_); ++i) {
        if (buffers_[i] == nullptr) continue;
        log("BUFRELEASE", " (id: %zu, %p)", i, buffers_[i]->DataPointer());
        buffers_[i]->Release();
        buffers_[i] = nullptr;
    }
}

// --- its work ------------------------------------------------------------------------------------

Update& Task::getUpdate() const {
    // The result is the pool's update, not this buffer, which the check merely requires the task
    // to have.
    PELLUM_CHECK_TEXT(PRE, "this->_bufUpdate != nullptr", bufUpdate_ != nullptr);
    return *pPool_->update_;
}

Context& Task::lent() const { return reinterpret_cast<Update*>(cached(*bufUpdate_))->context; }

bool Task::process(std::uint32_t mode, CBuffer* const* buffers) {
    PELLUM_CHECK_TEXT(ASSERT, "false", mode < std::size(modes));
    const std::span planes(buffers, modes[mode].planes);
    for (std::size_t k = 0; k < planes.size(); ++k) {
        PELLUM_CHECK_TEXT(ASSERT, "buffers[k] && buffers[k]->DataPointer()",
                          planes[k] != nullptr && planes[k]->DataPointer() != nullptr);
        // The task takes its own reference to each plane, so the caller may drop its one before
        // the host is done.
        planes[k]->Retain();
        buffers_[k] = planes[k];
    }
    setState(State::RUNNING);
    getUpdate().context.engineImpl = pPool_->engineImpl;

    CRPCClient* const rpc = pPool_->getRPC(false);
    // Without a connection the work is done here, whatever the protocol says.
    const bool remote = rpc != nullptr && pPool_->protocol != Protocol::LOCAL,
               waits = pPool_->protocol != Protocol::REMOTE_NON_BLOCKING;
    log(remote ? "REMOTE_B" : "LOCAL_B", " <<< %s >>>, %s", modes[mode].name,
        pPool_->engineImpl == 0 ? "SCALAR" : "NEON64");
    const std::uint64_t start = microseconds();
    if (remote)
        run_on_host(*rpc, modes[mode].procedure, planes, waits);
    else
        run_here(planes);
    const double ms = static_cast<double>(microseconds() - start) / 1000;
    if (remote)
        log("REMOTE_E", " (%.2f ms, %s)", ms, waits ? "BLOCKING" : "NON_BLOCKING");
    else
        log("LOCAL_E", " (%.2f ms)", ms);
    // True: the task is DONE and its results can be read. False: they come with the signal,
    // through handleSignal.
    return !remote || waits;
}

void Task::run_here(std::span<CBuffer* const> planes) {
    Context* const context = &getUpdate().context;
    const std::uint8_t* in[planesMax];
    for (std::size_t k = 0; k < planes.size(); ++k) {
        in[k] = cached(*planes[k]);
        // Drops old cache lines, so that the routine reads what is in memory now.
        InvalidateDataCacheRange(in[k], planes[k]->Size());
    }
    if (planes.size() == 1)
        Process_x1(in[0], context);
    else if (planes.size() == 2)
        Process_x2(in[0], in[1], context);
    else
        Process_x4(in[0], in[1], in[2], in[3], context);
    releaseBuffers();
    setState(State::DONE);
}

void Task::run_on_host(CRPCClient& rpc, std::uint32_t procedure, std::span<CBuffer* const> planes,
                       bool waits) {
    const auto address = pellum::board.address_of;
    const Update& update = getUpdate();
    // The pool's update may serve other tasks before the host answers, so its beginning is kept
    // here and take_back restores it.
    std::memcpy(asked_, &update, sizeof(asked_));
    // The rest is the engine's scratch, which it clears itself.
    Context& context = lent();
    std::memcpy(static_cast<void*>(&context), &update.context, offsetof(Context, tileStats));
    std::memcpy(static_cast<void*>(&context.output), &update.context.output,
                offsetof(Context, mem) - offsetof(Context, output));
    // The host reads memory, not this processor's cache.
    WriteBackDataCacheRange(&context, sizeof(context));

    _sRPCUserRequestCmd request = {};
    request.id = procedure;
    for (const CBuffer* const plane : planes)
        request.buf[request.nbrOfBuf++] = {address(plane->DataPointer()),
                                           static_cast<std::uint32_t>(plane->Size()), 1};
    // The context comes last in the list, after the planes. Its address is that of the context
    // within the update, not the buffer's start.
    request.buf[request.nbrOfBuf++] = {address(bufUpdate_->DataPointer()) +
                                           static_cast<std::uint32_t>(offsetof(Update, context)),
                                       sizeof(context), 0};
    if (waits) {
        request.sem = semaWait_;
    } else {
        request.useCallback = 1;
        request.pCb = remoteDone;
        request.context[0] = reinterpret_cast<std::uintptr_t>(this);
        request.context[1] = static_cast<std::uint32_t>(frame_);
    }
    const int rc = rpc.SendUserRequest(&request);
    PELLUM_CHECK(ASSERT, rc == 0);
    // The callback may already have run by now. The task still stays RUNNING, with its planes
    // held, until handleSignal or kill ends that.
    if (!waits) return;
    take_back();
    releaseBuffers();
    setState(State::DONE);
}

/// Of what the host has had in its hands only the results count.
void Task::take_back() {
    const Output& output = lent().output;
    // Must come before the copy, or the cache could give the results from before the call.
    InvalidateDataCacheRange(&output, sizeof(output));
    Update& update = getUpdate();
    std::memcpy(static_cast<void*>(&update), asked_, sizeof(asked_));
    update.context.output = output;
}

void Task::remoteDone(_sRPCUserRequestCmd* request, rpc::Status status) {
    Task* const pTask = reinterpret_cast<Task*>(request->context[0]);
    PELLUM_CHECK(ASSERT, pTask != nullptr);
    // The status is stored before the signal is raised, since handleSignal reads it as soon as its
    // caller wakes. The rest of the work is left to that side.
    pTask->remoteStatus_ = status;
    port::signal(pTask->signal_);
}

Task::Signal Task::handleSignal(SEMA signal) {
    if (signal != signal_) return Signal::NOT_MINE;
    const bool failed = remoteStatus_ != EXE_STATUS_OK;
    if (failed) pPool_->remoteFailed(remoteStatus_ == EXE_STATUS_RUN_ERROR_ISP_TEAR_DOWN);
    log("SIGRECV", " (DONE, status=%s)", name_of(remoteStatus_));
    releaseBuffers();
    // Also after a failure: abort gives the task back at once only when it no longer runs.
    setState(State::DONE);
    if (doAbort_ || failed) {
        abort();
        return Signal::ABORTED;
    }
    // Not reached for aborted tasks, whose update buffer is gone by then.
    take_back();
    return Signal::DONE;
}

// --- what it says --------------------------------------------------------------------------------

void Task::log(const char* what, const char* format, ...) const {
    constexpr std::uint32_t log_tasks = 2;
    if ((pPool_->logging & log_tasks) == 0) return;
    char text[96];
    va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(text, sizeof(text), format, arguments);
    va_end(arguments);
    CLogger::Print("PDAF:CH%d %-10s #%08lld%s\n", static_cast<int>(channel_), what,
                   static_cast<long long>(frame_), text);
}

void Task::log_update() const {
    constexpr std::uint32_t log_tasks = 2;
    if ((pPool_->logging & log_tasks) == 0) return;
    const Update& update = getUpdate();
    const Rect &rect = update.subsetSensorRect, &tiles = update.subsetTileRect;
    log("UPDATE", " [RECT %04d x %04d @ (%04d, %04d)] [TILES %02d x %02d, %04d x %04d px]",
        rect.size.x, rect.size.y, rect.start.x, rect.start.y, tiles.size.x, tiles.size.y,
        update.tileSize.x, update.tileSize.y);
    constexpr const char* names[] = {"RUNNING", "DONE", "FINALIZED"};
    const std::uint64_t* const times = timestamps_ + static_cast<std::size_t>(State::RUNNING);
    for (std::size_t i = 0; i < std::size(names); ++i) {
        // A stamp older than the start is left from an earlier run: that state hasn't been reached
        // yet in this one.
        if (times[i] < times[0]) {
            CLogger::Print("PDAF:               [%-13s] <pending>\n", names[i]);
            continue;
        }
        const auto since = [&](std::size_t before) {
            return static_cast<double>(times[i] - times[before]) / 1000;
        };
        // RUNNING at 5000 microseconds, DONE at 17000 and FINALIZED at 19000 print as 0.0 (+0.0),
        // 12.0 (+12.0) and 14.0 (+2.0) ms.
        CLogger::Print("PDAF:               [%-13s] %6.1f ms (%+7.1f ms)\n", names[i], since(0),
                       since(i == 0 ? 0 : i - 1));
    }
}

} // namespace PDAF::PixelEngine
