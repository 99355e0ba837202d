#pragma once
// Completes the engine's request for a job, and tells the job's flow what has changed since the job
// before. It lives for that one job; what the flow knows is kept in the channel's FlowState.

#include "camera/filters/AlgoControl/descriptor.h"

namespace algo {

class FlowRequest {
  public:
    /// The flow is to signal `frameSema` for each frame that it takes.
    FlowRequest(sAlgoControlChDescr& descr, const Frame& it, SEMA frameSema)
        : d(descr), frame(it), frameSema_(frameSema) {}

    /// A flow can't change its pipeline mode while it runs.
    bool NeedsRestart() const { return sent.started && sent.pplMode != PipelineMode(); }
    void Send();

  private:
    using Streams = FlowState::Streams;

    // --- what the job needs ---
    eFlowPipelineMode PipelineMode() const;
    sFlowBaseInputConfig Input() const;
    sFlowBaseInputConfig RawInput() const;
    /// None: the job doesn't write this output.
    Streams StreamsOf(eFlowBaseOutStrmSelect output) const;
    Streams ScaledStreams() const;
    /// Of a video output in its buffer. A photograph that the host sends back with a buffer takes
    /// the place that it had in its own, if there is room.
    sRect16 PlaceOf(const BESParams::Output& out) const;
    /// False: only the depth engine or a pyramid wants this slave's picture, not the host.
    bool GoesToHost() const;
    u32 Destinations() const;
    sFlowBaseAlgDataInfo AlgData() const;

    // --- how the flow gets it ---
    void SectionsCopy() const;
    void Start(const sFlowBaseAlgDataInfo& data);
    void ModesUpdate();
    void StreamsUpdate();
    void PathsUpdate();
    void TemporalFilterUpdate();

    sAlgoControlChDescr& d;
    const Frame& frame;
    const SEMA frameSema_;
    const std::size_t ch = d.channel;
    const eAlgoControlFlowType type = d.flow_type();
    CFlowBase& flow = *(type == ALGOCTRL_FLOW_STILL ? d.pStillFlow : d.pFlow);
    FlowState& sent = d.flowState[type];
    const u32 mask = d.destMask[type];
    const RawParams& raw = d.paramRaw;
    const NoiClrParams& noi = d.paramNoiClr;
    const BESParams& bes = d.paramBES;
    const eMultiPassMode mpMode =
        d.bMultiPassPrep ? d.currMultiPassInfo.mpMode : MULTI_PASS_MODE_NONE;
    const eMultiStepMode msMode =
        d.bMultiStepPrep ? d.currMultiStepInfo.msMode : MULTI_STEP_MODE_NONE;
    const u16 passId = d.bMultiPassPrep ? d.currMultiPassInfo.passId : 0;
    const u16 stepId = d.bMultiStepPrep ? static_cast<u16>(d.currMultiStepInfo.stepId) : 0;
};

/// Stops the flow and leaves it, if it runs. Its next job sets it up from scratch.
void StopFlow(sAlgoControlChDescr& d, eAlgoControlFlowType type);
void StopTemporalFilter(sAlgoControlChDescr& d);

} // namespace algo
