/*
 * Carries requests for the encoder from callers to the code that executes them, and keeps the
 * settings of the session. A request is packed into a record; Submit runs it at once in the
 * calling task or sends it over a channel, and CmdProcessor unpacks what was sent and hands it to
 * Common::CmdProcessor. Results come back in the same record. Init has to succeed before a stage
 * can start, because ProcessInit sets the hasSession that StartStage tests. The remaining methods
 * take over session and picture parameters into `video` and EncCommParams, from which others
 * derive rate control settings, register words and the header of the coded data.
 */
#include "encoder/codec/CCodecController.h"

#include "encoder/codec/fingerprint.h"
#include "encoder/control/MappedMemory.h"
#include "encoder/print.h"
#include "encoder/registers.h"
#include "encoder/window.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>
#include <utility>

// The priority is kept because StartRateControl later derives that of its own task from it.
CCodecController::CCodecController(const char* name, CObject* parent, int taskPriority,
                                   std::size_t stackSize, const char* itsLogName)
    : CMIRELControllerBase(name, parent, taskPriority), Common(hw::window), priority(taskPriority),
      logName(itsLogName) {
    Spawn(stackSize, 0, nullptr, true);
}

// --- requests ---

std::int32_t CCodecController::Submit(Command command, void* record, std::size_t size,
                                      std::int32_t channel, const char* banner) {
    // A negative channel means no message at all: the command works directly on the caller's
    // record, so nothing has to be copied back.
    if (channel < 0) {
        encoderDebug("%s", banner);
        return Common::CmdProcessor(command, record);
    }
    sCIOObjectCmd cmd = CmdBuild(static_cast<std::int32_t>(command), record, size);
    const std::int32_t result = Cmd(&cmd, channel);
    // The answer is in the message, so without this copy the caller would see its record
    // unchanged. Commands without arguments pass a null record and size 0, and skip it.
    if (size != 0) std::memcpy(record, cmd.message.command.arguments, size);
    return result;
}

std::int32_t CCodecController::Post(std::uint32_t header, Command command) {
    sCIOObjectCmd cmd = CmdBuild(static_cast<std::int32_t>(command), nullptr, 0);
    // Replaces the header that CmdBuild has made. The command itself carries no arguments.
    cmd.message.header = header;
    return Cmd(&cmd, 0);
}

int CCodecController::CmdProcessor(std::size_t opcode, std::size_t size, std::size_t replyCapacity,
                                   void* arguments) {
    // Commands cast the record to structures such as InitRecord, so they get an aligned copy
    // instead of the message's bytes.
    alignas(8) std::byte record[PELLUMMSG_PAYLOAD_MAX];
    std::memcpy(record, arguments, size);
    // The result is 0 whatever the command returns. Init and the stages learn their outcome from
    // the status in the record.
    Common::CmdProcessor(static_cast<std::uint32_t>(opcode), record);
    // A reply is cut to what the sender has room for: of 64 bytes with a capacity of 48, the first
    // 48 go back.
    std::memcpy(arguments, record, std::min(size, replyCapacity));
    return 0;
}

// Common path of the three stages. A submission that fails gives MIREL_STATUS_NOT_QUEUED;
// otherwise the status that the command left in the record counts.
MirelStatus CCodecController::StartStage(Command command, const char* entry, const char* banner,
                                         const sCmdInformation& frame, std::int32_t channel) {
    if (!hasSession) return MIREL_STATUS_INVALID_PARAMETERS;
    encoderDebug(" + %s::%s thread:%ld codec_type %d\n", logName, entry, long{encoderTaskId()},
                 frame.codec);
    // The status starts as success, so a command has to write it only when something goes wrong.
    StageRecord record = {frame, MIREL_STATUS_SUCCESS};
    const std::int32_t result = Submit(command, &record, sizeof(record), channel, banner);
    encoderDebug(" - %s::%s\n", logName, entry);
    return result == 0 ? record.status : MIREL_STATUS_NOT_QUEUED;
}

MirelStatus CCodecController::StartLRME(const sCmdInformation& frame, std::int32_t channel) {
    return StartStage(startLRME, "StartLRME", "=====start Low Res=====\n", frame, channel);
}

MirelStatus CCodecController::StartPipe(const sCmdInformation& frame, std::int32_t channel) {
    return StartStage(startPipe, "StartPipe", "=====start pipe=====\n", frame, channel);
}

