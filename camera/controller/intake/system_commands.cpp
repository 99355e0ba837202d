// The commands to the camera as a whole. A handler answers 0, or -1 for a command that has failed.

#include "arch/tag.h"
#include "camera/common/CTimeProfiler.h"
#include "camera/common/rpc/CRPCClient.h"
#include "camera/common/trace.h"
#include "camera/controller/base/CDSControllerBase.h"
#include "camera/controller/handlers.h"
#include "camera/controller/intake/CDualStreamControllerBase.h"
#include "camera/controller/intake/board_commands.h"
#include "camera/controller/intake/seconds.h"
#include "camera/controller/milestone.h"
#include "camera/filters/MotionCapture/CMotionCaptureZeph.h"
#include "camera/filters/nexo/link.h"
#include "camera/system/CSystemConfigurator.h"
#include "camera/system/traits/board_traits.h"
#include "pellum/board.h"
#include "pellum/link/CEnvironment.h"
#include "pellum/link/CSharedMemory.h"
#include "pellum/objects/CFSM.h"
#include "pellum/objects/CLogger.h"
#include "pellum/version.h"

#include <cstring>

class SystemCommands {
  public:
    explicit SystemCommands(CDualStreamControllerBase& owner)
        : it(owner), id(owner.gate_.row().id), command(owner.gate_.row().name) {}
    int Run();

  private:
    using Owner = CDualStreamControllerBase;

    void Echo() const { it.Print("[%s] CMD = %#04x [%s]\n", it.NameGet(), id, command); }
    void Post(Owner::MainEvent event) { Owner::EventPost(it.fsm_, event, Owner::CmdQuickCallback); }
    int NoAnswer() {
        it.unanswered_ = nullptr;
        return 0;
    }

    // --- the camera's life ---
    int Start(const sCIspCmdStart& record);
    int Stop(const sCIspCmdStop& record);
    int Reset();
    int PowerDown();
    int Suspend();

    // --- what the firmware is ---
    template <typename Record>
    int ConfigGet(Record& record);
    int BuildInfo(sCIspCmdBuildInfo& record);

    // --- printing, profiles and traces ---
    int PrintEnable(sCIspCmdPrintEnable& record);
    int TimeProfile();
    int DmaInfoShow();
    int RunMode(const sCIspCmdFwRunMode& record);
    int RpcEnable(const sCIspCmdRpcEnable& record);
    int RpcCheck(const sCIspCmdRpcCheck& record);
    int TraceEnable(const sCIspCmdTraceEnable& record);
    int Obsolete();

    // --- settings for all channels ---
    int ClockSet(const sCIspCmdClockSet& record);
    int ClockPairSet(const sCIspCmdClockPairSet& record);
    int FrameCoalesceFreqSet(const sCIspCmdFrameCoalesceFreqSet& record);
    int FlickerFreqSet(sCIspCmdVemraChAEFlickerFreqSet& record);
    int PreviewFrameRateSet(const sCIspCmdPreviewFrameRateSet& record);
    int StatsMasterSet(const sCIspCmdStatsMasterSet& record);

    // --- the link to the neural accelerator ---
    int EndpointSet(const sCIspCmdIpcEndpoint& record);
    int EndpointUnset(const sCIspCmdIpcEndpoint& record);
    void EchoRings(const sCIspRingPair& rings) const;

    // --- the links to the always-on processor ---
    int MotionEndpointSet(const sCIspCmdMcEndpointInfoSet& record);
    int AccelerateSet(const sCIspCmdMcAccelerateSet& record);
    int MotionRateSet(sCIspCmdMcDataRate& record);
    int MotionRateGet(sCIspCmdMcDataRate& record);

    // --- several cameras at once ---
    int MultiSessionCreate(const sCIspCmdMultiCamSessionCreate& record);
    int MultiSessionDestroy();
    int MultiCamZoom(sCIspCmdMultiCamZoom& record);
    int MultiSessionStatus(sCIspCmdMultiCamSessionStatus& record) {
        return it.hCtrl_->ProcessMultiCamSessionStatusCommand(&record);
    }

