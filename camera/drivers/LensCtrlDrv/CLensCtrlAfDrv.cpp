// Requests, and what the frames say of them. Starting and stopping, gravity and debugging come
// after.

#include "camera/drivers/LensCtrlDrv/CLensCtrlAfDrv.h"

#include "camera/common/SysUtil.h"
#include "camera/common/services/CLensService.h"
#include "camera/common/services/CProcWindowService.h"
#include "camera/common/trace.h"
#include "camera/devices/CAutoFocusDevice.h"
#include "camera/devices/CBoardServices.h"
#include "camera/drivers/LensCtrlDrv/CLensCtrlDrv.h"
#include "camera/drivers/LensCtrlDrv/motion_sample.h"
#include "camera/drivers/Timer/CISPTimer.h"
#include "camera/records/host/sections_3a.h"
#include "camera/records/metadata.h"
#include "camera/records/motion.h"
#include "pellum/check.h"
#include "pellum/objects/CLogger.h"

#include <algorithm>
#include <cstring>

namespace {

constexpr std::uint16_t move_requests = 7;
constexpr std::uint32_t slow_lens_mode = 4; // it waits a frame longer
enum eFocusState : std::uint32_t { stopped = 0, reprocessing = 5, replaying = 6, parked = 8 };

std::uint16_t count16(std::uint64_t count) {
    return static_cast<std::uint16_t>(std::min<std::uint64_t>(count, 0xFFFF));
}

/// The rows of a result that frames report as they are.
void copy_rows(sAFMetaData& to, const sAFMetaData& from, std::size_t first, std::size_t end) {
    std::memcpy(reinterpret_cast<std::byte*>(&to) + first,
                reinterpret_cast<const std::byte*>(&from) + first, end - first);
}

} // namespace

CLensCtrlAfDrv::CLensCtrlAfDrv(const char* name, CObject* parent, std::uint32_t channel,
                               CLensCtrlDrv* driver, SEMA timer)
    : CObject(name, parent), channel_(channel), pLensCtrlDrv(*driver), m_focusDev(driver->Focus()),
      timerSignal(timer) {
    PELLUM_CHECK(ASSERT, m_focusDev != nullptr);
    moves_.Create(channel);
    moves_.ringingControl = true;
}

CLensCtrlAfDrv::~CLensCtrlAfDrv() {
    DropRequests();
    if (pStepTimer == nullptr) return;
    pStepTimer->Stop();
    CBoardServices::Instance()->ISPTimerReturn(pStepTimer);
}

// --- requests ------------------------------------------------------------------------------------

bool CLensCtrlAfDrv::IsParked() const { return m_focusDev->ResetStatusGet() == 1; }

bool CLensCtrlAfDrv::RefusesRequests() const {
    if (queued_ < std::size(m_updateQueueAf)) return false;
    PELLUM_ERROR(debugLevel_, "%s: %s: Update rejected, update queue returned NULL", NameGet(),
                 "LensFocusControl");
    return true;
}

void CLensCtrlAfDrv::Initialise(sMetaData& meta) {
    sAFMetaData& af = meta.af;
    pCurrentMeta = &meta;
    af.request = af.status = 0;
    af.targetPosition = af.lensPosition = m_focusDev->CurrentPositionGet();
    af.lensMoving = af.byte2768 = 0;
    af.focusTargetIndex = noFocusValue;
    if (af.focusState == stopped) af.focusState = 1;
}

int CLensCtrlAfDrv::FocusStart(sMetaData* meta) {
    Initialise(*meta);
    const bool isThere = stopPosition == 0 || m_focusDev->CurrentPositionGet() == stopPosition;
    if (IsParked() || !isThere) {
        if (RefusesRequests()) return 1;
        ProcessAFSensitiveUpdate({.target = stopPosition, .counter = meta->af.counter});
    }
    focusStarted = true;
    return 0;
}

