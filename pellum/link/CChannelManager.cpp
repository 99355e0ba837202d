/*
 * Sets up rings, lends each to one user at a time, and runs a task that calls the users' handlers.
 * The doorbell's interrupt only acknowledges and signals; the task then looks at every channel,
 * because the signal doesn't say which one has a message. A second semaphore, signalled by the
 * cadence's timer, has the same task call DoorBellCoalesce(). DoorBellSet() has to come before
 * Init(), which hands the doorbell to the ring, and Init() before RegisterByIndex(). Start() comes
 * after Spawn(), whose interrupt it unmasks and whose task it signals.
 */
#include "pellum/link/CChannelManager.h"

#include "arch/cache.h"
#include "pellum/check.h"
#include "pellum/hardware/CISRManager.h"
#include "pellum/hardware/CTimerManager.h"
#include "pellum/link/CEnvironment.h"
#include "pellum/make.h"
#include "pellum/port/port.h"
#include "pellum/tasks/CSemaphorePool.h"
#include "pellum/tasks/CSignalPool.h"

#include <algorithm>
#include <cstring>

namespace port = pellum::port;

namespace {

// Two semaphores are signalled in interrupts: by the doorbell and by the cadence's timer.
constexpr int interrupt_signals = 2;
constexpr std::size_t task_stack = 384;
// Microseconds. With a shorter period the timer's interrupts would leave no time for anything else.
constexpr std::uint32_t shortest_period = 100;
// Keeps the timer's period within 32 bits: 1'000'000 * 1000 is 10^9, below 2^32.
constexpr std::uint32_t longest_cadence = 1'000'000;

RingType ring_type(CChannelManagerType direction) {
    switch (direction) {
    case CHANNEL_TARGET_TO_HOST:
        return RingType::sends_first;
    case CHANNEL_TERMINAL:
        return RingType::one_way;
    default:
        return RingType::receives_first;
    }
}

} // namespace

CChannelManager::CChannelManager(const char* name, CObject* parent, std::size_t maxchannels)
    : CObject(name, parent), array_(pellum::create_array<Channel>("array_ != 0", maxchannels)),
      interruptTimerSignal_(CSemaphorePool::Instance()->ObjectAcquire()),
      maxchannels_(maxchannels) {
    PELLUM_CHECK(PRE, maxchannels != 0, (void)0);
    PELLUM_CHECK(ASSERT, interruptTimerSignal_ != 0);
    for (int i = 0; i < interrupt_signals; ++i) {
        const bool rc = CSignalPool::Instance()->Acquire();
        PELLUM_CHECK(ASSERT, rc == true);
    }
}

CChannelManager::~CChannelManager() {
    // First what signals the task, then the task, then what the task uses. In another order an
    // interrupt or Run() could reach a semaphore or ring that is gone.
    if (cadence_ != 0) interruptTimer_->Stop();
    if (isrhandle_ != 0) CISRManager::Instance()->Unregister(isrhandle_);
    task_.Stop();
    for (int i = 0; i < interrupt_signals; ++i)
        CSignalPool::Instance()->Return();
    // A signal that the timer left behind mustn't wake the semaphore's next owner.
    port::clear(interruptTimerSignal_);
    CSemaphorePool::Instance()->Return(interruptTimerSignal_);
    for (std::size_t index = 0; index < maxchannels_; ++index) {
        if (array_[index].ch == nullptr) continue;
        PELLUM_CHECK_TEXT(ASSERT, "array[index].inuse == false", !array_[index].inuse);
        IOProcessorChannelDelete(array_[index].ch);
    }
    delete[] array_;
}

void CChannelManager::DoorBellSet(sIOPChannel::DoorBell doorbell, void* argument) {
    doorbell_ = doorbell;
    doorbellArgument_ = argument;
}

sIOPChannel* CChannelManager::Init(std::size_t index, const chDescriptor& channel) {
    PELLUM_CHECK_TEXT(PRE, "array[index].ch == 0", array_[index].ch == nullptr, return nullptr);
    // Cache maintenance works on whole lines; slots that began inside one would share it with
    // whatever lies before them.
    PELLUM_CHECK_TEXT(
        PRE, "pool == ALIGN_DOWN(pool, CMMU::CacheLineSize())",
        reinterpret_cast<std::uintptr_t>(channel.slots) % arch::data_cache_line() == 0, (void)0);
    PELLUM_CHECK_TEXT(PRE, "entries > 0", channel.count > 0, return nullptr);
    Channel& it = array_[index];
    // A longer name is cut to 31 characters. strncpy() then writes no end, but the last byte is
    // still 0 from the member's initializer.
    std::strncpy(it.name, channel.name, sizeof(it.name) - 1);
    it.count = channel.count;
    it.direction = channel.direction;
    it.ch = IOProcessorChannelCreate(ring_type(channel.direction), channel.slots,
                                     static_cast<std::int32_t>(channel.count), doorbell_,
                                     doorbellArgument_);
    PELLUM_CHECK_TEXT(ASSERT, "array[index].ch != 0", it.ch != nullptr);
    return it.ch;
}

void CChannelManager::Spawn(int priority, int interrupt) {
    interrupt_ = interrupt;
    if (interrupt != none) {
        isrhandle_ =
            CISRManager::Instance()->Register(static_cast<unsigned>(interrupt), Signal, this);
        PELLUM_CHECK(ASSERT, isrhandle_ != 0);
    }
    task_.Start<&CChannelManager::Run>(this, priority, task_stack);
}