    Owner& it;
    const std::uint16_t id;
    const char* const command;
};

void CDualStreamControllerBase::SystemCommandRun() {
    if (hCtrl_ == nullptr) return StatusSet(CISP_STATUS_NOT_NOW);
    if (!gate_.Admit(*this) || SystemCommands(*this).Run() != 0) StatusSet(CISP_STATUS_FAILED);
}

int SystemCommands::Run() {
    using camera::on;
    using It = SystemCommands;
    static constexpr camera::HostHandler<It> handlers[] = {
        on<CISP_CMD_START, &It::Start>,
        on<CISP_CMD_STOP, &It::Stop>,
        on<CISP_CMD_RESET, &It::Reset>,
        on<CISP_CMD_CONFIG_GET, &It::ConfigGet<sCIspCmdConfigGet>>,
        on<CISP_CMD_PRINT_ENABLE, &It::PrintEnable>,
        on<CISP_CMD_BUILDINFO, &It::BuildInfo>,
        on<CISP_CMD_TIMEPROFILE_START, &It::TimeProfile>,
        on<CISP_CMD_TIMEPROFILE_STOP, &It::TimeProfile>,
        on<CISP_CMD_TIMEPROFILE_SHOW, &It::TimeProfile>,
        on<CISP_CMD_DMAINFO_SHOW, &It::DmaInfoShow>,
        on<CISP_CMD_CLOCK_SET, &It::ClockSet>,
        on<CISP_CMD_UMBEL2_CLOCK_SET, &It::ClockPairSet>,
        on<CISP_CMD_FRAME_COALESCE_FREQ_SET, &It::FrameCoalesceFreqSet>,
        on<CISP_CMD_FW_RUN_MODE, &It::RunMode>,
        on<CISP_CMD_POWER_DOWN, &It::PowerDown>,
        on<CISP_CMD_SET_ISP_RPC_CHECK_CMD, &It::RpcCheck>,
        on<CISP_CMD_RPC_ENABLE, &It::RpcEnable>,
        on<CISP_CMD_FLICKER_FREQ_SET, &It::FlickerFreqSet>,
        on<CISP_CMD_PREVIEW_FRAME_RATE_SET, &It::PreviewFrameRateSet>,
        on<CISP_CMD_CONFIG_GET_EXT, &It::ConfigGet<sCIspCmdConfigGetExt>>,
        on<CISP_CMD_TRACE_ENABLE, &It::TraceEnable>,
        on<CISP_CMD_STATS_MASTER_SET, &It::StatsMasterSet>,
        on<CISP_CMD_SUSPEND, &It::Suspend>,
        on<CISP_CMD_IPC_ENDPOINT_SET, &It::EndpointSet>,
        on<CISP_CMD_IPC_ENDPOINT_UNSET, &It::EndpointUnset>,
        on<CISP_CMD_MULTICAM_SESSION_CREATE, &It::MultiSessionCreate>,
        on<CISP_CMD_MULTICAM_SESSION_DESTROY, &It::MultiSessionDestroy>,
        on<CISP_CMD_MULTICAM_ZOOM, &It::MultiCamZoom>,
        on<CISP_CMD_MULTICAM_SESSION_STATUS, &It::MultiSessionStatus>,
        on<CISP_CMD_CH_MC_ACCELERATE_SET, &It::AccelerateSet>,
        on<CISP_CMD_CH_MC_ZEPH_ISP_INFO_SET, &It::Obsolete>,
        on<CISP_CMD_CH_MC_ZEPH_ISP_ENDPOINT_INFO_SET, &It::MotionEndpointSet>,
        on<CISP_CMD_CH_MC_DATARATE_SET, &It::MotionRateSet>,
        on<CISP_CMD_CH_MC_DATARATE_GET, &It::MotionRateGet>,
    };
    uCIspCmd& record = it.gate_.command();
    if (const auto* const own = camera::find_handler<It>({handlers}, id))
        return own->run(*this, record);
    camera::BoardCall call{it, *it.hCtrl_->pSysConfigurator, it.gate_};
    const auto* const handler =
        camera::find_handler<camera::BoardCall>({camera::board_commands()}, id);
    return handler != nullptr ? handler->run(call, record) : -1;
}

