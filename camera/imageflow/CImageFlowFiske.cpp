// The filters, from their creation to their deletion, and what Setup() makes for all channels.

#include "camera/imageflow/CImageFlowFiske.h"

#include "camera/IspEngine/agent/CIspEngineAgentBesFiske.h"
#include "camera/IspEngine/common/Stock.h"
#include "camera/common/CMemoryDump.h"
#include "camera/common/trace.h"
#include "camera/drivers/POWER/CPowerSupply.h"
#include "camera/imageflow/pools.h"
#include "camera/imageflow/priorities.h"
#include "camera/imageflow/wires.h"
#include "camera/system/traits/board_traits.h"
#include "pellum/filters/CPipe.h"
#include "pellum/make.h"
#include "pellum/tasks/CScopedLock.h"

using namespace imageflow;

namespace {

constexpr std::size_t cameras_per_wrapper = 2;
constexpr std::size_t rear_wide = 0, rear_tele = 1, front_colour = 2, front_infrared = 3;
constexpr int message_records = 96; // of most filters

Planes planes_of(const FlowPoolRow& row) {
    return one_plane(row.shape.size, row.shape.alignment, row.shape.stride);
}

} // namespace

constinit CImageFlowFiske::SharedPool CImageFlowFiske::fdMap = {};

// --- what lives as long as the flow --------------------------------------------------------------

CImageFlowFiske::CImageFlowFiske(const char* name, CObject* parent, int priority,
                                 CBufferPoolDynamicManager* dynamicPoolManager, std::size_t chTot)
    : CImageFlow(name, parent, priority, dynamicPoolManager, chTot),
      chDescrFiske_(chTot, "chDescrFiske != 0") {
    Create(hMotionCapture_, "hMotionCapture != 0", Named("MotionCaptureZeph"),
           priority + priority::motion, 2 * ISP_CAMERA_CHANNEL_TOT, false);
    TracePoint(KTRACE_EVENT_MOTION_CREATED);
    hMotionCapture_->Start();

    Create(hICDualPrime_, "hICDualPrime != 0", "ICWrapperDualPrime", priority + priority::capture,
           rear_wide, cameras_per_wrapper);
    AdoptCameras(*hICDualPrime_, rear_wide);
    Create(hICDualFront_, "hICDualFront != 0", "ICWrapperDualFront", priority + priority::capture,
           front_colour, cameras_per_wrapper);
    AdoptCameras(*hICDualFront_, front_colour);

    Create(hLensController_, "hLensController != NULL", Named("FiskeLensController"),
           priority + priority::lens_controller, message_records, ISP_CAMERA_CHANNEL_TOT);
    for (std::size_t ch = 0; ch < chTot; ++ch)
        ICGet(ch)->LensControllerSet(hLensController_);
    TracePoint(KTRACE_EVENT_LensController_CREATED);

    for (SharedPool& raw : commonRaw_) {
        raw.pool =
            create_pool("CommonLocalRaw", this, {DISCRETE, common_raw_buffers, 0, raw_alignment});
        PELLUM_CHECK_TEXT(ASSERT, "commonRawPool[i] != 0", raw.pool != nullptr);
    }
}

void CImageFlowFiske::AdoptCameras(CImageCaptureWrapper& wrapper, std::size_t firstChannel) {
    wrapper.Run(false);
    for (std::size_t i = firstChannel; i < std::min(firstChannel + cameras_per_wrapper, chTot_);
         ++i) {
        Channel(i).hIC = wrapper.CaptureFilterGet(i - firstChannel);
        PELLUM_CHECK_TEXT(ASSERT, "chDescr[i].hIC != 0", ICGet(i) != nullptr);
    }
}

CImageFlowFiske::~CImageFlowFiske() {
    for (std::size_t ch = 0; ch < chTot_; ++ch)
        DeInit(ch);
    TearDown();
    DeleteProcessBackEnd();
    delete hICDualFront_;
    delete hICDualPrime_;
    for (SharedPool& raw : commonRaw_) {
        raw.memory.Free();
        delete raw.pool;
    }
    Dispose(hMotionCapture_, hLensController_);
}

