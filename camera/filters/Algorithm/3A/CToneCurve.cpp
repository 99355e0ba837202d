/*
 * Turns a frame's RGB histograms into a tone curve when its request is due one, records what was
 * used, and searches for a new HDR ratio. BufferProcessor drives a frame: MakeCurve steers the
 * generator, Report fills the output record, PostCurve sends it, and SearchHdrRatio reads the
 * curve back out of that record, so Report must come before both. sequence_ closes the loop: it
 * goes up with a posted curve, and a request must name the new number to get the next. Commands
 * reach the same generator and flags through handlers that CmdProcessor picks by opcode.
 */
#include "camera/filters/Algorithm/3A/CToneCurve.h"

#include "camera/bases/intake.h"
#include "camera/bases/post.h"
#include "camera/common/trace.h"
#include "camera/drivers/Algorithm/3A/exposure/CAEHdrExposureRatio.h"
#include "camera/drivers/Algorithm/frame_flags.h"
#include "camera/records/capture/messages.h"
#include "camera/records/pipeline/multi_pass.h"
#include "pellum/check.h"
#include "pellum/make.h"

namespace {

using Light = CToneCurveDrv::Light;

bool is_replay(const sToneCurveRequest& request) {
    return request.path == STREAMING_MODE_REPROCESS || request.path == STREAMING_MODE_REPROCESS_2;
}
// Once a replay has ended free running, only these requests can still get a curve, and their
// sequence number must match even so.
bool is_forced(const sToneCurveRequest& request) {
    return request.bracket || request.preBracket || is_replay(request);
}

// The length asked for includes the offset, so a record that starts at byte 8 lies wholly inside
// the span. Null if the block yields nothing.
sCIspHistMetaData* histogram_in(const HostBlock& host) {
    constexpr std::size_t start = 8;
    const std::span section = host.bytes(CISP_META_DATA_OUTPUT, start + sizeof(sCIspHistMetaData));
    return section.empty() ? nullptr : reinterpret_cast<sCIspHistMetaData*>(&section[start]);
}

} // namespace

CToneCurve::CToneCurve(const char* name, CObject* parent, int priority)
    : CAFilterBase(name, parent, priority, 1, 2, 1) {
    constexpr std::size_t stack_size = 1280;
    char driverName[nameSize];
    pHDRRatioDrv = pellum::make<CAEHdrExposureRatio>("pHDRRatioDrv != 0",
                                                     NameAppend(driverName, "HDRRatioDrv"), this);
    // Set before Spawn(), as is the HDR driver, because the new task may need them at once.
    bUpdateSuspended_ = true;
    Spawn(stack_size, 0, nullptr, true);
    TracePoint(KTRACE_EVENT_TONECURVE_CREATED);
}

// Defined here because the header only declares CAEHdrExposureRatio, and unique_ptr needs the
// complete type to delete it.
CToneCurve::~CToneCurve() = default;

// sequence_ needs no reset, since firstFrame_ makes the next request overwrite it. Manual control
// and the host's parameters outlast a restart.
void CToneCurve::Started() {
    generator_.Initialize(Light::ambient);
    pHDRRatioDrv->Initialize();
    firstFrame_ = freeRunning_ = true;
    CIOObject::Started();
}

int CToneCurve::Info() const {
    CAFilterBase::Info();
    const int result =
        Outputter()("  driver = %p [%sDev]\n", static_cast<const void*>(&generator_), NameGet());
    generator_.Info(Outputter());
    return result;
}

// --- frames --------------------------------------------------------------------------------------

