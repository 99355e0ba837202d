/*
 * Carries out what all generations share, mostly by handing tables to the graph, which creates,
 * binds and clears a channel's pipes and pools from their rows. The graph comes back through
 * NodeGet() to learn which filter a row means, and the result of FeaturesGet() decides which rows
 * count for a channel. ChannelSetupCommon() has to run before the bindings, as it creates what
 * they connect. The mutex is shared by all flows, while the channel records and the back end
 * belong to one.
 */
#include "camera/imageflow/CImageFlow.h"

#include "camera/common/SysUtil.h"
#include "camera/imageflow/pools.h"
#include "camera/imageflow/wires.h"
#include "pellum/filters/CPipe.h"
#include "pellum/tasks/CResourcePool.h"

using namespace imageflow;

namespace {

// Called in the initializer of chTot_, the first member, so that a count of 0 stops the firmware
// before the graph and the channel array are sized with it.
std::size_t checked_channel_count(std::size_t chTot) {
    PELLUM_CHECK(PRE, chTot > 0);
    return chTot;
}

} // namespace

CImageFlow::CImageFlow(const char* name, CObject* parent, int priority,
                       CBufferPoolDynamicManager* dynamicPoolManager, std::size_t chTot)
    : CObject(name, parent), chTot_(checked_channel_count(chTot)), priority_(priority),
      graph_(*this, *this, chTot), chDescr_(chTot, "chDescr != 0") {
    Create(backEnd_.hSink, "hSink != 0", Named("Sink"), priority, chTot, 1, CSyncSink::INPUT_TOT,
           dynamicPoolManager);
    // The first flow acquires the mutex and later ones find it there.
    if (mutex == 0) mutex = CResourcePool::Instance()->ObjectAcquire();
    PELLUM_CHECK(ASSERT, mutex != (PELLUMMUTEX)0);
}

CImageFlow::~CImageFlow() {
    Dispose(backEnd_.hTimeMachine, backEnd_.hSink);
    // Goes back only while no channel counts as being set up. The 0 left behind makes the next
    // flow acquire a new one.
    if (channelSetupCnt == 0 && mutex != 0)
        CResourcePool::Instance()->ObjectReturn(std::exchange(mutex, 0));
}

CImageFlow::Name CImageFlow::Named(const char* suffix) const {
    Name name;
    NameAppend(name.text, suffix);
    return name;
}

CImageFlow::Name CImageFlow::Named(const char* suffix, std::size_t number) const {
    Name name;
    NameAppend(name.text, suffix, static_cast<int>(number));
    return name;
}

// The first group differs by channel, the second is the same for all of them, though the channel
// number is checked in either case. A filter that isn't listed gives an empty node, which leaves
// room for an override to add its own.
Node CImageFlow::NodeGet(std::size_t ch, eImageFlowFilter filter) const {
    const sImageFlowChDescr& channel = Channel(ch);
    // clang-format off
    switch (filter) {
    case FILTER_IC:          return channel.hIC;
    case FILTER_AE:          return channel.hAE;
    case FILTER_AF:          return channel.hAF;
    case FILTER_AWB:         return channel.hAWB;
    case FILTER_LSC:         return channel.hLSC;
    case FILTER_TONECURVE:   return channel.hGammaCurve;
    case FILTER_DPC:         return channel.hDpc;
    case FILTER_LTM:         return channel.hLTM;
    case FILTER_TIMEMACHINE: return backEnd_.hTimeMachine;
    case FILTER_PDAF:        return backEnd_.hPDAF;
    case FILTER_PDEPROC:     return backEnd_.hPDEProc;
    case FILTER_FOD:         return backEnd_.hFOD;
    case FILTER_BEFDPROC:    return backEnd_.hAICamProc;
    case FILTER_VIDEOFLOW:   return backEnd_.mpVideoFlow;
    case FILTER_STILLFLOW:   return backEnd_.mpStillFlow;
    case FILTER_ALGOCONTROL: return backEnd_.mpAlgoControl;
    case FILTER_USERAGENT:   return backEnd_.hUserAgent;
    case FILTER_FDDCN:       return backEnd_.hFDDcnProc;
    case FILTER_ADDCN:       return backEnd_.hADDcnProc;
    case FILTER_KEY:         return backEnd_.hKeypoint;
    case FILTER_VIO:         return backEnd_.hVioProc;
    case FILTER_SINK:        return backEnd_.hSink;
    default:                 return {};
    }
    // clang-format on
}

int CImageFlow::GetSensorInfo(std::size_t ch) {
    sImageFlowChDescr& channel = Channel(ch);
    // Zeroed first and copied whatever the result is, so a query that fills in nothing leaves the
    // channel marked as having no sensor. The caller still gets the error.
    sCICSensorInfo info = {};
    const int rc = channel.hIC->SensorInfoGet(ch, &info);
    channel.sensorPresent = info.present != 0;
    channel.sensorValue = info.colorType;
    channel.focusCapable = info.moduleFlags[0] != 0;
    channel.sensorInfoA = info.moduleFlags[1] != 0;
    channel.sensorInfoB = info.moduleFlags[2] != 0;
    return rc;
}

