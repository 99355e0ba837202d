// When the pools that were created empty get their memory, and when they lose it.

#include "arch/tag.h"
#include "camera/imageflow/CImageFlowFiske.h"
#include "camera/imageflow/pools.h"
#include "camera/imageflow/wires.h"
#include "camera/records/statistics/statistics.h"

using namespace imageflow;

namespace {

// The tables say of which kind a pool is.
CBufferPoolStatic& as_static(CBufferPool* pool) {
    // The cast isn't checked at run time. A pool of the other kind would be used as something it
    // isn't, so each caller has to match the kind with which the pool was created.
    PELLUM_CHECK(PRE, pool != 0);
    return *static_cast<CBufferPoolStatic*>(pool);
}
CBufferPoolDiscrete& as_discrete(CBufferPool* pool) {
    PELLUM_CHECK(PRE, pool != 0);
    return *static_cast<CBufferPoolDiscrete*>(pool);
}

/// What a host can add to the statistics of a stream: the finest grid of tiles, and the local
/// histograms with their eight blocks by six.
constexpr std::size_t statistics_growth =
    16 * 16 * sizeof(_TILE_Stat_Elem) + 8 * 6 * 64 * sizeof(std::uint16_t);

// These two pins serve twice in AllocateBufForSifr(): to find the channel's own pool, and as the
// pin that is bound to that pool or to the shared one.
constexpr Pin thumbnail_pool = pool(FILTER_IC, CIC_POOL_NON_IMAGE);
constexpr Pin hue_map_pool = pool(FILTER_TIMEMACHINE, CTIMEMACHINE_POOL_HUEMAP);

} // namespace

bool CImageFlowFiske::Provide(eImageFlowBuffPool index, const MemorySource& source,
                              std::size_t count, const Planes& planes) {
    return CommonGet().memory[index].Provide(as_static(CommonGet().buffPools[index]), source, count,
                                             planes);
}

/// The host may refuse memory. What asks for it fails then, and the camera goes on.
int CImageFlowFiske::Granted(std::size_t ch, bool ok, const char* buffers) const {
    // Callers whose memory belongs to no single channel pass 0, so the channel in the message
    // means nothing for depth and face maps.
    if (ok) return 0;
    PELLUM_ERROR(debugLevel_, "ch=%ld: there is no memory for %s", ch, buffers);
    return -1;
}

// --- from a channel's start to its stop ----------------------------------------------------------

int CImageFlowFiske::StreamBuffersMalloc(std::size_t ch) {
    // Joined with | and not ||, so that each request is made and each refusal logged even when
    // another one fails. The results are 0 or -1, and 0 | -1 is -1, so one refusal is enough to
    // fail the start. C++ doesn't fix the order of these calls, so none may depend on another.
    const int rc = FocusPixelBufferMalloc(ch, icFPCBuffers_, &sCICConfigurationGet::fpcBufferSize,
                                          shared(arch::tag("FPC")), "focus pixels") |
                   FocusPixelBufferMalloc(ch, icAFEBuffers_, &sCICConfigurationGet::afeBufferSize,
                                          shared(arch::tag("AFE")), "focus statistics") |
                   StatsBufferMalloc(ch) | HITHBufferMalloc(ch);
    // The partner's statistics filter works for this channel then, and needs buffers even if the
    // partner itself doesn't stream.
    return Fiske(ch).bUseDualStatPipe ? rc | StatsBufferMalloc(Partner(ch)) : rc;
}

void CImageFlowFiske::StreamBuffersFree(std::size_t ch) {
    sImageFlowChDescrFiske& fiske = Fiske(ch);
    fiske.hithOutputBuffer.Free();
    fiske.hithOutputBufferStill.Free();
    fiske.statsOutputBuffer.Free();
    // The partner's buffers may have been provided only for this channel. If the partner streams,
    // it still needs them and frees them when it stops.
    if (fiske.bUseDualStatPipe && !Channel(Partner(ch)).bStreaming)
        Fiske(Partner(ch)).statsOutputBuffer.Free();
    // The focus buffers serve all channels, so they go only when no started channel is left.
    if (chStartedCount_ != 0) return;
    icFPCBuffers_.memory.Free();
    icAFEBuffers_.memory.Free();
}

