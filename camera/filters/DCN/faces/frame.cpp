// A frame's way through the filter.

#include "camera/common/CDebugUtility.h"
#include "camera/common/SysUtil.h"
#include "camera/common/rpc/CRPCClient.h"
#include "camera/filters/DCN/faces/Resource.h"
#include "camera/filters/DCN/faces/face_network.h"
#include "camera/filters/DCN/network_samples.h"
#include "camera/filters/PDE/patterns.h"
#include "camera/records/exposure/plans.h"
#include "camera/records/host/section_of_depth.h"
#include "camera/records/host/sections.h"
#include "camera/records/host/sections_3a.h"

#include <cmath>

namespace {

using FD = sCIspMetaDataSharedFD;

/// Something that engineers may have put into a frame that is judged again.
struct sDetectorOverride {
    static constexpr std::size_t section = 38;
    static constexpr std::uint16_t thisVersion = 8;

    std::uint16_t version;
    std::uint8_t unused[3], hasTimestamp;
    std::uint8_t unused2[2];
    TwoWords<std::uint64_t> timestamp;
};

void trace(std::uint32_t type, std::uint32_t event = 0, std::uint32_t frame = 0) {
    if (CRPCClient::instance != nullptr)
        CRPCClient::instance->TracePost2Host(CFDDcnProcFiske::kKVZChlNumber, type, event, frame, 0,
                                             0);
}

/// A 13-bit pixel as the network sees it.
constexpr std::uint8_t network_pixel(std::uint16_t it) {
    return it >= 8192 ? 255 : static_cast<std::uint8_t>(it >> 5);
}
static_assert(network_pixel(8191) == 255 && network_pixel(8160) == 255 &&
              network_pixel(8159) == 254 && network_pixel(31) == 0);

} // namespace

void CFDDcnProcFiske::BufferProcessor(std::size_t pin, std::size_t count, CBuffer** buffers,
                                      std::size_t size, void* extra) {
    DcnFrame frame({buffers, count}, extra, size);
    ControlBlock& cb = *pCb;
    if (cb.bypass) return void(CLogger::Log("FD bypassed immediatly\n"));
    if (const std::size_t ch = InputPinChannel(pin); ch != kKVZChlNumber)
        return void(PELLUM_ERROR(debugLevel_, "FD frSkip: channel %zu isn't infrared", ch));
    const bool isDepthPin = pin == InputPinIndex(kKVZChlNumber, 0, 1);
    const std::uint32_t number = frame.number();
    if (cb.testNetworkOutput) {
        cb.inputType = ControlBlock::TYPE_IR;
        SetSingleFrameMode(true);
        if (number % (std::uint64_t{cb.testDecimation} + 1) != 0) {
            PELLUM_WARNING(debugLevel_, "FD decimation during bit-perfect test %d",
                           cb.testDecimation);
            return;
        }
    }
    const auto in_use = static_cast<std::uint32_t>(PostProcContextOutstanding());
    if (debugLevel_ >= 30)
        CLogger::Debug("MSG: ", nullptr, 0, "FD frIn %d Q %d pin %zu", number, in_use, pin);

    const HostBlock host = frame.host();
    const sMetaData* const meta = frame.meta();
    if (count != DcnFrame::BUFFERS)
        return void(PELLUM_ERROR(debugLevel_, "FD frSkip: null input buffers %zu", count));
    if (meta == nullptr || !host)
        return void(PELLUM_WARNING(debugLevel_, "FD frSkip: null meta buffer s %p h %p",
                                   static_cast<const void*>(meta),
                                   static_cast<void*>(frame.refs[DcnFrame::HMETA].get())));
    auto* const fd = host.section<FD>();
    const auto* const ae = host.section<sCIspMetaDataSharedAE>();
    if (fd == nullptr || ae == nullptr || host.section<sCIspMetaDataSharedInput>() == nullptr)
        return void(PELLUM_ERROR(debugLevel_, "FD meta data missing"));
    Prepare(frame, *fd);

    FrameLog::Entry& log = pRes->frameLog.Open(number, *meta, in_use);
    if (!frame.IsWhole()) {
        log.flags |= FrameLog::invalidInput;
        PELLUM_ERROR(debugLevel_, "FD frSkip: invalid inputs Raw %p Ref %p",
                     static_cast<void*>(frame.refs[DcnFrame::RAW].get()),
                     static_cast<void*>(frame.refs[DcnFrame::TARSA].get()));
        return;
    }
    if (!IsSound(frame, isDepthPin)) {
        log.flags |= FrameLog::invalidInput;
        return;
    }
    const bool isWanted = ae->faceLight != 0 && (isDepthPin || meta->ae.strobePattern != 0);
    if (!isWanted && !cb.allValidFrames)
        return void(CLogger::Log("fr %d N bracket %d strobe %d \n", number, meta->ae.bracketMode,
                                 meta->ae.strobePattern));

    trace(3);
    fd->startMicroseconds = IspCounterMicrosecondsGet();
    fd->outputPathUUID = cb.outputPathUUID;
    fd->fieldOfView = cb.fov;
    if (cb.saveIntermediate)
        if (const std::byte* const picture = frame.small_picture())
            CDebugUtility::saveDebugFile(
                picture, DcnFrame::stride * DcnFrame::height, "FD-%llu/fd-resout-%03d.raw",
                static_cast<unsigned long long>(cb.outputPathUUID), static_cast<int>(number));
    trace(3);
    fd->startTime = IspTimeCodeGet();
    if (cb.statistics.frames++ == 0) cb.statistics.firstFrameTime = fd->startTime;
    if (const auto flow = face_flow_of(*meta); flow != KVZ_FLOW_NONE && flow > 3)
        PELLUM_ERROR(debugLevel_, "Invalid kvzFlowType, kVZFlowType = %d", flow);

    const bool isDepth = isDepthPin || cb.inputType == ControlBlock::TYPE_DEPTH;
    log.flags |= isDepth ? FrameLog::depth : FrameLog::infrared;
    if (isDepth)
        PassDepth(frame, *fd);
    else
        Detect(std::move(frame), log);
}

