// The capture filter from its construction to its end.

#include "camera/filters/IC/core/common.h"

#include "camera/common/services/CTuningParamService.h"
#include "camera/drivers/SENSOR/Dummy/CImageSensorDummy.h"
#include "camera/wire/properties.h"
#include "pellum/link/CEnvironment.h"
#include "pellum/make.h"
#include "pellum/tasks/CSemaphorePool.h"
#include "pellum/tasks/CSignalPool.h"
#include "pellum/tasks/CTaskPool.h"
#include "pellum/tasks/CTimerPool.h"

// Carries the filter from construction through its sessions to its destruction.
// CommonInitialization takes timers, signals and semaphores from shared pools, and the destructor
// gives them back unless the semaphores have gone to a task. SetupExecute and TearDownExecute post
// events to the main state machine. FSMReset finds the devices and prepares the filter for a
// session, while FSMTearDown restores the session's defaults and lets go of the devices. What
// Initialization creates outlasts a session, as the flag initialised guards it until
// DeInitialization. The sensor may boot in a task of its own, which reports through
// sensorBootState.
CImageCaptureAbrin::CImageCaptureAbrin(const char* name, CObject* parent, int priority,
                                       std::size_t channel)
    : CICBase(name, parent, priority, channel, 1, CIC_POOL_TOT - 1), channel(channel) {
    PELLUM_CHECK(PRE, channel < ISP_CAMERA_CHANNEL_TOT);
}

// Whatever is acquired here has its counterpart in the destructor; a further timer or semaphore
// needs adding in both places.
void CImageCaptureAbrin::CommonInitialization() {
    CommandRowsIndex();
    hFSM.Create(icFSMDefinition, this, "FSM", "hFSM != 0");
    // After a restart the searches begin with what they found last time.
    if (CEnvironment::instance->RestartCounter() == 0)
        sensorDiscoverIndex[channel] = fakeSensorDiscoverIndex[channel] =
            autoFocusDiscoverIndex[channel] = strobeDiscoverIndex[channel] =
                nvStorageDiscoverIndex[channel] = 0;

    pTimer = CTimerPool::Instance()->Acquire();
    PELLUM_CHECK(ASSERT, pTimer != 0);
    pFrameDoneTimer = CTimerPool::Instance()->Acquire();
    PELLUM_CHECK(ASSERT, pFrameDoneTimer != 0);
    pReplayTimer = CTimerPool::Instance()->Acquire();
    PELLUM_CHECK(ASSERT, pReplayTimer != 0);
    for (SEMA& semaphore : semaArray) {
        // One signal is reserved for each semaphore, and the destructor returns them in the same
        // pairs.
        const bool signalAvail = CSignalPool::Instance()->Acquire();
        PELLUM_CHECK(ASSERT, signalAvail == true);
        semaphore = CSemaphorePool::Instance()->ObjectAcquire();
        PELLUM_CHECK_TEXT(ASSERT, "semaArray[i] != (SEMA)0", semaphore != 0);
    }

    CEnvironment::Release(fwVersion, sizeof(fwVersion));
    CEnvironment::LinkTime(fwLinkedTime, sizeof(fwLinkedTime));
    CEnvironment::ToolChainName(fwToolChain, sizeof(fwToolChain));
    const std::size_t length = std::strlen(fwToolChain);
    // The version is written over the name's terminator, so both form one string. Behind a name of
    // 5 characters it starts at index 5 and has 5 bytes less than the whole array.
    CEnvironment::ToolChainVersion(fwToolChain + length, sizeof(fwToolChain) - length);
    CEnvironment::RepositoryInfo(fwRepositories, sizeof(fwRepositories));

    FSMPowerUp();
    PELLUM_MESSAGE(debugLevel_, "%s: this = %p", NameGet(), static_cast<void*>(this));
}