// Needs the channel's hIC. Exactly one of the two flash data conditions is set: large with a
// projector, or for channel 2 when its hardware info is valid. So channel 2 with a strobeConfig of
// 0 gets large data but no projector, and if the query fails it gets small data.
Features CImageFlow::FeaturesGet(std::size_t ch) const {
    constexpr std::size_t front_colour_channel = 2;
    const sImageFlowChDescr& channel = Channel(ch);
    sCICHwInfo hw = {};
    const bool known = channel.hIC->HwInfoGet(ch, &hw, false) == 0 && hw.valid != 0;
    const bool projector = known && hw.strobeConfig == 1;

    Features features{.depth = channel.depth};
    if (channel.hAWB != nullptr) features.conditions |= with_awb;
    if (backEnd_.mpStillFlow != nullptr) features.conditions |= with_still_flow;
    if (projector) features.conditions |= with_projector;
    const bool large = projector || (known && ch == front_colour_channel);
    features.conditions |= large ? with_large_flash_data : with_small_flash_data;
    return features;
}

void CImageFlow::ChannelSetupCommon(std::size_t ch, std::size_t depth, bool bExtraToneCurveBuffer) {
    sImageFlowChDescr& channel = Channel(ch);
    // Must come before FeaturesGet(), which copies the depth into the features that size the pipes
    // and pools.
    channel.depth = depth;
    channel.bStreaming = channel.gpActive = channel.QHFDEnabled = false;
    channel.aiCamBound = channel.bCommonHRBuffer = false;
    channel.useQHFD = true;

    const std::uint32_t chip = ChipIDGet();
    PELLUM_CHECK_TEXT(ASSERT, "0", chip == 5 || (chip >= 9 && chip <= 12));
    // The qualified name bypasses an override on purpose of the language's rules: the common
    // tables see the base's conditions only.
    Features features = CImageFlow::FeaturesGet(ch);
    features.conditions |=
        bExtraToneCurveBuffer ? with_extra_tone_buffers : with_plain_tone_buffers;
    graph_.Create(ch, common_pipes, features);
    graph_.Create(ch, common_pools, features);
}

void CImageFlow::ChannelTearDownCommon(std::size_t ch) {
    Channel(ch).depth = 0;
    graph_.Clear(ch);
}

// The loop doesn't stop at the first match, so one pool can fill several places. An id that no row
// has changes nothing and still gives 0. As the loop may touch nothing, the channel is checked up
// front. The pool remains the controller's.
int CImageFlow::BindDynamicBufferPool(std::size_t ch, CImageFlowDynamicPooID poolId,
                                      CBufferPool* pool) {
    PELLUM_CHECK(PRE, ch < chTot_);
    for (const LentPoolRow& row : common_lent_pools)
        if (row.id == poolId) graph_.Put(ch, row.slot, pool, Graph::Owner::controller);
    return 0;
}

int CImageFlow::Bind3AControlLoop(std::size_t ch) {
    graph_.Bind(ch, common_control_loop);
    return 0;
}

// Only the reprocess input, 0, is bound here. Inputs 3 to 5 are accepted without binding anything,
// and other values stop the firmware.
int CImageFlow::BindInput(std::size_t ch, eCImageFlowInput input, CPipe* pipe) {
    if (input == CIMAGEFLOW_INPUT_REPROCESS)
        graph_.Bind(ch, capture_reprocess_input, pipe);
    else
        PELLUM_CHECK_TEXT(ASSERT, "false",
                          input >= CIMAGEFLOW_INPUT_GENERAL_PROCESS &&
                              input <= CIMAGEFLOW_INPUT_OFFLINE_FDDCN);
    return 0;
}

int CImageFlow::BindNotificationChannel(std::size_t ch, CPipe* pipe) {
    graph_.Bind(ch, capture_notification_output, pipe);
    return 0;
}

// General processing is stopped before the filters forget their state. The result is the time
// machine's alone; that of the AE filter isn't passed on.
int CImageFlow::Reset(std::size_t ch) {
    const sImageFlowChDescr& channel = Channel(ch);
    if (channel.gpActive) GeneralProcessStop(ch);
    if (channel.hAE == nullptr) return 0; // filters that aren't there have nothing to forget
    channel.hAE->Reset(ch, true);
    return backEnd_.hTimeMachine->Reset(ch);
}

// The format must take a pointer and then a string, in this order. A missing filter prints as a
// null pointer with "-" for its name.
int CImageFlow::InfoHandle(const char* format, const CObject* object) const {
    return Outputter()(format, static_cast<const void*>(object),
                       object != nullptr ? object->NameGet() : "-");
}

// Returns what the last line printed gave, the AWB line of the last channel, as there is always at
// least one channel.
int CImageFlow::Info() const {
    const PellumPrinter print = Outputter();
    CObject::Info();
    print("  Channels = %d\n", static_cast<int>(chTot_));
    int result = InfoHandle("  SINK = %p, [%s]\n", backEnd_.hSink);
    for (std::size_t ch = 0; ch < chTot_; ++ch) {
        print("  Channel %d:\n", static_cast<int>(ch));
        InfoHandle("    IC = %p, [%s]\n", ICGet(ch));
        InfoHandle("    AE = %p, [%s]\n", AEGet(ch));
        InfoHandle("    AF = %p, [%s]\n", AFGet(ch));
        result = InfoHandle("    AWB = %p, [%s]\n", AWBGet(ch));
    }
    return result;
}