/// A frame that the host sends back keeps what was found in it, until it is judged again.
void CFDDcnProcFiske::Prepare(const DcnFrame& frame, FD& fd) {
    if (!frame.IsReplayed()) {
        std::memset(static_cast<void*>(&fd), 0, offsetof(FD, judgement));
        fd.numDetectedFaces = 0;
        fd.status = 0;
    } else if (const sCIspFwDetectorFdFov& was = fd.fieldOfView, &is = pCb->fov;
               !pCb->hasWarnedOfFov && !(std::abs(was.centerX - is.centerX) < 0.001f &&
                                         std::abs(was.centerY - is.centerY) < 0.001f &&
                                         std::abs(was.radius - is.radius) < 0.001f)) {
        pCb->hasWarnedOfFov = true;
        PELLUM_WARNING(debugLevel_,
                       "FD: Fov does not match with recorded value, %.2f %.2f %.2f %.2f %.2f %.2f",
                       double{was.centerX}, double{was.centerY}, double{was.radius},
                       double{is.centerX}, double{is.centerY}, double{is.radius});
    }
    fd.header = (fd.header & ~(FD::withValidData | 0xFFFFu)) | FD::thisVersion;
    frame.refs[DcnFrame::HMETA]->WriteBackSet(true);

    // A frame that is sent back may bring a time in it.
    const std::span debug = frame.host().bytes(sDetectorOverride::section);
    if (debug.empty() || frame.IsReplayed()) return;
    std::ranges::fill(debug, std::byte{0});
    reinterpret_cast<sDetectorOverride*>(debug.data())->version = sDetectorOverride::thisVersion;
}

/// Whether the frame is of its pin's kind. One out of order is only reported.
bool CFDDcnProcFiske::IsSound(const DcnFrame& frame, bool isDepth) {
    const sMetaData& meta = *frame.meta();
    const eCIspProjectorSubMode pattern = pattern_of(meta);
    const bool shows_dots =
        pattern != CISP_PROJECTOR_SUBMODE_NONE && pattern != CISP_PROJECTOR_SUBMODE_IRFLOOD;
    if (shows_dots != isDepth || (meta.projector.bPDEFrame != 0) != isDepth) {
        PELLUM_ERROR(debugLevel_, "FD: invalid %s input prj mode %d validPDE %d",
                     isDepth ? "depth" : "IR", pattern, meta.projector.bPDEFrame);
        return false;
    }
    std::optional<std::uint32_t>& last = pCb->lastFrame[isDepth];
    const std::uint32_t number = frame.number();
    if (last && number <= *last)
        PELLUM_ERROR(debugLevel_, "FD: invalid %s input last fr %d curr. %d",
                     isDepth ? "PCE" : "IR", *last, number);
    last = number;
    return true;
}

