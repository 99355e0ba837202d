// The one state machine that leads each of the three stages through a run.

#include "encoder/control/CFlowControllerBase.h"

#include "encoder/print.h"
#include "pellum/check.h"
#include "pellum/objects/machine_rows.h"

#include <cstring>

namespace {

/// What the lines of each stage call it, its statistics and its context.
constexpr struct {
    const char *name, *statistics, *context;
} kWords[STAGE_COUNT] = {{"Pipe", "PIPE", "contextID"},
                         {"Transcode", "TRANSCODE", "transcode_context_id"},
                         {"LRME", "LRME", "lrme_context_id"}};

void CmdQuickCallback(void*, int result) {
    if (result == CFSM_INVALID) encoderPrint("Invalid State Change!\n");
}

} // namespace

bool CFlowControllerBase::Stage::IsIdle() const { return CFSM::Get(fsm) == IDLE; }

void CFlowControllerBase::Stage::Post(StageEvent event) {
    CFSM::PostCallback(fsm, event, CmdQuickCallback);
}

template <auto step>
void CFlowControllerBase::Stage::Take(Stage& stage) {
    (stage.owner->*step)(stage);
}

void CFlowControllerBase::CreateStage(Stage& stage, EncoderStage kind, const char* suffix) {
    using Self = CFlowControllerBase;
    using fsm::on, fsm::state;
    // clang-format off
    static constexpr sCFSMElem table[] = {
        sCFSMElem::Header("STAGE"),
        state<IDLE>,
            on<START,      RUNNING,   Stage::Take<&Self::StartEvent>>,
        state<RUNNING>,
            on<DONE,       FINISHING, Stage::Take<&Self::DoneEvent>>,
        state<FINISHING>,
            on<STATS_DONE, IDLE,      Stage::Take<&Self::GetStatsDoneEvent>>,
        sCFSMElem::End(),
    };
    // clang-format on
    char name[nameSize];
    stage.owner = this;
    stage.kind = kind;
    stage.fsm = CFSM::Instance()->Create(table, NameAppend(name, suffix), &stage, IDLE, 10, 10, 10);
    PELLUM_CHECK(ASSERT, stage.fsm != nullptr);
}

void CFlowControllerBase::StartStage(Stage& stage) {
    if (&stage == &pipe) {
        SetPipeClockGating(pipeClockGateReg, false);
        encoderDebug("StartPipe client = %d, frame = %d\n", FrameOf(pipe).clientId,
                     FrameOf(pipe).Encode().Picture().sFrameInfo.frameNumber);
    }
    stage.Post(START);
    ++stage.started;
    if (!stage.runs[stage.context].skipped) return;
    // A search that was waiting for this pipe run to start it ends with it.
    if (&stage == &pipe && !lrme.IsIdle()) EndWithoutHardware(lrme);
    EndWithoutHardware(stage);
}

void CFlowControllerBase::EndWithoutHardware(Stage& stage) {
    stage.runs[stage.context] = {.skipped = true, .stats = {.frameDone = 1}};
    stage.Post(DONE);
    stage.Post(STATS_DONE);
}

void CFlowControllerBase::StartEvent(Stage& stage) {
    sCmdInformation& frame = FrameOf(stage);
    sMirelClientRecord& client = Client(frame.clientId);
    encoderDebug("+ CFlowControllerBase::Start%sEvent client_id %d\n", kWords[stage.kind].name,
                 frame.clientId);
    const std::uint32_t context = frame.context = stage.context ^= 1;

    // A run that the pipe has begun is finished; one that a stage has left out stays so.
    bool skipped = false;
    MirelStatus status = MIREL_STATUS_SUCCESS;
    if (&stage == &lrme) {
        skipped = frame.stopped;
        if (!skipped) status = client.pController->StartLRME(frame, -1);
    } else if (&stage == &pipe) {
        skipped = frame.stopped || lrme.runs[context].skipped;
        frame.continuation = frame.clientId == lastPipeClient;
        if (!skipped) status = client.pController->StartPipe(frame, -1);
        const bool runs = !skipped && status == MIREL_STATUS_SUCCESS;
        lastPipeClient = runs ? frame.clientId : CMIRELPriorityQueue::kNoClient;
    } else {
        skipped = pipe.runs[context].skipped;
        if (!skipped) status = client.pController->StartTranscode(frame, -1);
        client.bTranscodeIdle = false;
    }
    if (frame.error == MIREL_STATUS_SUCCESS) frame.error = status;
    stage.runs[context] = {.skipped = skipped || status != MIREL_STATUS_SUCCESS, .stats = {}};
    encoderDebug("- CFlowControllerBase::Start%sEvent\n", kWords[stage.kind].name);
}

void CFlowControllerBase::DoneEvent(Stage& stage) {
    if (stage.runs[stage.context].skipped) return;
    CMIRELControllerBase& controller = *ClientOf(stage).pController;
    if (&stage == &lrme) {
        controller.LRMEDone(-1);
    } else if (&stage == &pipe) {
        controller.PipeDone(-1);
    } else {
        controller.TranscodeDone(pPipeISRManager->TakeResults(FrameOf(stage).codec), -1);
    }
}

void CFlowControllerBase::NotificationProcessor(const pellumMsg& message) {
    encoderDebug("+ CFlowControllerBase::NotificationProcessor\n");
    std::uint32_t kind;
    std::memcpy(&kind, message.data.bytes, sizeof(kind));
    if (kind < STAGE_COUNT) {
        Stage& stage = stages[kind];
        sCMirelGetStatsDoneInternal& stats = stage.runs[stage.context].stats;
        std::memcpy(&stats, message.data.bytes + sizeof(kind), sizeof(stats));
        encoderDebug("get NOTIFICATION_GET_%s_STATS_DONE signal, for client %d\n",
                     kWords[kind].statistics, FrameOf(stage).clientId);
        stage.Post(STATS_DONE);
        if (&stage == &pipe && stats.lrmeDone == 1) lrme.Post(DONE);
        if (&stage == &transcode) encoderDebug("xcode is idle now \n");
    }
    encoderDebug("- CFlowControllerBase::NotificationProcessor\n");
}

void CFlowControllerBase::GetStatsDoneEvent(Stage& stage) {
    const std::uint32_t context = stage.context;
    Stage::Run& run = stage.runs[context];
    sCmdInformation& frame = FrameOf(stage);
    encoderDebug("+ CFlowControllerBase::Get%sStatsDoneEvent %s %d\n", kWords[stage.kind].name,
                 kWords[stage.kind].context, context);
    if (frame.error == MIREL_STATUS_SUCCESS) frame.error = run.stats.error;
    if (&stage == &transcode) Client(frame.clientId).bTranscodeIdle = true;
    run.done = true;
    if (run.stats.frameDone)
        ++stage.read;
    else
        encoderDebug("Get%sStatsDoneEvent:: Frame is not done!\n", kWords[stage.kind].name);

    if (lrme.runs[context].done && pipe.runs[context].done && transcode.runs[context].done)
        ProcessEncDone(frame, context);
    if ((&stage == &pipe ? transcode : pipe).IsIdle()) SetPipeClockGating(pipeClockGateReg, true);
}
