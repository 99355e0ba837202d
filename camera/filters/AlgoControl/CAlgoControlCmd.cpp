// Finds a command's handler. Only those that need the generation's subclass are methods.

#include "camera/common/trace.h"
#include "camera/filters/AlgoControl/commands/handlers.h"

// Routes numbered commands to their handlers and holds the handlers that work on this class's own
// members. CmdProcessor looks the opcode up in its own table, then in the families' tables, and
// calls what it finds with the raw record. Handlers for one channel reach their descriptor through
// DescrOf; the others change the state that the channels share. A channel's life runs from
// CmdDownstreamInit, which stores its flows and client and creates the driver, to
// CmdDownstreamExit, which undoes this once the channel is idle.
int CAlgoControl::CmdProcessor(std::size_t opcode, std::size_t size, std::size_t outSize,
                               void* record) {
    using namespace algo;
    static constexpr Handlers own{
        algo_command::DownstreamInit.on<&CAlgoControl::CmdDownstreamInit>(),
        algo_command::DownstreamExit.on<&CAlgoControl::CmdDownstreamExit>(),
        algo_command::MSControlEnable.on<&CAlgoControl::CmdMSControlEnable>(),
        algo_command::StripProcessingFrameCntGet.on<&CAlgoControl::CmdStripProcessingFrameCntGet>(),
        algo_command::FDSuspend.on<&CAlgoControl::CmdFDSuspend>()};
    // A record too short for a channel head is logged as ch=0 instead of being read past its end.
    PELLUM_ALGO(shared_->dbgTopicLevel[TOPIC_CMD], " cmdId=%ld, insize=%ld, outSize=%ld, ch=%ld",
                opcode, size, outSize,
                size >= sizeof(camera::ChannelHead) ? camera::load<std::uint64_t>(record) : 0);
    // The class's own handler wins over a family's. Among the families the first hit stays, as the
    // null test then stops later ones from replacing it.
    sEntry::Handler handler = own[opcode];
    for (const Handlers* const family : families)
        if (handler == nullptr) handler = (*family)[opcode];
    if (handler == nullptr) {
        PELLUM_ALGO_ERROR(debugLevel_, "unexpted command=%ld", opcode);
        PELLUM_CHECK(ASSERT, 0);
    }
    handler(static_cast<CIOObject*>(this), opcode, size, record);
    return 0;
}

sAlgoControlChDescr& CAlgoControl::DescrOf(const camera::ChannelHead& head) const {
    // The channel is used as an index, so with two input channels only 0 and 1 pass.
    PELLUM_CHECK_TEXT(PRE, "ch < inchannels", head.channel < in_.channels);
    return chDescr[head.channel];
}

void CAlgoControl::CmdDownstreamInit(const camera::ChannelHead& head, CFlowBase* pFlow,
                                     CFlowBase* pStillFlow, CIspEngineClient* pIspEngClient) {
    PELLUM_CHECK_TEXT(PRE, "pCmd->pFlow != 0", pFlow != nullptr);
    PELLUM_CHECK_TEXT(PRE, "pCmd->pIspEngClient != 0", pIspEngClient != nullptr);
    Descr& d = DescrOf(head);
    d.pFlow = pFlow;
    d.pStillFlow = pStillFlow;
    d.pIspEngClient = pIspEngClient;
    // The pointers are stored first because the driver and the pipe are set up from this
    // descriptor.
    CreateHWDriver(d);
    TracePoint(KTRACE_EVENT_HWDriverCreated);
    ProcessingPipeInit(d);
}

void CAlgoControl::CmdDownstreamExit(const camera::ChannelHead& head) {
    Descr& d = DescrOf(head);
    PELLUM_CHECK(PRE, algo::State(d) == ALGOCTRL_IDLE);
    DeleteHWDriver(d);
    d.pFlow = d.pStillFlow = nullptr;
    d.pIspEngClient = nullptr;
}

void CAlgoControl::CmdMSControlEnable(const camera::NowHead&, std::uint32_t channelMask) {
    algo::Shared& shared = *shared_;
    shared.bMSControlActive = channelMask != 0;
    shared.msChannelMask = channelMask;
    // A new mask starts afresh, even when it is 0: nothing remembered about the former set of
    // channels may pair with frames of the new one.
    std::ranges::fill(shared.lastProcessedCh, shared.no_channel);
    shared.processedChMaskStill = 0;
    shared.stillPair = {};
    std::ranges::fill(shared.groupBlock, algo::Shared::GroupBlock());
    for (Descr& d : shared.chDescr) {
        // The shift comes before the &: mask 5 puts channels 0 and 2 in sync and leaves channel 1
        // out.
        d.bInSync = (channelMask >> d.channel & 1) != 0;
        // Waiting frames are only reported; they stay in their queues.
        if (d.queue[algo::INPUT_FRAME]->Size() != 0)
            PELLUM_WARNING(debugLevel_,
                           "there are frames pending in the preview input queue, ch=%ld",
                           d.channel);
        if (d.queue[algo::STILL_FRAME]->Size() != 0)
            PELLUM_WARNING(debugLevel_, "there are frames pending in the still input queue,ch=%ld",
                           d.channel);
    }
}

/// This generation processes no frame in strips.
void CAlgoControl::CmdStripProcessingFrameCntGet(const camera::NowHead&, std::uint32_t& count) {
    count = 0;
}

void CAlgoControl::CmdFDSuspend(const camera::NowHead&, bool suspend) {
    shared_->bFDBypass = suspend;
}
