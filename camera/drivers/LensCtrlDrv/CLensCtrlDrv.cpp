// With the lens and its capture, the beat of both loops, and moves. What a frame's metadata says of
// the lens is in CLensCtrlMetadata.cpp.

#include "camera/drivers/LensCtrlDrv/CLensCtrlDrv.h"

#include "camera/common/services/CLensService.h"
#include "camera/devices/CImageSensor.h"
#include "camera/devices/COisDevice.h"
#include "camera/records/metadata.h"
#include "camera/wire/properties.h"
#include "pellum/check.h"
#include "pellum/objects/CLogger.h"

#include "arch/saturate.h"

#include <algorithm>
#include <new>
#include <utility>

namespace {

/// Where a logical position lies in a range; the range is a module's, and may be anything.
std::int32_t height_of(std::uint16_t position, std::int32_t top, std::int32_t bottom) {
    constexpr std::int64_t farthest = 1000 << 8;
    const std::int64_t height = bottom + (std::int64_t{top} - bottom) * position / 255;
    return static_cast<std::int32_t>(std::clamp(height, -farthest, farthest));
}

} // namespace

// --- with the lens and its capture ---------------------------------------------------------------

CLensCtrlDrv::CLensCtrlDrv(const char* name, CObject* parent, CAutoFocusDevice* af, COisDevice* ois,
                           CImageSensor* sensor, void*, Semaphores semas, std::uint32_t ch,
                           std::uint32_t timerPeriodInMs, _sLensCtrlDrvEventHandler*)
    : CLensCtrlOisDrv(name, parent, af, ois, sensor, ch, semas.oisModeSwitch),
      notify_(semas.notify), hwConfig(HwConfigGet()) {
    PELLUM_CHECK_TEXT(ASSERT, "pOisIn == pAFIn", pOis == nullptr || pOis == pAF);
    PELLUM_CHECK(ASSERT, semas.notify != (SEMA)0);
    PELLUM_CHECK(ASSERT, semas.oisModeSwitch != (SEMA)0);
    PELLUM_CHECK(ASSERT, 1000 == timerPeriodInMs);
    pAF->ControllerHandleSet(notify_);
    PELLUM_MESSAGE(debugLevel_, "%s : hwConfig is %d\n", NameGet(), hwConfig);
    // A log without memory stays empty.
    if (HasAps() || pAF->HasGcol()) {
        pApsMetaLog = new (std::nothrow) sCIspMetaDataSharedAps();
        pApsReducedMetaLog = new (std::nothrow) sCIspMetaDataSharedApsReduced();
    }
    if (pOis != nullptr) pOisMetaLog = new (std::nothrow) sCIspMetaDataSharedOis();

    // The stabiliser's record comes second: its chip's start writes what the first has brought.
    ApsInit();
    ApsInitParameter();
    OisInit();
    OisInitParameter();
    if (CLensService::instance != nullptr) CLensService::instance->SetApsRunMode(channel, {});
}

CLensCtrlDrv::~CLensCtrlDrv() {
    delete pApsMetaLog;
    delete pApsReducedMetaLog;
    delete pOisMetaLog;
}

CLensCtrlDrv::HwConfig CLensCtrlDrv::HwConfigGet() const {
    if (pAF->HasAps()) return pOis != nullptr ? both : aps_only;
    return pAF->HasGcol() ? every_tick : pOis != nullptr ? ois_only : nothing;
}

/// Nobody has taken what came meanwhile, and a sleep starts the time code anew.
void CLensCtrlDrv::ForgetSamples() {
    if (pOisMetaLog != nullptr) pOisMetaLog->count = pOisMetaLog->motionCount = 0;
    if (pApsMetaLog != nullptr) pApsMetaLog->count = 0;
    if (pApsReducedMetaLog != nullptr) pApsReducedMetaLog->count = 0;
    internalMeta.lensMotionStatus = 1;
    ApsFrameStart();
    OisFrameStart();
}