// --- the camera's life ---------------------------------------------------------------------------

int SystemCommands::Start(const sCIspCmdStart& record) {
    camera::milestone(2);
    const std::uint32_t mask = record.mode != 0
                                   ? record.channelMask
                                   : camera::board_traits().channels_for(GetDeviceName());
    if (record.mode == 0 && mask == 0) {
        PELLUM_ERROR(it.debugLevel_, "[%s] board %#x has no default cameras in a firmware for %s\n",
                     it.NameGet(), CEnvironment::instance->PlatformIdGet(), GetDeviceName());
        return -1;
    }
    it.channelMask_ = mask;

    const std::uint64_t timeCode = IspTimeCodeGet(), microseconds = IspCounterMicrosecondsGet();
    it.Print("[%s: %.6f] CMD = %#04x [%s], mode %d (0x%x)\n", it.NameGet(),
             camera::seconds(timeCode), id, command, record.mode, mask);
    Post(Owner::START);
    it.Answer();
    camera::milestone(6);

    // A host that starts its cameras one by one ends with the last.
    if (record.mode == 0 || mask == 1u << (it.chTot_ - 1)) {
        TracePoint(KTRACE_EVENT_CISP_CMD_START_Done);
        it.pTimeProfiler_->Show();
        it.pTimeProfiler_->ProfilingEnd();
    }

    constexpr std::uint64_t per_microsecond = ISP_TIME_CODES_PER_MS / 1000, too_many = 11;
    const unsigned long long counted = IspTimeCodeGet() - timeCode;
    const unsigned long long elapsed = IspCounterMicrosecondsGet() - microseconds;
    if (counted > too_many * std::max(elapsed, 1ull))
        CLogger::Log("ERR: FASTER ISP TIMER DETECTED! %llu vs %llu\n", counted / per_microsecond,
                     elapsed);
    return 0;
}

int SystemCommands::Stop(const sCIspCmdStop& record) {
    it.channelMask_ = record.mode != 0 ? record.channelMask : 0xFFFFFFFF;
    it.Print("[%s] CMD = %#04x [%s], mode %d (0x%x)\n", it.NameGet(), id, command, record.mode,
             it.channelMask_);
    Post(Owner::STOP);
    return 0;
}

int SystemCommands::Reset() {
    Echo();
    Post(Owner::RESET);
    return 0;
}

int SystemCommands::PowerDown() {
    Echo();
    CEnvironment::instance->Shutdown();
    return NoAnswer();
}

int SystemCommands::Suspend() {
    Echo();
    if (it.hCtrl_->suspendFails) return NoAnswer();
    // A stream doesn't outlast its power.
    for (const Owner::Channel& channel : it.Channels())
        Owner::EventPost(channel.fsm, Owner::STREAM_STOP);
    it.hRpc_->Suspend();
    it.Answer();
    CEnvironment::instance->Suspend();
    return 0;
}

// --- what the firmware is ------------------------------------------------------------------------

template <typename Record>
int SystemCommands::ConfigGet(Record& record) {
    constexpr std::uint32_t protocol[] = {7, 0, 1};
    record.timestampFrequency = IspTimestampFrequency();
    record.channels = static_cast<std::uint32_t>(it.chTot_);
    std::ranges::copy(protocol, record.protocol);
    if constexpr (requires { record.zephInterrupt; })
        record.zephInterrupt = it.hCtrl_->MotionInterruptGet();
    return 0;
}

int SystemCommands::BuildInfo(sCIspCmdBuildInfo& record) {
    record = {.header = record.header};
    static_assert(sizeof(record.platform) >= CObject::nameSize);
    std::strcpy(record.platform, CEnvironment::instance->NameGet());
    CEnvironment::LinkTime(record.linkTime, sizeof(record.linkTime));
    CEnvironment::Release(record.release, sizeof(record.release));
    CEnvironment::ToolChainName(record.toolChainName, sizeof(record.toolChainName));
    CEnvironment::ToolChainVersion(record.toolChainVersion, sizeof(record.toolChainVersion));
    return 0;
}