Node CImageFlowFiske::NodeGet(std::size_t ch, eImageFlowFilter filter) const {
    // clang-format off
    switch (filter) {
    case FILTER_FESTAT:         return Fiske(ch).hFEStat;
    case FILTER_VISRESIZE:      return Fiske(ch).hVisionRes;
    case FILTER_BLURM:          return Fiske(ch).hBlurM;
    case FILTER_LENSCONTROLLER: return hLensController_;
    default:                    return CImageFlow::NodeGet(ch, filter);
    }
    // clang-format on
}

int CImageFlowFiske::Info() const {
    CImageFlow::Info();
    InfoHandle("  RawProc = %p, [%s]\n", backEnd_.hBayerProc);
    InfoHandle("  NoiClrProc = %p, [%s]\n", backEnd_.hNoiClrProc);
    return InfoHandle("  BESProc = %p, [%s]\n", backEnd_.hBESProc);
}

// --- the filters that serve several channels -----------------------------------------------------

void CImageFlowFiske::CreateProcessBackEnd() {
    constexpr std::size_t channels = ISP_CAMERA_CHANNEL_TOT;
    const int p = priority_;
    sImageFlowBackEnd& b = backEnd_;
    Create(b.hTimeMachine, "hTimeMachine != 0", Named("TimeMachine"), p + priority::history, 16,
           16);
    TracePoint(KTRACE_EVENT_TM_CREATED);
    Create(b.hPDAF, "hPDAF != nullptr", Named("PDAF"), priority::phase_detection, channels);
    b.hPDAF->rpcSetupChanged();
    TracePoint(KTRACE_EVENT_PDAF_CREATED);
    Create(b.mpVideoFlow, "mpVideoFlow", Named("VFlow"), p + priority::picture_flow, chTot_,
           chTot_);
    TracePoint(KTRACE_EVENT_VIDEOFLOW_CREATED);
    Create(b.mpStillFlow, "mpStillFlow", Named("SFlow"), p + priority::picture_flow, chTot_,
           chTot_);
    TracePoint(KTRACE_EVENT_STILLFLOW_CREATED);
    Create(b.hUserAgent, "hUserAgent", Named("UserAgent"), p + priority::user_agent,
           message_records, channels);
    TracePoint(KTRACE_EVENT_USERAGENT_CREATED);
    Create(b.hKeypoint, "hKeypoint != NULL", Named("Key"), p + priority::key_points,
           message_records, channels);
    TracePoint(KTRACE_EVENT_KEY_CREATED);
    Create(b.hFDDcnProc, "hFDDcnProc != NULL", Named("FDDcn"), p + priority::infrared_faces,
           message_records, channels);
    TracePoint(KTRACE_EVENT_FDDCN_CREATED);
    Create(b.hADDcnProc, "hADDcnProc != NULL", Named("ADDcn"), p + priority::attention,
           message_records, channels);
    TracePoint(KTRACE_EVENT_ADDCN_CREATED);
    Create(b.hAICamProc, "hAICamProc != NULL", Named("AICam"), priority::faces, message_records,
           channels);
    TracePoint(KTRACE_EVENT_AICAM_CREATED);
    Create(b.hVioProc, "hVioProc != NULL", Named("Vio"), priority::odometry, message_records,
           channels);
    TracePoint(KTRACE_EVENT_VIO_CREATED);
    Create(b.hPDEProc, "hPDEProc != 0", "PDE", p + priority::depth, 0);
    TracePoint(KTRACE_EVENT_PDE_CREATED);
    Create(b.hFOD, "hFOD != 0", "FOD", p + priority::finger_detection, channels);
    TracePoint(KTRACE_EVENT_FOD_CREATED);
    Create(hAFDualPrime_, "hAFDualPrime != 0", Named("AFDualPrime"), p + priority::focus, 0,
           channels);
    Create(b.mpAlgoControl, "mpAlgoControl", "AlgoCtrl", p + priority::algorithm_control, 16,
           chTot_);
    TracePoint(KTRACE_EVENT_ALGOCTRL_CREATED);

    const auto create_proxy = [&](auto*& proxy, const char* suffix) {
        Create(proxy, suffix, Named(suffix), chTot_, ALGOCONTROL_MAPPING_ONE_FILTER);
        proxy->InitHandle(0, b.mpAlgoControl, nullptr);
    };
    create_proxy(b.hBayerProc, "AlgoCtrlBayerProc");
    create_proxy(b.hNoiClrProc, "AlgoCtrlNoiClrProc");
    create_proxy(b.hBESProc, "AlgoCtrlBESProc");
    TracePoint(KTRACE_EVENT_BACKEND_INITED);
}

