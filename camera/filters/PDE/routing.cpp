// From a message to the flow that measures it, at once or in its turn.

#include "camera/filters/PDE/CPDEProc.h"
#include "camera/records/host/section_of_depth.h"
#include "pellum/check.h"

#include <cstring>

namespace {

/// How many frames later a camera's partner has certainly left one out, or rests.
constexpr std::int32_t partner_patience = 10;
/// How many newer frames a rear camera's last one holds back while it hopes for its partner. They
/// keep their preview's buffers, of which the host may have lent few.
constexpr std::int32_t most_held_back = 2;
/// How many frames with dots wait for the host's answer to a calibration call: those of a usual
/// capture. The camera has six buffers, and needs the others to see what its lasers shine on.
constexpr std::size_t most_for_host = 5;

} // namespace

eCPDEUseCase CPDEProc::GetUseCaseFromPin(std::size_t pin) const {
    const std::size_t channel = InputPinChannel(pin);
    switch (pin % CPDEPROC_INPUT_TOT) {
    case CPDEPROC_INPUT_PROJECTOR:
    case CPDEPROC_INPUT_PROJECTOR_STILL:
        return CPDEPROC_UC_TARSA;
    case CPDEPROC_INPUT_STEREO:
        return channel <= TELE_CAM_CH ? CPDEPROC_UC_SDOF : CPDEPROC_UC_FRONT_STEREO;
    case CPDEPROC_INPUT_SPLIT_PD:
        PELLUM_ERROR(debugLevel_, "Split PD is not supported in Brune or Velmo based devices");
        break;
    default:
        PELLUM_ERROR(debugLevel_, "unknown pin %zu, inputChannelId %zu", pin, channel);
    }
    PELLUM_CHECK_TEXT(ASSERT, "0", false);
    return CPDEPROC_UC_TOT;
}

void CPDEProc::BufferProcessor(std::size_t pin, std::size_t buffers, CBuffer** ref,
                               std::size_t size, void* extra) {
    PELLUM_CHECK(PRE, buffers <= DepthFrame::MAX_REF);
    DepthFrame frame;
    frame.pin = pin;
    frame.channel = InputPinChannel(pin);
    frame.count = buffers;
    for (std::size_t i = 0; i < buffers; ++i)
        frame.inputRefs[i] = HeldBuffer(ref[i]);
    if (pin % CPDEPROC_INPUT_TOT == CPDEPROC_INPUT_GMS_LOOP) {
        if (DepthFlow* const flow = flows_[CPDEPROC_UC_SDOF])
            flow->HandleResults({static_cast<const std::byte*>(extra), size});
        return;
    }
    std::memcpy(&frame.info, extra, std::min(size, sizeof(frame.info)));

    const sMetaData* const meta = frame.meta();
    // An infrared frame tells whether something is too close to the lasers, if nothing else.
    if (meta == nullptr || (!frame.host() && frame.channel != IR_CAM_CH)) {
        PELLUM_ERROR(debugLevel_, "No Metadata(%p) or HostMetaData(%p)! Skiping!",
                     static_cast<const void*>(meta), static_cast<void*>(frame.host().header()));
        return;
    }
    PELLUM_MESSAGE(debugLevel_, "isBusy %d, gmcState %s[%d], BM %d, FT %d, SM %s[%d], FC %d",
                   IsBusy(), name_of(calibration.gmcState), calibration.gmcState,
                   meta->ae.bracketMode, meta->ae.irMarker, name_of(pattern_of(*meta)),
                   pattern_of(*meta), meta->frameCount);
    const Turn turn = TurnOf(frame);
    // He may take long, and the lasers have to spare what is close. What comes amid a pass isn't
    // looked at, but would take buffers from what follows.
    const bool waitsForHost = inFaceFlow && calibration.HoldsFrame();
    if (waitsForHost && pass_.flow == nullptr && turn != Turn::without_outputs)
        frame.isWatched = projector_.WatchEarly(frame);
    switch (turn) {
    case Turn::now:
        Handle(std::move(frame), true);
        break;
    case Turn::without_outputs:
        Handle(std::move(frame), false);
        break;
    case Turn::never:
        break;
    case Turn::later:
        if (waitsForHost && !frame.host()) break; // nobody could be told its map
        PELLUM_MESSAGE(debugLevel_, "Busy. Storing. ch %u, pin %zu, FC 0x%x, ST: %d",
                       static_cast<unsigned>(frame.channel), pin, meta->frameCount,
                       frame.syncTag());
        if ((waitsForHost && frame.channel == IR_CAM_CH && HasEnoughForHost(frame)) ||
            !queue_.Push(std::move(frame)))
            PELLUM_ERROR(debugLevel_, "Busy. Queue is full!");
    }
    PopAndHandleFromFilterQueue();
}