/// A reset drops the lens. After a standby that isn't parked, and goes back to where it was: then
/// the answer is true.
bool CLensCtrlDrv::ResetLens() {
    constexpr unsigned short active = 2;
    const bool isOut = pAF->ResetStatusGet() == active;
    std::int16_t code = 0;
    pAF->APSGetRawActuatorValue(&code);
    pAF->Reset();
    pAF->Start();
    if (isOut) {
        pAF->MoveToPosition(pAF->CurrentPositionGet());
        std::int16_t usual = code;
        pAF->APSGetRawActuatorValue(&usual);
        if (code != usual) pAF->ApsSetRawActuatorValue(code); // which a loop has left
    }
    return isOut;
}

void CLensCtrlDrv::Start(bool keepState) {
    if (!keepState) {
        frameSyncSeen = metaLogCollect = false;
        apsCounters_ = oisCounters_ = {};
        tsdCount = 0;
    }
    ForgetSamples();
    // An answer that never came mustn't hold up this capture.
    oisReadState = apsReadState = ReadState::none;
    oisReadMissCount = apsReadMissCount = 0;
    const bool goesOn = ResetLens();
    // Without a loop no sample would follow those from before.
    if (CLensService::instance != nullptr) CLensService::instance->ResetMeasured(channel);
    ApsStart(keepState || goesOn);
    OisStart();
}

void CLensCtrlDrv::Stop() {
    OisStop();
    ApsStop();
    if (tsdCount != 0) pAF->ThermalShutdownEnableSet(true);
    tsdCount = 0;
    tsdReport = tsdForce = apsBackupMode = false;
    MetaLogCollectSet(false);
}

void CLensCtrlDrv::Suspend() {
    if (CLensService::instance != nullptr) CLensService::instance->SetApsRunMode(channel, {});
    ApsInitParameter();
    OisInitParameter();
    oisMode = LC_OIS_MODE_OFF;
    lastMotionDataTime = 0;
    afTestScriptRunning = false;
    script_ = {};
}

void CLensCtrlDrv::RecoverFromSafeMode() {
    Stop();
    PELLUM_MESSAGE(debugLevel_, "%s ch  recovering\n", NameGet());
    Start(false);
}

// --- the loops' beat -----------------------------------------------------------------------------

/// Whether a loop asks for a measurement. It asks up to three times for one that doesn't come.
bool CLensCtrlDrv::AsksAgain(ReadState& state, std::uint16_t& misses) {
    if (state == ReadState::outstanding) return ++misses < 3;
    state = ReadState::outstanding;
    return true;
}

void CLensCtrlDrv::TimerEvent() {
    const bool ois = oisMode != LC_OIS_MODE_OFF, aps = RunMode() != LC_APS_MODE_OFF;
    switch (hwConfig) {
    case nothing:
        break;
    case ois_only:
    case both: {
        // One measurement serves both.
        const bool oisAsks = ois && AsksAgain(oisReadState, oisReadMissCount);
        const bool apsAsks = hwConfig == both && aps && AsksAgain(apsReadState, apsReadMissCount);
        if (oisAsks || apsAsks) pOis->OisTriggerPositionRead();
        break;
    }
    case aps_only:
        if (aps && AsksAgain(apsReadState, apsReadMissCount)) pAF->APSTriggerPositionRead();
        break;
    case every_tick:
        pellum::port::signal(notify_);
        break;
    }
    ApsInnerLoopCheckSettle(false);
    OisInnerLoopCheckSettle();
}

int CLensCtrlDrv::I2CEvent() {
    if (oisMode == LC_OIS_MODE_OFF && RunMode() == LC_APS_MODE_OFF) return 0;
    return oisMode == LC_OIS_MODE_OFF && pOis == nullptr ? I2CEventApsOnly() : I2CEventApsOis();
}

void CLensCtrlDrv::TemperatureReadout() {
    if (pSensor == nullptr) return;
    const float celsius = pSensor->SensorTemperatureReadGet();
    if (celsius != 0) temperature = celsius; // else it has none yet
    if (celsius > 0) sensorTemperatureValid = true;
}

