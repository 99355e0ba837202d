// What the host asks for: sizes, a module's calibration, files and properties.

#include "camera/filters/PDE/CPDEProc.h"
#include "camera/wire/properties.h"
#include "pellum/check.h"
#include "pellum/memory/cached.h"
#include "rtxc/arm.h"

#include <cstring>

namespace {

/// Through the data cache: a reference is unpacked in small steps, between two frames.
std::span<const std::byte> bytes_of(const sCIspDataFile& file) {
    const void* const bytes = pellum::cached(pellum::board.pointer_to(file.address));
    InvalidateDataCacheRange(bytes, file.size);
    return {static_cast<const std::byte*>(bytes), file.size};
}

/// For the log. 0: the file is too short for one.
std::uint32_t version_of(std::span<const std::byte> file) {
    std::uint32_t version = 0;
    if (file.size() >= sizeof(version)) std::memcpy(&version, file.data(), sizeof(version));
    return version;
}

using Property = camera::Property<DepthProperties>;

template <auto member>
constexpr Property flag(std::uint32_t id, const char* text) {
    return {id, [](DepthProperties& it, std::uint32_t value) { it.*member = value != 0; },
            [](const DepthProperties& it) { return it.*member; }, text};
}

constexpr std::uint32_t power_state = 0x4008, register_write = 0x400B, regs_tweak = 0x400E,
                        gmc_debug = 0x400F, rgb_ir_gmc_debug = 0x4016;
constexpr Property depth_properties[] = {
    camera::property_word<&DepthProperties::regAddr>(0x400A),
    camera::property_word<&DepthProperties::rfcDebug>(0x400C, "RFC Debug"),
    flag<&DepthProperties::enableAllTypes>(0x400D, "Enable All IR Types"),
    camera::property_word<&DepthProperties::regsTweak>(regs_tweak, "RegsUpdate Tweak"),
    camera::property_word<&DepthProperties::gmcDebug>(gmc_debug, "GMC Debug"),
    camera::property_word<&DepthProperties::faceTimeout>(0x4010, "Face IR Timeout"),
    camera::property_word<&DepthProperties::ppdDebug>(0x4011, "PPD Debug"),
    camera::property_word<&DepthProperties::useCase>(0x4012, "UseCase Debug"),
    camera::property_word<&DepthProperties::frameDump>(0x4013, "RPC Frame Dump"),
    camera::property_word<&DepthProperties::frameDumpRatio>(0x4014, "RPC Frame Dump Ratio"),
    camera::property_word<&DepthProperties::stillDump>(0x4015, "RPC Still Dump"),
    camera::property_word<&DepthProperties::rgbIrGmcDebug>(rgb_ir_gmc_debug, "RGB IR GMC Debug"),
    flag<&DepthProperties::forceDepth>(0x4017, "Force Depth"),
    camera::property_word<&DepthProperties::forceSplitPD>(0x4018, "Force SplitPD"),
    flag<&DepthProperties::disableGMS>(0x4019, "Disable GMS correction"),
    camera::property_word<&DepthProperties::inputDumpRatio>(0x401A, "RPC Input Frame Dump Ratio"),
    camera::property_word<&DepthProperties::attentionRetry>(camera::property::depth_retry,
                                                            "Attention reTry"),
};

/// Registers that neither start the engine nor say where it reads and writes.
bool is_harmless(std::uint32_t offset) {
    constexpr std::uint32_t triggers_end = 0x58, scales = 0x1B000, scales_end = 0x1C000;
    return offset % 4 == 0 && ((offset >= triggers_end && offset < TARSA_WRITE_ENABLES) ||
                               (offset >= scales && offset < scales_end));
}

} // namespace

int CPDEProc::CmdProcessor(std::size_t opcode, std::size_t size, std::size_t, void* arguments) {
    namespace command = pde_command;
    using It = CPDEProc;
    static constexpr camera::Handlers<11> handlers{
        command::CalDataGet.on<&It::CmdCalDataGet>(),
        command::OutputConfig.on<&It::CmdOutputConfig>(),
        command::PropertyWrite.on<&It::CmdPropertyWrite>(),
        command::PropertyRead.on<&It::CmdPropertyRead>(),
        command::CalDataSet.on<&It::CmdCalDataSet>(),
        command::EnableOutOfBoundDepth.on<&It::CmdEnableOutOfBoundDepth>(),
        command::TarsaSetCalib.on<&It::CmdTarsaSetCalib>(),
        command::TarsaSetRef.on<&It::CmdTarsaSetRef>(),
        command::TarsaSetSpotDB.on<&It::CmdTarsaSetSpotDB>(),
        command::SessionEnd.on<&It::CmdSessionEnd>(),
    };
    const auto handler = handlers[opcode];
    PELLUM_CHECK_TEXT(ASSERT, "0", handler != nullptr);
    handler(static_cast<CIOObject*>(this), opcode, size, arguments);
    return 0;
}