int CLensCtrlAfDrv::AfControl(std::uint64_t, const void* record) {
    if (pCurrentMeta == nullptr || record == nullptr) {
        PELLUM_ERROR(debugLevel_, "%s: %s: MetaData pointer not initialized", NameGet(), __func__);
        return 1;
    }
    sAFMetaData& af = pCurrentMeta->af;
    if (!focusStarted || af.focusState == stopped) {
        PELLUM_MESSAGE(debugLevel_, "%s: %s: Focus stopped, skip control", NameGet(), __func__);
        return 1;
    }
    TracePoint(KTRACE_EVENT_GETAFIRQ);
    if (af.focusState == reprocessing || af.focusState == replaying) return 0;
    const auto& result = *static_cast<const sAFMetaData*>(record);
    if ((af.status & result.request) != 0) {
        PELLUM_ERROR(debugLevel_, "%s: %s: Old request not complete! %u %u", NameGet(), __func__,
                     af.status, result.request);
        return 1;
    }
    af.status |= result.request;
    af.request |= result.request;
    const std::uint32_t focusValue = af.focusTargetIndex;
    copy_rows(af, result, offsetof(sAFMetaData, largeMoveThreshold),
              offsetof(sAFMetaData, byte2768));
    copy_rows(af, result, offsetof(sAFMetaData, lensMoving) + 1,
              offsetof(sAFMetaData, updatePending));
    const auto target = std::min<std::uint16_t>(result.lensPosition, 255);
    af.focusTargetIndex = focusValue;
    if (result.focusTargetIndex != focusValue) {
        requestedFocusValue = result.focusTargetIndex;
        if (af.targetPosition == target)
            reportedFocusValue = af.focusTargetIndex = result.focusTargetIndex;
    }
    if (result.request == 0) return 0;

    moves_.fast = result.fastMove != 0;
    // The host may have sent the lens to a height since.
    const bool isThere = af.targetPosition == target &&
                         (moves_.Active() || m_focusDev->CurrentPositionGet() == target);
    if (!isThere && !moves_.fast) {
        if (RefusesRequests()) return 1;
        ProcessAFSensitiveUpdate({.target = target,
                                  .counter = result.counter,
                                  .finalMove = result.finalMove != 0,
                                  .afMode = result.lensMode});
        PELLUM_MESSAGE(debugLevel_, "%s: AfControl target position = %d", NameGet(), target);
        return 0;
    }
    af.status &= ~move_requests;
    af.counter = result.counter;
    const std::uint16_t position = m_focusDev->CurrentPositionGet();
    moves_.Record(position, target, LENS_MOVE_NONE, 0);
    return 0;
}

int CLensCtrlAfDrv::FocusPositionSet(std::uint32_t focusValue, std::uint16_t position) {
    requestedFocusValue = focusValue;
    if (m_focusDev->CurrentPositionGet() == position) reportedFocusValue = focusValue;
    return LensFocusControl(LC_FOCUS_POSITION, position);
}

int CLensCtrlAfDrv::LensFocusControl(eLCFocusMode mode, std::uint16_t position) {
    PELLUM_MESSAGE(debugLevel_, "%s: Focus Control mode=%d, pos=%d", NameGet(), mode, position);
    switch (mode) {
    case LC_FOCUS_FORWARD:
        return m_focusDev->MoveForward();
    case LC_FOCUS_BACKWARD:
        return m_focusDev->MoveBackward();
    case LC_FOCUS_POSITION:
        break;
    default:
        return 1;
    }
    if (m_focusDev->CurrentPositionGet() == position && !IsParked()) return 0;
    if (pCurrentMeta == nullptr || RefusesRequests()) return 1;
    ProcessAFSensitiveUpdate(
        {.target = std::min<std::uint16_t>(position, 255), .counter = pCurrentMeta->af.counter});
    return 0;
}

/// False: its frame is still to come.
bool CLensCtrlAfDrv::ProcessAFSensitiveUpdate(sLCTimeSensitiveUpdate update) {
    sAFMetaData& af = pCurrentMeta->af;
    if (af.focusState == reprocessing || af.focusState == replaying) return true;
    FramesToWait(update);
    af.lensMoving = framesToSettle != 0;
    if (update.delayCount == 0 || ShowsInThisFrame(update)) {
        TakesEffect(update);
        af.targetPosition = update.target;
        return true;
    }
    af.byte2768 = 1;
    af.targetPosition = update.target;
    m_updateQueueAf[queued_++] = update;
    return false;
}

