// The pools to which the host lends buffers: what they need, their planes, and the way back.

#include "camera/bases/CICBase.h"
#include "camera/controller/base/CDSControllerBase.h"
#include "camera/controller/base/layouts.h"
#include "camera/filters/TimeMachine/CTimeMachine.h"
#include "camera/imageflow/CImageFlow.h"
#include "pellum/lending/CBufferPoolDynamicManager.h"
#include "pellum/port/port.h"

using camera::must, camera::wide_stride;

namespace {

using Manager = CBufferPoolDynamicManager;

constexpr std::size_t output_pools[IMAGE_BE_OUTPUT_TOT] = {CIMAGEFLOW_POOL_ID_RENDERED,
                                                           CIMAGEFLOW_POOL_ID_RENDERED_SCL1,
                                                           CIMAGEFLOW_POOL_ID_CAPTURE_FULL_RES};
/// Raw frames that go with a still.
constexpr std::size_t still_raw_pools[] = {CIMAGEFLOW_POOL_ID_RENDERED_RAW,
                                           CIMAGEFLOW_POOL_ID_CAPTURE_PDC_RAW};

/// In the host's list some pools have another number than their own.
constexpr std::uint16_t reported_type(std::uint16_t pool) {
    constexpr std::uint16_t first = 12, types[] = {14, 15, 16, 17, 21, 18, 12, 13, 19, 20};
    return pool >= first && pool < first + std::size(types) ? types[pool - first] : pool;
}

/// Each once: the host may lend again at once whatever returns.
void give_back_free_buffers(CBufferPoolDynamic& pool) {
    for (int left = pool.BufferInPoolGet(); left > 0; --left)
        if (CBuffer* const buffer = pool.Get(0)) buffer->Release();
}

Manager::eRecycleMode recycle_mode_of(const sDSCChannelInfo& chDescr) {
    return !chDescr.bufferRecycleActive ? Manager::RECYCLE_NONE
           : chDescr.bufferRecycleMode  ? Manager::RECYCLE_EMPTY
                                        : Manager::RECYCLE_ALL;
}

void recycle_mode_apply(Manager& manager, const sDSCChannelInfo& chDescr) {
    for (const CBufferPoolDynamic* const pool : chDescr.dynPool)
        if (pool != nullptr) manager.Recycle(pool->IDGet(), recycle_mode_of(chDescr));
}

} // namespace

bool CDSControllerBase::PoolIsIdle(const Channel& chDescr, std::size_t pool) const {
    return pool < CISP_POOL_TOT && chDescr.dynPool[pool] != nullptr &&
           hPoolMan->InFlight(chDescr.dynPool[pool]->IDGet()) == 0;
}

std::uint32_t CDSControllerBase::MetaDataBufferSize(const Channel& chDescr) const {
    return static_cast<std::uint32_t>(
        arch::round_up(chDescr.hIC->MetaDataSizeGet(chDescr.id), metaDataAlignment));
}

// --- planes --------------------------------------------------------------------------------------

void CDSControllerBase::PoolConfigure(CBufferPoolDynamic& pool, std::size_t size,
                                      std::size_t stride) {
    must(pool.Configure(1, &size, &rawAlignment, &stride));
}

void CDSControllerBase::PoolConfigure(CBufferPoolDynamic& pool, const camera::PlaneLayout& layout) {
    constexpr std::size_t alignments[] = {outputAlignment, outputAlignment};
    must(pool.Configure(layout.count, layout.size, alignments, layout.stride));
}

void CDSControllerBase::BufferInputConfigure(Channel& chDescr) {
    // The host's stride stays while it holds a row.
    CBufferPoolDynamic& raw = *chDescr.dynPool[CIMAGEFLOW_POOL_ID_RAW];
    const bool fits = raw.StrideGet() >= camera::raw_row_bytes(chDescr, chDescr.cfgSize.width);
    const std::size_t stride = fits ? raw.StrideGet() : wide_stride(chDescr.cfgSize.width);
    PoolConfigure(raw, stride * chDescr.cfgSize.height, stride);

    const std::size_t scaledStride = wide_stride(chDescr.fesOutputWidth);
    for (const std::size_t pool : {CIMAGEFLOW_POOL_ID_RAW_AUX, CIMAGEFLOW_POOL_ID_FSCL})
        PoolConfigure(*chDescr.dynPool[pool],
                      std::max(stride, scaledStride) * chDescr.fesOutputHeight, scaledStride);
}

