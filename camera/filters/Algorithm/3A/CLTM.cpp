/*
 * Runs a channel's local tone mapping commands and prepares its faces for the driver. CmdProcessor
 * finds a command's handler by opcode and gives both to commands_, together with the head's now
 * flag. Most handlers pass their values on to pLTMDrv, and a few keep flags or a version in the
 * filter. Apart from the commands, a derived filter calls ProcessFDInput for a frame, which
 * converts the face windows and hands them over. The constructor makes the driver first, since
 * everything else uses it without a check.
 */
#include "camera/filters/Algorithm/3A/CLTM.h"

#include "arch/saturate.h"
#include "camera/common/services/CProcWindowService.h"
#include "camera/drivers/Algorithm/LTM/CLTMDrvLTM51.h"
#include "camera/records/metadata.h"
#include "pellum/check.h"
#include "pellum/make.h"

namespace {

// The one value that CmdInitParamsSet and CmdModeSet turn away. Other modes go to the driver as
// they are.
constexpr eLTMMode invalid_mode{255};

} // namespace

CLTM::CLTM(const char* name, CObject* parent, int priority)
    : CAFilterBase(name, parent, priority, 2, 1, 1) {
    char driverName[nameSize];
    pLTMDrv = pellum::make<CLTMDrvLTM51>("pLTMDrv != 0", NameAppend(driverName, "Dev"), this);
}

// Defaulted here and not in the header, because deleting through the unique_ptr needs the complete
// driver class, which the header only declares.
CLTM::~CLTM() = default;

int CLTM::DbgLevelSet(int level) {
    // The driver gets the level as well, so its messages and the filter's are switched together.
    pLTMDrv->DbgLevelSet(level);
    return CAFilterBase::DbgLevelSet(level);
}

int CLTM::Info() const {
    CAFilterBase::Info();
    Outputter()("  driver = %p [%s]\n", static_cast<void*>(pLTMDrv.get()), pLTMDrv->NameGet());
    return Outputter()("\t RgbToneCurveEnabled=%d\n", bRgbToneCurveEnabled);
}

// --- commands ------------------------------------------------------------------------------------

int CLTM::FilterStrengthSet(std::uint16_t strength, bool now) {
    // Built by hand because send is for the methods that wait. The caller chooses the now flag
    // here, where the other methods put true. Since the call doesn't wait, its return value can't
    // tell what the handler did.
    sCIOObjectCmd cmd = ltm_command::FilterStrengthSet.build(*this, {now}, strength);
    return Cmd(&cmd, 0);
}

int CLTM::CmdProcessor(std::size_t opcode, std::size_t size, std::size_t, void* arguments) {
    namespace command = ltm_command;
    // The table is indexed by opcode and made at compile time. The highest opcode is 22, for
    // LtmNShotUpdate, hence 23 slots: a command numbered 23 would need the size raised to 24. Each
    // on() ties a command's argument types to its handler's parameters.
    static constexpr camera::Handlers<23> handlers{
        Commands::Reset.on<&CLTM::CmdReset>(),
        Commands::UpdateSuspend.on<&CLTM::CmdUpdateSuspend>(),
        Commands::UpdateResume.on<&CLTM::CmdUpdateResume>(),
        Commands::PropertyWrite.on<&CLTM::CmdPropertyWrite>(),
        Commands::PropertyRead.on<&CLTM::CmdPropertyRead>(),
        command::InitParamsSet.on<&CLTM::CmdInitParamsSet>(),
        command::ModeSet.on<&CLTM::CmdModeSet>(),
        command::ParamsConfigure.on<&CLTM::CmdParamsConfigure>(),
        command::ParamsReset.on<&CLTM::CmdParamsReset>(),
        command::DeInit.on<&CLTM::CmdDeInit>(),
        command::FilterStrengthSet.on<&CLTM::CmdFilterStrengthSet>(),
        command::FilterStrengthGet.on<&CLTM::CmdFilterStrengthGet>(),
        command::MSControlEnable.on<&CLTM::CmdMSControlEnable>(),
        command::EnableRGBToneCurve.on<&CLTM::CmdEnableRGBToneCurve>(),
        command::StartRGBToneCurve.on<&CLTM::CmdStartRGBToneCurve>(),
        command::StopRGBToneCurve.on<&CLTM::CmdStopRGBToneCurve>(),
        command::EnableHLGGammaCurve.on<&CLTM::CmdDriverProperty<LTM_PROPERTY_HLG, bool>>(),
        command::LtmUpdateSuspend.on<&CLTM::CmdDriverProperty<LTM_PROPERTY_UPDATE_SUSPEND>>(),
        command::LtmUpdateResume.on<&CLTM::CmdDriverProperty<LTM_PROPERTY_UPDATE_RESUME>>(),
        command::LtmUpdateStart.on<&CLTM::CmdDriverProperty<LTM_PROPERTY_UPDATE_START>>(),
        command::LtmUpdateStop.on<&CLTM::CmdDriverProperty<LTM_PROPERTY_UPDATE_STOP>>(),
        command::LtmNShotUpdate
            .on<&CLTM::CmdDriverProperty<LTM_PROPERTY_UPDATE_COUNT, std::uint16_t>>(),
    };
    // Catches an opcode within the table that no entry has claimed.
    PELLUM_CHECK_TEXT(ASSERT, "false", handlers[opcode] != nullptr);
    // The head comes first in the arguments of every command here, so its flag can be read before
    // anything is known about the values behind it.
    if (commands_.Process(camera::load<Head>(arguments).now, opcode, size, arguments,
                          handlers[opcode]) != 0)
        CAMERA_REFUSE("%s: too many commands wait", NameGet());
    // The answer is 0 after a refusal too, because a refusal is reported through CAMERA_REFUSE and
    // not through this value.
    return 0;
}