void CToneCurve::BufferProcessor(std::size_t, std::size_t count, CBuffer** buffers,
                                 std::size_t size, void* extra) {
    const auto [histograms, hostBlock, metaData] = camera::take_buffers<3>({buffers, count});
    const auto request = camera::take_extra<sToneCurveRequest>(size, extra);
    const auto* const meta = metaData.as<sMetaData>();
    PELLUM_CHECK_TEXT(PRE, "ref[2] != 0", meta != nullptr, return );
    const ExposurePhase phase = exposure_phase_of(*meta);
    // Runs ahead of the early returns below, so the value stays current even with no output
    // connected. Off at 120 and then a preflash at 90 leave 90; a second preflash at 300 doesn't
    // raise it. Other phases leave it alone.
    if (phase == ExposurePhase::off) heldLux_ = meta->ae.luxLevel;
    if (phase == ExposurePhase::first_preflash || phase == ExposurePhase::second_preflash)
        heldLux_ = std::min(heldLux_, meta->ae.luxLevel);

    if (outputPipe_[CTONECURVE_OUTPUT_0] == nullptr || buffPool_[CTONECURVE_POOL_0] == nullptr)
        return;
    const HeldBuffer output = HeldBuffer::From(buffPool_[CTONECURVE_POOL_0]);
    auto* const record = output.as<sToneCurveMetaData>();
    if (record == nullptr) {
        PELLUM_MESSAGE(DbgLevelGet(), "%s: Output buffer unavailable.", NameGet());
        return;
    }
    // Only the curve counts as payload, though the buffer holds the whole record.
    output->PayloadSet(sizeof(ToneCurve));
    const auto* const stats = histograms.as<sRGBHistStats>();
    PELLUM_CHECK_TEXT(PRE, "ref[0] != 0", stats != nullptr, return );

    TracePoint(KTRACE_EVENT_B_TONECURVE);
    const HostBlock host(hostBlock.get());
    if (auto* const section = host.section<sCIspMetaDataSharedToneCurve>())
        section->hostFlag = bUpdateSuspended_ || request.toHost;
    const bool made = MakeCurve(*stats, *meta, host, request);
    // The record is complete before it is posted: its reader may be more urgent than this task.
    Report(*stats, *meta, host, *record);
    // While suspended, MakeCurve has done its work but nothing leaves, and sequence_ stays, so a
    // later request with the same number is still due. The number goes up first because PostCurve
    // sends it along with the curve.
    if (made && !bUpdateSuspended_) {
        ++sequence_;
        PostCurve(output.get(), *meta);
    } else if (sMultiPassProcessing::of(meta->tm.multiPass).multiPassMode ==
               MULTI_PASS_MODE_FLASH_CAPTURE) {
        PostCurve(nullptr, *meta); // the next pass waits for an answer
    }
    // A frame exposed with another ratio than the request names is left out: its histograms say
    // nothing about the requested one.
    if (request.hdrRatio == meta->ae.hdrRatio) SearchHdrRatio(*stats, *meta, *record);
    TracePoint(KTRACE_EVENT_E_TONECURVE);
}

bool CToneCurve::MakeCurve(const sRGBHistStats& stats, const sMetaData& meta, const HostBlock& host,
                           const sToneCurveRequest& request) {
    // The frame after the last that asks for it, or that had the flash's light, starts afresh, too.
    const bool before =
        std::exchange(reinitialising_, request.reinitialise != 0 || meta.strobeActive);
    // 1 starts afresh at once. Another nonzero value only marks the frame: with 2, 2, 0 the
    // ambient start comes at the 0, where before is still true.
    if (request.reinitialise == 1 || (request.reinitialise == 0 && before))
        generator_.Initialize(Light::ambient);
    // Comes after the ambient start, so that the flash wins when a frame calls for both.
    if (meta.strobeActive) generator_.Initialize(Light::flash);
    // A still request leaves the generator's histogram as it was, and can't be due below.
    if (!request.still) generator_.BuildHistogram(stats, request.source);

    // Adopts the first request's number, so that this very request can be due: 41 makes sequence_
    // 41, and the curve posted for it 42.
    if (std::exchange(firstFrame_, false)) sequence_ = std::uint16_t(request.sequence);
    if (is_replay(request)) {
        // Stays false until Started(), so later frames need a bracket or another replay to get a
        // curve.
        freeRunning_ = false;
        generator_.SetCurveParam(hostParams_ ? *hostParams_ : RecordedParams(host));
    }
    // What comes after a replay follows the light again.
    generator_.SetManualControl(manualControl_ || is_replay(request));
    // Both sides are cut to 16 bits, so the match survives the wrap: after 65535 sequence_ is 0,
    // which a request's 0 names. Requests sent before the last curve arrived carry the old number
    // and get none.
    const bool due = std::uint16_t(request.sequence) == sequence_ &&
                     (freeRunning_ || is_forced(request)) && !request.still;
    // Process() runs only if a curve is due. With the strobe on, the frame's own light level would
    // include the flash, so the held one is used.
    return due && generator_.Process(meta.strobeActive ? heldLux_ : request.lux, request.gain);
}

