// The host's own pictures. Each gets metadata as if it had been captured, and goes to algorithm
// control or to the engine's agent.

#include "camera/IspEngine/agent/lists.h"
#include "camera/common/SysUtil.h"
#include "camera/common/services/CNoiseModel.h"
#include "camera/common/services/CTuningParamService.h"
#include "camera/drivers/FE/routing.h"
#include "camera/filters/IC/algorithms/corrections.h"
#include "camera/filters/TimeMachine/CTimeMachine.h"
#include "camera/filters/TimeMachine/general_request.h"
#include "camera/records/pixel_formats.h"
#include "pellum/filters/CPipe.h"

namespace {

// Fixed-point values of 1.0: a gain of 512 is a factor of 2, and so is a colour gain of 8192.
constexpr std::uint16_t unity_gain = 256, unity_colour = 4096;

/// A copy, since the host may change its block. Nothing where the block has no such section.
template <typename Section>
isp::Refusal read_section(isp::HostBytes block, eCIspGeneralProcessParam which,
                          std::optional<Section>& section) {
    sCIspGeneralProcessParamHeader header;
    ISP_REQUIRE_TEXT("pProcessParam != 0", isp::copy_from(block, 0, header));
    // An offset of 0 means that the section was left out, which is no refusal: the optional stays
    // empty and the neutral settings stand. The offset is tested and used from the local copy of
    // the header, so it can't change in between.
    if (header.offsets[which] == 0) return nullptr;
    ISP_REQUIRE_TEXT("a section inside its block",
                     isp::copy_from(block, header.offsets[which], section.emplace()));
    return nullptr;
}

// The starting point for each picture, which take_sensor and take_image then overwrite in part. It
// sets only what must not be 0 and so relies on the record having been cleared.
void neutral_settings(sMetaData& meta) {
    constexpr std::uint32_t unity_shading = 8192;
    meta.masterCam = meta.masterCamPreview = 1;
    meta.blackLevelRangeGain = meta.slin.rangeExpansion[0] = unity_gain;
    meta.lsNormGain = meta.lsGainForWBG = meta.statGain = unity_shading;
    for (std::uint16_t* const gains :
         {meta.wbGains, meta.awb.wbGains, meta.awb.gains, meta.awb.normGains})
        std::fill_n(gains, 4, unity_colour);
    std::ranges::fill(meta.awb.colorCalGain, std::uint16_t{1 << 14});
    // The diagonal of a 3 by 3 matrix. With the other six entries at 0 from the clearing, it
    // leaves colours as they are.
    meta.awb.ccm[0] = meta.awb.ccm[4] = meta.awb.ccm[8] = unity_colour;
    meta.awb.cct = 4000;
    sAEMetaData& ae = meta.ae;
    ae.gainAnalog = ae.gainSensor = ae.gainDigi = ae.ev0Ratio = ae.hdrRatio = unity_gain;
    ae.gainFactor32 = unity_gain;
    ae.exposure = ae.integrationTimeUs = 200;
}

/// `normaliser` is the gain that stretches what lies above black to white.
isp::Refusal take_sensor(sMetaData& meta, const sCIspGeneralProcessParamSensor& sensor,
                         std::uint32_t& normaliser) {
    ISP_REQUIRE(sensor.firstPixel <= 3);
    ISP_REQUIRE(sensor.bitDepth >= 8 && sensor.bitDepth <= 16);
    const std::uint32_t range = 1u << sensor.bitDepth;
    // With black at no more than half the range, the divisors below stay above 0 and the pedestal
    // is at most 32768, which fits its 16 bits.
    ISP_REQUIRE(sensor.blackLevel <= range / 2);
    // Levels are brought to 16 bits: a black level of 64 at 10 bits becomes 64 << 6, or 4096. The
    // normaliser for it is 262144 / 960, which is 273, a gain of about 1.07.
    const auto pedestal = static_cast<std::uint16_t>(sensor.blackLevel << (16 - sensor.bitDepth));
    normaliser = (range << 8) / (range - sensor.blackLevel);
    meta.blackLevel = pedestal;
    meta.blackLevelRangeGain = static_cast<std::uint16_t>(0xDEFF00 / (0xFFFF - pedestal));
    meta.format.firstPixel = static_cast<std::uint8_t>(sensor.firstPixel);
    meta.sensorId = sensor.sensorId;
    meta.configIndex = sensor.sensorMode;
    if (sensor.rangeExpansion == 0) {
        std::ranges::fill(meta.proc.gpBlackLevel, pedestal);
        return nullptr;
    }
    // White must lie more than 1/256 of the range above black. This keeps the gain below 256, so
    // that it still fits 16 bits once multiplied by unity_gain.
    ISP_REQUIRE(pedestal >= 256 && sensor.whiteLevel > sensor.blackLevel + range / 256);
    // At 10 bits, with black at 64 and white at 576, the gain is 1024 / 512, or 2.0, and is stored
    // as 512.
    const float gain = float(range) / float(sensor.whiteLevel - sensor.blackLevel);
    GenerateRangeExpansionCurve(meta.slin.curves[0], std::size(meta.slin.curves[0]), pedestal,
                                gain);
    meta.slin.slinEnable = 1;
    meta.slin.rangeExpansion[0] = static_cast<std::uint16_t>(gain * unity_gain);
    return nullptr;
}

isp::Refusal take_image(sMetaData& meta, const sCIspGeneralProcessParamImage& image,
                        std::uint32_t normaliser) {
    constexpr auto measured = GENERAL_PROCESS_MODE_FROM_STATISTICS,
                   manual = GENERAL_PROCESS_MODE_MANUAL;
    ISP_REQUIRE_TEXT("AE stat regeneration not supported.", image.aeMode != measured);
    ISP_REQUIRE_TEXT("AWB stat regeneration not supported.", image.awbMode != measured);
    ISP_REQUIRE_TEXT("ToneCurve stat regeneration not supported.", image.toneCurveMode != measured);
    ISP_REQUIRE_TEXT("LTM stat regeneration not supported.", image.ltmMode != measured);
    ISP_REQUIRE_TEXT("Manual LTM setting not supported.", image.ltmMode != manual);
    // Comes after the tests for single modes, and relies on manual being the highest mode known.
    // What passes all of them is handled below as cached or manual, or keeps its neutral value.
    ISP_REQUIRE_TEXT("Unknown mode.", std::max({image.aeMode, image.awbMode, image.toneCurveMode,
                                                image.ltmMode}) <= manual);
    meta.frameCount = image.frameNumber;
    // The stretch from black to white already contributes its share, so it is divided out of the
    // total: 546 with a normaliser of 273 gives 512, a digital gain of 2. Without a sensor section
    // the normaliser is 256 and the total is taken as it is. In other modes the gain stays at
    // unity.
    if (image.aeMode == GENERAL_PROCESS_MODE_CACHED)
        meta.ae.gainDigi = static_cast<std::uint16_t>((image.totalGain << 8) / normaliser);
    // The digital gain is applied through the white balance gains, 16 to 1: 512 becomes 8192. From
    // a gain of 4096 on, the product would no longer fit 16 bits, hence the cap.
    std::ranges::fill(meta.wbGains, std::min(unity_colour * meta.ae.gainDigi / unity_gain, 0xFFFF));
    // In the other modes the matrix from neutral_settings stays.
    if (image.awbMode == manual) std::ranges::copy(image.ccm, meta.awb.ccm);
    sProcessingMeta& proc = meta.proc;
    proc.gpBlcEnable = image.blcEnable;
    proc.gpCnfEnable = image.cnfEnable;
    proc.gpNfLuxParam = image.nfLuxParam;
    proc.gpNfKnob = image.nfKnob;
    proc.gpSharpnessKnob = image.sharpnessKnob;
    proc.colorRangeMode = image.colorRangeMode;
    meta.ae.bracketingCapture = image.bracketingCapture;
    meta.ae.bracketMode = image.bracketMode;
    return nullptr;
}

/// Where its model lies until its pictures are made, beside those of other cameras' pictures.
std::uint8_t noise_channel(std::uint32_t sensorId, std::uint8_t otherwise) {
    // The first channel whose tuning belongs to the same sensor wins; channels without tuning are
    // passed over. If none matches, the picture's own channel is used.
    for (std::uint8_t ch = 0; ch < ISP_CAMERA_CHANNEL_TOT; ++ch)
        if (CSensorTuningParam* const tuning = CTuningParamService::OfChannel(ch);
            tuning != nullptr && tuning->IDGet() == sensorId)
            return ch;
    return otherwise;
}

/// What scales a picture makes only 4:2:0 and 4:2:2 of it; raw pixels stay as many as they are.
isp::Refusal check_output(const sCIspGeneralProcessPicture& in,
                          const sCIspGeneralProcessPicture& out) {
    switch (out.format) {
    case GENERAL_PROCESS_OUTPUT_RAW:
        ISP_REQUIRE(out.width == in.width && out.height == in.height);
        return nullptr;
    case GENERAL_PROCESS_OUTPUT_YCC420:
    case GENERAL_PROCESS_OUTPUT_YCC420_10:
    case GENERAL_PROCESS_OUTPUT_YCC422:
    case GENERAL_PROCESS_OUTPUT_YCC422_10:
        // Pictures can be made smaller but not larger. From an input 4000 wide, 2000 is accepted,
        // while 2001 is odd and 4002 too wide.
        ISP_REQUIRE(out.width >= 128 && out.width <= in.width && out.width % 2 == 0);
        ISP_REQUIRE(out.height >= 64 && out.height <= in.height && out.height % 2 == 0);
        return nullptr;
    default:
        return "A raw picture has no such output.";
    }
}

/// All of the raw picture goes into the output.
isp::Refusal take_raw_picture(sMetaData& meta, const sCIspGeneralProcessPicture& in,
                              const sCIspGeneralProcessPicture& out, const CBuffer& input) {
    // Indexed by the distance from CISP_INPUT_FORMAT_RAW16, so the order must follow that of the
    // input formats. The range check below has to come before the lookup.
    constexpr eFEPixelFormat formats[] = {FE_PIXEL_FORMAT_RAW16, FE_PIXEL_FORMAT_RAW14,
                                          FE_PIXEL_FORMAT_RAW12, FE_PIXEL_FORMAT_RAW10,
                                          FE_PIXEL_FORMAT_RAW8};
    ISP_REQUIRE(in.format >= CISP_INPUT_FORMAT_RAW16 && in.format <= CISP_INPUT_FORMAT_RAW8);
    ISP_REQUIRE(in.width >= 256 && in.width <= 4096 && in.width % 4 == 0);
    ISP_REQUIRE(in.height >= 128 && in.height <= 4096 && in.height % 4 == 0);
    // Samples lie unpacked, in one byte for RAW8 and in two for the rest, so a row of 4096 pixels
    // in RAW10 needs a stride of at least 8192.
    ISP_REQUIRE(input.Stride() >= in.width * (in.format == CISP_INPUT_FORMAT_RAW8 ? 1u : 2u));
    // Multiplied in 64 bits, so that a large stride can't wrap round and make a short buffer look
    // long enough.
    ISP_REQUIRE(input.Size() >= std::uint64_t{input.Stride()} * in.height);
    ISP_TRY(check_output(in, out));

    meta.format.path = STREAMING_MODE_DMA;
    meta.format.pixelFormat =
        static_cast<std::uint8_t>(formats[in.format - CISP_INPUT_FORMAT_RAW16]);
    meta.format.packType = FE_PIXEL_UNPACKED;
    // One rectangle serves for binning, zoom and crops, so a difference in size comes only from
    // outputSize below.
    const sBTRect whole = {0, 0, in.width, in.height};
    sZoomMeta& zoom = meta.zoom;
    zoom.binningRect = zoom.zoomRect = zoom.rawDMASrcCropRect = whole;
    zoom.windows.fes = {whole, {in.width, in.height}};
    std::ranges::fill(zoom.windows.outputCrop, whole);
    zoom.windows.outputSize[0] = {out.width, out.height};
    meta.proc.gpOutputFormat = out.format;
    meta.proc.orderSyncExempt = 1;
    return nullptr;
}

} // namespace