int CImageFlowFiske::StatsBufferMalloc(std::size_t ch) {
    CBufferPool* const buffers = graph_.Pool(ch, statistics_pool);
    if (buffers == nullptr) return 0; // a partner that isn't set up
    sCFEStatConfig config = {};
    const int rc = AlgoCtrlFEStatGet(ch)->ConfigGet(&config);
    PELLUM_CHECK(ASSERT, rc == 0);
    PoolMemory& memory = Fiske(ch).statsOutputBuffer;
    // The growth is added at once, so that a host that later asks for finer tiles or for local
    // histograms finds room. The histograms alone take 8 * 6 * 64 * 2 = 6144 bytes of it.
    const std::size_t size = config.size + statistics_growth;
    // Buffers that are large enough stay untouched. That matters when the partner is asked to
    // provide on behalf of this channel while it streams already.
    if (size <= memory.PlanesGet().size[0]) return 0;
    const bool ok = memory.Provide(as_static(buffers), shared(arch::tag("STAT")),
                                   statistics_buffers, one_plane(size, config.alignment));
    return Granted(ch, ok, "statistics");
}

int CImageFlowFiske::HITHBufferMalloc(std::size_t ch) {
    sImageFlowChDescrFiske& fiske = Fiske(ch);
    std::uint32_t size = 0;
    const int rc = backEnd_.hNoiClrProc->HITHBufferSizeGet(ch, &size);
    PELLUM_CHECK(ASSERT, rc == 0);
    // A size of 0 always ends here, so a channel that needs no such buffers gets none. Only the
    // video buffers are compared; those for stills are asked for with the same size in the same
    // call.
    if (size <= fiske.hithOutputBuffer.PlanesGet().size[0]) return 0;
    const auto provide = [&](PoolMemory& memory, eImageFlowFilter flow) {
        CBufferPool* const buffers = graph_.Pool(ch, pool(flow, VFLOWFISKE_BUFFER_POOL_HITH));
        return memory.Provide(as_static(buffers), {}, hith_buffers, one_plane(size));
    };
    // Without a still flow only the video pool is filled. If the video buffers are refused, those
    // for stills aren't asked for any more, and the refusal is logged once.
    const bool ok =
        provide(fiske.hithOutputBuffer, FILTER_VIDEOFLOW) &&
        (backEnd_.mpStillFlow == nullptr || provide(fiske.hithOutputBufferStill, FILTER_STILLFLOW));
    return Granted(ch, ok, "highlights");
}

/// The first channel that needs the buffers makes them large enough for any that is set up. One
/// that comes later may need larger ones; the others do without meanwhile.
int CImageFlowFiske::FocusPixelBufferMalloc(std::size_t ch, SharedPool& shared,
                                            std::uint64_t sCICConfigurationGet::*size,
                                            const MemorySource& source, const char* name) {
    // Gives the size that the configuration at this index asks for, read through the member
    // pointer, or 0 if the capture filter has none for the channel. A 0 never raises the maximum
    // taken below.
    const auto size_of = [&](std::size_t channel, std::uint32_t index) {
        sCICConfigurationGet config = {};
        const int rc =
            ICGet(channel)->ConfigurationGet(channel, index, &config, CONTEXT_SWITCH_CONFIG_NONE);
        return rc == 0 ? config.*size : 0; // a channel without a sensor has no configuration
    };
    std::uint32_t current = 0;
    const int rc = ICGet(ch)->ConfigurationCurrentGet(ch, &current);
    PELLUM_CHECK(ASSERT, rc == 0);
    std::uint64_t largest = size_of(ch, current);
    // Decides by the configuration in use. With buffers of 4000 bytes, a need of 3000 returns
    // here, while a need of 5000 goes on to look at the other channels.
    if (largest <= shared.memory.PlanesGet().size[0]) return 0;
    // Starts from what this channel needs now and compares configuration 0 of each channel, so the
    // result is never below the channel's own need.
    for (std::size_t channel = 0; channel < chTot_; ++channel)
        largest = std::max(largest, size_of(channel, 0));
    const Planes planes = one_plane(largest);
    PELLUM_TRACE(debugLevel_, " CImageFlowFiske, mallocSize=%ld",
                 PoolMemory::BytesFor(focus_pixel_buffers, planes));
    // Remembered for the case that the larger buffers are refused: the pool then goes back to the
    // size that the streaming channels rely on.
    const Planes before = shared.memory.PlanesGet();
    const auto provide = [&](const Planes& wanted) {
        return shared.memory.Provide(as_static(shared.pool), source, focus_pixel_buffers, wanted);
    };
    const bool ok = provide(planes);
    if (!ok) provide(before); // for those that stream
    // Reports the first attempt. Getting the old buffers back doesn't turn the refusal into a
    // success, since they are too small for this channel.
    return Granted(ch, ok, name);
}

