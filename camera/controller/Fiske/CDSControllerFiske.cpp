// What this generation builds at power-on, at the first start, and for each channel.

#include "camera/controller/Fiske/CDSControllerFiske.h"

#include "camera/common/trace.h"
#include "camera/controller/Cresk/tables.h"
#include "camera/controller/commands/tables.h"
#include "camera/controller/milestone.h"
#include "camera/filters/nexo/CNexoClient.h"
#include "camera/imageflow/CImageFlowFiske.h"
#include "camera/imageflow/filters.h"
#include "camera/system/CSystemConfiguratorFiske.h"
#include "camera/system/traits/board_traits.h"
#include "camera/wire/properties.h"
#include "pellum/buffers/CBufferPoolStatic.h"
#include "pellum/lending/CVideoBufferPoolDynamicDummy.h"
#include "pellum/link/CEnvironment.h"
#include "pellum/make.h"
#include "pellum/objects/CFSM.h"

using camera::must;

CDSControllerBase* CDSControllerFiske::ControllerCreate(const char* name, CObject* parent,
                                                        int priority, bool cached,
                                                        CBufferPoolDynamicManager* poolManager,
                                                        std::size_t channels, bool prints,
                                                        bool frequencyFixed) {
    return new (std::nothrow) CDSControllerFiske(name, parent, priority, cached, poolManager,
                                                 channels, prints, frequencyFixed);
}

CDSControllerFiske::CDSControllerFiske(const char* name, CObject* parent, int priority, bool cached,
                                       CBufferPoolDynamicManager* poolManager, std::size_t channels,
                                       bool prints, bool frequencyFixed)
    : CDSControllerCresk(name, parent, cached, poolManager, channels, prints, frequencyFixed) {
    char text[nameSize];
    pSysConfigurator = pellum::create<CSystemConfiguratorFiske>(
        "pSysConfigurator != 0", NameAppend(text, "SysConfigurator"), this, frequencyFixed);
    TracePoint(KTRACE_EVENT_MSC_SYSCONFIG_CREATED);
    pSysConfigurator->CreateISPEngine(camera::board_traits().register_images);
    CommonInitialization();

    constexpr std::size_t events = 10, history = 64;
    constexpr int idle = 0, debug_level = 10, nexo_priority = 50;
    channelInfoCresk = HeapArray<sDSCChannelInfoCresk>(chTot, "channelInfoCresk != 0");
    hFSM = CFSM::Instance()->Create(fsmDSC, static_cast<CDSControllerCresk*>(this), idle, events,
                                    history, debug_level);
    PELLUM_CHECK(ASSERT, hFSM != 0);
    TracePoint(KTRACE_EVENT_MSC_FSM_CREATED);

    hFlow =
        pellum::create<CImageFlowFiske>("hFlow != 0", "Flow", this, priority, poolManager, chTot);
    hMotionCapture = hFlow->MotionCaptureGet();
    hLensController = hFlow->LensControllerGet();
    for (std::size_t ch = 0; ch < chTot; ++ch) {
        channelInfo[ch].hIC = hFlow->ICGet(ch);
        PELLUM_CHECK(ASSERT, channelInfo[ch].hIC != NULL);
    }

    pNexoClient =
        pellum::create<CNexoClient>("NULL != pNexoClient", "NexoClient", this, nexo_priority);
    PELLUM_TRACE(debugLevel_, " OK");
    TracePoint(KTRACE_EVENT_DSC_CREATED);
}

CDSControllerFiske::~CDSControllerFiske() {
    ProcessBackEndDeInit();
    delete pNexoClient;
}

// --- the back end --------------------------------------------------------------------------------

void CDSControllerFiske::ProcessBackEndInit() {
    hFlow->CreateProcessBackEnd();
    const sImageFlowBackEnd& filters = hFlow->BackEnd();
    hAlgoControl = filters.mpAlgoControl;
    hBayerProc = filters.hBayerProc;
    hNoiClrProc = filters.hNoiClrProc;
    hBESProc = filters.hBESProc;
    hPDAF = filters.hPDAF;
    hTimeMachine = filters.hTimeMachine;
    hVideoFlow = {filters.mpVideoFlow, filters.mpStillFlow};
    PELLUM_MESSAGE(debugLevel_, "DPM initialized %s", hFlow->DPMGet() != nullptr ? "YES" : "NO");
    TracePoint(KTRACE_EVENT_COMPONENTS_CREATED);

    char name[nameSize];
    constexpr std::size_t requests = 8;
    generalProcessIODescrPool = pellum::create<CRequestPool<sGeneralProcessIODescr>>(
        "generalProcessIODescrPool != 0", NameAppend(name, "ControllerGenProIODescrBP"), this,
        requests);
    generalProcessGPInfoPool = pellum::create<CRequestPool<sGeneralProcessGPInfo>>(
        "generalProcessGPInfoPool != 0", NameAppend(name, "ControllerGenProcInfo"), this, requests);
    constexpr std::size_t dummy_id = 30;
    constexpr int dummy_buffers = 128;
    dummyVideoPool = pellum::create<CVideoBufferPoolDynamicDummy>(
        "dummyVideoPool != 0", NameAppend(name, "BPVideoDummy"), this, hPoolMan, sharedCached,
        dummy_id, dummy_buffers, false);

    // All cameras share how often stages run, and may be set up at the same time.
    for (int table = 0; table < std::ssize(camera::duty_cycles); ++table)
        PipelineDutyCyclControlInit(camera::duty_cycles[table], table);
}