/// Starts the move, and works out how many frames will pass before one shows its end.
void CLensCtrlAfDrv::FramesToWait(sLCTimeSensitiveUpdate& update) {
    const sAFMetaData& af = pCurrentMeta->af;
    const bool isLarge = std::abs(af.previousPosition - update.target) > af.largeMoveThreshold &&
                         af.lensMode == slow_lens_mode;
    lastUpdateTime = IspTimeCodeGet();
    std::uint64_t settle = StartMoveToPosition(update.target, false);
    std::uint64_t frames = 0;
    if (isLarge) {
        frames = usPerFrame != 0 ? (settle + usPerFrame - 1) / usPerFrame : 0;
        frames = std::max<std::uint64_t>(frames, 1);
        framesToSettle = count16(frames + 1);
    } else {
        frames = usPerFrame != 0 ? settle / usPerFrame : 0;
        const CProcWindowService* const windows = CProcWindowService::instance;
        const std::uint32_t height =
            windows != nullptr
                ? windows->ProcWindowOutputSizeGet(static_cast<std::uint8_t>(channel_), {}, 0)
                      ->height
                : 0;
        if (height == 0) PELLUM_ERROR(debugLevel_, "%s: Image height is reported 0!", NameGet());
        // What the statistics look at begins so many lines below the frame's top.
        const std::uint64_t usPerLine = height != 0 ? usPerFrame / height : 0;
        const std::uint64_t lines = std::uint64_t{height} * af.smallestWindowTop / 1000;
        update.exposureTime =
            static_cast<std::uint32_t>(std::min<std::uint64_t>(usPerLine * lines, usPerFrame));
        frames += (usPerLine != 0 ? settle / usPerLine : 0) > lines;
        frames += update.finalMove;
        if (settle > 0 && frames == 0) frames = 1;
        frames += update.afMode == slow_lens_mode;
        frames += frames != 0 && !inFrame;
        framesToSettle = count16(frames);
        settle +=
            std::uint64_t{usPerFrame} * (update.finalMove + (update.afMode == slow_lens_mode));
    }
    update.startTime = lastUpdateTime;
    update.settleTime = static_cast<std::uint32_t>(std::min<std::uint64_t>(settle, ~0u));
    update.delayCount = count16(frames - (frames != 0));
}

/// Whether the lens will rest before the frame that is under way has been exposed.
bool CLensCtrlAfDrv::ShowsInThisFrame(const sLCTimeSensitiveUpdate& update) {
    const std::uint32_t intoFrame = MicrosecondsSince(rvSyncTime);
    if (intoFrame > usPerFrame)
        PELLUM_WARNING(debugLevel_, "%s: %s : deltaTimeFromStartOfFrame > usPerFrame", NameGet(),
                       "ProcessAFSensitiveUpdate");
    const std::uint64_t budget = std::uint64_t{MicrosecondsSince(lastUpdateTime)} +
                                 update.exposureTime +
                                 (intoFrame < usPerFrame ? usPerFrame - intoFrame : 0) +
                                 (rvSyncTime < lastMetaTime ? usPerFrame : 0);
    return budget >= update.settleTime;
}

void CLensCtrlAfDrv::TakesEffect(const sLCTimeSensitiveUpdate& update) {
    sAFMetaData& af = pCurrentMeta->af;
    if (std::exchange(af.byte2768, 0) != 0) reportedFocusValue = requestedFocusValue;
    af.counter = update.counter;
    af.status &= ~move_requests;
}

// --- frames --------------------------------------------------------------------------------------