bool CDSControllerBase::RawPoolFits(const Channel& chDescr) const {
    const CBufferPoolDynamic& raw = *chDescr.dynPool[CIMAGEFLOW_POOL_ID_RAW];
    return raw.StrideGet() >= camera::raw_row_bytes(chDescr, chDescr.cfgSize.width) &&
           raw.BufferSizeGet() >= raw.StrideGet() * chDescr.cfgSize.height;
}

int CDSControllerBase::BufferOutputConfigure(Channel& chDescr, const sCIspCmdChOutputConfigSet& set,
                                             eBackEndOutput output) {
    PELLUM_CHECK_TEXT(PRE, "index < IMAGE_BE_OUTPUT_TOT", output < IMAGE_BE_OUTPUT_TOT);
    const sOutputConfig config = {
        .width = set.width,
        .height = set.height,
        .paddingRows = output == IMAGE_BE_OUTPUT_1 ? 0 : set.paddingRows,
        .bufferHeight = set.bufferHeight,
        .compress = set.compress != 0,
        .format = set.format,
        .colorRangeMode = set.colorRangeMode,
        .stride = {set.stride[0], set.stride[1], set.stride[2]},
    };
    PELLUM_TRACE(debugLevel_,
                 " ch=%ld,BESType=%d,outFmt=%d,w=%d,h=%d,paddingRows=%d refH=%d,cmp=%d",
                 static_cast<long>(chDescr.id), output, config.format, config.width, config.height,
                 config.paddingRows, config.bufferHeight, config.compress);
    const auto layout = camera::output_layout(config);
    if (!layout || config.colorRangeMode > CISP_COLOR_RANGE_VIDEO_709)
        return Refuse(chDescr, "no picture has that format, size and stride");
    const bool still = output == IMAGE_BE_OUTPUT_STILL;
    const auto idle = [&](std::size_t pool) { return PoolIsIdle(chDescr, pool); };
    if (!idle(output_pools[output]) || (still && !std::ranges::all_of(still_raw_pools, idle)))
        return Refuse(chDescr, "the output's buffers are lent");

    chDescr.outputConfig[output] = config;
    PoolConfigure(*chDescr.dynPool[output_pools[output]], *layout);
    if (still) {
        const std::size_t stride = wide_stride(config.width);
        for (const std::size_t pool : still_raw_pools)
            PoolConfigure(*chDescr.dynPool[pool], stride * config.height, stride);
    } else { // both scalers are behind one colour conversion
        chDescr.outputConfig[IMAGE_BE_OUTPUT_0].colorRangeMode =
            chDescr.outputConfig[IMAGE_BE_OUTPUT_1].colorRangeMode = config.colorRangeMode;
    }
    return 0;
}