// --- raw frames ----------------------------------------------------------------------------------

void CImageFlowFiske::LocalRawPoolSelect(std::size_t ch, eLocalRawPool pool) {
    Fiske(ch).localRawPool = pool;
}

// Gives the capture filter raw frames for previews or for stills, from the channel's own pool or
// from the one it shares. LocalRawPoolSelect() has to be called before if the shared one is
// wanted.
int CImageFlowFiske::ImageCaptureLocalRawOutEnable(std::size_t ch, std::size_t stride,
                                                   std::size_t width, std::size_t height,
                                                   std::size_t count, bool compressed, bool still) {
    sImageFlowChDescrFiske& fiske = Fiske(ch);
    const Planes planes = raw_planes(stride, width, height, compressed);
    const Pin pin = pool(FILTER_IC, still ? CIC_POOL_RAW_SIFR : CIC_POOL_RAW_1);
    const auto allocate = [&](PoolMemory& memory, CBufferPool* buffers, std::uint32_t tag) {
        PELLUM_MESSAGE(debugLevel_, "ch=%ld,mallocSize=%ld,count=%ld,poolSel=%d,bCmp=%d", ch,
                       PoolMemory::BytesFor(1, planes), count, fiske.localRawPool, compressed);
        const bool ok =
            memory.Provide(as_discrete(buffers), shared(tag, CACHE_MODE_PACKED), count, planes);
        // The host may grant some frames and refuse the rest. Freeing them leaves the memory
        // either complete or empty, and the tests of common.memory below count on that.
        if (!ok) memory.Free();
        return Granted(ch, ok, "raw frames");
    };

    if (fiske.localRawPool != RAW_POOL_COMMON) {
        // Stills have a limit of their own, separate from the one for preview frames.
        PELLUM_CHECK_TEXT(PRE, "count <= CImageFlow::rawBuffers",
                          count <= (still ? still_raw_buffers : rawBuffers));
        if (allocate(still ? fiske.icStillRawBufferOut : fiske.icRawBufferOut, graph_.Pool(ch, pin),
                     arch::tag("SRAW")) != 0)
            return -1;
        // Done for each stream, because an earlier one may have left the pin on the common pool.
        // It comes after the memory, so a refusal leaves the binding as it was.
        graph_.Bind(ch, pin, ch, pin);
        return 0;
    }
    // Several channels draw from the common pool, so with MAX_CH_PER_COMMON_RAW_POOL at 3 it may
    // hold three times what a single channel may have.
    PELLUM_CHECK(PRE, count <= CImageFlow::rawBuffers * MAX_CH_PER_COMMON_RAW_POOL);
    SharedPool& common = commonRaw_[still];
    // The first channel allocates with its own frame layout. The next one finds the memory there
    // and only has to fit in.
    if (!common.memory && allocate(common.memory, common.pool, arch::tag("LRAW")) != 0) return -1;
    // The partner may stream already, with frames of another size or without compression.
    const Planes& provided = common.memory.PlanesGet();
    // Size, stride and side band each have to fit on their own: a frame with fewer bytes but a
    // longer stride is turned away, too. The buffers aren't made anew, because the partner may be
    // using them.
    if (common.memory &&
        (planes.size[0] > provided.size[0] || planes.stride[0] > provided.stride[0] ||
         planes.side_band > provided.side_band)) {
        PELLUM_ERROR(debugLevel_, "ch=%ld: raw frames don't fit those of its partner", ch);
        return -1;
    }
    // Its history may have been shorter.
    if (!still && ImageCaptureLocalRawOutExtend(ch, count) != 0) return -1;
    // Binds the pin to the pool itself and not to the channel's own, as the path above does.
    graph_.Bind(ch, pin, common.pool);
    return 0;
}

