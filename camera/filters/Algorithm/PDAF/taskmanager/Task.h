#pragma once
// One frame's work for the pixel engine. It is done here, or on the host when that has offered to.
//
// A task is taken from its pool, its update is filled in, and process() starts it. When it is DONE,
// the results lie in the update; FINALIZED and reset() give it back. Only the filter's task may
// call.

#include "camera/common/rpc/CRPCClient.h"
#include "camera/filters/Algorithm/PDAF/pixelengine/Update.h"
#include "pellum/buffers/CBuffer.h"

#include <span>

namespace PDAF::PixelEngine {

class TaskPool;

class Task {
  public:
    enum class State : std::uint32_t { DISABLED, IDLE, RUNNING, DONE, FINALIZED };
    enum class Signal : std::uint8_t { NOT_MINE, DONE, ABORTED };

    ~Task();

    /// Before process(), and when it is DONE. All tasks share the place.
    Update& getUpdate() const;
    /// Answers whether it is DONE. If not, its signal will say so. The buffers are the planes that
    /// the input mode has; the task holds them as long as it needs them.
    bool process(std::uint32_t mode, CBuffer* const* buffers);
    /// After ABORTED the task is back in its pool.
    Signal handleSignal(SEMA signal);

    void setState(State state);
    /// From FINALIZED back into the pool.
    void reset();
    /// Gives the work up. False: it still runs, and will go back by itself.
    bool abort();
    /// The same, but it waits for work that runs.
    void kill();

    State state() const { return state_; }

  private:
    friend class TaskPool;

    void init(TaskPool* pool, SEMA signal);
    void deinit();
    void take(std::uint32_t channel, std::uint64_t frame, CBuffer* update);
    void give_back();

    void run_here(std::span<CBuffer* const> planes);
    void run_on_host(CRPCClient& rpc, std::uint32_t procedure, std::span<CBuffer* const> planes,
                     bool waits);
    void take_back();
    static void remoteDone(_sRPCUserRequestCmd* request, rpc::Status status);
    /// What the host works on, as the data cache has it.
    Context& lent() const;
    void releaseBuffers();
    bool isHoldingBuffers() const;
    void log_update() const;
    [[gnu::format(printf, 3, 4)]] void log(const char* what, const char* format, ...) const;
    void log(const char* what) const { log(what, "%s", ""); }

    static constexpr int planesMax = 4, states = 5;

    TaskPool* pPool_ = nullptr;
    std::uint32_t channel_ = ~0u;
    std::uint64_t frame_ = ~0ull;
    CBuffer* bufUpdate_ = nullptr;
    /// The update without its results, while the host works on them.
    std::byte asked_[offsetof(Update, context.tileStats)] = {};
    State state_ = State::DISABLED;
    bool doAbort_ = false; ///< once it is done
    CBuffer* buffers_[planesMax] = {};
    SEMA semaWait_ = 0;
    std::uint64_t timestamps_[states] = {}; ///< us, when it has last entered each state
    SEMA signal_ = 0;
    rpc::Status remoteStatus_ = EXE_STATUS_OK; ///< the RPC client's task writes it, then signals
};

} // namespace PDAF::PixelEngine