void CImageFlowFiske::DeleteProcessBackEnd() {
    for (std::size_t ch = 0; ch < chTot_; ++ch) {
        sImageFlowChDescr& channel = Channel(ch);
        channel.hAE = nullptr;
        channel.hAF = nullptr;
        channel.hAWB = nullptr;
    }
    sImageFlowBackEnd& b = backEnd_;
    Dispose(b.mpStillFlow, b.mpVideoFlow, b.mpAlgoControl, hAFDualPrime_);
    Dispose(hAEFCAMIR_, hAEFCAMRGB_, hAEBCAM_, hAWBFCAMRGB_, hAWBBCAM_);
    Dispose(b.hUserAgent, b.hFDDcnProc, b.hADDcnProc, b.hKeypoint, b.hAICamProc, b.hVioProc);
    delete std::exchange(b.hBESProc, nullptr);
    delete std::exchange(b.hNoiClrProc, nullptr);
    delete std::exchange(b.hBayerProc, nullptr);
    Dispose(b.hPDAF, b.hPDEProc, b.hFOD, b.hTimeMachine);
}

int CImageFlowFiske::SetupAE() {
    TracePoint(KTRACE_EVENT_IMAGEFLOW_SETUPAESTART);
    const int priority = priority_ + priority::exposure;
    CAEVemraIR* infrared = nullptr;
    Create(infrared, "hAEFCAMIR != 0", Named("AEIR", front_infrared), priority, front_infrared,
           AE_MULTICH_IR);
    hAEFCAMIR_ = infrared;
    Create(hAEFCAMRGB_, "hAEFCAMRGB != 0", Named("AE", front_colour), priority, AE_MULTICH_FRONT);
    Create(hAEBCAM_, "hAEBCAM != 0", Named("AE", rear_wide), priority, AE_MULTICH_BACK_DUAL);
    const std::array by_channel{hAEBCAM_, hAEBCAM_, hAEFCAMRGB_, hAEFCAMIR_};
    for (std::size_t ch = 0; ch < chTot_; ++ch)
        Channel(ch).hAE = by_channel[ch];
    TracePoint(KTRACE_EVENT_IMAGEFLOW_SETUPAEEND);
    return 0;
}

int CImageFlowFiske::SetupAWB() {
    TracePoint(KTRACE_EVENT_IMAGEFLOW_SETUPAWBSTART);
    const int priority = priority_ + priority::white_balance;
    Create(hAWBFCAMRGB_, "hAWBFCAMRGB != 0", Named("AWB", front_colour), priority,
           AWB_MULTICH_FRONT);
    Create(hAWBBCAM_, "hAWBBCAM != 0", Named("AWB", rear_wide), priority, AWB_MULTICH_BACK_DUAL);
    CAWBVemra* const by_channel[] = {hAWBBCAM_, hAWBBCAM_, hAWBFCAMRGB_, nullptr};
    for (std::size_t ch = 0; ch < chTot_; ++ch)
        Channel(ch).hAWB = by_channel[ch];
    TracePoint(KTRACE_EVENT_IMAGEFLOW_SETUPAWBEND);
    return 0;
}

// --- from Setup() to TearDown() ------------------------------------------------------------------

int CImageFlowFiske::Setup() {
    TracePoint(KTRACE_EVENT_IMAGEFLOW_SETUPSTART);
    PELLUM_CHECK(PRE, descrCommon_ == 0);
    descrCommon_ = pellum::create<Common>("descrCommon_ != 0");
    SetupMotion();
    SetupPools();
    TracePoint(KTRACE_EVENT_COMMON_BUF_POOL_CREATED);
    for (std::size_t ch = 0; ch < chTot_; ++ch)
        Create(Fiske(ch).hFEStat, "chDescrFiske[ch].hFEStat != 0", Named("FEStat", ch),
               priority_ + priority::statistics, message_records, ch);
    TracePoint(KTRACE_EVENT_FESTAT_CREATED);
    return 0;
}