int CImageFlowFiske::ImageCaptureLocalRawOutExtend(std::size_t ch, std::size_t count) {
    sImageFlowChDescrFiske& fiske = Fiske(ch);
    const bool common = fiske.localRawPool == RAW_POOL_COMMON;
    // Only the frames for previews can be extended; those for stills keep the count they were
    // enabled with.
    PoolMemory& memory = common ? commonRaw_[false].memory : fiske.icRawBufferOut;
    // Neither case is an error, so -1 from this method means that more frames were needed and
    // couldn't be had.
    if (!memory || count <= memory.Count()) return 0;
    CBufferPool* const buffers =
        common ? commonRaw_[false].pool : graph_.Pool(ch, pool(FILTER_IC, CIC_POOL_RAW_1));
    // A count above the limit ends like a refusal by the host, with a message and -1. The new
    // frames take over the layout of those that are there. A refusal frees nothing, unlike when
    // the frames are enabled, because the old ones may be in use.
    const bool ok = count <= rawBuffers * (common ? MAX_CH_PER_COMMON_RAW_POOL : 1) &&
                    memory.Provide(as_discrete(buffers), {}, count, memory.PlanesGet());
    return Granted(ch, ok, "more raw frames");
}

/// The channel's next stream may do without them, and has no share in its partner's then.
int CImageFlowFiske::ImageCaptureLocalRawOutDisable(std::size_t ch) {
    sImageFlowChDescrFiske& fiske = Fiske(ch);
    // Resets the choice and acts on the old one. A second call therefore takes this branch and
    // doesn't touch the common frames.
    if (std::exchange(fiske.localRawPool, RAW_POOL_OWN) != RAW_POOL_COMMON) {
        fiske.icRawBufferOut.Free();
        fiske.icStillRawBufferOut.Free();
        return 0;
    }
    // The common frames stay as long as another streaming channel has chosen them. The channel
    // itself is left out, so its own bStreaming may still be set when this is called.
    for (std::size_t other = 0; other < chTot_; ++other)
        if (other != ch && Fiske(other).localRawPool == RAW_POOL_COMMON &&
            Channel(other).bStreaming)
            return 0;
    for (SharedPool& common : commonRaw_)
        common.memory.Free();
    return 0;
}

// --- thumbnails and hue maps ---------------------------------------------------------------------

void CImageFlowFiske::ThumbnailBufCountSet(std::size_t, std::size_t count) {
    CommonGet().thumbnailBufCount = count;
}

// Thumbnails and hue maps go through the same steps, each deciding for itself between shared and
// own buffers. A channel can thus end up with shared ones of one kind and its own of the other.
int CImageFlowFiske::AllocateBufForSifr(std::size_t ch, std::size_t width, std::size_t height) {
    Common& common = CommonGet();
    const auto provide = [&](Pin pin, PoolMemory& own, eImageFlowBuffPool index, std::uint32_t tag,
                             std::size_t count, const Planes& planes) {
        // The partner may stream already, with smaller ones.
        const PoolMemory& shares = common.memory[index];
        // Shared buffers are taken if there are none yet, in which case they get this channel's
        // size, or if those that exist can hold its planes. Smaller ones aren't replaced; the
        // channel gets its own instead.
        if (Channel(ch).bCommonHRBuffer && (!shares || shares.PlanesGet().hold(planes))) {
            // A refusal ends the attempt here, without a try for buffers of the channel's own.
            if (!shares && !Provide(index, shared(tag), count, planes)) return false;
            // The pin moves to the shared pool. The other path binds it back to the channel's own,
            // so each stream sets the binding anew.
            graph_.Bind(ch, pin, common.buffPools[index]);
        } else {
            // Two cameras may share more than one has room for.
            if (!own.Provide(as_static(graph_.Pool(ch, pin)), shared(tag),
                             std::min<std::size_t>(count, own_thumbnails), planes))
                return false;
            graph_.Bind(ch, pin, ch, pin);
        }
        return true;
    };
    // Limits what ThumbnailBufCountSet() has asked for to common_thumbnails. The number of hue
    // maps follows from the limited count, and a channel's own buffers are held to own_thumbnails
    // on top of that.
    const std::size_t count = std::min<std::size_t>(common.thumbnailBufCount, common_thumbnails);
    // The hue maps are asked for only once the thumbnails have been provided. One message covers
    // both.
    const bool ok = provide(thumbnail_pool, Fiske(ch).thumbnailBuffer, BUFFPOOL_THUMBNAIL,
                            arch::tag("HRTN"), count, thumbnail_planes(width, height)) &&
                    provide(hue_map_pool, Fiske(ch).hueMapBuffer, BUFFPOOL_HUEMAP,
                            arch::tag("HRHM"), hue_map_count(count), hue_map_planes(width, height));
    return Granted(ch, ok, "thumbnails and hue maps");
}