void CFDDcnProcFiske::PassDepth(const DcnFrame& frame, FD& fd) {
    const HostBlock host = frame.host();
    const auto* const pPde = host.section<sCIspMetaDataSharedDepth>();
    if (pPde == nullptr)
        return void(PELLUM_ERROR(debugLevel_, "AD: pde meta  section (44) not enabled"));
    fd.writtenTime = IspTimeCodeGet();
    CLogger::Log("fr %d D Valid %d fpdPass %d\n", frame.number(), pPde->complete, pPde->safe);
    pRes->results = {};
    CFDDcnMetaWrite(host, pRes->results, FD::depthFrame);
    FrameOutput(frame, CFDDCNPROC_OUTPUT_FRAME_D);
}

// --- the network ---------------------------------------------------------------------------------

void CFDDcnProcFiske::Detect(DcnFrame&& frame, FrameLog::Entry& log) {
    Resource& it = *pRes;
    FDStatistics& statistics = pCb->statistics;
    const std::uint32_t number = frame.number();
    trace(5, 1, number);
    if (const int rc = Enable(); rc < 0)
        return void(PELLUM_WARNING(debugLevel_, "FD: no network for frame %d", number));
    else if (rc == 0)
        PELLUM_WARNING(debugLevel_, "FDDCN: initialize at first frame %d", number);

    const int index = PostProcContextAcquire();
    trace(5, 2, number);
    if (index < 0) {
        const std::uint64_t since = IspTimeCodeGet() - statistics.firstFrameTime;
        PELLUM_WARNING(debugLevel_, "FD frSkip no ctx: ave %.3f (ms) for %d frs",
                       double(since) / ISP_TIME_CODES_PER_MS / statistics.frames,
                       statistics.frames);
        log.flags |= FrameLog::noContext;
        return;
    }
    const auto ctxIdx = static_cast<std::uint32_t>(index);
    Resource::Context& ctx = it.ctxs[ctxIdx];
    ctx.frame = std::move(frame);
    ctx.active = true;
    ctx.log = &log;
    ctx.frameId = number;
    ctx.channId = kKVZChlNumber;
    ctx.numOfNetworks = 1;
    ctx.netIds[0] = NEXO_NET_Z415_FD2D;
    ctx.netDone[NEXO_NET_Z415_FD2D] = false;
    log.flags |= FrameLog::submitted;
    trace(5, 3, number);
    if (!FillInput(ctx.frame, ctx.inputs[0]) || !Submit(ctxIdx, it.link, {0})) FrameLost(ctxIdx);
}

bool CFDDcnProcFiske::FillInput(const DcnFrame& frame, std::uint64_t address) const {
    const ControlBlock& cb = *pCb;
    const std::byte* const picture = frame.small_picture();
    if (picture == nullptr) {
        PELLUM_ERROR(debugLevel_, "FD frSkip: the small picture isn't one");
        return false;
    }
    const NeuralLink::Use use(pRes->link);
    if (!use) return false;
    const CachedView input(address, face_network::size);
    if (cb.perfTest || cb.testNetworkOutput || cb.inputSource == ControlBlock::INPUT_TEST) {
        if (debugLevel_ >= 40) CLogger::Debug("MSG: ", nullptr, 0, "Inject input from input dump");
        std::ranges::copy(network_samples::face_input(),
                          reinterpret_cast<std::byte*>(input.address));
        return true;
    }
    frame.refs[DcnFrame::TARSA]->Invalidate();
    for (std::uint32_t y = 0; y < DcnFrame::height; ++y) {
        const auto* const from =
            reinterpret_cast<const std::uint16_t*>(picture + y * DcnFrame::stride);
        std::transform(from, from + DcnFrame::width,
                       reinterpret_cast<std::uint8_t*>(input.address) + y * face_network::row,
                       network_pixel);
    }
    return true;
}

int CFDDcnProcFiske::PostProcessor(std::uint32_t ctxIdx) {
    Resource::Context& ctx = pRes->ctxs[ctxIdx];
    const sCIspFwDetectorFDResults& results = pRes->results;
    FDStatistics& statistics = pCb->statistics;
    FrameLog::Entry& log = *ctx.log;
    const std::uint32_t number = ctx.frameId;
    log.flags |= FrameLog::judging;
    log.judgementStart = IspTimeCodeGet();
    trace(5, 4, number);
    trace(5, 5, number);
    const HostBlock host = ctx.frame.host();
    auto* const fd = host.section<FD>(); // the host may have changed its directory
    if (fd == nullptr || !Judge(ctx, *fd)) {
        FrameLost(ctxIdx);
        return -1;
    }
    log.judgementEnd = IspTimeCodeGet();
    log.submission = ctx.submitTime;
    log.networkDone = ctx.doneTime;
    log.flags |= FrameLog::done | (results.numResults & FrameLog::faces);

    fd->writtenTime = IspTimeCodeGet();
    fd->networkTime = ctx.doneTime - ctx.submitTime;
    CFDDcnMetaWrite(host, results, FD::finished);
    trace(5, 6, number);
    Report(ctx, results, *fd);
    if (!pCb->outputDisconnected) FrameOutput(ctx.frame, CFDDCNPROC_OUTPUT_FRAME);

    Finish(ctxIdx);
    ++statistics.completions;
    statistics.networkSum += log.networkDone - log.submission;
    statistics.postProcessingSum += log.judgementEnd - log.judgementStart;
    statistics.latencySum += log.release - log.judgementStart;
    if (debugLevel_ >= 50) LogFDFrameProfile(log, statistics, 200);
    trace(3, 1);
    return 0;
}