MirelStatus CCodecController::StartTranscode(const sCmdInformation& frame, std::int32_t channel) {
    return StartStage(startTranscode, "StartTranscode", "=====start xcode=====\n", frame, channel);
}

// There is no record, so the caller gets the result of the submission itself.
std::int32_t CCodecController::PipeDone(std::int32_t channel) {
    encoderDebug(" + %s::PipeDone thread:%ld\n", logName, long{encoderTaskId()});
    const std::int32_t result = Submit(donePipe, nullptr, 0, channel, "=====pipe done=====\n");
    encoderDebug(" - %s::PipeDone\n", logName);
    return result;
}

std::int32_t CCodecController::TranscodeDone(const sCMirelTranscodeDoneInternal& results,
                                             std::int32_t channel) {
    encoderDebug(" + %s::TranscodeDone thread:%ld\n", logName, long{encoderTaskId()});
    // Submit writes the answer into the record it is given, so the constant results are copied
    // first. What comes back in the copy is dropped.
    CMIRELControllerTranscodeDoneCmd record = results;
    const std::int32_t result =
        Submit(doneTranscode, &record, sizeof(record), channel, "=====xcode done=====\n");
    encoderDebug(" - %s::TranscodeDone\n", logName);
    return result;
}

// The decision goes two ways: type and group position are written into the picture, while temporal
// ids and reference use are returned.
CCodecController::FramePlace CCodecController::GetFrameType(MIREL_PICMGMT_PARAMS& picture) {
    const FrameChoice choice =
        Common::GetFrameType(picture.FrameInfo(), picture.RateControlUpdate());
    picture.sFrameInfo.frameType = choice.decision.type;
    picture.sFrameInfo.groupPosition = choice.groupPosition;
    // With a hierarchy the position in the group replaces the picture order count that came with
    // the picture: position 5 gives 5.
    if (rateControl && rateControl->getHierarchicalMode() != HIERARCHY_NONE)
        picture.sFrameInfo.PicOrderCntVal = static_cast<std::int32_t>(choice.groupPosition);
    return {choice.decision.temporalId, choice.decision.virtualTemporalId,
            choice.decision.reference};
}

// Tells rate control of a picture's time without deciding its type. Without rate control there is
// nothing to tell.
void CCodecController::TakeTime(const MIREL_PICMGMT_PARAMS& picture) {
    if (!rateControl) return;
    RCFrameInfo info = describeFrame(picture.FrameInfo(), picture.RateControlUpdate());
    // The look-ahead pass has index 1, other passes 0.
    info.passIndex = picture.passSelector == PASS_LOOK_AHEAD;
    rateControl->updatePTS(info);
}

// --- a session's start ---

MirelStatus CCodecController::Init(const sCMirelInitCmdInternalParams& params,
                                   std::int32_t channel) {
    encoderDebug(" + %s::Init thread:%ld\n", logName, long{encoderTaskId()});
    InitRecord record = {params, MIREL_STATUS_SUCCESS};
    const std::int32_t result = Submit(init, &record, sizeof(record), channel, "=====init=====\n");
    encoderDebug(" - %s::Init:%d\n", logName, result);
    return result == 0 ? record.status : MIREL_STATUS_NOT_QUEUED;
}

std::int32_t CCodecController::ProcessInit(void* record) {
    auto& request = *static_cast<InitRecord*>(record);
    encoderDebug(" + %s::ProcessInit thread:%ld\n", logName, long{encoderTaskId()});
    request.status = InitEncodingParameters(record);
    // Follows the latest attempt, so a failed Init also ends a session that was open before.
    hasSession = request.status == MIREL_STATUS_SUCCESS;
    // TakeVideoParameters copies both flags from a request. bNoMcpuMode wins: with it set the
    // pointer is null even if the controller is wanted.
    pMcpuController = !bNoMcpuMode && bUseMcpuController ? request.pMcpuController : nullptr;
    if (video.verbose) DumpParameters();
    encoderDebug(" - %s::ProcessInit\n", logName);
    // A refused session isn't a failed command. The refusal travels in the status, so that Init
    // can tell it from a request that wasn't queued.
    return 0;
}

void CCodecController::PostInit(std::uint8_t postInitArg0, std::uint8_t postInitArg1) {
    dmaAttributes = postInitArg0;
    lowResolutionDmaAttributes = postInitArg1;
}

