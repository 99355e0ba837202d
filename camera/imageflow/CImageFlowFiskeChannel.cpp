// A channel's pipes and pools.

#include "camera/imageflow/CImageFlowFiske.h"
#include "camera/imageflow/pipes.h"
#include "camera/imageflow/pools.h"
#include "camera/imageflow/priorities.h"
#include "pellum/link/CEnvironment.h"
#include "pellum/tasks/CScopedLock.h"

using namespace imageflow;

Features CImageFlowFiske::FeaturesGet(std::size_t ch) const {
    Features features = CImageFlow::FeaturesGet(ch);
    features.conditions |= with_face_detection;
    if (Fiske(ch).hBlurM != nullptr) features.conditions |= with_blur;
    return features;
}

int CImageFlowFiske::ChannelSetup(std::size_t ch, std::size_t depth) {
    PELLUM_CHECK_TEXT(PRE, "chDescr[ch].bChannelInitialized", Channel(ch).bChannelInitialized);
    ChannelSetupCommon(ch, depth, false);
    CreateBlurFilter(ch);

    sCFEStatConfig statistics = {};
    const int rc = FEStatGet(ch)->ConfigGet(&statistics);
    PELLUM_CHECK(ASSERT, rc == 0);
    Features features = FeaturesGet(ch);
    features.statisticsAlignment = statistics.alignment;
    graph_.Create(ch, fiske_pipes, features);
    graph_.Create(ch, fiske_pools, features);

    for (const FlowPoolRow& row : flow_pools)
        for (const Pin slot : row.slots)
            if (slot) graph_.Put(ch, slot, CommonGet().buffPools[row.index], Graph::Owner::flow);
    backEnd_.mpAlgoControl->DistortionDriverSet(hICDualPrime_->DistortionDriverGet());
    JoinSharedPools(ch);
    return 0;
}

void CImageFlowFiske::CreateBlurFilter(std::size_t ch) {
    constexpr std::size_t boot_argument = 16;
    constexpr std::uint32_t wanted = 1 << 4;
    std::uint32_t options = 0;
    CEnvironment::instance->BootArg(boot_argument, &options);
    if ((options & wanted) == 0 || !Channel(ch).focusCapable) return;
    CLogger::Print("CH%zu: ENABLING BLURM FILTER!\n", ch);
    Create(Fiske(ch).hBlurM, "chEntryVemra->hBlurM != 0", Named("BlurM", ch), priority::blur, ch);
}

/// The first channel creates them.
void CImageFlowFiske::JoinSharedPools(std::size_t ch) {
    constexpr PoolShape focus_pixels{STATIC, focus_pixel_buffers, 0, raw_alignment};
    const auto join = [&](SharedPool& shared, std::size_t index, const char* name,
                          const PoolShape& shape, const char* check) {
        if (shared.pool == nullptr) shared.pool = create_pool(name, this, shape);
        PELLUM_CHECK_TEXT(ASSERT, check, shared.pool != nullptr);
        graph_.Put(ch, pool(FILTER_VIDEOFLOW, index), shared.pool, Graph::Owner::flow);
    };
    const CScopedLock guard(mutex);
    join(icFPCBuffers_, VFLOWFISKE_BUFFER_POOL_FPC, "FPCCommonPool", focus_pixels,
         "icFPCBufferPool != 0");
    join(icAFEBuffers_, VFLOWFISKE_BUFFER_POOL_AFE, "AFECommonPool", focus_pixels,
         "icAFEBufferPool != 0");
    join(fdMap, VFLOWFISKE_BUFFER_POOL_FDMAP, Named("FDMapPool", ch),
         {STATIC, face_maps, 0, fdAlignment}, "fdMapPool != 0");
    ++channelSetupCnt;
}

/// The last channel deletes them.
void CImageFlowFiske::LeaveSharedPools() {
    const CScopedLock guard(mutex);
    if (--channelSetupCnt != 0) return;
    for (SharedPool* const shared : {&fdMap, &icAFEBuffers_, &icFPCBuffers_}) {
        shared->memory.Free();
        delete std::exchange(shared->pool, nullptr);
    }
}

int CImageFlowFiske::ChannelTearDown(std::size_t ch) {
    if (Channel(ch).depth == 0) return 0;
    ChannelStop(ch);
    if (Channel(ch).gpActive) GeneralProcessStop(ch);
    Unbind(ch);
    // Its client may have suspended all cameras' histories, and others go on.
    backEnd_.hTimeMachine->Reset(ch);
    FDDisable(ch, FD_OPTION_HARDWARE);

    // A channel that was configured but never started has memory, too.
    ImageCaptureLocalRawOutDisable(ch);
    StreamBuffersFree(ch);
    CTFBufferFree(ch);
    ReleaseRequestedBuffers(std::uint64_t{1} << ch);
    ReleaseBufForSifr(ch);
    sImageFlowChDescrFiske& fiske = Fiske(ch);
    fiske.icRawBufferOut.Free();
    fiske.icStillRawBufferOut.Free();

    Dispose(fiske.hBlurM);
    ChannelTearDownCommon(ch);
    LeaveSharedPools();
    return 0;
}

int CImageFlowFiske::BindDynamicBufferPool(std::size_t ch, CImageFlowDynamicPooID poolId,
                                           CBufferPool* pool) {
    PELLUM_TRACE(debugLevel_, " CImageFlowFiske,ch=%ld, poolId=%d, pool=%p", ch, poolId,
                 static_cast<void*>(pool));
    for (const LentPoolRow& row : fiske_lent_pools) {
        if (row.id != poolId) continue;
        Pin slot = row.slot;
        if (row.video_if_no_still && backEnd_.mpStillFlow == nullptr)
            slot.filter = FILTER_VIDEOFLOW;
        graph_.Put(ch, slot, pool, Graph::Owner::controller);
    }
    return CImageFlow::BindDynamicBufferPool(ch, poolId, pool);
}
