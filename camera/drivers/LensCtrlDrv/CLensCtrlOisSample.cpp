// One sample of both loops, from the one measurement that a chip brings.

#include "camera/common/SysUtil.h"
#include "camera/common/services/CLensService.h"
#include "camera/common/services/MotionGaps.h"
#include "camera/devices/COisDevice.h"
#include "camera/drivers/LensCtrlDrv/CLensCtrlOisDrv.h"
#include "camera/drivers/LensCtrlDrv/places.h"
#include "camera/drivers/POWER/CPowerSupply.h"
#include "pellum/objects/CLogger.h"

#include "arch/saturate.h"

#include <algorithm>
#include <cmath>
#include <utility>

using lens::difference, lens::sum;

namespace {

double um(int place) { return place / 256.0; }
double seconds(std::uint64_t timeCode) {
    return static_cast<double>(timeCode) / (1000.0 * ISP_TIME_CODES_PER_MS);
}

} // namespace

int CLensCtrlOisDrv::I2CEventApsOis() {
    if (afTestScriptRunning) RunAFTestScript();
    const std::uint64_t now = IspTimeCodeGet();
    WatchMotion(now);
    OisSample it = Measure(now);
    FollowTemperature();
    if (tsdForce || (tsdCount == 0 && DetectTSDEvent())) EnterBackupModes(it);

    const eLCAbsolutePositionSystemMode mode = RunMode();
    PELLUM_MESSAGE(debugLevel_, "%s: ois mode %u aps mode %u", NameGet(), oisMode, mode);
    oisPosition = it.position;
    if (IsSampled(mode)) {
        apsReadState = ReadState::handled; // a loop that the sample switches is measured anew
        if (HasAps())
            RunAps(mode, it.withoutFudge.x, it.withoutFudge.y, 0, it.west, it.east, now,
                   CLensService::instance, oisDrive1, oisDrive2);
    }
    pOisModel->UpdateTemperatureModel(temperatureFiltered);
    OisStep(it);
    Report(it);
    return 0;
}

// --- what is around the lens ---------------------------------------------------------------------

/// A lens that isn't told of the shake any more goes to the middle.
void CLensCtrlOisDrv::WatchMotion(std::uint64_t now) {
    constexpr std::uint64_t longest = 30 * ISP_TIME_CODES_PER_MS;
    if (lastMotionDataTime == 0 || now - lastMotionDataTime <= longest) return;
    lastMotionDataTime = now;
    isMotionLost_ = true;
    if (IsSteeredByMotion()) oisTarget = {};
    internalMeta.lensMotionStatus |= 2;
    ++noMotionDataCount;
    const std::uint32_t captures = MotionGaps::instance.Count();
    PELLUM_MESSAGE(debugLevel_, "no motion data (mc %u) @ %llu\n", captures, 0ull + now);
}

CLensCtrlOisDrv::OisSample CLensCtrlOisDrv::Measure(std::uint64_t now) {
    OisSample it = {now};
    pOis->OisGetPosition(&it.position.x, &it.position.y, false);
    pOis->OisGetRawActuatorValue(&oisDrive1, &oisDrive2);
    const bool aps = HasAps();
    pOis->OisGetRawSensorMeasurement(&oisHall1, &oisHall2, false, aps ? &it.west : nullptr,
                                     aps ? &it.east : nullptr);
    pOis->OisGetLastPositionWoFudge(&it.withoutFudge.x, &it.withoutFudge.y);
    // One chip doesn't supply its sensors while it is off, and a loop that has closed or opened
    // meanwhile counts otherwise. The lens counts as where it was last.
    const bool isDark = oisMode == LC_OIS_MODE_OFF && oisHall1 == 0 && oisHall2 == 0;
    if (std::exchange(isOutdated_, false) || isDark) {
        it.position = it.withoutFudge = oisPosition;
        it.isKnown = false;
    }
    apsRawWest = it.west;
    apsRawEast = it.east;
    return it;
}

// --- a chip that has switched itself off ---------------------------------------------------------