/// Each pass looks at the oldest request, again if that isn't done.
void CLensCtrlAfDrv::UpdateAFDelayedList() {
    for (std::size_t pass = 0; pass < queued_; ++pass) {
        sLCTimeSensitiveUpdate& oldest = m_updateQueueAf[0];
        const std::uint32_t exposed = MicrosecondsSince(oldest.startTime) -
                                      MicrosecondsSince(rvSyncTime) + oldest.exposureTime +
                                      2 * usPerFrame;
        const bool isDone =
            oldest.delayCount == 0 || --oldest.delayCount == 0 || exposed >= oldest.settleTime;
        if (!isDone) continue;
        TakesEffect(oldest);
        std::copy(m_updateQueueAf + 1, m_updateQueueAf + queued_, m_updateQueueAf);
        --queued_;
    }
    if (framesToSettle != 0) --framesToSettle;
    pCurrentMeta->af.lensMoving = framesToSettle != 0;
}

void CLensCtrlAfDrv::VBlankProcessingSet(bool endOfFrame, std::uint64_t time) {
    inFrame = endOfFrame;
    if (endOfFrame) {
        fvSyncTime = time;
        return;
    }
    usPerFrame = ClockToMicroSecondConvert(static_cast<std::uint32_t>(time - rvSyncTime));
    rvSyncTime = time;
}

int CLensCtrlAfDrv::UpdateInternalMetaData(const sMetaData* previous, sMetaData* meta) {
    if (previous == nullptr || meta == nullptr) {
        PELLUM_ERROR(debugLevel_, "%s: %s: Invalid NULL metadata input!", NameGet(), __func__);
        return 1;
    }
    if (pCurrentMeta == nullptr) {
        Initialise(*meta);
        PELLUM_ERROR(debugLevel_, "%s: %s: Unexpected NULL metadata ptr!", NameGet(), __func__);
        return 1;
    }
    if (pCurrentMeta != previous)
        PELLUM_MESSAGE(debugLevel_, "%s: %s: Metadata pointer mismatch, frame skipped?", NameGet(),
                       __func__);
    lastMetaTime = IspTimeCodeGet();
    pCurrentMeta = meta;
    UpdateAFDelayedList();
    if (m_focusDev->HasSensitivity()) OpticsFill(meta->af);
    return 0;
}

void CLensCtrlAfDrv::OpticsFill(sAFMetaData& af) {
    const eLCAbsolutePositionSystemMode mode = CLensService::instance != nullptr
                                                   ? CLensService::instance->GetApsRunMode(channel_)
                                                   : eLCAbsolutePositionSystemMode{};
    m_focusDev->GetAFSensitivityUmPerFwDac(mode, &af.apsSensitivity);
    const int focalLength = mode != 0 ? m_focusDev->ApsGetEFL() : m_focusDev->GetNominalEFL();
    float circle = 0;
    int hyperfocal = 0;
    m_focusDev->GetHyperFocalObjectDistance(focalLength, &circle, &hyperfocal);
    m_focusDev->APSGetZLogicalFocusPosFromObjectDist(hyperfocal, mode, &af.apsLogicalPosition);
    m_focusDev->GetDefaultFocusPositionInfo(focalLength, circle, af.apsSensitivity,
                                            &af.defaultPositionInfo[0], &af.defaultPositionInfo[1],
                                            &af.defaultPositionInfo[2]);
}

std::uint16_t CLensCtrlAfDrv::ReportedPosition(bool openLoop) const {
    constexpr std::uint32_t measured = 2;
    const CLensService* const lenses = CLensService::instance;
    return openLoop && lenses != nullptr && lenses->GetApsType(channel_) == measured
               ? lenses->GetLogicalOLPosFromDAC(channel_)
               : pCurrentMeta->af.targetPosition;
}

int CLensCtrlAfDrv::UpdateHostMetaData(const HostBlock& host) {
    if (!host) {
        PELLUM_ERROR(debugLevel_, "%s: %s: NULL host metadata pointer!", NameGet(), __func__);
        return 1;
    }
    if (pCurrentMeta == nullptr) {
        PELLUM_ERROR(debugLevel_, "%s: %s: Current metadata setting not avaliable.", NameGet(),
                     __func__);
        return 1;
    }
    if (auto* const af = host.section<sCIspMetaDataSharedAF>()) {
        af->logicalPosition = ReportedPosition(true);
        af->lensPosition = ReportedPosition(reportOLPosition);
        af->updatePending = pCurrentMeta->af.lensMoving;
        af->focusTargetIndex = reportedFocusValue;
    }
    return 0;
}