// --- printing, profiles and traces ---------------------------------------------------------------

int SystemCommands::PrintEnable(sCIspCmdPrintEnable& record) {
    const bool before = it.printEnable_, after = record.enable != 0;
    it.printEnable_ = before || after;
    Echo();
    it.printEnable_ = it.hCtrl_->printEnable = after;
    record.enable = before;
    return 0;
}

int SystemCommands::TimeProfile() {
    if (id == CISP_CMD_TIMEPROFILE_START)
        it.pTimeProfiler_->ProfilingBegin();
    else
        it.pTimeProfiler_->ProfilingEnd();
    if (id == CISP_CMD_TIMEPROFILE_SHOW) it.pTimeProfiler_->Show();
    return 0;
}

int SystemCommands::DmaInfoShow() {
    it.hCtrl_->DMAInfo();
    return 0;
}

int SystemCommands::RunMode(const sCIspCmdFwRunMode& record) {
    constexpr std::uint16_t show_motion_link = 1;
    it.Print("[%s]  CMD = %#04x [%s] : MODE = 0x%x\n", it.NameGet(), id, command, record.mode);
    if (record.mode == show_motion_link) it.hCtrl_->MotionInfo();
    return 0;
}

int SystemCommands::RpcEnable(const sCIspCmdRpcEnable& record) {
    it.hRpc_->Enable(record.enable);
    it.Print("[%s] CMD = %#04x [%s] [0x%llx]\n", it.NameGet(), id, command,
             static_cast<unsigned long long>(record.enable));
    return 0;
}

/// The host may serve one thing at a time, so it gets its answer before the call.
int SystemCommands::RpcCheck(const sCIspCmdRpcCheck& record) {
    constexpr std::uint32_t buffer_size = 1024, buffer_tag = arch::tag("RPCB");
    it.Print("RPC Id is 0x%x\n", record.procedure);
    it.Answer();
    if (record.procedure == record.noProcedure) return 0;

    auto* const text = static_cast<char*>(CSharedMemory::Malloc(buffer_size, buffer_tag));
    if (text == nullptr) return -1;
    std::memset(text, 0, buffer_size);
    _sRPCUserRequestCmd request = {};
    request.sem = it.rpcWaitSem_;
    request.id = record.procedure;
    request.buf[request.nbrOfBuf++] = {pellum::board.address_of(text), buffer_size, 0};
    it.hRpc_->SendUserRequest(&request);
    const rpc::Status status = it.hRpc_->LastStatusGet();
    CLogger::Debug("MSG: ", nullptr, 0, "%s: exe Status is %d\n", it.NameGet(), status);
    CLogger::Debug("MSG: ", nullptr, 0, "%s: Buffer String %.*s from host.\n", it.NameGet(),
                   static_cast<int>(buffer_size - 1), text);
    CSharedMemory::Free(text);
    return 0;
}

int SystemCommands::TraceEnable(const sCIspCmdTraceEnable& record) {
    it.Print("[%s] CMD = %#04x [%s] flags 0x%x \n", it.NameGet(), id, command, record.flags);
    return it.hRpc_->PropertyWrite(CRPCClient::traceMaskProperty, record.flags);
}

int SystemCommands::Obsolete() {
    PELLUM_ERROR(it.debugLevel_,
                 "Obsolete CMD that should not occur: CISP_CMD_CH_MC_ZEPH_ISP_INFO_SET");
    return NoAnswer();
}

// --- settings for all channels -------------------------------------------------------------------

int SystemCommands::ClockSet(const sCIspCmdClockSet& record) {
    CEnvironment::instance->hostClock = record.clock;
    return 0;
}