void CImageFlowFiske::ReleaseBufForSifr(std::size_t ch) {
    Fiske(ch).thumbnailBuffer.Free();
    Fiske(ch).hueMapBuffer.Free();
    // The channel's own buffers are gone by now. The shared ones stay if any other channel that
    // shares them is streaming; ch itself isn't looked at.
    for (std::size_t other = 0; other < chTot_; ++other)
        if (other != ch && Channel(other).bCommonHRBuffer && Channel(other).bStreaming) return;
    CommonGet().memory[BUFFPOOL_THUMBNAIL].Free();
    CommonGet().memory[BUFFPOOL_HUEMAP].Free();
}

// --- the temporal filter -------------------------------------------------------------------------

void* CImageFlowFiske::CTFBufferMalloc(std::size_t ch, std::size_t size, std::size_t stride) {
    // Each reference frame has two planes of the same size and stride: a size of 1000 makes two
    // planes of 1000 bytes each.
    const Planes planes = Planes{}.add(size, stride).add(size, stride);
    PELLUM_TRACE(debugLevel_, " bufferSize,=%ld,mallocSize=%ld", size,
                 PoolMemory::BytesFor(1, planes));
    PoolMemory& memory = Fiske(ch).ctfRefBuffer;
    CBufferPool* const buffers =
        graph_.Pool(ch, pool(FILTER_VIDEOFLOW, VFLOWFISKE_BUFFER_POOL_CTF));
    // Frees a partly granted set, so that the caller gets either all reference frames or null.
    if (!memory.Provide(as_discrete(buffers), shared(arch::tag("TFRE")), reference_frames, planes))
        memory.Free();
    return memory ? memory.LastBlock() : nullptr;
}

int CImageFlowFiske::CTFBufferFree(std::size_t ch) {
    Fiske(ch).ctfRefBuffer.Free();
    return 0;
}

// --- on request, until the last channel that asked has stopped -----------------------------------

/// Adds the buffers that are missing. Those that are there say how large they are.
int CImageFlowFiske::ProvideOrLog(eImageFlowBuffPool index, const MemorySource& source,
                                  std::size_t count, const Planes& planes, const char* name) {
    PoolMemory& memory = CommonGet().memory[index];
    // Once a buffer exists, its planes are used and the argument is ignored, so that one pool
    // never mixes sizes. A set that a refusal cut short is completed later: if 5 are wanted and 2
    // are there, the next call adds 3.
    const Planes chosen = memory ? memory.PlanesGet() : planes;
    if (memory.Provide(as_discrete(CommonGet().buffPools[index]), source, count, chosen)) return 0;
    // The number of buffers present is also the index, counted from 0, of the one that couldn't be
    // had.
    PELLUM_ERROR(debugLevel_, "Shared Malloc failed for %s buf: mallocSize=%ld, %dth buffer", name,
                 PoolMemory::BytesFor(1, chosen), static_cast<int>(memory.Count()));
    return -1;
}