// Without a session the result is empty. Its last value says whether B frames may come: with low
// delay and BFrames at 0, or with rate control off, it is false.
CCodecController::Session CCodecController::GetSession() const {
    if (!hasSession) return {};
    // With low delay and no wish for B frames, those that come refer back only.
    return {video.rc.ui32RCFlag, video.rc.bUseCAVLCBits != 0, bLrmeEnabled, video.bContextRows != 0,
            video.rc.ui32RCFlag != MIREL_RC_OFF && (video.BFrames != 0 || !video.LowDelay)};
}

MirelStatus CCodecController::TakeVideoParameters(const InitRecord& request, std::uint32_t codec) {
    constexpr std::uint32_t largestSearched = 4096, largest = 16384;
    // Comes before anything is stored, so such a request leaves the earlier settings as they were.
    if (!request.pCmd) {
        encoderDebug("NULL video context!!!\n");
        return MIREL_STATUS_INVALID_PARAMETERS;
    }
    TakeRecord(video, request, sizeof(sCMirelCmdHeader));
    MIREL_FW_RC_PARAMS& rc = video.rc;
    // From here on 0 stands for a missing frame rate, so later code needn't know the marker.
    if (rc.ui32ExpectedFrameRate == NOT_GIVEN) rc.ui32ExpectedFrameRate = 0;
    EncCommParams.codecType = codec;
    EncCommParams.clientId = request.clientId;
    EncCommParams.ui32RCFlag = rc.ui32RCFlag;
    EncCommParams.ui32InitialQpI = rc.ui32InitialQpI;
    EncCommParams.ui32InitialQpP = rc.ui32InitialQpP;
    EncCommParams.ui32InitialQpB = rc.ui32InitialQpB;
    // For the moment this says whether the session has a look-ahead at all. SelectPass sets it
    // anew for a picture.
    EncCommParams.lookAheadPassRcIndex = video.lookaheadDepth != 0;
    bNoMcpuMode = request.bNoMcpuMode;
    bUseMcpuController = request.bUseMcpuController;
    // Needs an IDR period of 1 as well as the size: 8192 by 4320 is large with a period of 1, but
    // not with 30.
    bLargeFrame =
        rc.ui32IdrPeriod == 1 && std::max(video.ui32Width, video.ui32Height) > largestSearched;
    // A large frame switches the low resolution search off even if it was asked for.
    bLrmeEnabled = video.bEnableLowResME && !bLargeFrame;
    hwVersion = hw::read(encoder_reg::common::version);

    // Subtracting 1 makes a size of 0 wrap to the highest value, so one comparison refuses both 0
    // and sizes above 16384. The verdict comes last: a refused request has already replaced the
    // members above.
    const bool isSound = video.ui32Width - 1 < largest && video.ui32Height - 1 < largest &&
                         rc.ui32RCFlag <= MIREL_RC_FIXQP;
    return isSound ? MIREL_STATUS_SUCCESS : MIREL_STATUS_INVALID_PARAMETERS;
}

sCRCInitParams CCodecController::RateControlParameters() const {
    const MIREL_FW_RC_PARAMS& rc = video.rc;
    sCRCInitParams params = {};
    params.codec = EncCommParams.codecType;
    params.width = video.ui32Width;
    params.height = video.ui32Height;
    params.rcMode = static_cast<std::uint8_t>(rc.ui32RCFlag);
    params.bitrate = rc.ui32Bitrate;
    params.frameRate = rc.ui32ExpectedFrameRate;
    params.baseFrameRate = rc.ui32AverageNonDroppableFrameRate;
    params.idrPeriod = rc.ui32IdrPeriod;
    // A lower limit of 51 or more is dropped to 0.
    params.softMinQp = rc.SoftMinQP < 51 ? rc.SoftMinQP : 0;
    // An upper limit of 1 to 51 is kept; 60 becomes 51.
    params.softMaxQp = rc.SoftMaxQP - 1 < 51 ? rc.SoftMaxQP : 51;
    params.softMinQpEnable = rc.softMinQpEnable;
    params.softMaxQpEnable = rc.softMaxQpEnable;
    params.tightRateMode = !rc.bPerceptualQualityOptimization;
    // Once the pipe's bits are counted the next frame refers to this one already.
    params.useFrameDrop = rc.bUseFrameDrop && !rc.bUseCAVLCBits;
    params.useCAVLCBits = rc.bUseCAVLCBits;
    params.unused2 = rc.refPatternCounts[0] || rc.refPatternCounts[1] || rc.refPatternCounts[2];
    std::ranges::copy(rc.refPatternCounts, params.refPatternCounts);
    params.lowDelay = video.LowDelay;
    params.initialQpI = rc.ui32InitialQpI;
    // Constant QP takes the same value as the first P frame.
    params.initialQpP = params.cqp = rc.ui32InitialQpP;
    params.initialQpB = rc.ui32InitialQpB;
    params.lookaheadDepth = video.lookaheadDepth;
    params.staticAreasLowQp = rc.eStaticAreasLowQpSel != 0;
    params.lookAheadPassRcIndex = EncCommParams.lookAheadPassRcIndex;
    return params;
}