CImageCaptureAbrin::~CImageCaptureAbrin() {
    // The boot task works on this object, so nothing may be taken apart before it has reported.
    while (sensorBootState == ic::Progress::running)
        port::sleep(1);
    DeInitialization();
    for (port::Timer* const timer : {pTimer, pFrameDoneTimer, pReplayTimer}) {
        // Stopped before it goes back, or it could still fire for this filter when the pool has
        // given it to somebody else.
        port::stop_timer(timer);
        CTimerPool::Instance()->Return(timer);
    }
    // Commands that were never carried out still occupy entries of the message pool.
    for (CMsgQueue* const queue : {&cmdQueue, &heldQueue})
        while (const sEntry* const entry = queue->GetCmd())
            msgPool.Return(entry);
    if (CTuningParamService::instance != nullptr)
        CTuningParamService::instance->TuningParamUnregister(channel);

    // The supply mustn't switch a device that has gone.
    if (CPowerSupply::instance != nullptr) CPowerSupply::instance->UnregisterDevices(channel);
    // A strobe with another parent is not reached by the loop below, which takes the filter's own
    // children. The projector, which was made for this strobe, has already gone with
    // DeInitialization.
    if (hStrobe != nullptr && hStrobe->Parent() != this) delete hStrobe;
    while (ChildTot() != 0)
        delete Child(0); // the dummy sensor's task may still signal

    // After SignalsHandOver the semaphores and their signals are no longer this object's to
    // return.
    if (signalsHandedOver) return;
    for (const SEMA semaphore : semaArray) {
        port::clear(semaphore);
        CSemaphorePool::Instance()->Return(semaphore);
        CSignalPool::Instance()->Return();
    }
}

// Passes on ownership, not just a view: from here on the destructor leaves the semaphores alone.
std::span<const SEMA> CImageCaptureAbrin::SignalsHandOver() {
    signalsHandedOver = true;
    return semaArray;
}

// CommonInitialization must have run before, since the task is given the semaphores acquired
// there.
void CImageCaptureAbrin::Run() {
    constexpr std::size_t stack = 6144;
    Spawn(stack, semaArray.size(), SignalsHandOver().data(), true);
    Setup();
}

// Does nothing for a filter whose task was never spawned.
void CImageCaptureAbrin::Retire() {
    if (task_ == 0) return;
    Stop();
    TearDown();
}

void CImageCaptureAbrin::SetupExecute() {
    // The rails must be up before InstallDevices, and the event follows when the devices are in
    // place.
    if (!ic::rail_is_on(channel, POWER_RAIL_ALL)) ic::rail_on(channel, POWER_RAIL_ALL);
    TracePoint(KTRACE_EVENT_IC_POWERON);
    InstallDevices();
    hFSM.Post(Event::SETUP);
    setfileMainVersion[channel] = setfileSubVersion[channel] = 0;
}

void CImageCaptureAbrin::TearDownExecute() {
    // Another camera of the same supply may keep it on.
    if (HasFlash() && hStrobe->TorchOnGet()) TorchOff();
    hFSM.Post(Event::TEARDOWN);
}

// The base class hears of the stop last, when the queued controls and the metadata buffer have
// been given up.
void CImageCaptureAbrin::Stopped() {
    StopAtOnce();
    PendingControlFlush();
    MetaBufferRelease();
    CIOObject::Stopped();
}

int CImageCaptureAbrin::BufferPool(std::size_t pin, CBufferPool* pool) {
    // A pool whose buffers cannot hold a whole sMetaData is refused before the base class sees it.
    // A null pool goes through unchecked.
    if (pin == CIC_POOL_METADATA && pool != nullptr)
        PELLUM_CHECK(PRE, pool->BufferSizeGet() >= sizeof(sMetaData), return -1);
    return CIOObject::BufferPool(pin, pool);
}

void CImageCaptureAbrin::ChannelReset() {
    constexpr u32 alone = 2;
    PELLUM_MESSAGE(debugLevel_, "Channel Reset %zu ", channel);
    PropertyWrite(channel, camera::property::sync, alone);
    PropertyWrite(channel, camera::property::sensor_sync, 0);
    Reset(channel, true);
    if (hSensor != nullptr) hSensor->ManualSyncSet(0);
}