// The buffers are made for the largest image, so that they serve whoever asks next.
int CImageFlowFiske::RequestMBNRBuffers(std::size_t ch, std::size_t imgWidth,
                                        std::size_t imgHeight) {
    PELLUM_CHECK(PRE, ch < chTot_);
    // Buffers are made for exactly this limit, so a larger image can't be served. It is turned
    // away before the channel's bit is set and leaves nothing to release.
    if (imgWidth > MAX_MBNR_IMG_WIDTH || imgHeight > MAX_MBNR_IMG_HEIGHT) {
        PELLUM_ERROR(debugLevel_, "ch=%ld: no buffers for the noise of %ldx%ld", ch, imgWidth,
                     imgHeight);
        return -1;
    }
    const Common& common = CommonGet();
    // The bit stays set even if memory is refused further down. ReleaseNoiseBuffers() then clears
    // it and frees whatever part was granted.
    mbnrBufReqdBitMask_ |= std::uint64_t{1} << ch;
    // The high pool is filled last and only after the low one succeeded, so a full count here
    // means that both are complete.
    if (common.memory[FISKEBUFFPOOL_SBS_HIGH].Count() == side_by_side_buffers) return 0;

    // Always asks for the largest image and not for the one requested; only the number of levels
    // varies.
    const auto config_for = [&](std::uint32_t levels) {
        sMsMbnrM$ConfigInfo config = {};
        backEnd_.mpAlgoControl->MsMBNRM$ConfigGet(ch, MAX_MBNR_IMG_WIDTH, MAX_MBNR_IMG_HEIGHT,
                                                  levels, &config);
        return config;
    };
    // The high-pass lines are most with all levels, the low-pass lines with the fewest.
    const sMsMbnrM$ConfigInfo deep = config_for(5), shallow = config_for(2);
    Planes low, high;
    // The low buffers hold the low-pass lines together with level 0 of the high-pass lines. The
    // remaining high-pass levels go into the high buffers.
    low.add_lines(shallow.msSbsLP$Lines, shallow.msSbsLP$LineSize);
    low.add_lines(deep.sbsHP$Lines[0], deep.sbsHP$LineSize[0]);
    // Starts at 1 because level 0 is already in the low buffers, and includes idTot, so it adds
    // lines idTot times.
    for (std::size_t level = 1; level <= CBuffer::idTot; ++level)
        high.add_lines(deep.sbsHP$Lines[level], deep.sbsHP$LineSize[level]);

    PELLUM_TRACE(debugLevel_, " ch=%ld, imgW=%ld, imgH=%ld, Size(MsSBSLP + SBSHP)=%ld", ch,
                 imgWidth, imgHeight, PoolMemory::BytesFor(1, low));
    if (ProvideOrLog(FISKEBUFFPOOL_SBS_LOW, shared(arch::tag("LOWB")), side_by_side_buffers, low,
                     "SBSLow") != 0)
        return -1;
    PELLUM_TRACE(debugLevel_, " ch=%ld, imgW=%ld, imgH=%ld, SBSHighSize=%ld", ch, imgWidth,
                 imgHeight, PoolMemory::BytesFor(1, high));
    return ProvideOrLog(FISKEBUFFPOOL_SBS_HIGH, shared(arch::tag("HIGB")), side_by_side_buffers,
                        high, "SBSHigh");
}

int CImageFlowFiske::RequestAuxsclPYRBuffers(std::size_t ch, std::size_t imgWidth,
                                             std::size_t imgHeight, bool uv,
                                             std::uint32_t numberOfLevels, int format, bool) {
    PELLUM_CHECK(PRE, ch < chTot_);
    PELLUM_TRACE(debugLevel_, " ch=%ld, imgW=%ld, imgH=%ld", ch, imgWidth, imgHeight);
    // Only finds out whether the format is known, so that an unknown one gets a message of its
    // own. Whether the image and the levels are possible is decided by pyramid_planes() next.
    if (!pyramid_line_bytes(format, 0)) {
        PELLUM_ERROR(debugLevel_, " unexpected format=%d", format);
        return -1;
    }
    const std::optional<Pyramid> pyramid =
        pyramid_planes(imgWidth, imgHeight, numberOfLevels, format);
    if (!pyramid) {
        PELLUM_ERROR(debugLevel_, "ch=%ld: no buffers for a pyramid of %ldx%ld with %u levels", ch,
                     imgWidth, imgHeight, numberOfLevels);
        return -1;
    }
    // Set only once format and size have been accepted, so a request that can't be met leaves no
    // bit behind. If memory is refused afterwards, the bit stays until ReleasePyramidBuffers().
    pyramidBufReqdBitMask_ |= std::uint64_t{1} << ch;
    // Serves the trace only: the number of buffers present is the index of the first one still to
    // be made.
    const auto first_missing = [&](eImageFlowBuffPool index) {
        return static_cast<int>(CommonGet().memory[index].Count());
    };
    PELLUM_TRACE(debugLevel_, " [%d]ch=%ld, imgW=%ld, imgH=%ld, PryYSize=%ld",
                 first_missing(FISKEBUFFPOOL_AUXSCL_PYR_Y), ch, imgWidth, imgHeight,
                 PoolMemory::BytesFor(1, pyramid->luma));
    const int rc = ProvideOrLog(FISKEBUFFPOOL_AUXSCL_PYR_Y, shared(arch::tag("PYRY")),
                                pyramid_buffers, pyramid->luma, "AuxsclPyrY");
    // The chroma buffers are asked for only when the luma ones are complete and the caller wants
    // them.
    if (rc != 0 || !uv) return rc;
    PELLUM_TRACE(debugLevel_, " [%d]ch=%ld, imgW=%ld, imgH=%ld, PryUVSize=%ld",
                 first_missing(FISKEBUFFPOOL_AUXSCL_PYR_UV), ch, imgWidth, imgHeight,
                 PoolMemory::BytesFor(1, pyramid->chroma));
    return ProvideOrLog(FISKEBUFFPOOL_AUXSCL_PYR_UV, shared(arch::tag("PYRU")), pyramid_buffers,
                        pyramid->chroma, "AuxsclPyrUV");
}

