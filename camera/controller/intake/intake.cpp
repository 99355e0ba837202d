// A command's way from the host's buffer to its handler, and back. Every command is answered once,
// before the next is taken.

#include "camera/common/CTimeProfiler.h"
#include "camera/common/SysUtil.h"
#include "camera/common/rpc/CRPCClient.h"
#include "camera/common/trace.h"
#include "camera/controller/base/CDSControllerBase.h"
#include "camera/controller/intake/CDualStreamControllerBase.h"
#include "camera/controller/intake/seconds.h"
#include "pellum/objects/CFSM.h"
#include "pellum/objects/CLogger.h"

namespace wire = camera::wire;

namespace {

/// Turns the result of an event in a state machine into an answer, and that of a bus command that
/// passes none.
constexpr eCIspCmdStatus status_of(int result) {
    return result == CFSM_DONE      ? CISP_STATUS_DONE
           : result == CFSM_INVALID ? CISP_STATUS_NOT_NOW
                                    : CISP_STATUS_FAILED;
}

} // namespace

void CDualStreamControllerBase::CmdInternalProcessor(std::uint32_t code) {
    PELLUM_CHECK_TEXT(ASSERT, "0", code == powerOn || code == powerOff);
    EventPost(fsm_, code == powerOn ? POWERON : POWEROFF);
}

int CDualStreamControllerBase::CmdProcessor(void* message, std::uint32_t insize,
                                            std::uint32_t* outsize) {
    unanswered_ = message;
    status_ = CISP_STATUS_DONE;
    if (gate_.Load(message, insize, std::exchange(*outsize, 0))) {
        CommandAnnounce(gate_.command().hdr.id);
        if (gate_.row().is(wire::system))
            SystemCommandRun();
        else
            ChannelRoad();
    } else {
        StatusSet(CISP_STATUS_FAILED);
    }
    Answer();
    return 0;
}

void CDualStreamControllerBase::CommandAnnounce(std::uint16_t id) {
    const wire::CommandRow& row = gate_.row();
    cmdLog_[cmdLogCount_++ % cmdLogSize] = {
        id, row.is(wire::system) ? chTot_ : gate_.command().chHdr.dest.word()};
    PELLUM_MESSAGE(debugLevel_, "%s: CMD = %#04x (%s)", NameGet(), id, CmdStringGet(id));
    pTimeProfiler_->Profiling(row.id == id ? row.name : "UNKNOWN_COMMAND");
    hRpc_->TracePost2Host(rpc::firmware_trace_channel, rpc::command_type, id,
                          static_cast<std::uint32_t>(pellum::port::self()), 0, 0);
}

void CDualStreamControllerBase::StatusSet(eCIspCmdStatus status) {
    if (status_ == CISP_STATUS_DONE) status_ = status;
}

void CDualStreamControllerBase::Answer() {
    void* const message = std::exchange(unanswered_, nullptr);
    if (message == nullptr) return;
    gate_.Store(message, status_);
    const int rcLocal = Post(message, gate_.answer_size());
    PELLUM_CHECK(ASSERT, rcLocal == 0);
}

void CDualStreamControllerBase::CmdQuickCallback(void* controller, int result) {
    static_cast<CDualStreamControllerBase*>(controller)->StatusSet(status_of(result));
}

void CDualStreamControllerBase::ChCmdQuickCallback(void* channel, int result) {
    static_cast<Channel*>(channel)->owner->StatusSet(status_of(result));
}

// --- channel commands ----------------------------------------------------------------------------

void CDualStreamControllerBase::ChannelRoad() {
    sCIspControllerCmdHdrCh& header = gate_.command().chHdr;
    if (CFSM::Get(fsm_) == OFF) {
        PELLUM_ERROR(debugLevel_, "[%s] CMD = %#04x [%s]: Received at wrong status\n", NameGet(),
                     header.id, gate_.row().name);
        return StatusSet(CISP_STATUS_NOT_NOW);
    }
    if (header.dest.channel >= chTot_) {
        const bool runs = gate_.row().is(wire::bus) && gate_.Admit(*this);
        return StatusSet(runs ? status_of(ChannelCommandRun()) : CISP_STATUS_FAILED);
    }

    std::size_t channels[MAX_CH_PER_SYNCGROUP];
    const std::size_t count = hCtrl_->MultiChannelCommandCheck(&header, channels);
    if (count == 0) return StatusSet(CISP_STATUS_FAILED);
    for (const std::size_t ch : std::span(channels, count)) {
        header.dest.channel = static_cast<std::uint16_t>(ch);
        hCtrl_->currentCh = ch;
        if (!AcceptedNow(chDescr_[ch]))
            StatusSet(CISP_STATUS_NOT_NOW);
        else if (!gate_.Admit(*this))
            return StatusSet(CISP_STATUS_FAILED);
        else
            EventPost(chDescr_[ch].fsm, EventOfCommand(), ChCmdQuickCallback);
    }
}