bool CLensCtrlOisDrv::DetectTSDEvent() {
    const bool isSilent =
        oisHall1 == 0 && oisHall2 == 0 && (!HasAps() || (apsRawWest == 0 && apsRawEast == 0));
    if (std::exchange(tsdArmed, true) && isSilent && pOis->GetThermalShutdownStatus()) {
        CLogger::Print("%s: %s ************** TSD ************** All sensors zero\n", NameGet(),
                       __func__);
        return true;
    }
    tsdSnapshot = oisPosition;
    return false;
}

/// The focus goes on in open loop, the stabiliser lets its lens go gently.
void CLensCtrlOisDrv::EnterBackupModes(OisSample& it) {
    constexpr std::int32_t farthest_correction = 5120;
    PELLUM_MESSAGE(debugLevel_, "%s: %s possible error TSD aps_w %d aps_e %d b1 %d b2 %d\n",
                   NameGet(), "I2CEventApsOis", apsRawWest, apsRawEast, oisDrive1, oisDrive2);
    CLogger::Print("%s: %s TSD condition detected, forcing backup modes! Occurance %u\n", NameGet(),
                   "I2CEventApsOis", tsdCount);
    pOis->ThermalShutdownEnableSet(false);
    ApsInnerLoopSet(false);
    apsStatusFlags |= thermalShutdown;
    ApsOffsetForceBackupMode(true);
    if (pApsModel != nullptr) {
        const std::int32_t old = std::exchange(apsTargetOL, pOis->GetZGCOLTarget());
        apsTargetOLCorrection =
            std::clamp(difference(old, apsTargetOL), -farthest_correction, farthest_correction);
        for (int i = 0; i < 5; ++i)
            pApsModel->StepPARVO(apsTargetOL);
    }
    apsBackupMode = true;

    OisInnerLoopSet(false);
    oisSafeMode = true;
    pOisModel->LoadSafeStateParams({.decay = 0.99f,
                                    .mode = 0,
                                    .startX = tsdSnapshot.x,
                                    .startY = tsdSnapshot.y,
                                    .endX = oisGravityOffset.x,
                                    .endY = oisGravityOffset.y});
    it.position = tsdSnapshot;
    pOis->ControlRegSet();
    pOis->Start();
    tsdReport = true;
    tsdForce = false;
    ++tsdCount;
}

// --- the stabiliser ------------------------------------------------------------------------------

void CLensCtrlOisDrv::OisStep(OisSample& it) {
    if (oisMode == LC_OIS_MODE_DIRECT) {
        OisUpdateExternalDisturbanceEst(it.position, {});
        oisMotionCentre = oisGravityOffset;
        if (oisVerbose)
            CLogger::Print("FSMSOisEventHallReady: %8.8f, Estimate, %5.5f, %5.5f,  H1, %6d, H2, "
                           "%6d,  B1, %6d, B2, %6d \n",
                           seconds(it.timeCode), um(it.position.x), um(it.position.y), oisHall1,
                           oisHall2, oisDrive1, oisDrive2);
    } else if (oisSafeMode) {
        sLCOISPosition drive, applied;
        pOisModel->SafeStateStep(it.position.x, it.position.y, drive.x, drive.y);
        pOis->OisMoveToPosition(drive.x, drive.y, &applied.x, &applied.y);
        return;
    } else if (oisMode == LC_OIS_MODE_OFF || OisInnerLoopState() == INNER_LOOP_SETTLING) {
        return;
    } else {
        OisControl(it);
    }
    oisReadState = ReadState::handled;
}