void CImageFlowFiske::ReleaseNoiseBuffers(std::uint64_t channels) {
    // Clears the bits first and then looks at what is left. If channels 0 and 2 have asked, the
    // mask is 5: releasing channel 0 leaves 4 and keeps the memory, and releasing channel 2 leaves
    // 0 and frees it.
    if ((mbnrBufReqdBitMask_ &= ~channels) != 0) return;
    for (const eImageFlowBuffPool index : {FISKEBUFFPOOL_SBS_LOW, FISKEBUFFPOOL_SBS_HIGH})
        CommonGet().memory[index].Free();
}

void CImageFlowFiske::ReleasePyramidBuffers(std::uint64_t channels) {
    // Works like the release above but with a mask of its own, so that a channel can give up its
    // pyramids and keep its noise buffers. Luma and chroma go together, whether or not chroma was
    // asked for.
    if ((pyramidBufReqdBitMask_ &= ~channels) != 0) return;
    for (const eImageFlowBuffPool index : {FISKEBUFFPOOL_AUXSCL_PYR_Y, FISKEBUFFPOOL_AUXSCL_PYR_UV})
        CommonGet().memory[index].Free();
}

/// Those of a start that was refused. Noise reduction has had its own before, and stays on.
void CImageFlowFiske::ChannelBuffersReturn(std::size_t ch) {
    ReleasePyramidBuffers(std::uint64_t{1} << ch);
    ReleaseBufForSifr(ch);
    ImageCaptureLocalRawOutDisable(ch);
}

std::size_t CImageFlowFiske::PreviewOutputStrideGet(std::size_t ch, ePreviewScaler scaler) const {
    // The pool slots of the scalers aren't consecutive: PREVIEW_SCALER_YCC has the value 2 but
    // uses slot 3.
    constexpr std::size_t slots[] = {0, 1, 3};
    PELLUM_CHECK_TEXT(ASSERT, "0", scaler < std::size(slots));
    const CBufferPool* const buffpool = graph_.Pool(ch, pool(FILTER_VIDEOFLOW, slots[scaler]));
    PELLUM_CHECK(PRE, buffpool);
    return buffpool->StrideGet();
}

// --- depth and faces -----------------------------------------------------------------------------

int CImageFlowFiske::AllocatePDEBuffers() {
    // This memory is kept in Common and not with a channel, so Common has to exist before the
    // call.
    const bool ok =
        Provide(FISKEBUFFPOOL_PDE, shared(arch::tag("PDE")), depth_buffers, depth_planes());
    return Granted(0, ok, "depth");
}

// The memory is that of five maps of the largest kind; the buffers use less of it.
int CImageFlowFiske::AllocateFDMapPool() {
    constexpr std::size_t map_size = 1054624;
    // Without a pool there is nothing to fill. The answer is 0, so FDEnable() goes on and counts
    // the channel.
    if (fdMap.pool == nullptr) return 0;
    MemorySource source = shared(arch::tag("FD--"));
    source.cached = true;
    // Two sizes are at work here. This one says how many bytes the maps of qhfdSize take and goes
    // into the container given to the pool, while the memory itself is requested with map_size.
    const std::size_t fdMapPoolSize =
        PoolMemory::BytesFor(face_maps, one_plane(qhfdSize, fdAlignment));
    const bool ok = fdMap.memory.Provide(as_static(fdMap.pool), source, face_maps,
                                         one_plane(map_size, fdAlignment),
                                         CBufferPool::ContainerGet(fdMapPoolSize, 1));
    PELLUM_TRACE(debugLevel_, " FDMapAllocated");
    return Granted(0, ok, "face maps");
}

void CImageFlowFiske::FreeFDMapPool() {
    // FDDisable() lowers the count before it calls this, so a count above 0 means that some
    // channel still uses the maps. The pool itself stays, and the next FDEnable() can fill it
    // again.
    PELLUM_CHECK(PRE, fdActiveCnt == 0);
    fdMap.memory.Free();
}