int SystemCommands::ClockPairSet(const sCIspCmdClockPairSet& record) {
    CEnvironment::instance->clockPairs.Add({record.first, record.second});
    return 0;
}

int SystemCommands::FrameCoalesceFreqSet(const sCIspCmdFrameCoalesceFreqSet& record) {
    it.Print("[%s] CMD = %#04x [%s] [%d]\n", it.NameGet(), id, command, record.cadence);
    return it.links_.bufT2H.manager->DoorBellCadenceSet(record.cadence);
}

int SystemCommands::FlickerFreqSet(sCIspCmdVemraChAEFlickerFreqSet& record) {
    for (const Owner::Channel& channel : it.Channels()) {
        if (!camera::has_channel(it.channelsSetUp_, channel.id)) continue;
        record.header.id = CISP_CMD_VEMRA_CH_AE_FLICKER_FREQ_SET;
        record.header.dest = {static_cast<std::uint16_t>(channel.id)};
        if (it.ChannelCommandRun() != 0) it.StatusSet(CISP_STATUS_FAILED);
    }
    return 0;
}

int SystemCommands::PreviewFrameRateSet(const sCIspCmdPreviewFrameRateSet& record) {
    it.Print("[%s]  CMD = %#04x [%s] : previewFrameRate=%#x, buffPoolId=%d\n", it.NameGet(), id,
             command, record.frameRate, record.pool);
    if (record.pool != CISP_POOL_YCC && record.pool != CISP_POOL_RENDERED_SCL1) return -1;
    it.hCtrl_->SetPreviewFrameRate(record.frameRate);
    return 0;
}

int SystemCommands::StatsMasterSet(const sCIspCmdStatsMasterSet& record) {
    constexpr std::uint32_t none = 0xFFFFFFFF;
    if (record.channel >= it.chTot_ && record.channel != none) return -1;
    CSystemConfigurator& board = *it.hCtrl_->pSysConfigurator;
    board.StatsMasterModeSet(eCIspStatsMasterMode{record.mode});
    board.StatsMasterSet(static_cast<int>(record.channel));
    it.Print("[%s]  CMD = %#04x [%s] : statsMasterMode=%d statsMasterCh %d\n", it.NameGet(), id,
             command, record.mode, record.channel);
    return camera::is_rear(record.channel) ? it.hCtrl_->SetStatsMaster(record.channel, record.mode)
                                           : 0;
}

// --- the link to the neural accelerator ----------------------------------------------------------

void SystemCommands::EchoRings(const sCIspRingPair& rings) const {
    Echo();
    it.Print("[%s] CMD = %#04x readRingBuffer Addr 0x%x len 0x%x\n", it.NameGet(), id,
             rings.readAddress, rings.readLength);
    it.Print("[%s] CMD = %#04x writeRingBuffer Addr 0x%x len 0x%x\n", it.NameGet(), id,
             rings.writeAddress, rings.writeLength);
    it.Print("[%s] CMD = %#04x mappedWriteNogtifierRegiterAddr 0x%x value %x\n", it.NameGet(), id,
             rings.notifierAddress, rings.notifierValue);
}

int SystemCommands::EndpointSet(const sCIspCmdIpcEndpoint& record) {
    CLogger::Log("IPC: Endpoint Config Set\n");
    EchoRings(record.rings);
    return camera::bind_neural_link(record.rings);
}

int SystemCommands::EndpointUnset(const sCIspCmdIpcEndpoint& record) {
    CLogger::Log("IPC: Endpoint Config Unset **********\n");
    EchoRings(record.rings);
    return camera::unbind_neural_link(record.endpoint);
}

// --- the links to the always-on processor --------------------------------------------------------

int SystemCommands::MotionEndpointSet(const sCIspCmdMcEndpointInfoSet& record) {
    CLogger::Log("ZEPH: Endpoint Config\n");
    it.Print("[%s] CMD = %#04x endPointId %d\n", it.NameGet(), id, record.endpoint);
    EchoRings(record.rings);
    const sCIspRingPair& rings = record.rings;
    return it.hCtrl_->hMotionCapture->ZephRingBufferSet(
        {rings.readAddress, rings.readLength, rings.writeAddress, rings.writeLength,
         rings.notifierAddress, rings.notifierValue},
        record.endpoint);
}

