/*
 * Manages the life of the phase detection filter: its semaphores and task, and the starting and
 * stopping of the whole filter or one channel. The state lives in Cameras, which the handlers here
 * tidy up before or after handing on to CMultiFilter.
 */
#include "camera/filters/Algorithm/PDAF/filter/CPDAF.h"

#include "camera/filters/Algorithm/PDAF/filter/Cameras.h"
#include "pellum/make.h"
#include "pellum/tasks/CSemaphorePool.h"
#include "pellum/tasks/CSignalPool.h"

CPDAF::CPDAF(const char* name, CObject* parent, int priority, std::size_t channels)
    : CMultiFilter(name, parent, priority, channels, channels, 1, 1, CPDAF_INPUT_PIN_TOT,
                   CPDAF_OUTPUT_PIN_TOT, CPDAF_BUFFERPOOL_TOT),
      cameras_(pellum::create<PDAF::Cameras>("cameras_ != nullptr")) {
    constexpr std::size_t stack_size = 8192;
    const std::span signals = cameras_->signals();
    // The loop assigns through the span, so that Started() can later give the pool the same
    // semaphores. They must all exist before Spawn() receives them.
    for (SEMA& signal : signals) {
        const bool signalAvailable = CSignalPool::Instance()->Acquire();
        PELLUM_CHECK(ASSERT, signalAvailable);
        signal = CSemaphorePool::Instance()->ObjectAcquire();
        PELLUM_CHECK_TEXT(ASSERT, "this->_signals[k] != (SEMA)0", signal != 0);
    }
    Spawn(stack_size, signals.size(), signals.data(), true);
}

// Defined here because the header only declares Cameras, and the unique_ptr needs the complete
// type to delete it.
CPDAF::~CPDAF() = default;

int CPDAF::Cmd(sCIOObjectCmd* cmd, int timeout) {
    // Commands come from other tasks; the lock lets one through at a time.
    const CScopedLock lock(mCmdMutex);
    return CMultiFilter::Cmd(cmd, timeout);
}

bool CPDAF::isEnabled(std::size_t channel) const {
    const PDAF::Channel* const it = cameras_->at(channel);
    return it != nullptr && it->enabled();
}

// --- starting and stopping -----------------------------------------------------------------------

void CPDAF::Started() {
    cameras_->pool.init(this, cameras_->signals());
    CMultiFilter::Started();
}

// Channels are stopped while they still exist, then destroyed, and the pool is shut down after
// them.
void CPDAF::Stopped() {
    cameras_->each([](PDAF::Channel& it) { it.stop(); });
    for (auto& channel : cameras_->channels)
        channel.reset();
    cameras_->pool.deinit();
    cameras_->trace.reset();
    CMultiFilter::Stopped();
}

void CPDAF::ChannelStarted(std::size_t channel) {
    cameras_->forgetHints(channel);
    CMultiFilter::ChannelStarted(channel);
}

// The channel object is stopped and reset but stays allocated, unlike in Stopped(). A channel that
// was never created is skipped.
void CPDAF::ChannelStopped(std::size_t channel) {
    if (PDAF::Channel* const it = cameras_->at(channel)) {
        it->stop();
        it->reset();
    }
    CMultiFilter::ChannelStopped(channel);
}