void CLensCtrlOisDrv::OisControl(OisSample& it) {
    constexpr float unwinding = 0.9f;
    const sLCOISPosition target = oisTarget, windup = oisWindupCorrection;
    if (esDetectionEnable) {
        const sLCOISPosition error = sum(difference(it.position, target), windup);
        const int state = pOisModel->EsDetection(
            target.x, target.y, oisHostTarget.x, oisHostTarget.y, error.x, error.y, it.position.x,
            it.position.y, dynamicElectrostaticBuffer ? &oisDynamicEsBuffer : nullptr);
        if (state == sLCOisEsDetection::detected && esdRecoveryMode)
            pOisModel->SetOisEsdRecoveryMode(it.position.x, it.position.y, oisGravityOffset.x,
                                             oisGravityOffset.y);
    }
    it.position = sum(it.position, oisOutputDisturbance);
    // What the coils couldn't do must not be integrated.
    const sLCOISPosition wanted = difference(target, windup);
    sLCOISPosition drive, applied;
    pOisModel->Step(wanted.x, wanted.y, it.position.x, it.position.y, drive.x, drive.y);
    drive = sum(drive, oisInputDisturbance);
    pOis->OisMoveToPosition(drive.x, drive.y, &applied.x, &applied.y);
    OisUpdateExternalDisturbanceEst(it.position, applied);

    if (oisMode == LC_OIS_MODE_GRAVITY)
        oisTarget = OisHardStopPosGet(true).Inside(stopMargin).Limited(oisGravityOffset);
    else if (oisMode == LC_OIS_MODE_REST && !oisManualTarget)
        oisTarget = oisGravityOffset;
    const auto rest = [&](int asked, int done) {
        return arch::saturate<int>(unwinding *
                                   (static_cast<float>(asked) - static_cast<float>(done)));
    };
    oisWindupCorrection = {rest(drive.x, applied.x), rest(drive.y, applied.y)};
    oisFrame.tracking[0].Add(static_cast<float>(std::abs(um(it.position.x))));
    oisFrame.tracking[1].Add(static_cast<float>(std::abs(um(it.position.y))));
    oisSettling.Add(it.position.x, it.position.y);
    if (!oisVerbose) return;
    sLCOISPosition last;
    pOis->OisGetLastDriveValue(&last.x, &last.y);
    CLogger::Print("OIS: %4.4f, T: %5.5f, %5.5f, E, %5.5f, %5.5f, D, %5.5f, %5.5f,(um)h1, %d, h2, "
                   "%d, b1, %d, b2, %d \n",
                   seconds(it.timeCode), um(wanted.x), um(wanted.y), um(it.position.x),
                   um(it.position.y), um(last.x), um(last.y), oisHall1, oisHall2, oisDrive1,
                   oisDrive2);
}

void CLensCtrlOisDrv::OisUpdateExternalDisturbanceEst(sLCOISPosition position,
                                                      sLCOISPosition applied) {
    const auto rest = [](GravityOffset& axis, int place, int drive) {
        return arch::saturate<int>(axis.Step(static_cast<double>(place) - drive));
    };
    oisGravityOffset = HardStops(true).Limited(
        {rest(restX_, position.x, applied.x), rest(restY_, position.y, applied.y)});
}

// --- what others are told ------------------------------------------------------------------------