// Fills in the metadata for one picture and answers null, or the reason for a refusal. The order
// matters: clear, set neutral values, then the sensor's section, then the image's, which needs the
// normaliser that the sensor's yields. After a refusal the record is only partly filled.
const char* CTimeMachine::GenerateMetaData(const Descr& descr, const Input& in,
                                           const sCIspGeneralProcessPicture* output,
                                           sMetaData& meta) const {
    const auto& io = *in.ref[GENERAL_PROCESS_IO_DESCR].as<sGeneralProcessIODescr>();
    std::memset(&meta, 0, sizeof(meta));
    meta.channel = static_cast<std::uint8_t>(descr.ch);
    meta.timestamp = IspTimeCodeGet();
    meta.rawImageSize = {io.input.picture.width, io.input.picture.height};
    meta.proc.gpStripFrameCnt = io.stripProcessingFrameCnt;
    neutral_settings(meta);

    const isp::HostBytes block = isp::bytes_of(in[GENERAL_PROCESS_PARAMETERS]);
    std::optional<sCIspGeneralProcessParamSensor> sensor;
    std::optional<sCIspGeneralProcessParamImage> image;
    std::uint32_t normaliser = unity_gain;
    ISP_TRY(read_section(block, CISP_GENERAL_PROCESS_PARAM_SENSOR, sensor));
    ISP_TRY(read_section(block, CISP_GENERAL_PROCESS_PARAM_IMAGE, image));
    // A strip doesn't need what it says of raw pictures, so that may be left at 0.
    if (sensor && (output != nullptr || sensor->bitDepth != 0))
        ISP_TRY(take_sensor(meta, *sensor, normaliser));
    if (image) ISP_TRY(take_image(meta, *image, normaliser));
    // The list is identified by the sensor's section and switched on by the image's, so it takes
    // both.
    if (sensor && image) {
        meta.proc.gpDefectListId = sensor->sensorMode;
        meta.proc.gpDefectListValid = image->mendKnownDefects;
    }
    // Strips and vision jobs come without an output picture, and end here with no raw format or
    // output size set.
    if (output == nullptr) return nullptr;

    ISP_TRY(take_raw_picture(meta, io.input.picture, *output, *in[GENERAL_PROCESS_INPUT]));
    if (sensor && CNoiseModel::instance != nullptr) {
        // Reinterprets the section's bytes as the model; the two types must keep the same size, or
        // this doesn't compile.
        const auto model = std::bit_cast<sSensorNoiseModel>(sensor->noiseModel);
        CNoiseModel::instance->SensorNoiseModelSet(noise_channel(meta.sensorId, meta.channel),
                                                   meta.sensorId, &model, {}, true);
    }
    return nullptr;
}

