#include "encoder/controller/common_controller.h"

#include "encoder/print.h"

CMIRELCommonController::~CMIRELCommonController() {
    delete rateControl;
    delete frameType;
}

std::int32_t CMIRELCommonController::CmdProcessor(std::uint32_t command, void* record) {
    encoderDebug("+ CAVCommonController::CmdProcessor id:%u\n", command);
    return Execute(command, record);
}

std::int32_t CMIRELCommonController::Execute(std::uint32_t command, void* record) {
    switch (command) {
    case resetChip:
        units.ResetChip();
        ProcessPipeReset();
        ProcessTranscodeReset();
        break;
    case init:
        return ProcessInit(record);
    case startLRME:
        ProcessLRMEStart(record);
        break;
    case startPipe:
        ProcessPipeStart(record);
        break;
    case startTranscode:
        ProcessTranscodeStart(record);
        break;
    case stopTranscode:
        units.Stop(0);
        break;
    case doneLRME:
        ProcessLRMEDone();
        break;
    case donePipe:
        ProcessPipeDone();
        break;
    case doneTranscode:
        ProcessTranscodeDone(record);
        break;
    case accumulateBits:
        ProcessRateControlAccumulateBits();
        break;
    case transcodeError:
        encoderDebug("get transcode error\n");
        break;
    default:
        encoderDebug("invalid encoding command\n");
    }
    return 0;
}

std::int32_t CMIRELCommonController::Reset(std::int32_t mode) {
    encoderDebug(" + CMIRELCommonController::Reset thread:%ld\n", long{encoderTaskId()});
    const std::int32_t result = Run(resetChip, mode, "=====reset=====\n");
    encoderDebug(" - CMIRELCommonController::ProcessChipReset\n");
    return result;
}

std::int32_t CMIRELCommonController::LRMEDone(std::int32_t mode) {
    return Run(doneLRME, mode, "=====low res done=====\n");
}

std::int32_t CMIRELCommonController::RateControlAccumulateBits(std::int32_t mode) {
    return Run(accumulateBits, mode, "=====accutmulate bits=====\n");
}

std::int32_t CMIRELCommonController::TranscodeError(std::int32_t mode) {
    return Run(transcodeError, mode, "=====xcode error=====\n");
}

void CMIRELCommonController::Stop(std::uint32_t unit) {
    encoderDebug(" + CMIRELCommonController::ProcessStop thread:%ld\n", long{encoderTaskId()});
    units.Stop(unit);
    encoderDebug(" - CMIRELCommonController::ProcessStop\n");
}

std::int32_t CMIRELCommonController::Run(Command command, std::int32_t mode, const char* banner) {
    if (mode < 0) {
        encoderDebug("%s", banner);
        return Execute(command, nullptr);
    }
    const std::uint32_t kind = command == transcodeError ? 0x04000005 : 0x04000004;
    return Post(kind | (messages++ & 0xFFFF) << 8, command);
}

CMIRELCommonController::FrameChoice
CMIRELCommonController::GetFrameType(const _sMIRELFrameInfo& frame,
                                     const MIREL_PICMGMT_RC_UPDATE_DATA& update) {
    encoderDebug(" + CMIRELCommonController::getFrameType thread:%ld\n", long{encoderTaskId()});
    RCFrameInfo info = describeFrame(frame, update);
    info.passIndex = update.passSelector == 1;

    frameType->SelectPass(update.passSelector == 2);
    if (rateControl) {
        const HierarchicalMode mode = rateControl->getHierarchicalMode();
        if (update.transitionToPOnly && (mode == HIERARCHY_LAYERS_B || mode == HIERARCHY_B))
            frameType->SetTransitionToPOnly(true);
        rateControl->updatePTS(info);
        if (info.pts != 0) {
            float fps, duration;
            rateControl->getFpsAndDuration(info.timescale, fps, duration);
            frameType->UpdateFpsAndDuration(fps, duration);
        }
    }

    FrameChoice choice;
    choice.decision = frameType->FrameType(&info, choice.lowDelay);
    choice.groupPosition = info.groupPosition;
    if (rateControl && update.reset) rateControl->Reset(info);
    encoderDebug(" - CMIRELCommonController::getFrameType thread:%ld\n", long{encoderTaskId()});
    return choice;
}

std::uint32_t CMIRELCommonController::MBChromaStride(std::uint32_t chroma_format_idc,
                                                     bool separate_colour_plane) {
    constexpr std::uint32_t strides[] = {0, 64, 128, 256};
    return separate_colour_plane || chroma_format_idc > 3 ? 0 : strides[chroma_format_idc];
}

bool CMIRELCommonController::IsPerMbStatsLumaVarEnForCurFrame(bool force) const {
    if (force) return true;
    if (lumaVariance.statisticsMode == 0 || lumaVariance.statisticsMode == 3) return false;
    return lumaVariance.isEnabled ||
           (lumaVariance.isEnabledByFrame && !lumaVariance.isVetoedByFrame);
}