/// Fills in the results. False: the network's output has gone with the link.
bool CFDDcnProcFiske::Judge(FrameContext& ctx, FD& fd) {
    Resource& it = *pRes;
    const ControlBlock& cb = *pCb;
    sCIspFwDetectorFDResults& results = it.results;
    const HostBlock host = ctx.frame.host();
    std::uint64_t timestamp = IspTimeCodeGet();
    if (ctx.frame.IsReplayed()) {
        PELLUM_MESSAGE(debugLevel_, "FD Replay using ts %lld delta %lld\n",
                       static_cast<long long>(fd.timestamp),
                       static_cast<long long>(timestamp - fd.timestamp));
        timestamp = fd.timestamp;
        it.postProcessor.resumeFromCheckpoint(fd.judgement.checkpoint);
    }
    if (const auto* const debug = host.section<sDetectorOverride>(); debug && debug->hasTimestamp) {
        PELLUM_WARNING(debugLevel_, "FD: override post processing input timestamp");
        timestamp = debug->timestamp;
    }
    if (cb.testNetworkOutput) timestamp = 0;
    fd.timestamp = timestamp;

    results = {};
    {
        const NeuralLink::Use use(it.link);
        if (!use) return false;
        const CachedView output(ctx.outputs[0], face_network::size);
        auto* const bytes = reinterpret_cast<std::byte*>(output.address);
        if (!it.postProcessor.process(face_network::output(bytes), timestamp,
                                      CISP_FW_DETECTOR_FD_SENSITIVITY_DEFAULT, results)) {
            PELLUM_ERROR(debugLevel_, "FD post processing failed");
            return false;
        }
        if (cb.saveIntermediate) {
            const auto save = [&](const char* format, const void* from) {
                CDebugUtility::saveDebugFile(from, face_network::size, format,
                                             static_cast<unsigned long long>(cb.outputPathUUID),
                                             static_cast<int>(ctx.frameId));
            };
            save("FD-%llu/fd-netout-%03d.raw", bytes);
            save("FD-%llu/fd-netin-%03d.raw", reinterpret_cast<const void*>(ctx.inputs[0]));
        }
        if (cb.testNetworkOutput) CompareWithReference(bytes);
    }
    if (cb.testRepeatedly) testPostProcessing(3);

    if (const std::uint32_t box = cb.fakeBox; box != 0) {
        const auto share = [box](unsigned shift, float of) {
            return static_cast<float>(box >> shift & 0xFF) / 256 * of;
        };
        constexpr float width = 1104, height = 1312;
        sCIspFwDetectorFace& face = results.faces[0];
        face.boundingBox = {
            1, share(24, width), share(16, height), share(8, width), share(0, height), 0.995f};
        face.orientation = CISP_FW_DETECTOR_FACE_ORIENTATION_UP;
        face.distance = 300;
        face.newTrack = 1;
        results.numResults = results.numResultsInFov = 1;
    }
    if (cb.dummy) {
        results.numResults = results.numResultsInFov = 1;
        results.faces[0].boundingBox = cb.dummy->boundingBox;
        results.faces[0].orientation = cb.dummy->orientation;
    }
    return true;
}

// --- what leaves ---------------------------------------------------------------------------------