MirelStatus CCodecController::StartRateControl(const sCRCInitParams& params) {
    // Rate control and its task are made once and kept. Later sessions just run Init again on the
    // same object, to which the task holds on.
    if (!rateControl) {
        char name[nameSize];
        rateControl = new CRateControl;
        // Two above the controller's own priority.
        rateControlTask = std::make_unique<CRateControlTask>(NameAppend(name, "RateControl"), this,
                                                             priority + 2, *rateControl);
    }
    return rateControl->Init(params);
}

MirelStatus CCodecController::StartFrameTypes(const sCFrameTypeInitParams& params, bool anew) {
    // Unchanged parameters keep the running decision with its position in the group, unless the
    // caller wants a new start.
    if (frameType && !anew && params == frameTypeParams) return MIREL_STATUS_SUCCESS;
    auto decision = std::make_unique<CFrameType>();
    const MirelStatus status = decision->init(params);
    // Stored even if init failed. That does no harm to the comparison above, as frameType is then
    // null and the next call tries again.
    frameTypeParams = params;
    // The old decision goes in either case, so after a failure there is none.
    delete frameType;
    frameType = status == MIREL_STATUS_SUCCESS ? decision.release() : nullptr;
    return status;
}

// Checks the size first, then copies the headers into the host's buffer, and at last compares
// those of the sequence with the ones before.
MirelStatus CCodecController::PublishHeaders(const SessionHeaders& headers) {
    if (const MirelStatus status = headers.fits(video.HeaderBufferSize);
        status != MIREL_STATUS_SUCCESS)
        return status;
    // Kept in bits, and FillHeader passes it on like that: 264 bits are 33 bytes.
    headerLength = headers.bits();
    const std::uint32_t bytes = headerLength / 8;
    // Without headers there is nothing to map, and the fingerprint stays as it is.
    if (bytes == 0) return MIREL_STATUS_SUCCESS;
    const Mapped<std::uint8_t> buffer(video.HeaderBufferAddr, bytes);
    if (!buffer) return MIREL_STATUS_INVALID_PARAMETERS;
    headers.copy({buffer.get(), bytes});
    // What a decoder knows of the sequence can't change between two IDR frames.
    std::uint64_t sequence = 0;
    // The previous value goes into the next one, so the result covers the headers together.
    for (const std::span<const std::uint8_t> header : headers.ofSequence())
        sequence = fingerprint(sequence, header);
    if (std::exchange(sequenceFingerprint, sequence) != sequence) StartAnew();
    return MIREL_STATUS_SUCCESS;
}

// --- frames ---

void CCodecController::StartAnew() {
    // Before StartFrameTypes has succeeded there is no decision to restart.
    if (frameType) frameType->StartAnew();
}

void CCodecController::SelectPass(const MIREL_PICMGMT_PARAMS& picture) {
    // The two flags exclude each other, and for other passes both are false. Rate control has to
    // follow, so that it works with the state of the same pass.
    EncCommParams.dpbPassIndex = picture.passSelector == PASS_SECOND;
    EncCommParams.lookAheadPassRcIndex = picture.passSelector == PASS_LOOK_AHEAD;
    if (rateControl) rateControl->SetActivePass(EncCommParams.lookAheadPassRcIndex);
}

bool CCodecController::IsSound(const MIREL_PICMGMT_PARAMS& picture) const {
    // A second pass builds on a look-ahead, so a session without one refuses it, except when rate
    // control is off.
    const bool lacksPass = picture.passSelector == PASS_SECOND && video.lookaheadDepth == 0 &&
                           video.rc.ui32RCFlag != MIREL_RC_OFF;
    // TakeOutput uses the index on p_apsCoded without a test of its own, so a picture has to pass
    // here first.
    return !lacksPass && picture.sOutput.index < std::size(video.p_apsCoded) &&
           Mapped<CODED_DATA_HDR>::IsPossible(picture.sOutput.CodedDataHeader);
}