int SystemCommands::AccelerateSet(const sCIspCmdMcAccelerateSet& record) {
    return it.hCtrl_->hMotionCapture->AccelerateSet(record.timeStamp, record.x, record.y, record.z);
}

int SystemCommands::MotionRateSet(sCIspCmdMcDataRate& record) {
    const int rc = it.hCtrl_->hMotionCapture->SetMotionDataRate(&record.rate);
    CLogger::Print("Send MotionData Rate to Zeph. ReturnCode: %d, Send Value: %u\n", rc,
                   record.rate);
    return rc;
}

int SystemCommands::MotionRateGet(sCIspCmdMcDataRate& record) {
    const int rc = it.hCtrl_->hMotionCapture->GetMotionDataRate(&record.rate);
    CLogger::Print("Get MotionData Rate from Zeph. ReturnCode: %d, Get Value: %u\n", rc,
                   record.rate);
    return rc;
}

// --- several cameras at once ---------------------------------------------------------------------

int SystemCommands::MultiSessionCreate(const sCIspCmdMultiCamSessionCreate& record) {
    const char* const name = it.NameGet();
    it.Print("[%s]  CMD = %#04x [%s]\n", name, id, command);
    it.Print("[%s] Create Session numCh %d, chMask %x numGrps %d\n", name, record.numCh,
             record.chMask, record.numGrps);
    if (record.numGrps > MAX_GROUPS || record.chMask >> it.chTot_ != 0) return -1;
    for (const auto& group : std::span(record.groups, record.numGrps)) {
        it.Print("[%s] numChInGrp %u, chMaskInGrp %x, syncType %u\n", name, group.numChInGrp,
                 group.chMaskInGrp, group.syncType);
        if (group.chMaskInGrp >> it.chTot_ != 0) return -1;
    }
    if (it.hCtrl_->groups.bMultiCamSession) it.MultiSessionDestroy();
    if (const int rc = it.hCtrl_->EnableMultiCamSession(true, &record); rc != 0) return rc;
    for (const Owner::Channel& channel : it.Channels())
        if (camera::has_channel(record.chMask, channel.id))
            it.hCtrl_->SetMultiCamBit(channel.id, record.chMask, true);
    return 0;
}

int SystemCommands::MultiSessionDestroy() {
    it.Print("[%s]  CMD = %#04x [%s]\n", it.NameGet(), id, command);
    it.MultiSessionDestroy();
    return 0;
}

void CDualStreamControllerBase::MultiSessionDestroy() {
    Print("[%s] Destroy Session\n", NameGet());
    for (const Channel& channel : Channels())
        hCtrl_->SetMultiCamBit(channel.id, 0, false);
    hCtrl_->EnableMultiCamSession(false, nullptr);
}

int SystemCommands::MultiCamZoom(sCIspCmdMultiCamZoom& record) {
    it.Print("[%s]  CMD = %#04x [%s]\n", it.NameGet(), id, command);
    if (record.numCh > MAX_CHANNELS) return -1;
    const auto factor = [](std::uint16_t zoom) { return zoom / 1024.0; };
    bool force1x[MAX_CHANNELS] = {};
    for (std::size_t i = 0; i < record.numCh; ++i) {
        const sCIspCmdMultiCamZoom::Entry entry = record.entries[i];
        it.Print("ch %d BES = %fx [%d] AUX = %fx [%d] YCC = %fx [%d]\n", entry.channel,
                 factor(entry.bes), entry.bes, factor(entry.aux), entry.aux, factor(entry.ycc),
                 entry.ycc);
        if (entry.channel >= it.chTot_) return -1;
        force1x[i] = !it.hCtrl_->channelInfo[entry.channel].IsBusy(); // who rests wakes with it
    }
    return it.hCtrl_->ProcessMulitCamZoomCommand(&record, force1x);
}