int CDSControllerBase::BufferPoolConfig(Channel& chDescr, const sCIspCmdChBufferPoolInfoSet& info) {
    if (!PoolIsIdle(chDescr, info.type)) return Refuse(chDescr, "no such pool, or a busy one");
    CBufferPoolDynamic& pool = *chDescr.dynPool[info.type];
    PELLUM_TRACE(debugLevel_, " %ld, id=%ld, compress=%d, dataBlocks=%d",
                 static_cast<long>(chDescr.id), static_cast<long>(pool.IDGet()), info.compress,
                 info.dataBlocks);

    if (info.type == CISP_POOL_META || info.type == CISP_POOL_META_CAPTURE_FULL_RES ||
        info.type == CISP_POOL_RAW) {
        const auto [size, stride] = info.planes[0].plain;
        // Otherwise the next start looks at it, when format and configuration are known.
        if (info.type == CISP_POOL_RAW && chDescr.IsBusy() &&
            (stride < camera::raw_row_bytes(chDescr, chDescr.cfgSize.width) ||
             size < std::uint64_t{stride} * chDescr.cfgSize.height))
            return Refuse(chDescr, "frames don't fit such raw buffers");
        PoolConfigure(pool, size, stride);
        return 0;
    }

    if (info.dataBlocks > CBuffer::idTot) return Refuse(chDescr, "too many planes");
    std::size_t size[CBuffer::idTot] = {}, stride[CBuffer::idTot] = {};
    std::size_t alignment[CBuffer::idTot];
    std::ranges::fill(alignment, info.alignment);
    CBufferPool::sCompressBufferConfig compression[CBuffer::idTot] = {};
    for (int i = 0; i < info.dataBlocks; ++i) {
        size[i] = info.planes[i].plain.size;
        stride[i] = info.planes[i].plain.stride;
        if (info.compress == 0) continue;
        const auto it = info.planes[i].compressed;
        PELLUM_MESSAGE(debugLevel_,
                       "i=%d,TMode=%d,HMode=%d,Hdr:Stride=%d,Size=%d,Offset=%d,Data:Size=%d,Offset="
                       "%d,P=%d",
                       i, it.tileMode, it.headerMode, it.headerStride, it.headerSize,
                       it.headerOffset, it.dataSize, it.dataOffset, it.p);
        size[i] = std::size_t{it.dataSize} + it.headerSize + it.headerOffset;
        stride[i] = it.headerStride;
        compression[i] = {{it.tileMode, it.headerMode, it.headerOffset, it.headerStride,
                           it.headerSize, it.dataOffset, it.dataSize, it.p}};
    }
    return info.compress != 0
               ? pool.Configure(info.dataBlocks, size, alignment, stride, compression)
               : pool.Configure(info.dataBlocks, size, alignment, stride);
}

std::uint32_t
CDSControllerBase::BufferPoolInfoGet(const Channel& chDescr,
                                     std::span<sCIspCmdChBufferPoolInfoGet::Pool> pools) const {
    constexpr std::uint32_t flags = 0x100000, segmentation_size = 512000;
    sCICHwInfo hw = {};
    sCICConfigurationGet full = {};
    must(chDescr.hIC->HwInfoGet(chDescr.id, &hw, false));
    if (hw.valid)
        must(chDescr.hIC->ConfigurationGet(chDescr.id, 0, &full, CONTEXT_SWITCH_CONFIG_NONE));
    const std::uint32_t metaData = MetaDataBufferSize(chDescr);

    struct Needs {
        std::size_t size;
        std::uint16_t granularity;
    };
    const auto needs_of = [&](std::size_t pool) -> Needs {
        switch (pool) {
        case CIMAGEFLOW_POOL_ID_META:
        case CIMAGEFLOW_POOL_ID_META_CAPTURE_FULL_RES:
            return {metaData, 1};
        case CIMAGEFLOW_POOL_ID_FD:
            return {hFlow->FDBufferOutputSize(chDescr.id), 1};
        case CIMAGEFLOW_POOL_ID_RAW:
        case CIMAGEFLOW_POOL_ID_RAW_AUX:
            return {wide_stride(chDescr.cfgSize.width) * chDescr.cfgSize.height, 64};
        case CIMAGEFLOW_POOL_ID_FSCL:
            return {wide_stride(full.rawWidth, 8) * full.rawHeight, 64};
        case CIMAGEFLOW_POOL_ID_CAPTURE_FULL_RES_YCC:
        case CIMAGEFLOW_POOL_ID_RENDERED_RAW:
        case CIMAGEFLOW_POOL_ID_CAPTURE_PDC_RAW:
            return {wide_stride(full.rawWidth) * full.rawHeight, 64};
        case CIMAGEFLOW_POOL_ID_CAPTURE_FPC_DATA:
            return {full.fpcBufferSize, 1};
        case CIMAGEFLOW_POOL_ID_AICAM_SEG:
            return {segmentation_size, 1};
        case CIMAGEFLOW_POOL_ID_SPD:
            return {hw.secondaryRawSize, 64};
        case CIMAGEFLOW_POOL_ID_META_DEPTH:
            return {
                arch::round_up(hFlow->GetDepthMetaDataBufferSize(chDescr.id), metaDataAlignment),
                1};
        default:
            return {0, 64};
        }
    };

    std::uint32_t count = 0;
    for (std::uint16_t pool = 0; pool < CISP_POOL_TOT; ++pool) {
        const bool unused =
            pool == CISP_POOL_STAT_PIXELOUTPUT || pool == 10 || pool == 11 || pool == 27;
        if (unused) continue;
        if (count == pools.size()) {
            PELLUM_ERROR(debugLevel_, "Not all the supported pools are reported!\n");
            break;
        }
        const Needs needs = needs_of(pool);
        pools[count++] = {reported_type(pool),
                          static_cast<std::uint16_t>(cisp_pool_id(chDescr.id, pool)),
                          outputAlignment,
                          needs.granularity,
                          static_cast<std::uint32_t>(needs.size),
                          flags};
    }
    return count;
}