void CImageFlowFiske::SetupMotion() {
    constexpr int depth = 3;
    constexpr PoolShape samples{STATIC, depth, 168, 8};
    constexpr const char* outputs[] = {"MotionOut0",
                                       "MotionOut1",
                                       "MotionOut2",
                                       "MotionOut3",
                                       "Motion2LensController0",
                                       "Motion2LensController1",
                                       "Motion2LensController2",
                                       "Motion2LensController3"};
    Common& common = CommonGet();
    common.motionCapturePool = create_pool(Named("00MotionOut"), this, samples);
    common.motionCaptureInPool = create_pool(Named("00MotionIn"), this, samples);
    PELLUM_CHECK_TEXT(ASSERT, "descrCommon->motionCapturePool != 0",
                      common.motionCapturePool && common.motionCaptureInPool);
    Create(common.motionCaptureInPipe, "descrCommon->motionCaptureInPipe != 0", Named("MotionIn"),
           depth);

    int rc = hMotionCapture_->BindInput(0, common.motionCaptureInPipe);
    rc |= hMotionCapture_->BindBufferPool(CMOTIONCAPTURE_POOL_FRAME, common.motionCapturePool);
    for (std::size_t pin = 0; pin < std::size(outputs); ++pin) {
        Create(common.motionCaptureOutuPipe[pin], "descrCommon->motionCaptureOutuPipe != 0",
               Named(outputs[pin]), depth);
        rc |= hMotionCapture_->BindOutput(pin, common.motionCaptureOutuPipe[pin]);
    }
    PELLUM_CHECK(ASSERT, rc == 0);
    for (std::size_t ch = 0; ch < chTot_; ++ch)
        graph_.Bind(ch, lens_motion_input,
                    common.motionCaptureOutuPipe[CMOTIONCAPTURE_OUTPUT_LC0 + ch]);
}

void CImageFlowFiske::TearDownMotion() {
    Common& common = CommonGet();
    hMotionCapture_->BindInput(0, nullptr);
    hMotionCapture_->BindBufferPool(CMOTIONCAPTURE_POOL_FRAME, nullptr);
    for (std::size_t ch = 0; ch < chTot_; ++ch) {
        graph_.Unbind(ch, capture_motion_input);
        graph_.Unbind(ch, lens_motion_input);
    }
    for (std::size_t pin = 0; pin < std::size(common.motionCaptureOutuPipe); ++pin) {
        hMotionCapture_->BindOutput(pin, nullptr);
        delete common.motionCaptureOutuPipe[pin];
    }
    delete common.motionCaptureInPipe;
    delete common.motionCapturePool;
    delete common.motionCaptureInPool;
}

void CImageFlowFiske::MotionCaputreInputInfoGet(CBufferPool** pool, CPipe** pipe) const {
    if (pool == nullptr || pipe == nullptr) return;
    *pool = CommonGet().motionCaptureInPool;
    *pipe = CommonGet().motionCaptureInPipe;
}

bool CImageFlowFiske::HasInfraredCamera() { return camera::board_traits().has_infrared; }

bool CImageFlowFiske::HasPool(eImageFlowBuffPool index) {
    return index != FISKEBUFFPOOL_IR_PDE || HasInfraredCamera();
}

bool CImageFlowFiske::MemoryStock(isp::Stock& stock, bool setup, std::size_t channels) const {
    // DMA managers: those of the clients that run the engine, and those of each channel.
    constexpr std::size_t managers = 24, managers_of_channel = 16;
    const auto pool_is_provided = [&](const FlowPoolRow& row) {
        return row.memory.tag == 0 || !HasPool(row.index) ||
               stock.Add(1, PoolMemory::BytesFor(row.shape.buffers.fixed, planes_of(row)),
                         row.memory.tag, row.memory.mode);
    };
    if (setup &&
        !(std::ranges::all_of(flow_pools, pool_is_provided) &&
          stock.Add(1, CIspEngineAgentBesFiske::memorySize, CIspEngineAgentBesFiske::memoryTag)))
        return false;
    return stock.Add((setup ? managers : 0) + channels * managers_of_channel,
                     CISPLogicalDMAManagerFiske::MemorySize(),
                     CISPLogicalDMAManagerFiske::memoryTag);
}