void CChannelManager::Start() {
    if (interrupt_ != none) CISRManager::Instance()->Unmask(static_cast<unsigned>(interrupt_));
    port::signal(task_.Signal()); // for what has come before
}
// Only the doorbell falls silent; the task and the cadence's timer go on.
void CChannelManager::Stop() {
    if (interrupt_ != none) CISRManager::Instance()->Mask(static_cast<unsigned>(interrupt_));
}

void CChannelManager::Run() {
    const SEMA semaphores[] = {task_.Signal(), task_.End(), interruptTimerSignal_, 0};
    for (;;) {
        const SEMA woken = port::wait_any(semaphores);
        if (woken == task_.End()) return;
        if (woken == task_.Signal())
            Serve();
        else if (doorbell_ != nullptr)
            DoorBellCoalesce();
    }
}

void CChannelManager::Serve() {
    for (std::size_t index = 0; index < maxchannels_; ++index) {
        const Channel& channel = array_[index];
        if (channel.ch == nullptr || channel.handler == nullptr) continue;
        // One call for however many messages wait. What a handler leaves in the ring stays there
        // until the next signal.
        if (IOProcessorChannelMessageAvailable(channel.ch)) channel.handler(channel.argument);
    }
}

int CChannelManager::Signal(void* manager) {
    auto* const it = static_cast<CChannelManager*>(manager);
    it->SignalManage();
    port::signal(it->task_.Signal());
    return 1;
}

sIOPChannel* CChannelManager::RegisterByIndex(std::size_t index, Handler handler, void* argument) {
    if (index >= maxchannels_ || array_[index].ch == nullptr || array_[index].inuse) return nullptr;
    Channel& channel = array_[index];
    channel.inuse = true;
    channel.argument = argument;
    // Serve() goes by the handler, so the argument is stored first; otherwise the task could call
    // the new handler with a null argument.
    channel.handler = handler;
    // A message may have come while nobody was registered, and Serve() passed over it. This call
    // runs in the caller's task, before the caller has the ring.
    if (handler != nullptr && IOProcessorChannelMessageAvailable(channel.ch)) handler(argument);
    return channel.ch;
}

sIOPChannel* CChannelManager::RegisterByIndex(std::size_t index, SEMA semaphore) {
    // Captures nothing, so it converts to a Handler; the semaphore travels in the argument in
    // place of a pointer.
    const auto signal = [](void* argument) {
        port::signal(static_cast<SEMA>(reinterpret_cast<std::intptr_t>(argument)));
    };
    return RegisterByIndex(index, signal, reinterpret_cast<void*>(semaphore));
}

void CChannelManager::Unregister(const sIOPChannel* ring) {
    PELLUM_CHECK_TEXT(ASSERT, "handle != 0", ring != nullptr, return );
    for (std::size_t index = 0; index < maxchannels_; ++index) {
        Channel& channel = array_[index];
        if (channel.ch != ring) continue;
        // Without a handler Serve() skips the channel. The ring stays, and inuse is cleared last,
        // so that the next user finds the fields empty.
        channel.handler = nullptr;
        channel.argument = nullptr;
        channel.inuse = false;
    }
}

std::size_t CChannelManager::Size(std::size_t index) const {
    return index < maxchannels_ ? array_[index].count : 0;
}

int CChannelManager::DoorBellCadenceSet(std::uint32_t microseconds) {
    if (microseconds > longest_cadence) return -1;
    if (microseconds == cadence_) return 0;
    if (interruptTimer_ == nullptr) interruptTimer_ = CEnvironment::instance->GpTimer(0);
    PELLUM_CHECK(ASSERT, interruptTimer_ != NULL);
    if (cadence_ != 0) interruptTimer_->Stop();
    // 50 is raised to 100 and gives 100'000, in nanoseconds, while cadence_ keeps the 50 that was
    // asked for.
    const std::uint32_t period = std::max(microseconds, shortest_period) * 1000;
    const bool started = microseconds != 0 && interruptTimer_->Start(period, CTimerManager::endless,
                                                                     TimerISRCallBack, this) == 0;
    cadence_ = started ? microseconds : 0;
    if (started) return 0;
    interruptTimer_ = nullptr;
    DoorBellCoalesce(); // what was held back has no timer any more
    return microseconds == 0 ? 0 : -1;
}

// Runs in an interrupt and leaves the ringing to Run().
void CChannelManager::TimerISRCallBack(unsigned long, void* manager) {
    port::signal(static_cast<CChannelManager*>(manager)->interruptTimerSignal_);
}

int CChannelManager::Info() const {
    const PellumPrinter print = Outputter();
    CObject::Info();
    print("  Max channels = %d\n", static_cast<int>(maxchannels_));
    print("  Thread priority = %d\n", CTaskPool::PriorityGet(task_.Number()));
    print("  Signal semaphore = %#x\n", static_cast<unsigned>(task_.Signal()));
    print("  Die request semaphore = %#x\n", static_cast<unsigned>(task_.End()));
    print("  Doorbell cadence = %d us\n", static_cast<int>(cadence_));
    for (std::size_t index = 0; index < maxchannels_; ++index) {
        const Channel& channel = array_[index];
        // Init() need not have filled every index, and without a ring there are no figures.
        if (channel.ch == nullptr) continue;
        const RingStats stats = IOProcessorChannelStats(channel.ch);
        print("  [%04x]: %s %s\n", static_cast<unsigned>(index), channel.name,
              channel.direction == CHANNEL_TERMINAL ? "[UNIDIRECTIONAL]" : "");
        print("    IOP ch = %p, slots = %d\n", static_cast<void*>(channel.ch),
              static_cast<int>(channel.count));
        print("    tx = %ld [out = %d]\n", static_cast<long>(stats.sent), stats.send);
        print("    rx = %ld [in = %d]\n", static_cast<long>(stats.received), stats.receive);
    }
    return 0;
}