/// The camera lacks what waits, unless that is a copy. Of an identification's capture there are no
/// copies. If the host's call is for a frame without one, too, that counts with those that wait.
bool CPDEProc::HasEnoughForHost(const DepthFrame& frame) const {
    const CBuffer *const image = frame.image(), *const held = inputUnderProcess_.image();
    const bool takesOne =
        !frame.isWatched && image != nullptr && held != nullptr && image->Owner() == held->Owner();
    return queue_.Count(frame.channel) + takesOne >= most_for_host;
}

/// While a frame waits for a calibration's result, those that only light the face go past it.
CPDEProc::Turn CPDEProc::TurnOf(const DepthFrame& frame) const {
    if (!IsBusy()) return WaitsForPartner(frame) ? Turn::later : Turn::now;
    const sMetaData& meta = *frame.meta();
    if (pass_.flow != nullptr || face_flow_of(meta) == KVZ_FLOW_NONE ||
        GetUseCaseFromPin(frame.pin) != CPDEPROC_UC_TARSA)
        return Turn::later;
    if (!has_dots(pattern_of(meta))) {
        PELLUM_MESSAGE(debugLevel_,
                       "Flood frame during scan mode - handle frame, no output buffers");
        return Turn::without_outputs;
    }
    if (face_flow_of(meta) == KVZ_FLOW_AUTHENTICATION_COACHING_3DOD &&
        meta.ae.bracketMode != REQUEST_COACHING) {
        PELLUM_MESSAGE(debugLevel_, "non flood frame during pre-check GMC scan, discard it");
        return Turn::never;
    }
    return Turn::later;
}

void CPDEProc::PopAndHandleFromFilterQueue() {
    while (!IsBusy()) {
        std::optional<DepthFrame> frame =
            queue_.Pop([this](const DepthFrame& it) { return !WaitsForPartner(it); });
        if (!frame) return;
        PELLUM_MESSAGE(debugLevel_, "Poping ch %zu,  pin %zu, b %zu, FC 0x%x, ST: %d",
                       frame->channel, frame->pin, frame->count, frame->meta()->frameCount,
                       frame->syncTag());
        Handle(std::move(*frame), true);
    }
}

void CPDEProc::Handle(DepthFrame frame, bool takesOutputs) {
    const eCPDEUseCase useCase = GetUseCaseFromPin(frame.pin);
    if (useCase == CPDEPROC_UC_SDOF && !JoinPair(frame)) return;
    useCaseIn[useCase] = std::move(frame);
    // A pair's second frame gets what the first one has taken.
    const bool keeps = useCase == CPDEPROC_UC_SDOF
                           ? keepOutputBuffers
                           : useCase == CPDEPROC_UC_FRONT_STEREO && adjacent.frame &&
                                 adjacent.useCase == useCase &&
                                 useCaseIn[useCase].channel != adjacent.channel;
    if (takesOutputs && !keeps) SaveOutputBuffers(useCase);

    DepthFlow* const flow = flows_[useCase];
    const bool taken = useCase == CPDEPROC_UC_TARSA ? HandleProjectorFrame()
                       : useCase == CPDEPROC_UC_FRONT_STEREO
                           ? HandleFrontFrame()
                           : flow != nullptr && flow->HandleFrame(useCase);
    if (taken) return;
    PELLUM_MESSAGE(debugLevel_, "Frame handle completed");
    if (adjacent.useCase == useCase) FreeAdjacent();
    FreeFrame(useCase);
    // No calibration will tell of it.
    if (useCase == CPDEPROC_UC_TARSA && !IsBusy()) inputUnderProcess_ = {};
}

void CPDEProc::SaveOutputBuffers(eCPDEUseCase useCase) {
    const std::size_t channel = useCaseIn[useCase].channel;
    DepthOutputs& out = useCaseOut[useCase] = {};
    out.outBufKvz = BufferFrom(channel, CPDEPROC_POOL_KVZ);
    for (std::uint32_t slot = 0; slot < DepthOutputs::SLOTS; ++slot)
        out.outBuf[slot] = BufferFrom(channel, slot);
    out.outBuf6 = BufferFrom(channel, CPDEPROC_POOL_6);
    out.outBuf9 = BufferFrom(channel, CPDEPROC_POOL_META);
}