void CImageFlowFiske::SetupPools() {
    for (const FlowPoolRow& row : flow_pools) {
        if (!HasPool(row.index)) continue;
        const bool is_shared = row.memory.tag != 0;
        PoolShape shape = row.shape;
        if (is_shared) shape.size = 0;
        CBufferPool* const created = create_pool(Named(row.suffix), this, shape);
        PELLUM_CHECK_TEXT(ASSERT, row.check, created != nullptr);
        CommonGet().buffPools[row.index] = created;
        if (!is_shared) continue;
        PELLUM_CHECK_TEXT(ASSERT, row.memory_check,
                          Provide(row.index, row.memory, shape.buffers.fixed, planes_of(row)));
    }
}

int CImageFlowFiske::TearDown() {
    if (descrCommon_ == nullptr) return 0;
    for (std::size_t ch = 0; ch < chTot_; ++ch) {
        graph_.Unbind(ch, FILTER_FESTAT);
        Dispose(Fiske(ch).hFEStat);
    }
    mbnrBufReqdBitMask_ = pyramidBufReqdBitMask_ = 0;
    for (std::size_t i = 0; i < FISKEBUFFPOOL_TOT; ++i) {
        descrCommon_->memory[i].Free();
        delete descrCommon_->buffPools[i];
    }
    TearDownMotion();
    hLensController_->TearDown();
    delete std::exchange(descrCommon_, nullptr);
    return 0;
}

// --- a channel's own filters ---------------------------------------------------------------------

int CImageFlowFiske::Init(std::size_t ch) {
    sImageFlowChDescr& channel = Channel(ch);
    sImageFlowChDescrFiske& fiske = Fiske(ch);
    if (!channel.bChannelInitialized) {
        fiske.bUseDualStatPipe = fiske.bSecondaryStatPipe = false;
        fiske.connectionType = IMAGEFLOW_CONNECTION_PLAIN;
        channel.hAF = hAFDualPrime_;
        PELLUM_CHECK_TEXT(ASSERT, "chDescr[ch].hAF != 0", channel.hAF != nullptr);
        const int rc =
            channel.focusCapable ? channel.hAF->AllocateAFHistoryBuffers(ch, 1, true) : 0;
        PELLUM_CHECK(ASSERT, rc == 0);

        const int p = priority_;
        Create(channel.hLSC, "chDescr[ch].hLSC != 0", Named("LSC2", ch),
               p + priority::lens_shading);
        Create(channel.hGammaCurve, "chDescr[ch].hGammaCurve != 0", Named("ToneCurve", ch),
               p + priority::tone_curve);
        Create(channel.hDpc, "chDescr[ch].hDpc != 0", Named("DPC", ch), p + priority::defect_pixels,
               ch);
        Create(channel.hLTM, "chDescr[ch].hLTM != 0", Named("LTM", ch), priority::tone_mapping);
        const bool infrared = channel.sensorPresent && channel.sensorValue == 1;
        Create(fiske.hVisionRes, "chDescrFiske[ch].hVisionRes != 0", Named("VisionRes", ch),
               p + priority::vision_resize, 4, ch, infrared);
        TracePoint(KTRACE_EVENT_VISRES_CREATED);
        Create(fiske.hAlgoCtrlFEStat, "chDescrFiske[ch].hAlgoCtrlFEStat != 0",
               Named("AlgoCtrlFEStat", ch), priority::statistics_requests, 1, ch);
        TracePoint(KTRACE_EVENT_ALGOFESTAT_CREATED);
        ShareStatistics(ch);
        {
            const CScopedLock guard(mutex);
            Create(fiske.pIspEngClient, "chDescrFiske[ch].pIspEngClient != 0",
                   Named("IspEngClient", ch), 6, true);
        }
        TracePoint(KTRACE_EVENT_ISPENGINECLIENT_CREATED);
        backEnd_.mpAlgoControl->DownstreamInit(ch, backEnd_.mpVideoFlow, backEnd_.mpStillFlow,
                                               fiske.pIspEngClient);
        TracePoint(KTRACE_EVENT_ALGO_DOWNSTREAMINIT);
        NoteInMemoryDump(ch);
        channel.bChannelInitialized = true;
    }
    TracePoint(KTRACE_EVENT_IMAGEFLOW_INITED);
    return 0;
}