void CDSControllerFiske::ProcessBackEndDeInit() {
    if (hAlgoControl == nullptr) return;
    delete std::exchange(generalProcessIODescrPool, nullptr);
    delete std::exchange(dummyVideoPool, nullptr);
    delete std::exchange(generalProcessGPInfoPool, nullptr);
    stripProcessingFrameCnt = stripsBeforeStop = 0;
    // They go first, since the host may ask for Info() meanwhile.
    hAlgoControl = nullptr;
    hBayerProc = nullptr;
    hNoiClrProc = nullptr;
    hBESProc = nullptr;
    hPDAF = nullptr;
    hTimeMachine = nullptr;
    hVideoFlow = {};
    hFlow->DeleteProcessBackEnd();
}

/// The host's own jobs end, too: nobody would run them any more.
void CDSControllerFiske::Reset() {
    for (const Channel& chDescr : Channels())
        GeneralProcessEnd(chDescr.id);
    CDSControllerCresk::Reset();
}

// --- a channel -----------------------------------------------------------------------------------

int CDSControllerFiske::ChannelSetup(std::size_t ch) {
    Channel& chDescr = channelInfo[ch];
    for (std::size_t pool = CIMAGEFLOW_POOL_ID_PDE_0; pool <= CIMAGEFLOW_POOL_ID_PDE_5; ++pool)
        PoolCreate(chDescr, pool, "PDEShifts");
    PoolCreate(chDescr, CIMAGEFLOW_POOL_ID_CAPTURE_PDC_RAW, "CapturePDCRaw");
    PoolCreate(chDescr, CIMAGEFLOW_POOL_ID_CAPTURE_FPC_DATA, "CaptureFPCData");
    PoolCreate(chDescr, CIMAGEFLOW_POOL_ID_VIO, "VIORaw");
    PoolCreate(chDescr, CIMAGEFLOW_POOL_ID_AICAM_SEG, "AiCamSeg");

    must(hFlow->Init(ch));
    must(hFlow->WaitHardware(ch));
    chDescr.bResumed = true;
    TracePoint(KTRACE_EVENT_IMAGEFLOW_HW_INITED);
    must(hFlow->BindICMotionCapture(ch));
    const int rc = CDSControllerCresk::ChannelSetup(ch);
    channelInfoCresk[ch].hVisionRes =
        static_cast<CImageFlowFiske*>(hFlow)->FiskeChannelGet(ch).hVisionRes;
    camera::milestone(5, ch);
    return rc;
}

int CDSControllerFiske::ChannelTearDown(std::size_t ch) {
    GeneralProcessEnd(ch);
    // These serve all cameras, and would do the same for the next client.
    const sImageFlowBackEnd& filters = hFlow->BackEnd();
    filters.hVioProc->SetEnable(ch, 0);
    filters.hAICamProc->PropertyWrite(ch, camera::property::scene_attributes, 0);
    if (ch == IR_CAM_CH) filters.hADDcnProc->PropertyWrite(ch, camera::property::attention, 1);
    must(CDSControllerCresk::ChannelTearDown(ch));
    filters.hPDEProc->SessionEnd(ch, channelInfo[camera::partner_of(ch)].IsSetUp());
    if (!CEnvironment::instance->reprocessMode) // otherwise it is another camera's, too
        filters.mpAlgoControl->PropertyWrite(ch, camera::property::reprocess_as_still, 0);
    hFlow->TeardownHardware(ch);
    hFlow->DeInit(ch);
    return 0;
}

int CDSControllerFiske::ChannelCommand(uCIspCmd* cmd, std::uint32_t insize, std::uint32_t* outsize,
                                       std::uint32_t* status, bool fromSetFile) {
    const auto* const handler = camera::find_handler<camera::FiskeCall>(
        {
            camera::fiske_commands(),
            camera::general_process_commands(),
            camera::vision_commands(),
        },
        cmd->hdr.id);
    if (handler == nullptr)
        return CDSControllerCresk::ChannelCommand(cmd, insize, outsize, status, fromSetFile);
    *status = 0;
    camera::FiskeCall call{*this,  channelInfo[cmd->chHdr.dest.channel], *cmd, insize, *outsize,
                           *status};
    return handler->run(call, *cmd);
}

/// Rear and front cameras at once take their statistics from memory.
void CDSControllerFiske::SetMultiCamBit(std::size_t ch, std::uint32_t mask, bool member) {
    constexpr std::uint32_t rear = 1 << WIDE_CAM_CH | 1 << TELE_CAM_CH;
    CDSControllerBase::SetMultiCamBit(ch, mask, member);
    if ((mask & rear) == 0 || (mask & ~rear) == 0) return;
    channelInfo[ch].statsPipeMode = camera::memory_to_memory;
    PELLUM_MESSAGE(debugLevel_, "Front & back camera active together %x cnt %d",
                   groups.activeChMask, groups.activeChCnt());
}