void CTimeMachine::HostRequestAdd(Descr& descr, Input& in) {
    // The queue has a fixed size. When it is full the request is reported and dropped, and `in`
    // stays with the caller.
    if (hostRequestsWaiting_ == hostRequests_.size())
        return void(PELLUM_ERROR(debugLevel_, "%s: no room for the host's request", NameGet()));
    hostRequests_[hostRequestsWaiting_++] = {&descr, std::move(in)};
    // Tried at once, but in turn: the new request still waits behind those that came before it.
    HostRequestsServe();
}

/// Each output needs one. So do stills, which can't wait.
bool CTimeMachine::HasCopiesFor(const HostRequest& request) const {
    constexpr std::uint32_t for_stills = 8; // the pipe for strips has places for the others
    const auto& io = *request.in.ref[GENERAL_PROCESS_IO_DESCR].as<sGeneralProcessIODescr>();
    const CBufferPool* const pool =
        buffPool_[pools_.index(request.descr->ch, 0, CTIMEMACHINE_POOL_META)];
    // A request for 2 outputs waits until 10 copies are free, 2 for itself and 8 for stills.
    // Without a pool there is nothing to count, so it doesn't wait.
    return pool == nullptr || pool->BufferInPoolGet() >= int(io.outputTot + for_stills);
}