bool CPDEProc::HandleProjectorFrame() {
    const DepthFrame& in = useCaseIn[CPDEPROC_UC_TARSA];
    const sMetaData& meta = *in.meta();
    if (adjacent.frame && adjacent.useCase == CPDEPROC_UC_FRONT_STEREO &&
        static_cast<std::int32_t>(meta.frameCount - adjacent.frame.meta()->frameCount) >
            partner_patience)
        FreeAdjacent(); // the last one of a pair
    if (is_for_calibration(meta) && calibration.gmcState != GMC_SCANMODE) {
        PELLUM_MESSAGE(debugLevel_, "GMC Frame. Pushing to inputUnderProcess");
        inputUnderProcess_ = in;
    }
    if (properties.useCase == properties.none) {
        const eKVZFlow part = face_flow_of(meta);
        PELLUM_MESSAGE(debugLevel_, "kVZFlowType: %s[%d]", name_of(part), part);
        inFaceFlow = part != KVZ_FLOW_NONE;
        if (inFaceFlow && calibration.gmcState == GMC_NEED_TO_RUN) calibration.End(GMC_FAILED);
    } else {
        PELLUM_MESSAGE(debugLevel_, "Overriding Tarsa usecase: %d!", inFaceFlow);
        inFaceFlow = properties.useCase != 0;
    }
    return projector_.HandleFrame(CPDEPROC_UC_TARSA);
}

// --- pairs ---------------------------------------------------------------------------------------

/// Another frame of the camera whose last one still hopes for its partner.
bool CPDEProc::WaitsForPartner(const DepthFrame& frame) const {
    if (GetUseCaseFromPin(frame.pin) != CPDEPROC_UC_SDOF || !adjacent.busy ||
        adjacent.channel != frame.channel)
        return false;
    if (!ArePreviews(frame)) return queue_.Count(frame.channel) <= most_held_back;
    const std::int32_t later = camera::frames_between(*adjacent.syncTag, frame.syncTag());
    return later > 0 && later <= most_held_back;
}

/// False: its time has passed.
bool CPDEProc::JoinPair(const DepthFrame& frame) {
    if (!adjacent.syncTag) return true;
    const std::int32_t later = camera::frames_between(*adjacent.syncTag, frame.syncTag());
    if (later < 0 && ArePreviews(frame)) {
        PELLUM_MESSAGE(debugLevel_,
                       "Already handling adjacent frame with higher sync-tag (%d). "
                       "Dropping this one",
                       *adjacent.syncTag);
        return false;
    }
    if (adjacent.busy && (later != 0 || adjacent.kind != frame.info.kind)) {
        PELLUM_MESSAGE(debugLevel_,
                       "Frame drop detected. droping previous frame ST: %d. "
                       "Handling current one ST:%d",
                       *adjacent.syncTag, frame.syncTag());
        FreeAdjacent();
    }
    return true;
}

/// An infrared frame is measured by its dots first, and stays for the colour frame that follows.
bool CPDEProc::HandleFrontFrame() {
    const DepthFrame& in = useCaseIn[CPDEPROC_UC_FRONT_STEREO];
    DepthFlow* const flow = flows_[CPDEPROC_UC_FRONT_STEREO];
    const bool infrared = in.channel == IR_CAM_CH;
    PELLUM_MESSAGE(debugLevel_, "RGB-IR channel %zu (%s Frame)", in.channel,
                   infrared ? "IR" : "RGB");
    if (flow == nullptr) return false;
    if (!infrared) {
        if (in.info.kind != FRAME_KIND_STILL) return flow->HandleFrame(CPDEPROC_UC_FRONT_STEREO);
        PELLUM_MESSAGE(debugLevel_, "Still frame, skipping RGB-IR stereo processing!");
        return false;
    }
    if (in.image() == nullptr) return false;
    if (auto* const report = in.host().section<sCIspMetaDataSharedDepth>())
        report->format = report->current_format;
    // Only the projector's own frames tell of an identification, and none may come any more. One of
    // a pair doesn't wait for the host's calibration: the colour preview would stand still.
    if (properties.useCase == properties.none) inFaceFlow = false;
    return projector_.HandleFrame(CPDEPROC_UC_FRONT_STEREO);
}

bool CPDEProc::StoreAdjacentInputBuffers(eCPDEUseCase useCase) {
    PELLUM_MESSAGE(debugLevel_, "StoreAdjacentInputBuffers, useCase %u", useCase);
    if ((startedChannels_ >> PartnerOf(useCaseIn[useCase].channel) & 1) == 0) return false;
    if (adjacent.frame && adjacent.useCase != useCase) FreeAdjacent(); // there is one place
    adjacent.frame = std::exchange(useCaseIn[useCase], {});
    adjacent.channel = adjacent.frame.channel;
    adjacent.useCase = useCase;
    if (useCase != CPDEPROC_UC_SDOF) return true;
    adjacent.busy = true;
    adjacent.syncTag = adjacent.frame.syncTag();
    adjacent.kind = adjacent.frame.info.kind;
    return true;
}

void CPDEProc::FreeAdjacent() {
    adjacent.frame = {};
    adjacent.busy = keepOutputBuffers = false;
    if (adjacent.useCase != CPDEPROC_UC_TARSA) useCaseOut[adjacent.useCase] = {};
}