/// While the host waits for his command, and only if he wants depth.
bool CPDEProc::AllocateWorkspace() {
    if (!workspace.Allocate()) return false;
    projector_.references.RoomSet(workspace[Workspace::refFrameCache]);
    return true;
}

void CPDEProc::CmdOutputConfig(const camera::ChannelHead& head, const sPDEOutputConfig& config) {
    enum : std::uint32_t { dx, dy, gms, normalised, depth, of_front_pair };
    const bool projector = head.channel == IR_CAM_CH;
    if (!projector && head.channel > TELE_CAM_CH)
        return CAMERA_REFUSE("%s: channel %d has no depth of its own", NameGet(),
                             static_cast<int>(head.channel));
    if (!AllocateWorkspace()) return CAMERA_REFUSE("%s: no memory", NameGet());

    DepthRequest& request = requests[projector ? CPDEPROC_UC_TARSA : CPDEPROC_UC_SDOF];
    request.configured = true;
    SetUpNoted(head.channel);
    const bool ctm = (config.options & DepthRequest::CTM) != 0;
    if (config.type == normalised || config.type == depth || (config.type <= dy && ctm))
        request = {true, config.width, config.height, config.options, true};
    else if (!request.hasMap && (projector ? config.type == of_front_pair : config.type <= dy))
        request.width = config.width, request.height = config.height; // has the maps' shape, too
    if (projector) requests[CPDEPROC_UC_FRONT_STEREO] = request;
    PELLUM_MESSAGE(debugLevel_,
                   "Got PDEOutputConfig: Type:%d Width:%d Height:%d Options:%d, ch %zu",
                   config.type, config.width, config.height, config.options,
                   static_cast<std::size_t>(head.channel));
}

void CPDEProc::CmdEnableOutOfBoundDepth(const camera::ChannelHead& head, bool enable) {
    if (head.channel >= std::size(outOfBoundDepth)) return;
    outOfBoundDepth[head.channel] = enable;
    SetUpNoted(head.channel);
}

/// Other cameras may rest between two streams, and want their depth in the next one, too.
void CPDEProc::CmdSessionEnd(const camera::ChannelHead& head, bool partnerStays) {
    CmdEnableOutOfBoundDepth(head, false);
    awaitedChannels_ &= ~(1u << head.channel);
    if (head.channel == IR_CAM_CH)
        requests[CPDEPROC_UC_TARSA] = requests[CPDEPROC_UC_FRONT_STEREO] = {};
    else if (head.channel <= TELE_CAM_CH && !partnerStays)
        requests[CPDEPROC_UC_SDOF] = {};
}

// --- the module's calibration --------------------------------------------------------------------

void CPDEProc::CmdCalDataGet(const camera::ChannelHead&, sCIspCmdChPDECalDataGet* answer) {
    answer->valid = tarsaCalib.has_value();
    if (!tarsaCalib) return;
    answer->defaultShiftX = driver.DepthConfigGet().defaultShiftX;
    answer->defaultShiftY = driver.DepthConfigGet().defaultShiftY;
    std::memcpy(answer->calibration, &*tarsaCalib, sizeof(answer->calibration));
    answer->shift = driver.GetShiftParams();
    answer->config = driver.DepthConfigGet();
}

void CPDEProc::CmdCalDataSet(const camera::ChannelHead&, const sCIspCmdChPDECalDataSet* command) {
    if (!tarsaCalib) return CAMERA_REFUSE("%s: there is no calibration to replace", NameGet());
    std::memcpy(&*tarsaCalib, command->calibration, sizeof(*tarsaCalib));
    calibration.Forget();
    currRegsType = PDE_REGS_NONE;
}