void CFDDcnProcFiske::CFDDcnMetaWrite(const HostBlock& host,
                                      const sCIspFwDetectorFDResults& results,
                                      std::uint64_t status) const {
    auto* const to = host.section<FD>();
    if (to == nullptr) return;
    PELLUM_CHECK(ASSERT, results.numResults <= sizeof(results.faces) / sizeof(results.faces[0]));
    PELLUM_CHECK(ASSERT, results.numResultsInFov <= results.numResults);
    to->status = status;
    to->header = (to->header & ~0x3FFFFu) | FD::thisVersion | FD::withValidData |
                 ((status & FD::depthFrame) != 0 ? std::uint32_t{FD::skipped} : 0);
    to->numResults = static_cast<std::uint16_t>(results.numResultsInFov);
    to->numDetectedFaces = results.numResults;
    std::snprintf(to->libVersion, sizeof(to->libVersion), "%s", fwDetectorVersion());
    std::memcpy(to->modelVersion, results.version, sizeof(to->modelVersion));
    to->modelVersion[sizeof(to->modelVersion) - 1] = '\0';
    for (std::uint32_t i = 0; i < results.numResults; ++i) {
        const sCIspFwDetectorFace& from = results.faces[i];
        const sCIspFwDetectorBoundingBox& box = from.boundingBox;
        FD::Face& face = to->fdInfo[i];
        face.flags = (face.flags & ~FD::Face::ours) |
                     (box.isFaceDetected ? FD::Face::chosenForKVZ : 0) |
                     (from.orientation & 0xF) << FD::Face::orientation_bit |
                     (from.newTrack ? FD::Face::isNewTrack : 0);
        std::ranges::copy(from.pose, face.pose);
        face.distance = from.distance;
        face.x = box.x, face.y = box.y, face.width = box.width, face.height = box.height;
        face.score = box.score;
        FD::FaceExtra& extra = to->fdExtraInfo[i];
        extra.x = box.x, extra.y = box.y, extra.width = box.width, extra.height = box.height;
        extra.withLandmarkRegressor = 0;
    }
    std::memcpy(&to->judgement, &results.selectThreshold, sizeof(to->judgement));
    for (const std::size_t section :
         {std::size_t{CISP_META_DATA_PROJECTOR}, std::size_t{CISP_META_DATA_INPUT}, FD::section})
        UpdateCrcNode(host, section);
}

void CFDDcnProcFiske::FrameOutput(const DcnFrame& frame, std::size_t pin) {
    CPipe* const pipe = outputPipe_[out_.index(kKVZChlNumber, 0, pin)];
    if (pipe == nullptr) PELLUM_WARNING(debugLevel_, "FD2AD null %p", static_cast<void*>(pipe));
    if (!frame.Post(pipe, deliveredMessages_, PELLUM_FOR_EVER))
        PELLUM_ERROR(debugLevel_, "FD: FD2AD full!");
}

void CFDDcnProcFiske::Report(const FrameContext& ctx, const sCIspFwDetectorFDResults& results,
                             const FD& fd) const {
    const sMetaData& meta = *ctx.frame.meta();
    const eKVZFlow flow = face_flow_of(meta);
    const auto ms = [](std::uint64_t codes) {
        return static_cast<int>(codes / ISP_TIME_CODES_PER_MS);
    };
    constexpr double pixels = DcnFrame::width * DcnFrame::height;
    const bool isBracketed = meta.ae.bracketMode == AE_BRACKET_MODE_IR_PROBE_PAIRS ||
                             meta.ae.bracketMode == AE_BRACKET_MODE_IR_SECRET_PROBE;
    const auto say = flow == KVZ_FLOW_ATTENTION || flow > 3 ? CLogger::Print : CLogger::Log;
    say("fr %d %s Face %d/%d, Q %zu, (%4d/%d), [%s %3d, %d:%d] Fl %d Rsv %d Done %d MMS %.1f\n",
        ctx.frameId, "I", results.numResultsInFov, results.numResults,
        static_cast<std::size_t>(PostProcContextOutstanding()), ms(fd.startTime),
        ms(fd.writtenTime), isBracketed ? "\033[32mBK\033[39m" : "BK", meta.ae.bracketMode,
        static_cast<int>(meta.projector.evaluation), meta.ae.bracketIndex, flow,
        pCb->statistics.frames, pCb->statistics.completions,
        static_cast<double>(fd.pictureSum) / pixels);
    if (debugLevel_ < 30) return;
    for (const sCIspFwDetectorFace& face : std::span(results.faces, results.numResults))
        LogFDResult(face, 50);
    if (debugLevel_ < 50) return;
    PELLUM_MESSAGE(debugLevel_, "Results meta data");
    PELLUM_MESSAGE(debugLevel_, "\tscoreThreshold: %f", double{results.selectThreshold});
    PELLUM_MESSAGE(debugLevel_, "\tscoreThresholdDiscard: %f", double{results.detectThreshold});
    PELLUM_MESSAGE(debugLevel_, "\tisSingleFrameMode: %s",
                   results.singleFrameMode ? "true" : "false");
    PELLUM_MESSAGE(debugLevel_, "FD Version: Code %s Model %s", fwDetectorVersion(),
                   fd.modelVersion);
}