bool CDualStreamControllerBase::AcceptedNow(const Channel& channel) const {
    const wire::CommandRow& row = gate_.row();
    if (CFSM::Get(fsm_) == PROCESSING)
        return !row.is(CFSM::Get(channel.fsm) == STREAM_PROCESSING ? wire::idle : wire::streaming);
    if (row.is(wire::early) || row.is(wire::now)) return true;
    const sCIspControllerCmdHdrCh& header = gate_.command().chHdr;
    PELLUM_ERROR(debugLevel_, "[%s] CH = 0x%x CMD = %#04x [%s]: INVALID AT THIS TIME\n", NameGet(),
                 header.dest.word(), header.id, row.name);
    return false;
}

auto CDualStreamControllerBase::EventOfCommand() const -> StreamEvent {
    const uCIspCmd& command = gate_.command();
    const std::uint16_t id = command.hdr.id;
    const std::uint32_t destination = command.chHdr.dest.word();
    switch (id) {
    case CISP_CMD_CH_START:
        pTimeProfiler_->ProfilingBegin();
        TracePoint(KTRACE_EVENT_CISP_CMD_CH_START);
        [[fallthrough]];
    case CISP_CMD_CH_STOP:
        Print("[%s: %.6f] CH = 0x%x CMD = %#04x [%s]\n", NameGet(),
              camera::seconds(IspTimeCodeGet()), destination, id, gate_.row().name);
        return id == CISP_CMD_CH_START ? STREAM_START : STREAM_STOP;
    case CISP_CMD_CH_RESET:
    case CISP_CMD_CH_STANDBY:
        Print("[%s] CH = 0x%x CMD = %#04x [%s]\n", NameGet(), destination, id, gate_.row().name);
        if (id == CISP_CMD_CH_RESET) return STREAM_RESET;
        return reinterpret_cast<const sCIspCmdChStandBy&>(command).enter != 0 ? STREAM_STANDBY
                                                                              : STREAM_START;
    default:
        return gate_.row().is(wire::now) ? STREAM_CMD_APPLY_NOW : STREAM_CMD_APPLY;
    }
}

/// The status word, "not applied", is for set files: the host hears of the result alone.
int CDualStreamControllerBase::ChannelCommandRun() {
    std::uint32_t outsize = gate_.outsize(), channelCmdStatus = 0;
    const camera::SettingsWatch settings;
    const int rc = hCtrl_->ChannelCommand(&gate_.command(), gate_.insize(), &outsize,
                                          &channelCmdStatus, false);
    return settings.HasLost() ? -1 : rc;
}

int CDualStreamControllerBase::ChannelCmd(const Channel& channel) {
    CDualStreamControllerBase& it = *channel.owner;
    const std::uint16_t id = it.gate_.command().hdr.id;
    const std::size_t destination = it.gate_.command().chHdr.dest.word();
    const char* const name = it.gate_.row().name;

    it.hRpc_->TracePost2Host(destination, rpc::channel_command_type, id, 0, 0, 0);
    const double start = camera::seconds(IspTimeCodeGet());
    it.Print("[%s: %.6f] CH = %zx CMD = %#04x [%s]\n", it.NameGet(), start, destination, id, name);
    const int result = it.ChannelCommandRun();
    const double finish = camera::seconds(IspTimeCodeGet());
    PELLUM_MESSAGE(it.debugLevel_, "[%s: %.6f (delta: %f us)] CMD = %#04x [%s] Executed.",
                   it.NameGet(), finish, (finish - start) * 1e6, id, name);
    it.hRpc_->TracePost2Host(destination, rpc::channel_command_type, id, 1, 0, 0);
    return result;
}

int CDualStreamControllerBase::ChannelCmdInvalid(const Channel& channel) {
    const CDualStreamControllerBase& it = *channel.owner;
    const sCIspControllerCmdHdrCh& header = it.gate_.command().chHdr;
    it.Print("CH = %zx NOT READY, CMD = %#04x [%s]\n", std::size_t{header.dest.word()}, header.id,
             it.gate_.row().name);
    return -1;
}