std::size_t CDSControllerBase::SpareStreamingBuffers(const Channel& chDescr) {
    constexpr std::uint16_t high_rate = 120 << 8;
    return chDescr.frameRateMax >= high_rate ? 4 : 0;
}

std::size_t CDSControllerBase::LocalStreamingBufferCountGet(const Channel& chDescr,
                                                            bool synchronized) const {
    // A history ends with its stream, unless the host's own jobs need it.
    const std::size_t kept = hTimeMachine->DepthGet(chDescr.id) != 0 ? chDescr.timeMachineDepth : 0;
    return LocalStreamingBufferCountGet(chDescr, synchronized, kept);
}

std::size_t CDSControllerBase::LocalStreamingBufferCountGet(const Channel& chDescr,
                                                            bool synchronized,
                                                            std::size_t kept) const {
    const std::size_t inFlight = !chDescr.sifrEnabled ? 6 : chDescr.sifrMode == 1 ? 4 : 5;
    const std::size_t own = kept + inFlight + SpareStreamingBuffers(chDescr);
    if (!synchronized) return own;
    const std::size_t skip = std::max<std::size_t>(chDescr.minFrameSkipRatio, 1);
    return own + (own + skip - 1) / skip;
}

// --- back to the host, or round again ------------------------------------------------------------

void CDSControllerBase::BufferRecycleStart(Channel& chDescr) {
    if (std::exchange(chDescr.bufferRecycleActive, true)) return;
    if (recycle_mode_of(chDescr) == Manager::RECYCLE_ALL) hFlow->UnbindSink(chDescr.id);
    recycle_mode_apply(*hPoolMan, chDescr);
}

void CDSControllerBase::BufferRecycleStop(Channel& chDescr) {
    const Manager::eRecycleMode mode = recycle_mode_of(chDescr);
    if (mode == Manager::RECYCLE_NONE) return;
    chDescr.bufferRecycleActive = false;
    recycle_mode_apply(*hPoolMan, chDescr);
    if (mode == Manager::RECYCLE_ALL) hFlow->BindSink(chDescr.id);
}

int CDSControllerBase::BufferReturn(Channel& chDescr) {
    constexpr int tries = 6, pause_ticks = 3;
    const bool recycled = chDescr.bufferRecycleActive;
    BufferRecycleStop(chDescr);
    int rc = 0;
    for (std::size_t i = 0; i < CISP_POOL_TOT; ++i) {
        CBufferPoolDynamic* const pool = chDescr.dynPool[i];
        if (pool == nullptr) continue;
        give_back_free_buffers(*pool);
        for (int left = tries; left > 0 && !PoolIsIdle(chDescr, i); --left) {
            pellum::port::sleep(pause_ticks);
            give_back_free_buffers(*pool);
        }
        if (PoolIsIdle(chDescr, i)) continue;
        PELLUM_ERROR(debugLevel_, "ch=%ld, %s Buffer pool %zu not empty (%zu,%ld)\n",
                     static_cast<long>(chDescr.id), NameGet(), i,
                     static_cast<std::size_t>(pool->BufferInPoolGet()),
                     static_cast<long>(hPoolMan->InFlight(pool->IDGet())));
        pool->Info();
        rc = -1;
    }
    if (recycled) BufferRecycleStart(chDescr);
    return rc;
}

void CDSControllerBase::BufferPoolReturn(Channel& chDescr, std::size_t pool) {
    CBufferPoolDynamic& it = *chDescr.dynPool[pool];
    hPoolMan->Recycle(it.IDGet(), Manager::RECYCLE_NONE);
    give_back_free_buffers(it);
    hPoolMan->Recycle(it.IDGet(), recycle_mode_of(chDescr));
}