ToneCurveParams CToneCurve::RecordedParams(const HostBlock& host) {
    constexpr std::uint16_t first_version_with_params = 26;
    const auto* const it = host.section<sCIspMetaDataSharedToneCurve>();
    // The header is read only once a section is found. The fixed set has the order of the recorded
    // one below: black level 4, white weight 80, white linearity 128, maximum adjustment 260,
    // black linearity 64.
    if (it == nullptr || host.header()->version < first_version_with_params)
        return {4, 80, 128, 260, 64};
    return {it->blackLevel, it->whiteWeight, it->linearityWhite, it->maxAdjustment,
            it->linearityBlack};
}

void CToneCurve::Report(const sRGBHistStats& stats, const sMetaData& meta, const HostBlock& host,
                        sToneCurveMetaData& record) const {
    generator_.GetMetaData(record);
    record.frameInfo = frame_flags_of(meta);
    record.hostSectionValid = !bUpdateSuspended_;
    // Cleared even when it is filled next, so that a suspended filter's record keeps nothing from
    // the buffer's earlier use.
    record.hostSection = {};
    if (!bUpdateSuspended_) generator_.GetHostMetaData(record.hostSection);

    // The histogram goes to one place at most: the host's block if it has room for one, otherwise
    // this record. Whichever isn't chosen, or both when the output is disabled, has its first flag
    // at 0.
    record.histogram.flags[0] = 0;
    sCIspHistMetaData* const hosts = histogram_in(host);
    if (histogramOutput_)
        CToneCurveDrv::MakeRGBYHistogram(stats, hosts != nullptr ? *hosts : record.histogram);
    else if (hosts != nullptr)
        hosts->flags[0] = 0;
}

// A null curve is an answer without one, and carries the number unchanged. If a real curve can't
// be posted, the step that BufferProcessor took is undone: 7 became 8 and is 7 again, so the next
// request that names 7 can still get a curve.
void CToneCurve::PostCurve(CBuffer* curve, const sMetaData& meta) {
    const sToneCurveExtraInfo info = {sequence_, 1, std::tuple_size_v<ToneCurve>, meta.frameCount};
    if (camera::post_buffers(outputPipe_[CTONECURVE_OUTPUT_0], deliveredMessages_, {curve}, info))
        return;
    // No request would ever name a curve that was lost.
    if (curve != nullptr) --sequence_;
    PELLUM_ERROR(DbgLevelGet(), "%s: no room for the curve of frame %d", NameGet(),
                 meta.frameCount);
}

// Needs a record that Report has filled, since the end histogram is built from the statistics and
// record.curve. It works whether or not a curve was posted.
void CToneCurve::SearchHdrRatio(const sRGBHistStats& stats, const sMetaData& meta,
                                const sToneCurveMetaData& record) {
    CPipe* const pipe = outputPipe_[CTONECURVE_OUTPUT_1];
    if (pipe == nullptr || !(meta.slin.isHDR || pHDRRatioDrv->SearchesBias())) return;
    sAEHDRExposureOutputMeta result = {};
    pHDRRatioDrv->BuildEndHist(stats, record.curve);
    pHDRRatioDrv->Process(meta, result);
    // The result travels as the message's extra data, with no buffer. An unchanged or held ratio
    // isn't sent.
    if (result.changed == 1 && result.hold == 0 &&
        !camera::post_buffers(pipe, deliveredMessages_, {nullptr}, result))
        PELLUM_ERROR(DbgLevelGet(), "%s: no room for the HDR ratio of frame %d", NameGet(),
                     meta.frameCount);
}

// --- commands ------------------------------------------------------------------------------------