void CLTM::CmdReset(const Head&) {
    // Only these two flags are cleared here. A hold in bUpdateSuspended_ and the value in version_
    // aren't touched by this handler.
    bMSControlEnable = bRgbToneCurveEnabled = false;
    pLTMDrv->Reset();
}

// There is one driver, whichever version is asked for.
void CLTM::CmdPropertyWrite(const Head&, std::uint32_t id, std::uint32_t value) {
    // The version is kept in the filter and never reaches the driver. Any other id is the
    // driver's, and its false becomes a refusal. CmdDriverProperty comes through here too, so its
    // commands are refused in the same way.
    if (id == LTM_PROPERTY_VERSION)
        version_ = value;
    else if (!pLTMDrv->PropertyWrite(id, value))
        CAMERA_REFUSE("%s: no property %u to write", NameGet(), id);
}

void CLTM::CmdPropertyRead(const Head&, std::uint32_t id, std::uint32_t& value) {
    if (id == LTM_PROPERTY_VERSION)
        value = version_;
    else if (!pLTMDrv->PropertyRead(id, value))
        CAMERA_REFUSE("%s: no property %u to read", NameGet(), id);
}

void CLTM::CmdInitParamsSet(const Head&, std::uint16_t width, std::uint16_t height, eLTMMode mode) {
    // Checked before the driver is touched, so a refused command leaves its size and mode as they
    // were.
    if (mode == invalid_mode) return CAMERA_REFUSE("%s: no mode %u", NameGet(), mode);
    pLTMDrv->InitParamsSet(width, height, mode);
}

void CLTM::CmdModeSet(const Head&, eLTMMode mode) {
    if (mode == invalid_mode) return CAMERA_REFUSE("%s: no mode %u", NameGet(), mode);
    pLTMDrv->SetMode(mode);
}

void CLTM::CmdParamsReset(const Head&, std::uint16_t width, std::uint16_t height) {
    pLTMDrv->ResetParams(width, height);
}
/// The next stream needs tables of its own, so the stop ends a hold.
void CLTM::CmdDeInit(const Head&) {
    bUpdateSuspended_ = false;
    pLTMDrv->DeInit();
}
void CLTM::CmdFilterStrengthSet(const Head&, std::uint16_t strength) {
    pLTMDrv->SetIIRStrength(strength);
}
void CLTM::CmdFilterStrengthGet(const Head&, std::uint32_t& strength) {
    strength = pLTMDrv->GetIIRStrength();
}