std::uint64_t CLensCtrlDrv::getCurret() const {
    const auto word = [](std::int16_t code) {
        return std::uint64_t{static_cast<std::uint16_t>(code)};
    };
    return word(oisDrive1) | word(oisDrive2) << 16 | word(apsDriveCurrent) << 32;
}

int CLensCtrlDrv::NewFrame(const sMetaData* meta) {
    Trace("NewFrame");
    internalMeta.lensMotionStatus = 1;
    internalMeta.lensOisStatus = 0;
    if (oisModeSwitchArmed && pOis != nullptr) OisModeSwitchExit();
    const bool ends = meta != nullptr && meta->lens.oisModeSwitch != 0;
    if (ends && oisModeSwitchRequested)
        oisModeSwitchArmed = !std::exchange(anotherStillFollows_, false);
    return 0;
}

// --- moves ---------------------------------------------------------------------------------------

int CLensCtrlDrv::MoveToPosition(std::uint16_t position, std::uint16_t fraction, bool fine) {
    const eLCAbsolutePositionSystemMode mode = RunMode();
    const bool loops = IsLooped(mode);
    // Without a loop the targets are for the next that takes the lens over.
    const std::uint16_t place =
        loops && clToOlMappingEnable ? pAF->DoZtoOLMapping(position) : position;
    int top = 0, bottom = 0;
    pAF->APSGetLinearEnds(&top, &bottom);
    apsTarget = height_of(place, top, bottom);
    pAF->APSGetGCOLLinearEnds(&top, &bottom);
    apsTargetOL = height_of(place, top, bottom) - apsTargetOLCorrection;
    if (loops) {
        // The loop moves the lens; the chip only needs to know where that is.
        if (pApsModel != nullptr)
            ApsILGainSet(arch::saturate<std::uint32_t>(
                pApsModel->ModifyControllerForTemperture(static_cast<float>(apsTarget) / 256) *
                256));
        pAF->CurrentPositionSet(position);
        return 0;
    }
    if (mode == LC_APS_MODE_HELD) {
        pAF->MoveToPositionVelOL(position);
        return 0;
    }
    const int rc = fine ? pAF->MoveToPosition(position, fraction) : pAF->MoveToPosition(position);
    pAF->APSGetRawActuatorValue(&apsRawActuatorValue);
    return rc;
}

int CLensCtrlDrv::PWMModeset(std::int8_t ois, std::int8_t af) {
    Trace("PWMModeset");
    pAF->SetPWM(ois, af);
    return 0;
}

int CLensCtrlDrv::EnableAFRingingControlSet(std::uint8_t on) {
    return pAF->EnableAFRingingControlSet(on);
}

int CLensCtrlDrv::EnableAFRingingControlGet(std::uint8_t& on) {
    return pAF->EnableAFRingingControlGet(&on);
}

// --- scripts -------------------------------------------------------------------------------------

int CLensCtrlDrv::AFTestScriptSet(const void* text, std::uint64_t size, bool append) {
    constexpr const char* name = "CmdAFTestScriptSet";
    if (text == nullptr || size == 0) {
        CLogger::Print("%s ERROR: ch %u, script parameters invalid\n", name, channel);
        return -5;
    }
    if (afTestScriptRunning) {
        CLogger::Print("%s ERROR: Script of ch %u is running, cannot load new script.\n", name,
                       channel);
        return -2;
    }
    if (!append && script_.Count() != 0)
        CLogger::Print("%s ERROR: Script of ch %u not cleared yet, will dump anyway.\n", name,
                       channel);
    const std::size_t before = append ? script_.Count() : 0;
    if (!script_.Load({static_cast<const char*>(text), size}, append)) {
        CLogger::Print("%s ERROR: cannot allocate memory.\n", name);
        return -1;
    }
    CLogger::Print("CHA-%s: %zu commands loaded (total commands %zu).\n", name,
                   script_.Count() - before, script_.Count());
    return 0;
}