/// The host may change its file at any time, so it is copied.
void CPDEProc::CmdTarsaSetCalib(const camera::ChannelHead&, const sCIspDataFile& file) {
    PELLUM_MESSAGE(debugLevel_, "Got a PDE calibration! Type=%d Size=%d(%lu)", file.type, file.size,
                   sizeof(*tarsaCalib));
    currRegsType = PDE_REGS_NONE;
    tarsaCalib.reset();
    calibration.Forget();
    const std::span<const std::byte> bytes = bytes_of(file);
    if (bytes.size() != sizeof(*tarsaCalib))
        return CAMERA_REFUSE("PCE Calibration loading failed! (%x, %d != %lu)", version_of(bytes),
                             file.size, sizeof(*tarsaCalib));
    std::memcpy(&tarsaCalib.emplace(), bytes.data(), sizeof(*tarsaCalib));
    const auto& uuid = tarsaCalib->uuid;
    CLogger::Print("[PDE] PCE Calibration v%d loaded! (UUID: %02X%02X%02X%02X-%02X%02X-%02X%02X-"
                   "%02X%02X-%02X%02X%02X%02X%02X%02X)\n",
                   tarsaCalib->version, uuid[0], uuid[1], uuid[2], uuid[3], uuid[4], uuid[5],
                   uuid[6], uuid[7], uuid[8], uuid[9], uuid[10], uuid[11], uuid[12], uuid[13],
                   uuid[14], uuid[15]);
}

void CPDEProc::CmdTarsaSetRef(const camera::ChannelHead&, const sCIspDataFile& file) {
    PELLUM_MESSAGE(debugLevel_, "Got a PDE Ref! Type=%d Size=%d", file.type, file.size);
    if (!AllocateWorkspace()) return CAMERA_REFUSE("%s: no memory", NameGet());
    const ReferenceFrames::Reference* const reference =
        projector_.references.Load(file.type, bytes_of(file));
    if (reference == nullptr) return CAMERA_REFUSE("%s: the reference has no place", NameGet());
    PELLUM_MESSAGE(debugLevel_, "RFC Type=%d Size=%d Idx=%d Fmt=%d Tmp=%f", file.type,
                   static_cast<int>(reference->data.size()), reference->index, reference->fmt,
                   reference->temperature);
}

void CPDEProc::CmdTarsaSetSpotDB(const camera::ChannelHead&, const sCIspDataFile& file) {
    PELLUM_MESSAGE(debugLevel_, "Got a PDE Spot DB! Type=%d Size=%d", file.type, file.size);
    const std::span<const std::byte> bytes = bytes_of(file);
    const std::uint32_t version = version_of(bytes);
    if (projector_.SpotsSet(bytes))
        CLogger::Print("[PDE] PPD v%s: Spot DB v%d loaded!\n", ProbingPatternDetection::version,
                       version);
    else
        CAMERA_REFUSE("Spot DB loading failed! (%x)", version);
}

// --- properties ----------------------------------------------------------------------------------

void CPDEProc::CmdPropertyWrite(const camera::ChannelHead&, std::uint32_t id, std::uint32_t value) {
    if (id == register_write) return RegisterWrite(value);
    const Property* const row = camera::find_property(depth_properties, id);
    if (row == nullptr) return;
    row->write(properties, value);
    if (row->text != nullptr)
        PELLUM_MESSAGE(debugLevel_, "%s: %d", row->text, row->read(properties));

    if (id == regs_tweak) currRegsType = PDE_REGS_NONE;
    if (id == rgb_ir_gmc_debug) calibration.Demand(GMC_RGB_IR_NEED_TO_RUN);
    if (id == gmc_debug) {
        calibration.Demand(GMC_NEED_TO_RUN);
        calibration.gmcTemperature = calibration.no_temperature;
    }
}

/// At the place that the property before has named.
void CPDEProc::RegisterWrite(std::uint32_t value) {
    const std::uint32_t offset = std::exchange(properties.regAddr, properties.none);
    if (!poweredUp_ || !is_harmless(offset))
        return CAMERA_REFUSE("%s: register 0x%x can't be written", NameGet(), offset);
    PELLUM_MESSAGE(debugLevel_, "PDE Reg Write: 0x%x=0x%x !", offset, value);
    driver.RegisterWrite(offset, value);
}

void CPDEProc::CmdPropertyRead(const camera::ChannelHead&, std::uint32_t id, std::uint32_t& value) {
    if (id == power_state) value = poweredUp_;
}