// The main state machine is not among these: CommonInitialization creates it, and DeInitialization
// leaves it be.
void CImageCaptureAbrin::Initialization() {
    HostMetadataSectionInit();
    focus.afMultiStepCtrl = {};
    hFSMFlash.Create(icFSMDefinitionFlash, this, "FSMFlash", "hFSMFlash != 0");
    hFSMFocus.Create(channel);
    hFSMContextSwitch.Create(icFSMDefinitionCS, this, "FSMCS", "hFSMContextSwitch != 0");
    hFSMContexts.Create(icFSMDefinitionContexts, this, "FSMCSs", "hFSMContexts != 0");
    hFSMOis.Create(icFSMDefinitionOIS, this, "FSMOis", "hFSMOis != 0");
    hFSMAps.Create(icFSMDefinitionAPS, this, "FSMAps", "hFSMAps != 0");
    initialised = true;
}

void CImageCaptureAbrin::DeInitialization() {
    // Taking the flag down first makes a second call harmless, and lets the destructor call this
    // for a filter that was never reset.
    if (!std::exchange(initialised, false)) return;
    hFSMFlash.Delete();
    hFSMFocus.Delete();
    hFSMContextSwitch.Delete();
    hFSMContexts.Delete();
    hFSMOis.Delete();
    hFSMAps.Delete();
    for (CISPTimer** const timer : {&ois.oisTimer, &focus.afMultiStepTimer})
        ic::timer_return(*timer);
    ProjectorRelease();
}

void CImageCaptureAbrin::FSMPowerUp() {
    // As a child of the filter it is deleted by the destructor's last loop.
    hDummySensor = pellum::create<CImageSensorDummy>("h->hDummySensor != 0", "DummySensor", this);
}

void CImageCaptureAbrin::FSMReset() {
    TracePoint(KTRACE_EVENT_IC_RESET_START);
    // The first reset searches; later ones go by what it found, as the flag stays up through
    // FSMTearDown.
    if (!std::exchange(searched, false)) DevicesSearch();
    if (hSensor != nullptr) StrobeDiscover(); // here: the rear cameras' flashes share their chips
    TracePoint(KTRACE_EVENT_IC_StrobeDiscover);
    if (!initialised) Initialization();
    // Has to follow StrobeDiscover, because the strobe's LED type decides whether there is a
    // projector at all.
    ProjectorInit();

    options.statInterval = 1;
    options.sifrMode = 0;
    sync.skipCounter = 0;
    flash.inProgress = false;
    ois.droppedOis = 0;
    focus.afDelayFrames = 0;
    if (hAutoFocus != nullptr) {
        hAutoFocus->FocusGravityZOverride(false, 0);
        hAutoFocus->FocusEnable(true, 0);
    }
    if (hSensor != nullptr) {
        PELLUM_CHECK_TEXT(PRE, "h->hI2C != 0", hI2C != nullptr);
        PELLUM_CHECK_TEXT(PRE, "h->hSif != 0", hSif != nullptr);
        CaptureDataReset();
    }

    // Read and cleared in one step, so each reset reports what has come up since the one before.
    // With lpdpErrorCount at 3 and the rest at zero, the message appears once and the next reset
    // is silent unless there are new errors.
    const ic::Errors was = std::exchange(errors, {});
    if (was.sifErrorCount | was.motionPktErrorCount | was.lpdpErrorCount | was.missedArmCount |
        was.projErrorCount | was.flagThrottle)
        PELLUM_ERROR(debugLevel_,
                     "Error counter not zero, sifErrorCount: %d, motionPktErrorCount %d, "
                     "lpdpErrorCount %d, missedArmCount %d, projErrorCount %d, flagThrottle %d\n",
                     was.sifErrorCount, was.motionPktErrorCount, was.lpdpErrorCount,
                     was.missedArmCount, was.projErrorCount, was.flagThrottle);
}

void CImageCaptureAbrin::FSMTearDown() {
    // The casts restrict the assignment to the base part. Members that the full types add keep
    // their values beyond the session.
    static_cast<ic::SessionOptions&>(options) = {};
    static_cast<ic::HostStartValues&>(start) = {};
    static_cast<ic::ReplayOptions&>(replay) = {};
    blc = {};
    focus.afMultiStepCtrl.startUpPosition = 0;
    sync.frameSkippingInterval = 1;
    sync.defaultInterval = 0;
    // Tools may have had the projector shine whatever is close.
    projector.controlWord = ic::Projector{}.controlWord;
    projector.proximityWindow = ic::Projector{}.proximityWindow;
    if (hProjector != nullptr) {
        hProjector->SessionEnd();
        IdleFramesSet(0); // it has skipped frames by these
    }
    // Set aside rather than forgotten, since the search is not repeated for the next session.
    hDetectedFocus = std::exchange(hAutoFocus, nullptr);
    hDetectedOis = std::exchange(hOis, nullptr);
    hSensor = nullptr;
}