int CLensCtrlAfDrv::CopyHostMetaData(const HostBlock& to, const HostBlock& from) {
    if (!to || !from) {
        PELLUM_ERROR(debugLevel_, "%s: %s: NULL host metadata pointer!", NameGet(), __func__);
        return 1;
    }
    auto *const af = to.section<sCIspMetaDataSharedAF>(), *const other =
                                                              from.section<sCIspMetaDataSharedAF>();
    if (af == nullptr || other == nullptr) return 0;
    af->logicalPosition = other->logicalPosition;
    af->lensPosition = other->lensPosition;
    af->updatePending = other->updatePending;
    af->focusTargetIndex = other->focusTargetIndex;
    return 0;
}

// --- with the capture ----------------------------------------------------------------------------

void CLensCtrlAfDrv::DropRequests() {
    for (std::size_t i = 0; i < queued_; ++i)
        PELLUM_WARNING(debugLevel_, "%s: %s: Drop residule AF queue entry tgt %u", NameGet(),
                       "DropRequests", m_updateQueueAf[i].target);
    queued_ = 0;
}

int CLensCtrlAfDrv::Start() {
    if (pStepTimer == nullptr) pStepTimer = CBoardServices::Instance()->ISPTimerGet();
    if (pStepTimer == nullptr)
        PELLUM_ERROR(debugLevel_, "%s: %s: Could not get AF step timer\n", NameGet(), __func__);
    pCurrentMeta = nullptr;
    reportedFocusValue = requestedFocusValue = noFocusValue;
    moves_.SettingsRead(*m_focusDev);
    DropRequests();
    lastMetaTime = lastUpdateTime = 0;
    usPerFrame = 0;
    rvSyncTime = fvSyncTime = IspTimeCodeGet();
    return pStepTimer == nullptr;
}

int CLensCtrlAfDrv::Stop() {
    focusStarted = false;
    stopPosition = m_focusDev->CurrentPositionGet();
    if (pStepTimer == nullptr && !IsParked()) {
        moves_.Jump(*m_focusDev, 0);
        m_focusDev->Standby(true);
    }
    if (pStepTimer == nullptr || IsParked()) {
        moves_.Reset();
        StopSettled();
        return 0;
    }
    // Nobody listens to the timer any more: from here on the task waits.
    isStopping_ = true;
    pStepTimer->Stop();
    moves_.fast = false;
    const bool wasMoving = moves_.Active();
    moves_.Start(*m_focusDev, 0, true);
    if (wasMoving) moves_.DelayDone();
    isStopping_ = false;
    return 0;
}

void CLensCtrlAfDrv::StopSettled() {
    DropRequests();
    framesToSettle = 0;
    if (pCurrentMeta != nullptr) pCurrentMeta->af.focusState = parked;
    pCurrentMeta = nullptr; // its frame is over
    inFrame = false;
    if (pStepTimer != nullptr) {
        pStepTimer->Stop();
        CBoardServices::Instance()->ISPTimerReturn(std::exchange(pStepTimer, nullptr));
    }
    pLensCtrlDrv.Stop();
}

std::uint32_t CLensCtrlAfDrv::StartMoveToPosition(std::uint16_t target, bool finalMove) {
    return pStepTimer != nullptr ? moves_.Start(*m_focusDev, target, finalMove)
                                 : moves_.Jump(*m_focusDev, target);
}

bool CLensCtrlAfDrv::FocusStep(std::uint16_t position, std::uint16_t fraction, bool fine) {
    pLensCtrlDrv.MoveToPosition(position, fraction, fine);
    return true;
}