void CLTM::CmdEnableRGBToneCurve(const Head&, bool enable) {
    // The filter's copy is for Info to print. Whether the curve may start is decided by the
    // driver, which gets the property in the next line.
    bRgbToneCurveEnabled = enable;
    pLTMDrv->PropertyWrite(LTM_PROPERTY_RGB_TONE_CURVE, enable);
}

void CLTM::CmdStartRGBToneCurve(const Head&) {
    // The driver answers false if the curve hasn't been enabled, so EnableRGBToneCurve has to come
    // before the start.
    if (!pLTMDrv->SetRGBToneCurveState(RGB_TONE_CURVE_RUNNING))
        CAMERA_REFUSE("%s: the RGB tone curve isn't enabled", NameGet());
}

void CLTM::CmdStopRGBToneCurve(const Head&) {
    // The result is ignored, so stopping a curve that isn't enabled is no error.
    pLTMDrv->SetRGBToneCurveState(RGB_TONE_CURVE_DEFAULT);
}

// --- faces ---------------------------------------------------------------------------------------

void CLTM::ProcessFDInput(const sMetaData& meta) {
    const CProcWindowService* const windows = CProcWindowService::instance;
    // Sizes are asked for by channel and frame number, so the faces are scaled by the geometry of
    // their own frame.
    const auto size_of = [&](eProcWindowSize window) {
        return *windows->ProcWindowOutputSizeGet(meta.channel, window, meta.frameCount);
    };
    float largest = 0;
    const auto place = [&](const sROIWindow& window) -> std::optional<sCIspFDRect> {
        // An empty result leaves the window out: only those marked by the first producer flag are
        // used.
        if (!window.producerFlags[0]) return {};
        const auto [x, y, width, height] = window.rect;
        // The largest area so far, as a share of the picture: 0.5 by 0.25 gives 0.125. It only
        // goes into the message below.
        largest = std::max(largest, width * height);
        const sRectSize raw = size_of(PROC_WINDOW_SIZE_SENSOR);
        // The window is given in shares of the sensor's picture, so x = 0.25 on a width of 4000
        // becomes 1000. Positions are signed, which lets a face begin left of or above the
        // picture, while sizes are unsigned.
        const sBTRect onSensor = {arch::saturate<std::int32_t>(x * float(raw.width)),
                                  arch::saturate<std::int32_t>(y * float(raw.height)),
                                  arch::saturate<std::uint32_t>(width * float(raw.width)),
                                  arch::saturate<std::uint32_t>(height * float(raw.height))};
        sBTRect it;
        // The driver gets its rectangles in the DOMAIN_SBS coordinates that this call fills in,
        // not in those of the sensor.
        windows->MapAbsoluteRect(meta.channel, DOMAIN_SENSOR, DOMAIN_SBS, &onSensor, &it,
                                 meta.frameCount, meta.proc.hithUseCase != 0);
        PELLUM_MESSAGE(
            DbgLevelGet(),
            "fn=%d ch=%d otf=%d dpmNode=%.3f %.3f %.3f %.3f fdFaces=%d %d %d %d faceArea=%.3f %.3f",
            meta.frameCount, meta.channel, meta.onTheFlyStats, double{x}, double{y}, double{width},
            double{height}, it.x, it.y, it.width, it.height, double{width * height},
            double{largest});
        return sCIspFDRect{it.x, it.y, it.width, it.height};
    };
    const bool known = faces_.Take(meta, PROC_WINDOW_SIZE_FES, place);
    // Handed over even if Take returned false, so the driver doesn't go on with what an earlier
    // frame left. The return below skips nothing but messages.
    pLTMDrv->SetFaceData(faces_.descr, faces_.faces);
    if (!known) return;
    PELLUM_MESSAGE(DbgLevelGet(), "fn=%d ch=%d dpm.faces=%d dpm.maxId=%d faces=%d maxId=%d",
                   meta.frameCount, meta.channel, faces_.Found().numWindows,
                   faces_.Found().primaryWindow, faces_.descr.faceCount,
                   faces_.descr.focusFaceIndex);
    const sRectSize raw = size_of(PROC_WINDOW_SIZE_SENSOR), scaled = size_of(PROC_WINDOW_SIZE_FES);
    PELLUM_MESSAGE(DbgLevelGet(), "rawSize = %d %d fsclSize= %d %d", raw.width, raw.height,
                   scaled.width, scaled.height);
}