void CTimeMachine::HostRequestsServe() {
    constexpr std::uint32_t milliseconds_to_next_look = 2;
    // Only the first request is looked at. One with many outputs holds back the smaller ones
    // behind it, which keeps them in order.
    while (hostRequestsWaiting_ != 0 && HasCopiesFor(hostRequests_[0])) {
        // Taken out of the queue before it is processed, so that the queue and its count agree
        // while GeneralProcessing runs. Its buffers stay held by `next` until that is done.
        const HostRequest next = std::move(hostRequests_[0]);
        std::ranges::move(std::span(hostRequests_).subspan(1), hostRequests_.begin());
        --hostRequestsWaiting_;
        GeneralProcessing(*next.descr, next.in);
    }
    // Copies come back without any notice to this queue, so while something waits the timer is set
    // for another look.
    if (hostRequestsWaiting_ != 0) hostRequestsTimer_.Start(milliseconds_to_next_look);
}

bool CTimeMachine::HasHostRequests(std::size_t channel) const {
    return std::ranges::count(std::span(hostRequests_).first(hostRequestsWaiting_),
                              &chDescr[channel], &HostRequest::descr) != 0;
}

// Both conditions are optional: a null channel matches each channel, and a missing session each
// session. CmdSessionStop uses the first to clear one session everywhere.
void CTimeMachine::HostRequestsDrop(const Descr* channel, std::optional<u16> session) {
    const auto goes = [&](const HostRequest& it) {
        const auto& io = *it.in.ref[GENERAL_PROCESS_IO_DESCR].as<sGeneralProcessIODescr>();
        return (channel == nullptr || it.descr == channel) && (!session || io.sessionId == session);
    };
    const std::span waiting = std::span(hostRequests_).first(hostRequestsWaiting_);
    // Those that stay close up in their old order, and `gone` is the tail left over. From A, B, C
    // with B dropped, A and C remain and one slot is left.
    const auto gone = std::ranges::remove_if(waiting, goes);
    // The tail can still hold buffers: if only the last request is dropped nothing is moved, and
    // it lies there intact. Overwriting the slots lets go of them.
    std::ranges::fill(gone, HostRequest());
    hostRequestsWaiting_ -= gone.size();
}

