#pragma once
// Serves a group of channels: owns their rings, a task that the other side's doorbell wakes, and
// calls for each channel with a message the handler that somebody registered. Who registers gets
// the ring and sends and receives by himself.

#include "pellum/link/ServiceTask.h"
#include "pellum/link/ring.h"

#include <span>

class CTimerManager;

class CChannelManager : public CObject {
  public:
    /// In the manager's task, one after the other. Takes every message that waits.
    using Handler = void (*)(void* argument);

    struct chDescriptor {
        const char* name;
        CChannelManagerType direction; ///< as this side sees it
        pellumIOPMessageEntry* slots;
        std::size_t count;
    };

    CChannelManager(const char* name, CObject* parent, std::size_t maxchannels);
    ~CChannelManager() override;

    /// Null when there is no such channel or somebody has it already. Calls the handler at once if
    /// a message waits.
    sIOPChannel* RegisterByIndex(std::size_t index, Handler handler, void* argument);
    /// Messages signal an event.
    sIOPChannel* RegisterByIndex(std::size_t index, SEMA semaphore);
    void Unregister(const sIOPChannel* ring); ///< ignores an unknown one
    std::size_t Size(std::size_t index) const;

    void Start(); ///< lets the doorbell's interrupt through
    void Stop();

    /// From now on the other side hears at most one doorbell in that time. 0: each at once. -1 and
    /// at once when that can't be.
    int DoorBellCadenceSet(std::uint32_t microseconds);
    /// For those who can't wait for the cadence: rings for all that it holds back.
    void DoorBellNow() { DoorBellCoalesce(); }

    using CObject::Info;
    int Info() const override;

  protected:
    /// How the rings that are set up from now on tell the other side.
    void DoorBellSet(sIOPChannel::DoorBell doorbell, void* argument);
    sIOPChannel* Init(std::size_t index, const chDescriptor& channel);
    void Spawn(int priority, int interrupt); ///< no interrupt: none

    static constexpr int none = -1;

    virtual void SignalManage() = 0; ///< acknowledges the doorbell, in interrupt context
    virtual void DoorBellCoalesce() {}
    std::uint32_t Cadence() const { return cadence_; }
    /// What the doorbell's interrupt does.
    static int Signal(void* manager);

  private:
    struct Channel {
        char name[32] = {};
        std::size_t count = 0;
        CChannelManagerType direction = CHANNEL_HOST_TO_TARGET;
        bool inuse = false;
        sIOPChannel* ch = nullptr;
        Handler handler = nullptr;
        void* argument = nullptr;
    };

    void Run();
    void Serve();
    static void TimerISRCallBack(unsigned long iteration, void* manager);

    Channel* array_;
    ServiceTask task_;
    SEMA interruptTimerSignal_;
    sIOPChannel::DoorBell doorbell_ = nullptr;
    void* doorbellArgument_ = nullptr;
    const std::size_t maxchannels_;
    int interrupt_ = none;
    std::uint32_t isrhandle_ = 0;
    CTimerManager* interruptTimer_ = nullptr; ///< while there is a cadence
    std::uint32_t cadence_ = 0;               ///< microseconds
};