std::uint32_t CCodecController::OutputSize(const MIREL_PICMGMT_PARAMS& picture) const {
    const PICMGMT_OUTPUT& output = picture.sOutput;
    // The flag decides, not the value, so a given size of 0 is taken as 0.
    return output.bSizeGiven ? output.size : video.p_apsCodedSize[output.index];
}

void CCodecController::TakeWorkingBuffers(const MIREL_PICMGMT_PARAMS& picture) {
    // Zero means not given and leaves the earlier buffer in use, so a picture needs to name just
    // what changes.
    const auto take = [](std::uint32_t& kept, std::uint32_t given) { kept = given ? given : kept; };
    take(video.p_apsSrcNbrInfo, picture.neighbourInfo);
    take(video.p_apsSrcNbrPixels, picture.neighbourPixels);
    for (std::uint32_t channel = 0; channel < std::size(picture.entropy); ++channel)
        for (const std::uint32_t context : {0, 1})
            take(video.p_apsCavlc[channel][context], picture.entropy[channel][context]);
}

void CCodecController::TakeOutput(const MIREL_PICMGMT_PARAMS& picture, std::uint32_t context) {
    const PICMGMT_OUTPUT& buffer = picture.sOutput;
    encoderDebug("set buffers contextID %d index %d pPicParams->sOutput.Coded 0x%08x "
                 "EncCommParams.bitstream_addr_dst[index] 0x%08x\n",
                 context, buffer.index, buffer.Coded, video.p_apsCoded[buffer.index]);
    // The one thing kept here, again if it isn't zero. The context serves the message above.
    if (picture.neighbourData != 0) video.p_apsSrcNbrData = picture.neighbourData;
}

std::uint32_t CCodecController::PipeStartWord(std::uint32_t context,
                                              std::uint32_t searchContext) const {
    using namespace encoder_reg::common;
    // The search counts as separate for large frames too, although bLrmeEnabled is false for them.
    return pipe_start::lrmeContext(searchContext) | pipe_start::context(context) |
           pipe_start::separateLrme(bLargeFrame || bLrmeEnabled);
}

void CCodecController::FillHeader(CODED_DATA_HDR& header, const CODED_DATA_COUNTERS& run,
                                  std::uint32_t context) const {
    using Words = std::array<std::uint32_t, sizeof(run) / sizeof(std::uint32_t)>;
    // The counters are added word by word to what the header already holds, so several runs of a
    // frame sum up: 100 and then 20 give 120. The header therefore has to start with zeroed
    // counters.
    auto sums = std::bit_cast<Words>(header.counters);
    std::ranges::transform(sums, std::bit_cast<Words>(run), sums.begin(), std::plus());
    header.counters = std::bit_cast<CODED_DATA_COUNTERS>(sums);

    const auto& [frame, references] = EncCommParams.contexts[context];
    // Unlike the counters, these are overwritten, with the values of the frame in this context.
    header.headerLength = headerLength;
    header.frameNumber = frame.frameNumber;
    header.frameType = frame.frameType;
    header.IsThisFrameMarkedAsNonReferenceReturned = references.nonReference;
}

void CCodecController::DebugStats(const CODED_DATA_HDR& header) {
// The label is made from the field's name, so the printed text and the value can't drift apart.
#define PRINT_COUNTER(name) encoderPrint(#name " is %d\n", header.counters.name)
    PRINT_COUNTER(ui16_I_MbCnt);
    PRINT_COUNTER(ui16_Inter_MbCnt);
    PRINT_COUNTER(ui16_Skipped_MbCnt);
    PRINT_COUNTER(ui32_BestInterSumSatd);
    PRINT_COUNTER(ui32_BestIntraSumSatd);
    PRINT_COUNTER(ui32_InterNonSkippedSumSatd);
    PRINT_COUNTER(ui32_InterSumSatd);
    PRINT_COUNTER(ui32_IntraSumSatd);
    PRINT_COUNTER(ui32_QpyInter);
    PRINT_COUNTER(ui32_QpyIntra);
#undef PRINT_COUNTER
    std::uint32_t slices = 0;
    // The first slice of size 0 ends the list. The limit is tested before the entry is read, so a
    // full list ends there too.
    for (; slices < header.kMaxSlices && header.slices[slices].size != 0; ++slices)
        encoderPrint("SlicesSize[%d] is %d\n", slices, header.slices[slices].size);
    encoderPrint("slices_per_frame is %d\n", slices);
}