/// The next command of the script that runs, which ends with its last.
void CLensCtrlDrv::RunAFTestScript() {
    enum : std::uint32_t { places = 1, codes, output_disturbance, input_disturbance };
    constexpr std::int32_t none = -1000, noCode = -9999;
    const AFTestScript::Command it = script_.Next();
    afTestScriptRunning = !script_.IsAtStart();
    const auto [x, y, z] = it.fixed;
    const auto [wholeX, wholeY, wholeZ, unused] = it.whole;
    const auto are = [](std::int32_t a, std::int32_t b, std::int32_t unset) {
        return a != unset && b != unset;
    };
    const auto fixed = [](std::int32_t whole) {
        return arch::saturate<std::int32_t>(whole * 256.0);
    };
    const bool moves = HasApsOrGcol(), steadies = pOis != nullptr;
    const bool disturbsZ = HasAps() && z != none * 256,
               disturbsXY = steadies && are(x, y, none * 256);
    switch (it.command) {
    case places:
        if (moves && z != none * 256) ApsPositionSet(z);
        if (steadies && are(x, y, none * 256)) OisPositionSet(x, y);
        return;
    case codes:
        if (wholeZ != noCode)
            ApsActuatorSet(arch::saturate<std::int16_t>(static_cast<float>(wholeZ)));
        if (steadies && are(wholeX, wholeY, noCode))
            OisActuatorSet(arch::saturate<std::int16_t>(static_cast<float>(wholeX)),
                           arch::saturate<std::int16_t>(static_cast<float>(wholeY)));
        return;
    case output_disturbance:
        if (disturbsZ) ApsOutputDisturbanceSet(z);
        if (disturbsXY) OisOutputDisturbanceSet(x, y);
        break;
    case input_disturbance:
        if (disturbsZ) ApsInputDisturbanceSet(z);
        if (disturbsXY) OisInputDisturbanceSet(x, y);
        break;
    default:
        return;
    }
    if (HasAps() && wholeZ != none) ApsPositionSet(fixed(wholeZ));
    if (steadies && are(wholeX, wholeY, none)) OisPositionSet(fixed(wholeX), fixed(wholeY));
}

// --- what hosts set by number --------------------------------------------------------------------

std::uint32_t CLensCtrlDrv::PropertyAccess(std::uint32_t property, std::uint32_t value,
                                           bool write) {
    enum : std::uint32_t { clean, run, stop, is_running };
    switch (property) {
    case camera::property::still_mode:
        if (write && pOis != nullptr && (value == 1 || value == 8)) OisModeSwitchEnter(value);
        return 0;
    case camera::property::stabiliser_settling:
        if (write && pOis != nullptr) OisSettlingRequestSet(value != 0);
        return 0;
    case camera::property::lens_script:
        if (!write || value == is_running) return afTestScriptRunning;
        if (value == clean && afTestScriptRunning)
            CLogger::Print("%s ERROR: Script is running, cannot clean.\n", __func__);
        else if (value == clean)
            script_ = {};
        if (value == run && afTestScriptRunning) {
            CLogger::Print("%s WARN: Script is running already, will restart.\n", __func__);
            script_.Restart();
        }
        if (value == run) afTestScriptRunning = script_.Count() != 0;
        if (value == stop) afTestScriptRunning = false;
        return 0;
    default:
        PELLUM_ERROR(debugLevel_, "Property not supported: 0x%x\n", property);
        return 0;
    }
}

std::uint64_t CLensCtrlDrv::SpecialFn(std::uint64_t a, std::uint64_t b, std::uint64_t c,
                                      std::uint64_t d) {
    enum : std::uint64_t { force_thermal_shutdown, recovery, buffer };
    const auto set = [&](bool& it, const char* what) {
        it = d == 1;
        CLogger::Print("%s: %s %s is %s. \n", NameGet(), "SpecialFn", what,
                       it ? "Enabled" : "Disabled");
    };
    if (a == force_thermal_shutdown) tsdForce = true;
    if (b != 0 || c != 0 || d > 1) return 0;
    if (a == recovery) set(esdRecoveryMode, "ESD Recovery Mode");
    if (a == buffer) set(dynamicElectrostaticBuffer, "Dynamic Electrostatic Buffer");
    return 0;
}