void CImageCaptureAbrin::PendingControlFlush() {
    focus.queued = 0;
    focus.afDelayFrames = 0;
    exposure.aeUpdateQueue.UpdateFlush();
    exposure.irUpdateQueue.UpdateFlush();
    // A new stream must not compare with the old one's exposures: RepeatingIRIsExposed would take
    // a leftover for what the sensor has now.
    exposure.written = {};
    exposure.unsent.reset();
    // It holds the frame length that RepeatingIRLeave would put back, which means nothing without
    // its sequence.
    exposure.irFrameAlone.reset();
    exposure.slipped = exposure.irBracketing = false;
    exposure.burstEnds = exposure.burstIsDropped = false;
    exposure.lightIsHosts = exposure.lightIsNew = exposure.lightIsOver = false;
}

void CImageCaptureAbrin::SensorPowerOn() {
    ic::rail_on(channel, POWER_RAIL_ALL);
    // Follows this pair of calls, not the rails: SetupExecute and SensorBootTask switch rails on
    // without touching it.
    bSensorPowered_ = true;
}

void CImageCaptureAbrin::SensorPowerOff() {
    ic::rail_off(channel, POWER_RAIL_ALL);
    bSensorPowered_ = false;
}

void CImageCaptureAbrin::SensorBootStart() {
    // A sensor that has finished booting gets the warning but is booted again; only a boot still
    // running makes the call return.
    if (sensorBootState != ic::Progress::none)
        CLogger::Print("%s WRN: sensor already booted! %x\n", NameGet(),
                       static_cast<u32>(sensorBootState));
    if (sensorBootState == ic::Progress::running) return;
    sensorBootState = ic::Progress::running; // here: the task may not run before somebody asks
    const TASK task = CTaskPool::Instance()->Spawn("SensorBootTask", CTaskPool::PriorityGet(0) + 1,
                                                   ic::helper_stack, SensorBootTask, this, true);
    PELLUM_CHECK(ASSERT, task != (TASK)0);
}

void CImageCaptureAbrin::SensorBootTask() {
    auto& filter = *static_cast<CImageCaptureAbrin*>(CTaskPool::InqTaskArg());
    if (!ic::rail_is_on(filter.channel, POWER_RAIL_SENSOR))
        ic::rail_on(filter.channel, POWER_RAIL_SENSOR);
    filter.hDetectedSensor->Boot();
    {
        const port::Section section; // the filter may go as soon as it sees the state
        filter.sensorBootState = ic::Progress::done;
        filter.Signal(ic::semaSensorBootDone);
    }
    // Past the section the filter may be gone, so this touches nothing but the pool.
    CTaskPool::Instance()->Terminate(0);
}

// A strobe of the time-of-flight type doesn't count here. It has its own test below and gets no
// CProjectorControl.
bool CImageCaptureAbrin::HasProjector() const {
    return hStrobe != nullptr && (hStrobe->GetLEDType() == FLASH_LED_TYPE_PROJECTOR ||
                                  hStrobe->GetLEDType() == FLASH_LED_TYPE_PROJECTOR_2);
}

void CImageCaptureAbrin::ProjectorInit() {
    // Every reset comes through here, and a projector that exists already is kept.
    if (hProjector != nullptr || !HasProjector()) return;
    hProjector = pellum::create<CProjectorControl>("projectorControlLUT != 0", *this);
}

void CImageCaptureAbrin::ProjectorRelease() {
    // The member is null before the deletion begins, so whatever looks at hProjector meanwhile
    // finds none.
    delete std::exchange(hProjector, nullptr);
    projector = {};
}

bool CImageCaptureAbrin::HasTofProjector() const {
    return hStrobe != nullptr && hStrobe->GetLEDType() == FLASH_LED_TYPE_TOF_PROJECTOR;
}