void CLensCtrlAfDrv::FocusDelay(std::uint32_t nanoseconds) {
    constexpr std::uint32_t millisecond = 1'000'000;
    if (isStopping_) {
        pellum::port::sleep(static_cast<int>(nanoseconds / millisecond) + 1);
        return moves_.DelayDone();
    }
    const auto expired = [](unsigned long, void* driver) {
        pellum::port::signal(static_cast<CLensCtrlAfDrv*>(driver)->timerSignal);
    };
    pStepTimer->Stop();
    pStepTimer->Start(std::max(nanoseconds, 1000u), 1, expired, this);
}

void CLensCtrlAfDrv::FocusArrived() {
    if (isStopping_) StopSettled();
}

void CLensCtrlAfDrv::FocusRecordFill(_sLenPositionZ& entry) const {
    entry.valid = 1;
    if (pCurrentMeta == nullptr || pCurrentMeta->valid == 0) return;
    const sAFMetaData& af = pCurrentMeta->af;
    // Phase detection goes by these, as by the frame's own where there is no such record.
    entry.afMode = af.lensMode;
    entry.focusState = af.flashFocusCanStart;
    entry.focusStatus = static_cast<std::uint16_t>(af.lensGoal);
    entry.lensMoving = af.byte2768;
    entry.focusValue = af.focusTargetIndex;
    entry.status[1] = af.focusMapRequest;
}

// --- gravity -------------------------------------------------------------------------------------

int CLensCtrlAfDrv::MotionDataProcess(const sMotionDataMeta* motion) {
    if (motion == nullptr || motion->kind != MOTION_DATA_PROCESSED || !lens::is_sound(*motion))
        return 0;
    const std::uint32_t mode = CLensService::instance != nullptr
                                   ? std::uint32_t{CLensService::instance->GetApsRunMode(channel_)}
                                   : 0;
    const bool byCode = mode == 0 || mode == 2 || mode == 4 || mode == 5 || mode > 7;
    return m_focusDev->UpdateZGravity(motion->gravity.z, !moves_.Active() && byCode);
}

int CLensCtrlAfDrv::FocusGravityZOverride(bool enable, std::int16_t gravity) {
    if (const int rc = m_focusDev->FocusGravityZOverride(enable, gravity); rc != 0) return rc;
    return m_focusDev->UpdateZGravity(gravity / 256.0f, !moves_.Active());
}

// --- what hosts and debuggers set ----------------------------------------------------------------

void CLensCtrlAfDrv::SettingSet(std::uint32_t property, bool on) {
    if (property == 0x056B) reportOLPosition = on;
    if (property == 0x05C1) moves_.ringingControl = on;
    if (property == 0x05C2) extraFrameDelay = on;
}

bool CLensCtrlAfDrv::SettingGet(std::uint32_t property) const {
    return property == 0x05C1 ? moves_.ringingControl : property == 0x05C2 && extraFrameDelay;
}

// clang-format off
void CLensCtrlAfDrv::HelpPrint() const {
    static constexpr const char* lines[] = {
        "    [0] [0] [0] [0]: Print help\n",
        "    [0] [511] [en] [-]: Enable/disable multi step debug\n",
        "    [0] [300] [stepsize] [stepdelay]: Set soft landing step size and delay for vcm moving to infinity\n",
        "    [0] [301] [stepsize] [stepdelay]: Set soft landing step size and delay for vcm moving to macro\n",
        "    [0] [302] [stepsize] [stepdelay]: Set soft landing step size and delay for slr moving to infinity\n",
        "    [0] [303] [stepsize] [stepdelay]: Set soft landing step size and delay for slr moving to macro\n",
        "    [0] [304] [stepControl] [-]: Set infinity stepControl\n",
        "    [0] [305] [stepControl] [-]: Set macro stepControl\n",
        "    [0] [306] [maxStep] [-]: Set infinity maxStep\n",
        "    [0] [307] [maxStep] [-]: Set macro maxStep\n",
        "    [0] [308] [rate]    [-]: Set infinity rate\n",
        "    [0] [309] [rate]    [-]: Set macro rate\n",
        "    [0] [310] [buffer]  [-]: Set infinity buffer\n",
        "    [0] [311] [buffer]  [-]: Set macro buffer\n",
        "    [0] [512] [en] [-]: Enable/disable extra frame delay for exposure/af window size\n",
        "                         combinations that do not finish by end of a frame\n",
        "    [0] [limit] [stepsize] [delay/stepdelay]: Set soft landing limit, step size, delay, step delay\n",
        "                                               Note: limit needs to be less than 255, delay and stepdelay are bit encoded\n",
        "                                                      delay=arg4[63:32] stepdelay=arg4[31:0]\n",
        "    [1] [-] [-] [-]: Print soft landing limit, size, step size, step delay\n",
    };
    const PellumPrinter print = Outputter();
    print("%s: %s Help [param] [arg1] [arg2] [arg3]\n", NameGet(), "SpecialFnHelpPrint");
    for (const char* const line : lines)
        print("%s", line);
}
// clang-format on