int CToneCurve::CmdProcessor(std::size_t opcode, std::size_t size, std::size_t, void* arguments) {
    namespace command = tone_curve_command;
    // Six rows are the shared commands, eight those of tone_curve_command with opcodes 6 to 13. A
    // new command needs a row here and a larger count.
    static constexpr camera::Handlers<14> CToneCurveCmdTable{
        Commands::Reset.on<&CToneCurve::CmdReset>(),
        Commands::UpdateSuspend.on<&CToneCurve::CmdUpdateSuspend>(),
        Commands::UpdateResume.on<&CToneCurve::CmdUpdateResume>(),
        Commands::PropertyWrite.on<&CToneCurve::CmdPropertyWrite>(),
        Commands::PropertyRead.on<&CToneCurve::CmdPropertyRead>(),
        Commands::ProcessFreqSet.on<&CToneCurve::CmdProcessFreqSet>(),
        command::CurveParamSet.on<&CToneCurve::CmdCurveParamSet>(),
        command::CurveParamGet.on<&CToneCurve::CmdCurveParamGet>(),
        command::ManualControlSet.on<&CToneCurve::CmdManualControlSet>(),
        command::LuxAdaptationTableSet.on<&CToneCurve::CmdLuxAdaptationTableSet>(),
        command::LuxAdaptationTableGet.on<&CToneCurve::CmdLuxAdaptationTableGet>(),
        command::LuxAdaptationTableLuxScaleSet.on<&CToneCurve::CmdLuxAdaptationTableLuxScaleSet>(),
        command::LuxAdaptationTableLuxScaleGet.on<&CToneCurve::CmdLuxAdaptationTableLuxScaleGet>(),
        command::HistogramOutputEnable.on<&CToneCurve::CmdHistOutputEnable>(),
    };
    const sEntry::Handler handler = CToneCurveCmdTable[opcode];
    PELLUM_CHECK_TEXT(ASSERT, "false", handler != nullptr);
    if (commands_.Process(camera::load<Head>(arguments).now, opcode, size, arguments, handler) != 0)
        CAMERA_REFUSE("%s: too many commands wait", NameGet());
    return 0;
}

// The generator starts afresh, so the first curve sent doesn't build on what was made while
// suspended.
void CToneCurve::CmdUpdateResume(const Head&) {
    generator_.Initialize(Light::ambient);
    bUpdateSuspended_ = false;
}

void CToneCurve::CmdPropertyWrite(const Head&, std::uint32_t id, std::uint32_t value) {
    if (!pHDRRatioDrv->PropertyWrite(id, value))
        CAMERA_REFUSE("%s: no property %u to write", NameGet(), id);
}

void CToneCurve::CmdPropertyRead(const Head&, std::uint32_t id, std::uint32_t& value) {
    if (!pHDRRatioDrv->PropertyRead(id, value))
        CAMERA_REFUSE("%s: no property %u to read", NameGet(), id);
}

// Kept twice: the generator uses the copy it gets now, and hostParams_ is loaded again at each
// replay.
void CToneCurve::CmdCurveParamSet(const Head&, const ToneCurveParams& params) {
    hostParams_ = params;
    generator_.SetCurveParam(params);
}

void CToneCurve::CmdLuxAdaptationTableSet(const Head&, eToneCurveParam param,
                                          const sToneCurveLuxAdapationTable* table,
                                          const sToneCurveLuxAdapationTableBias* bias) {
    // Both pointers are dereferenced, so neither may be null. A false answer refuses the command.
    if (!generator_.SetLuxAdaptationTable(param, *table, *bias))
        CAMERA_REFUSE("%s: no table of %u points for parameter %u", NameGet(), table->count, param);
}

void CToneCurve::CmdLuxAdaptationTableGet(const Head&, eToneCurveParam param,
                                          sToneCurveLuxAdapationTable* table,
                                          sToneCurveLuxAdapationTableBias* bias) {
    if (!generator_.GetLuxAdaptationTable(param, *table, *bias))
        CAMERA_REFUSE("%s: no parameter %u", NameGet(), param);
}