// Makes the metadata for a request and sends it on by the type of its session: a strip or a vision
// job as one message, a raw picture as one message for each output.
void CTimeMachine::GeneralProcessing(Descr& descr, const Input& in) {
    PELLUM_MESSAGE(debugLevel_, "ChTimeMachineDescr pDescr = %p\n", static_cast<void*>(&descr));
    PELLUM_MESSAGE(debugLevel_, "CBuffer inputImageBuf = %p\n",
                   static_cast<void*>(in[GENERAL_PROCESS_INPUT]));
    PELLUM_MESSAGE(debugLevel_, "CBuffer inputParamBuf = %p\n",
                   static_cast<void*>(in[GENERAL_PROCESS_PARAMETERS]));
    PELLUM_MESSAGE(debugLevel_, "CBuffer hostMetaBuf = %p\n",
                   static_cast<void*>(in[GENERAL_PROCESS_HOST_METADATA]));
    PELLUM_MESSAGE(debugLevel_, "CBuffer ioDescrBuf = %p\n",
                   static_cast<void*>(in[GENERAL_PROCESS_IO_DESCR]));
    const auto& io = *in.ref[GENERAL_PROCESS_IO_DESCR].as<sGeneralProcessIODescr>();
    // The bounds are tested first, since the next test indexes the array with this id.
    if (io.sessionId >= genProcSession.size())
        return void(PELLUM_ERROR(debugLevel_, "%s: Invalid session ID!\n", NameGet()));
    if (!genProcSession[io.sessionId])
        return void(PELLUM_ERROR(debugLevel_, "%s: Session not started!\n", NameGet()));
    const eGeneralProcessingType type = *genProcSession[io.sessionId];
    PELLUM_MESSAGE(debugLevel_, "genProcSession[%d].processType = %d\n", io.sessionId, type);
    PELLUM_MESSAGE(debugLevel_, "%s",
                   type == GENERAL_PROCESSING_RAW     ? "normal raw processing case\n"
                   : type == GENERAL_PROCESSING_STRIP ? "VIS strip processing case\n"
                                                      : "VISION processing case\n");

    // Each output of a raw picture is a frame of its own: no pass makes any two formats and sizes.
    const bool raw = type == GENERAL_PROCESSING_RAW;
    std::array<HeldBuffer, MAX_GENERAL_PROCESS_OUTPUTS> frames;
    // A raw picture needs a record for each output, at most MAX_GENERAL_PROCESS_OUTPUTS of them;
    // the other types need a single one.
    const std::span wanted = std::span(frames).first(raw ? io.outputTot : 1);
    const char* refusal = nullptr;
    for (std::size_t i = 0; i < wanted.size() && refusal == nullptr; ++i) {
        wanted[i] = BufferFrom(descr, CTIMEMACHINE_POOL_META);
        // One missing buffer ends the whole request, even a strip, and nothing has been posted by
        // then. The records already taken are let go with the array.
        if (!wanted[i])
            return void(
                PELLUM_ERROR(debugLevel_, "%s: Meta data buffer unavailable!\n", NameGet()));
        refusal = GenerateMetaData(descr, in, raw ? &io.outputs[i].picture : nullptr,
                                   *wanted[i].as<sMetaData>());
    }
    // Only reported at this point, because what follows depends on the type: a strip still goes
    // out, the others stop further down.
    if (refusal != nullptr) PELLUM_ERROR(debugLevel_, "%s: %s\n", NameGet(), refusal);

    sFrameExtraInfo info = {};
    // A raw request with no outputs has no record to read from, and its count stays 0.
    if (!wanted.empty()) info.frameCount = wanted[0].as<sMetaData>()->frameCount;
    info.width = io.input.picture.width;
    info.height = io.input.picture.height;
    info.bank = descr.bankIndex;
    info.kind = FRAME_KIND_GENERAL_PROCESS;
    CBuffer *const input = in[GENERAL_PROCESS_INPUT], *const output = io.outputs[0].buffer;
    CBuffer *const parameters = in[GENERAL_PROCESS_PARAMETERS],
                   *const hostMeta = in[GENERAL_PROCESS_HOST_METADATA];
    if (type == GENERAL_PROCESSING_STRIP) {
        // A refused strip goes on without its parameters: the controller needs the agent's count.
        CBuffer* const job[] = {input, output, refusal == nullptr ? parameters : nullptr,
                                frames[0].get(), hostMeta};
        const pellumMsg message = pellumMsgOfBuffers(deliveredMessages_++, job, info);
        // Waits as long as it takes for a place in the pipe, whereas vision and raw jobs go
        // through Post and report when there is no room.
        if (CPipe* const pipe = PipeOf(descr, CTIMEMACHINE_OUTPUT_BES_STRIP_PROCESS))
            pipe->Post(&message, PELLUM_FOR_EVER);
        return;
    }
    if (refusal != nullptr) return;

    bool posted = true;
    if (type == GENERAL_PROCESSING_VISION)
        posted = Post(descr, CTIMEMACHINE_OUTPUT_BES_STRIP_PROCESS,
                      {input, output, io.outputs[1].buffer, parameters, frames[0].get(), hostMeta},
                      info);
    // Each output goes out with its own metadata and the shared input. The first failure ends the
    // loop, but the outputs posted before it still go ahead.
    for (std::size_t i = 0; raw && i < wanted.size() && posted; ++i)
        posted =
            Post(descr, CTIMEMACHINE_OUTPUT_FRAME,
                 {input, frames[i].get(), hostMeta, nullptr, nullptr, io.outputs[i].buffer}, info);
    if (!posted) PELLUM_ERROR(debugLevel_, "%s: no room for the host's picture", NameGet());
}