int CLensCtrlAfDrv::Info() const {
    HelpPrint();
    return 0;
}

/// From selector 300 on, even ones are for the way to infinity, and odd ones for that to macro.
std::uint64_t CLensCtrlAfDrv::SpecialFn(std::uint64_t a, std::uint64_t b, std::uint64_t c,
                                        std::uint64_t d) {
    enum : std::uint64_t {
        first_setting = 300,
        last_setting = 311,
        debug = 511,
        extra_frame = 512
    };
    const PellumPrinter print = Outputter();
    FocusMoves::Settings& infinity = moves_.infinitySettings;
    const auto low = static_cast<std::uint32_t>(d);
    const auto size = static_cast<std::uint16_t>(c);
    if (a == 1) {
        print("%s: %s: Multi Step control\n", NameGet(), __func__);
        print("%s: infinitySettings vcmSoftLandingStepSize  %u\n", NameGet(), infinity.vcmStepSize);
        print("%s: infinitySettings vcmSoftLandingLimit     %u\n", NameGet(),
              infinity.vcmSoftLandingLimit);
        print("%s: infinitySettings vcmSoftLandingDelay     %u\n", NameGet(),
              infinity.settlingTime);
        print("%s: infinitySettings vcmSoftLandingStepDelay %u\n", NameGet(), infinity.stepDelay);
        return 0;
    }
    if (a == 0 && b <= 255) {
        if (b == 0 && c == 0 && d == 0) HelpPrint();
        infinity.vcmSoftLandingLimit = static_cast<std::uint16_t>(b);
        infinity.vcmStepSize = size;
        infinity.settlingTime = static_cast<std::uint32_t>(d >> 32);
        infinity.stepDelay = low;
        return 0;
    }
    if (a == 0 && b == debug) {
        moves_.debugPrint = c != 0;
        print("%s: %s: Mult step control debug enabled\n", NameGet(), __func__);
        return 0;
    }
    if (a == 0 && b == extra_frame) {
        extraFrameDelay = c != 0;
        return 0;
    }
    if (a != 0 || b < first_setting || b > last_setting) {
        if (a == 0)
            print("%s: %s: Unsupported param %#lx arg1 %@lx\n", NameGet(), __func__, a, b);
        else
            print("%s: %s: Unsupported args %#lx %#lx %#lx %#lx\n", NameGet(), __func__, a, b, c,
                  d);
        HelpPrint();
        return 1;
    }
    FocusMoves::Settings& way = b % 2 == 0 ? infinity : moves_.macroSettings;
    switch ((b - first_setting) / 2) {
    case 0:
        way.vcmStepSize = size, way.stepDelay = low;
        break;
    case 1:
        way.slrStepSize = size, way.slrStepDelay = low;
        break;
    case 2:
        way.fineSteps = c != 0;
        break;
    case 3:
        way.maxStep = static_cast<std::uint8_t>(c);
        break;
    case 4:
        way.rate = static_cast<std::uint8_t>(c);
        break;
    case 5:
        way.buffer = static_cast<std::uint32_t>(c);
        break;
    }
    return 0;
}
