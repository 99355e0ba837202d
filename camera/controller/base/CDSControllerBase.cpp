// The controller's life, and what concerns the camera as a whole.

#include "camera/controller/base/CDSControllerBase.h"

#include "camera/bases/CICBase.h"
#include "camera/common/SysUtil.h"
#include "camera/common/services/CServices.h"
#include "camera/common/services/CTuningParamService.h"
#include "camera/common/trace.h"
#include "camera/controller/milestone.h"
#include "camera/filters/AlgoControl/CAlgoControl.h"
#include "camera/filters/Flow/CFlowBase.h"
#include "camera/filters/LensController/CLensController.h"
#include "camera/filters/MotionCapture/CMotionCaptureZeph.h"
#include "camera/imageflow/CImageFlow.h"
#include "camera/system/CSystemConfigurator.h"
#include "pellum/lending/CBufferPoolDynamicDummy.h"
#include "pellum/lending/CBufferPoolDynamicManager.h"
#include "pellum/port/port.h"

CDSControllerBase::CDSControllerBase(const char* name, CObject* parent, bool cached,
                                     CBufferPoolDynamicManager* poolManager, std::size_t channels,
                                     bool prints, bool frequencyFixed)
    : CObject(name, parent), pipelineFrequencyFixed(frequencyFixed), sharedCached(cached),
      hPoolMan(poolManager), chTot(channels), printEnable(prints),
      channelInfo(channels, "channelInfo != 0") {}

void CDSControllerBase::CommonInitialization() {
    constexpr std::size_t dummy_id = 29;
    constexpr int dummy_buffers = 64;
    char name[nameSize];
    pServices_ = new (std::nothrow) CServices(NameAppend(name, "Services"), this);
    PELLUM_CHECK_TEXT(PRE, "pServices != 0", pServices_ != nullptr);
    TracePoint(KTRACE_EVENT_MSC_SERVICES_CREATED);

    dummyPool = new (std::nothrow) CBufferPoolDynamicDummy(
        NameAppend(name, "BPDummy"), this, hPoolMan, sharedCached, dummy_id, dummy_buffers, false);
    PELLUM_CHECK(PRE, dummyPool != 0);

    for (std::size_t ch = 0; ch < chTot; ++ch) {
        ChannelCommonInit(ch);
        channelInfo[ch].fesOutputWidth = channelInfo[ch].fesMaxOutputWidth;
        channelInfo[ch].fesOutputHeight = channelInfo[ch].fesMaxOutputHeight;
    }

    defaultTuning_ = CSensorTuningParam::Create("DefaultSensorTuning", this);
    CTuningParamService::instance->DefaultTuningParamRegister(defaultTuning_);
}

void CDSControllerBase::ChannelCommonInit(std::size_t ch) {
    Channel& chDescr = channelInfo[ch];
    static_cast<sDSCChannelDefaults&>(chDescr) = {};
    chDescr.id = ch;
    chDescr.vioDownScaleFactor = chDescr.usualVioScale;
    FESLimitReset(chDescr);
}

/// Until the host sets the front-end scaler's size.
void CDSControllerBase::FESLimitReset(Channel& chDescr) const {
    chDescr.fesMaxOutputWidth =
        static_cast<std::uint16_t>(pSysConfigurator->MaxFESOutputWidthGet());
    chDescr.fesMaxOutputHeight =
        static_cast<std::uint16_t>(pSysConfigurator->MaxFESOutputHeightGet());
}

CDSControllerBase::~CDSControllerBase() {
    delete dummyPool;
    IspClockOff();
    pSysConfigurator->DeleteISPEngine();
    delete pSysConfigurator;
    delete pServices_;
}

CSensorTuningParam& CDSControllerBase::Tuning(std::size_t ch) const {
    CSensorTuningParam* const own = CTuningParamService::instance->TuningParams(ch);
    return own != nullptr ? *own : *defaultTuning_;
}

int CDSControllerBase::Setup(std::uint32_t) {
    ProcessBackEndInit();
    camera::milestone(3);
    camera::must(hFlow->Setup());
    camera::must(hFlow->SetupAE());
    const int rc = hFlow->SetupAWB();
    TracePoint(KTRACE_EVENT_IMAGEFLOW_SETUPDONE);
    camera::milestone(4);
    return rc;
}

int CDSControllerBase::TearDown(std::uint32_t) {
    hFlow->TearDown();
    ProcessBackEndDeInit();
    // Who kept its roles has gone. A session may also have given some to who was never set up.
    for (const Channel& chDescr : Channels())
        SetMultiCamBit(chDescr.id, 0, false);
    return CDSControllerBase::EnableMultiCamSession(false, nullptr);
}

// --- the link with the always-on processor, and the lenses that it moves -------------------------

void CDSControllerBase::MotionSuspend() {
    hMotionCapture->ZephRingBufferReset();
    for (const Channel& chDescr : Channels())
        hLensController->Suspend(chDescr.id);
}

void CDSControllerBase::MotionInfo() const { hMotionCapture->Info(); }

std::uint32_t CDSControllerBase::MotionInterruptGet() const {
    return hMotionCapture->GetZephIspInt();
}

// --- what it says --------------------------------------------------------------------------------

int CDSControllerBase::Print(const char* format, ...) const {
    if (!printEnable) return 0;
    va_list arguments;
    va_start(arguments, format);
    const int length = CLogger::VPrint(format, arguments);
    va_end(arguments);
    return length;
}

int CDSControllerBase::Refuse(const Channel& chDescr, const char* reason) const {
    PELLUM_ERROR(debugLevel_, "[%s] CH = 0x%zx refused: %s\n", NameGet(), chDescr.id, reason);
    return -1;
}

int CDSControllerBase::NotImplemented(const char* operation) const {
    PELLUM_ERROR(debugLevel_, "%s: %s not implemented!", NameGet(), operation);
    return -1;
}

int CDSControllerBase::Info() const {
    const PellumPrinter print = Outputter();
    // The pauses let the host keep up with the log.
    const auto show = [](const CObject* object, int ticks) {
        if (object == nullptr) return;
        object->Info();
        if (ticks != 0) pellum::port::sleep(ticks);
    };
    CObject::Info();
    print("  Channels = %d\n", static_cast<int>(chTot));
    print("  hPoolMan = %p, [%s]\n", static_cast<void*>(hPoolMan), hPoolMan->NameGet());
    print("  sharedCached = %s\n", sharedCached ? "YES" : "NO");
    show(hAlgoControl, 10);
    for (const Channel& chDescr : Channels()) {
        if (chDescr.started) show(chDescr.hIC, 10);
        print("   configNum=%d,rawFormat=%d,rawPackType=%d\n", chDescr.configNum, chDescr.rawFormat,
              chDescr.rawPackType);
    }
    show(hVideoFlow[0], 5);
    show(hVideoFlow[1], 0);
    return 0;
}

CSMBusController* CDSControllerBase::BusGet(std::size_t bus) const {
    if (bus >= ISP_SMB_CHANNEL_TOT) {
        PELLUM_ERROR(debugLevel_, "invalid I2C: [0, %d]", int{ISP_SMB_CHANNEL_TOT - 1});
        return nullptr;
    }
    CSMBusController* const found = pSysConfigurator->SMBInstanceGet(bus);
    if (found == nullptr) PELLUM_ERROR(debugLevel_, "SMB controller %zu does not exisit!", bus);
    return found;
}