void CLensCtrlOisDrv::Report(const OisSample& it) {
    constexpr unsigned many_misses = 3;
    const OisStops stops = OisHardStopPosGet(KeepsToTheMiddle());
    const auto set = [&](std::uint32_t bit, bool on) {
        internalMeta.lensOisStatus = (internalMeta.lensOisStatus & ~bit) | (on ? bit : 0);
    };
    set(oisIsRead, oisReadMissCount <= many_misses);
    set(oisTargetAtStop, !(stops.xMin < oisTarget.x && oisTarget.x < stops.xMax &&
                           stops.yMin < oisTarget.y && oisTarget.y < stops.yMax));
    set(oisIsSaturated, pOis->OisGetActuatorIsSaturated());
    internalMeta.lensOisBoost = oisBoostMode != 0;

    std::int16_t drive1 = 0, drive2 = 0;
    pOis->OisGetRawActuatorValue(&drive1, &drive2);
    const auto word = [](int value) { return static_cast<std::uint16_t>(value); };
    const auto part = [](int place) { return static_cast<float>(place) / 256; };
    const auto way = [&](unsigned axis) {
        return arch::saturate<std::int32_t>(oisFrame.tracking[axis].sum * 256);
    };
    const _sLenPositionXY sample = {.reference = {},
                                    .position = {it.position.x, it.position.y},
                                    .hall = {word(oisHall1), word(oisHall2)},
                                    .drive = {word(drive1), word(drive2)},
                                    .gravityOffset = {oisGravityOffset.x, oisGravityOffset.y},
                                    .trackingSum = {way(0), way(1)},
                                    .trackingCount = oisFrame.tracking[0].count,
                                    .boost = oisBoostMode != 0,
                                    .status = pOis->ResetStatusGet(),
                                    .meanCoilCurrent = word(pOis->OisGetMeanGaldrinCurrent()),
                                    .reserved = {},
                                    .x = part(it.position.x),
                                    .y = part(it.position.y),
                                    .xWithoutFudge = part(it.withoutFudge.x),
                                    .yWithoutFudge = part(it.withoutFudge.y),
                                    .ispTimeStamp = it.timeCode};
    if (it.isKnown && CLensService::instance != nullptr)
        CLensService::instance->AddLenXYPos(channel, &sample);
    LogSample(it);
    TallySample(it);
}

void CLensCtrlOisDrv::LogSample(const OisSample& it) {
    sOisLogEntry* const entry =
        pOisMetaLog != nullptr && oisMetaEnable ? NextEntry(*pOisMetaLog) : nullptr;
    if (entry == nullptr) return;
    const auto word = [](int value) { return static_cast<std::uint16_t>(value); };
    COisMetaDataSample device = {};
    pOis->OisInternalDataGet(&device);
    *entry = {.timeCode = {static_cast<std::uint32_t>(it.timeCode),
                           static_cast<std::uint32_t>(it.timeCode >> 32)},
              .target = {oisTarget.x, oisTarget.y},
              .hall = {word(oisHall1), word(oisHall2)},
              .drive = {word(oisDrive1), word(oisDrive2)},
              .position = {it.position.x, it.position.y},
              .status = pOis->ResetStatusGet(),
              .reserved34 = 0,
              .device = {},
              .powerRegister = 0,
              .reserved78 = 0};
    std::ranges::copy(device.words, entry->device);
    if (afTestScriptRunning) {
        const std::int32_t disturbances[] = {oisOutputDisturbance.x, oisOutputDisturbance.y,
                                             oisInputDisturbance.x, oisInputDisturbance.y};
        std::ranges::copy(disturbances, entry->device + 6);
    }
    if (powerRegOffset != 0xFFFFFFFF && CPowerSupply::Instance() != nullptr)
        entry->powerRegister = CPowerSupply::Instance()->ManualConversionRead(
            word(static_cast<int>(powerRegOffset)), word(static_cast<int>(powerRegOffset >> 16)));
    PELLUM_MESSAGE(debugLevel_, "%s: power read reg: 0x%08x value: 0x%04x\n", "I2CEventApsOis",
                   powerRegOffset, entry->powerRegister);
}