/// Settings for the statistics reach both places that can gather them. In the engine that is the
/// pipe which the channel will use: white balance relies on the colour space that is set only once.
void CImageFlowFiske::ShareStatistics(std::size_t ch) {
    const sImageFlowChDescrFiske& fiske = Fiske(ch);
    fiske.hAlgoCtrlFEStat->InitHandle(backEnd_.mpAlgoControl, nullptr, fiske.hFEStat,
                                      static_cast<std::uint32_t>(ch), StatsPipeOf(ch));
}

/// So that whoever reads a dump finds the channel's algorithms.
void CImageFlowFiske::NoteInMemoryDump(std::size_t ch) const {
    if (CMemoryDump::instance == nullptr) return;
    constexpr std::size_t words_per_channel = 32;
    const std::span<std::uint32_t> words = CMemoryDump::instance->Words();
    const void* const filters[] = {AEGet(ch), AFGet(ch), AWBGet(ch), FEStatGet(ch)};
    std::size_t offset = ch * words_per_channel;
    for (const void* const filter : filters) {
        PELLUM_CHECK_TEXT(PRE, "offset < memSize", offset < words.size());
        words[offset++] = static_cast<std::uint32_t>(reinterpret_cast<std::uintptr_t>(filter));
    }
}

int CImageFlowFiske::DeInit(std::size_t ch) {
    sImageFlowChDescr& channel = Channel(ch);
    sImageFlowChDescrFiske& fiske = Fiske(ch);
    if (!channel.bChannelInitialized) return 0;
    if (channel.depth != 0) ChannelTearDown(ch);
    if (channel.focusCapable) channel.hAF->AllocateAFHistoryBuffers(ch, 0, true);
    backEnd_.mpAlgoControl->DownstreamExit(ch);
    delete std::exchange(fiske.pIspEngClient, nullptr);
    Dispose(fiske.hVisionRes);
    delete std::exchange(fiske.hAlgoCtrlFEStat, nullptr);
    Dispose(channel.hLTM, channel.hDpc, channel.hGammaCurve, channel.hLSC);
    channel.bChannelInitialized = false;
    return 0;
}

// --- the cameras' devices ------------------------------------------------------------------------

CImageCaptureWrapper& CImageFlowFiske::Wrapper(std::size_t ch) const {
    PELLUM_CHECK_TEXT(ASSERT, "0", ch < chTot_);
    if (ch < front_colour) return *hICDualPrime_;
    return *hICDualFront_;
}

// A camera's power is switched here and not on the capture task: that takes longer than the pause
// between two frames of the camera that shares the task.

int CImageFlowFiske::SetupHardware(std::size_t ch) {
    if (CPowerSupply* const supply = CPowerSupply::Instance()) {
        supply->TurnOnPower(ch, POWER_RAIL_ALL);
        supply->WaitHWReady();
    }
    Wrapper(ch).ChannelStartAsync(ch % cameras_per_wrapper);
    return 0;
}

int CImageFlowFiske::WaitHardware(std::size_t ch) {
    Wrapper(ch).WaitForAsyncStartDone(ch % cameras_per_wrapper);
    const sCICDevices devices = ICGet(ch)->DevicesGet();
    if (ch != front_infrared && devices.focus != nullptr)
        hLensController_->SetupLensDeviceByChannel(ch, devices.focus, devices.stabiliser,
                                                   devices.sensor, devices.focusController);
    // The rear cameras may come one by one, in any order.
    if (ch < front_colour) hLensController_->NVMDataExchange();
    return 0;
}

int CImageFlowFiske::TeardownHardware(std::size_t ch) {
    Wrapper(ch).ChannelStop(ch % cameras_per_wrapper, stopLimit);
    if (CPowerSupply* const supply = CPowerSupply::Instance())
        supply->TurnOffPower(ch, POWER_RAIL_ALL);
    return 0;
}