void CLensCtrlOisDrv::TallySample(const OisSample& it) {
    const auto part = [](int place) { return static_cast<float>(place) / 256; };
    const float x = part(it.position.x), y = part(it.position.y);
    const float radius = std::hypot(x, y),
                target = std::hypot(part(oisTarget.x), part(oisTarget.y));
    oisFrame.x.Add(x);
    oisFrame.y.Add(y);
    oisFrame.radius.Add(radius);
    oisFrame.error.Add(target - radius);

    float current1 = 0, current2 = 0;
    pOis->OisGetCurrentValue(&current1, &current2);
    oisFrame.current.Add(std::hypot(current1, current2));
    const OisStops stops = OisHardStopPosGet(KeepsToTheMiddle());
    const auto nearer = [&](float place, int max, int min) {
        return std::min(std::abs(part(max) - place), std::abs(part(min) - place));
    };
    const float besideX = nearer(x, stops.xMax, stops.xMin),
                besideY = nearer(y, stops.yMax, stops.yMin);
    oisFrame.stopDistance.Add(std::min(besideX, besideY));

    constexpr float bounds[] = {90, 110, 130, 150};
    constexpr float last = 175; // which still belongs to the fifth
    const std::size_t bin =
        !(radius <= last) ? 5 : std::size(bounds) - std::ranges::count_if(bounds, [&](float bound) {
                                    return radius < bound;
                                });
    ++oisFrame.radiusCounts[bin];
    if (!oisVerbose) return;
    const double r = static_cast<double>(radius);
    CLogger::Print("OIS Raw:  x: %f  y: %f  r:  %f  acum_r:  %f  acum_r2: %f \n", um(it.position.x),
                   um(it.position.y), r, oisFrame.radius.sum, oisFrame.radius.squares);
    CLogger::Print("OIS Raw:  xtgt: %f ytgt: %f tgtR: %f\n", um(oisTarget.x), um(oisTarget.y),
                   static_cast<double>(target));
    CLogger::Print("OIS RAW x: %f y: %f hardstopX[%f, %f] hardstopY[%f, %f]\n", um(it.position.x),
                   um(it.position.y), um(stops.xMax), um(stops.xMin), um(stops.yMax),
                   um(stops.yMin));
    CLogger::Print("OIS RAW deltaX: %f deltaY: %f minDelta: %f\n", static_cast<double>(besideX),
                   static_cast<double>(besideY), static_cast<double>(std::min(besideX, besideY)));
    CLogger::Print("OIS Currents: B1: %d B2: %d B1_ma: %f B2_ma: %f AccuPower: %f\n", oisDrive1,
                   oisDrive2, static_cast<double>(current1), static_cast<double>(current2),
                   oisFrame.current.sum);
}

void CLensCtrlOisDrv::OisFrameStart() { oisFrame = {}; }

void CLensCtrlOisDrv::OisStatsFill(sCIspMetaDataSharedOisStats& stats) {
    constexpr float beyond = 128'000;
    const auto& [x, y, radius, error, stopDistance, current, tracking, counts] = oisFrame;
    const bool isEmpty = radius.count == 0;
    stats = {.version = 0,
             .valid = 1,
             .radiusDeviation = radius.Deviation(),
             .errorDeviation = error.Deviation(),
             .errorMax = std::max(std::abs(error.min), std::abs(error.max)),
             .radiusMax = isEmpty ? -beyond : radius.max,
             .radiusMin = isEmpty ? beyond : radius.min,
             .stopDistanceMin = isEmpty ? beyond : stopDistance.min,
             .radiusCounts = {},
             .currentMean = current.Mean(),
             .oscillations = {},
             .settling = {},
             .settlingMean = {},
             .settlingMax = {}};
    std::ranges::copy(counts, stats.radiusCounts);
    if (esDetectionEnable)
        pOisModel->GetEsDetectionCounters(&stats.oscillations[1], &stats.oscillations[0]);
    const SettlingMeasurement::Statistics settling = oisSettling.Result();
    std::ranges::copy(settling.last, stats.settling);
    std::ranges::copy(settling.mean, stats.settlingMean);
    std::ranges::copy(settling.max, stats.settlingMax);
}

void CLensCtrlOisDrv::OisWordsFill(sCIspMetaDataSharedInput& words) const {
    const auto q8 = [](float place) { return arch::saturate<std::int32_t>(place * 256); };
    words.lensOisCoilCurrent = static_cast<std::uint16_t>(pOis->OisGetMeanGaldrinCurrent());
    for (const unsigned axis : {0, 1})
        words.lensOisTrackingError[axis] =
            arch::saturate<std::uint32_t>(oisFrame.tracking[axis].Mean() * 256);
    words.lensOisGravityOffset[0] = oisGravityOffset.x;
    words.lensOisGravityOffset[1] = oisGravityOffset.y;
    words.lensOisMeanPosition[0] = q8(oisFrame.x.Mean());
    words.lensOisMeanPosition[1] = q8(oisFrame.y.Mean());
}
