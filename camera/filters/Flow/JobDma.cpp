/*
 * Points DMA channels at the buffers of one job and routes its sources to their destinations.
 * JobDma::Prepare() claims a DMA manager, then walks the job's blocks: a path that is asked for
 * finds its buffer in the job or takes it from a pool, describes a transfer and programs it into a
 * channel. The first required buffer that is absent or doesn't fit ends the walk and is returned,
 * with managers and buffers still held for the caller to give back. The masks in dmaEnInfo say
 * which paths are wanted, and served_ collects those dealt with, so that the two can be compared
 * at the end.
 */
#include "camera/filters/Flow/JobDma.h"

#include "camera/IspEngine/Fiske/CIspEngineClientFiske.h"
#include "camera/IspEngine/driver/ImageRegisters.h"
#include "camera/IspEngine/registers/blocks/noise.h"
#include "camera/IspEngine/registers/blocks/raw_scaler.h"
#include "camera/filters/Flow/flow_pins.h"
#include "pellum/objects/CLogger.h"

#include <cstring>

namespace flow {

namespace {

constexpr eDataSource multi_scale_source{34};
constexpr std::uint32_t aux_scaler = 585;
// Luma and chroma alternate from here: 168 is the luma of decimator A, 169 its chroma, 170 the
// luma of B. AddLevel() indexes its names by the distance from this channel.
constexpr int first_decimator = 168;

/// The scalers' pictures don't depend on the colour block's own, and no picture on its raw copy.
bool has_picture_without(const Job& job, Buffer buffer) {
    // For all other buffers the answer is false, and a failure there ends Prepare().
    return buffer == OUT_CLRPROC ? static_cast<bool>(job.buf[OUT_STREAM0])
                                 : buffer == OUT_PRE_SCALE0 && job.Picture() != nullptr;
}

} // namespace

// A null pool gives an empty holder, just as a pool without a buffer does, so callers need only
// test the result.
HeldBuffer take_buffer(CBufferPool* pool) {
    HeldBuffer buffer(pool != nullptr ? pool->Get(0) : nullptr);
    // A buffer has one payload for all its planes.
    if (buffer && buffer->Planes().size() == 1) buffer->PayloadSet(buffer->Size());
    return buffer;
}

// WaitOrDrop() takes the outputs away from a job that has to wait, so it will need those it holds
// from this pool again. With one held and a second missing, the count announced is 1 + 1 = 2.
HeldBuffer take_or_await(CBufferPool* pool, const Job& job, const Channel& channel) {
    HeldBuffer buffer = take_buffer(pool);
    const auto is_of_pool = [&](const HeldBuffer& it) { return it && it->Owner() == pool; };
    if (!buffer && pool != nullptr)
        pool->Announce(std::size_t(1 + std::ranges::count_if(job.buf, is_of_pool)),
                       channel.buffersSema);
    return buffer;
}

std::optional<Buffer> JobDma::Prepare() {
    // Part 0 comes first, because programming a channel or adding a destination goes through a
    // part's source and manager.
    AddPart(0, job_.dataSource);
    // Nothing is undone on an early return: WaitOrDrop() calls LeaveEngine() to switch the
    // channels off and free the managers, and then empties the outputs.
    for (const Block* const block : blocks_of(job_))
        if (block->when(job_))
            if (const std::optional missing = Run(*block)) return missing;
    if (makes_pyramid(job_)) PreparePyramid();

    // A job never runs without a path that its masks ask for.
    for (std::size_t group = 0; group < checks_.size(); ++group) {
        // A group has no check if none of its blocks ran to the end with one, for example when
        // face detection was left out for want of a map.
        if (checks_[group] == nullptr) continue;
        // The text of a check begins with the name of its mask, so the log prints it up to the
        // first space.
        const auto mask_name = static_cast<int>(std::strcspn(checks_[group], " "));
        PELLUM_FLOW(level_.traces, " %.*s:%#x,%#x", mask_name, checks_[group],
                    job_.dmaEnInfo[group], served_[group]);
        PELLUM_CHECK_TEXT(ASSERT, checks_[group], served_[group] == job_.dmaEnInfo[group]);
    }
    if (job_.bCTFRestart && job_.Runs(FLOW_DST_NOI)) {
        const auto image = ImageRegisters::At(channel_.pClient->ReqImage(job_.ispConfigId),
                                              isp::noise::temporal::bypass.offset);
        // The register is read first so that its other bits stay as they were.
        image.WriteReg(0, image.ReadReg(0) | isp::noise::temporal::bypass(true).bits);
    }
    return {};
}

void JobDma::AddPart(std::size_t index, eDataSource source) {
    // PrepareIspEngJob() starts a job only with two managers free, which is enough for both parts.
    // The busy mark stays until the job gives the manager back.
    DmaManager* const pDmaMgrInfo = std::ranges::find(channel_.dmaMgr, false, &DmaManager::busy);
    PELLUM_CHECK_TEXT(ASSERT, "pDmaMgrInfo", pDmaMgrInfo != channel_.dmaMgr.end());
    pDmaMgrInfo->busy = true;
    job_.part[index] = {source, pDmaMgrInfo, false};
    // Issue() takes a count of two as a pair and starts both parts under one lock, so part 1 must
    // be added after part 0.
    job_.parts = index + 1;
    // The source starts without destinations; AddDestination() then names those of this job.
    channel_.pClient->DataDestinationConfig(source, DATA_DST_NONE, job_.ispConfigId);
}

void JobDma::AddDestination(Block::Part part, std::uint32_t destination) {
    // If this is still false after Prepare(), PrepareDma() takes the job out of the engine instead
    // of starting it.
    hasDestination_ = true;
    channel_.pClient->DataDestinationConfig(PartOf(part).source, eDataDestination{destination},
                                            job_.ispConfigId);
}

std::optional<Buffer> JobDma::Run(const Block& block) {
    if (block.group == FLOWFISKE_DMA_GROUP_RSM && block.part == Block::SECOND) {
        PELLUM_CHECK_TEXT(ASSERT, "pInFrameExtra->bMsMbnrEn", job_.frame.bMsMbnrEn);
        AddPart(1, multi_scale_source);
    }
    for (const Path& path : block.paths) {
        // A path without a bit gets an empty mask, which passes the next test whatever the group
        // asks for. Only its own condition can then leave it out.
        const std::uint32_t mask = path.bit != no_bit ? bit(path.bit) : 0;
        if ((job_.dmaEnInfo[block.group] & mask) != mask) continue;
        if (path.when != nullptr && !path.when(job_)) continue;
        const Buffer buffer = path.buffer(job_);
        if (!Run(block, path, buffer)) {
            if (!has_picture_without(job_, buffer)) return buffer;
            LeaveOut(block, buffer);
        }
        // An optional map may be absent although Run() succeeded. Returning here skips the block's
        // destinations and its check, so the missing bits don't trip the assertion in Prepare().
        if (buffer == OUT_FD_MAP && !job_.buf[buffer]) {
            PELLUM_FLOW(level_.traces, " no FDMap buf available, disable FD");
            LeaveOut(block, buffer);
            return {};
        }
        // A path that was left out counts as served too, otherwise the comparison in Prepare()
        // would fail for a job that can go on.
        served_[block.group] |= mask;
    }
    for (const std::uint16_t destination : block.destinations)
        AddDestination(block.part, destination);
    if (block.check != nullptr) checks_[block.group] = block.check;
    return {};
}

/// Some of the block's channels may point at the buffer already.
void JobDma::LeaveOut(const Block& block, Buffer buffer) const {
    // The channels go off before the buffer is released, so that none still points at it.
    for (const Path& path : block.paths)
        if (path.buffer(job_) == buffer) ChannelOf(block, path.channel(job_)).Enable(false);
    job_.buf[buffer].Release();
}

/// False: the job can't run like this.
bool JobDma::Run(const Block& block, const Path& path, Buffer buffer) {
    HeldBuffer& held = job_.buf[buffer];
    const SideOutput* const side = side_output(buffer);
    const bool is_optional = side != nullptr && side->missing != nullptr;
    // A buffer already held is kept, so several paths can write planes of the same one. An
    // optional output is taken without an announcement, since the job goes on without it.
    if (side != nullptr && !held) {
        CBufferPool* const pool = pools_[side->pool(job_)];
        held = is_optional ? take_buffer(pool) : take_or_await(pool, job_, channel_);
    }

    if (held || buffer == OUT_CLRPROC) {
        // OUT_CLRPROC is asked for its transfer even when no buffer is held. No transfer means
        // that there is nothing to program, and counts as success.
        const std::optional transfer = path.describe(job_);
        if (!transfer ||
            Program(block, path.name, path.channel(job_), buffer, path.plane, *transfer))
            return true;
        // A required buffer that doesn't fit stays in the job: WaitOrDrop() tells by it that
        // waiting won't help, and drops the frame.
        if (is_optional) held.Release();
    } else if (buffer == IN_FRAME) {
        PELLUM_ERROR(level_.errors, "No Input buffer provided,frame=%d!", job_.frame.frameCount);
    } else if (side == nullptr) {
        PELLUM_ERROR(level_.errors, "ch=%d frame=%d: no buffer for %s", channel_.chId,
                     job_.frame.frameCount, path.name);
    }
    // An empty text marks an output that is optional but not worth a line in the log.
    if (is_optional && *side->missing != '\0')
        PELLUM_ERROR(level_.errors, "%s ch=%d frame=%d\n", side->missing, channel_.chId,
                     job_.frame.frameCount);
    return is_optional;
}

CISPLogicalDMA& JobDma::ChannelOf(const Block& block, int channel) const {
    CISPLogicalDMAManagerFiske& manager = *PartOf(block.part).dma->pDmaManager;
    if (block.group == FLOWFISKE_DMA_GROUP_FD_PROC) return *manager.GetFDDma(channel);
    return *manager.GetDma(channel, false);
}

bool JobDma::Program(const Block& block, const char* name, int channel, Buffer buffer,
                     std::size_t plane, Transfer transfer) const {
    CISPLogicalDMAManagerFiske& manager = *PartOf(block.part).dma->pDmaManager;
    const CBuffer& memory = *job_.buf[buffer].get();
    // The raw copy carries the scaler's zero bias, so the offset is read from the registers of
    // this job's configuration. The transfer is a copy, and the caller's stays unchanged.
    if (buffer == OUT_PRE_SCALE0)
        transfer.sampleOffset = static_cast<std::uint16_t>(
            get(ImageRegisters::At(channel_.pClient->ReqImage(job_.ispConfigId),
                                   isp::raw_scaler::bases[0]),
                isp::raw_scaler::zero_bias));
    const CISPLogicalDMA* dma = nullptr;
    if (block.group == FLOWFISKE_DMA_GROUP_FD_PROC) {
        CISPLogicalDMA* const it = manager.GetFDDma(channel);
        program_bytes(*it, memory, plane, transfer);
        dma = it;
    } else {
        CISPLogicalDMAFiske* const it = manager.GetDma(channel, false);
        program(*it, memory, plane, transfer);
        dma = it;
    }
    // A host that lends no memory for the Bayer block's side output doesn't want it.
    if (buffer != OUT_BAYER_RAW || memory.Size() != 0) Log(name, channel, *dma);
    if (dma->enabled && transfer.ringBytes != 0)
        PELLUM_FLOW(level_.traces, " %s:numBlocks=%d", name, transfer.RingBlocks());
    if (dma->enabled && transfer.compressed) LogCompression(memory, plane);
    // The channel being enabled is the result: if it is off after programming, the memory didn't
    // fit.
    return dma->enabled;
}

/// A line of the log has 128 characters.
void JobDma::Log(const char* name, int channel, const CISPLogicalDMA& it) const {
    if (it.enabled)
        PELLUM_FLOW(level_.traces,
                    " %s: dmaId=%d, baseAddr=%#lx, Stride=%d x %d y %d w=%d h=%d size=%d format=%d",
                    name, channel, it.addr, it.stride, it.offsetX, it.offsetY, it.width, it.height,
                    it.size, it.pixelFormat);
    else
        PELLUM_ERROR(level_.errors, " %s doesn't fit: Stride=%d x %d y %d w=%d h=%d size=%d fmt=%d",
                     name, it.stride, it.offsetX, it.offsetY, it.width, it.height, it.size,
                     it.pixelFormat);
}

void JobDma::LogCompression(const CBuffer& memory, std::size_t plane) const {
    // The words are bound by position, so these names must keep the order of the configuration.
    const auto [tileMode, headerMode, headerOffset, headerStride, headerSize, dataOffset, dataSize,
                prediction] = memory.Owner()->CompressConfigGet(plane).words;
    const char* const name = plane == 0 ? "luma" : "chroma";
    PELLUM_FLOW(level_.traces, " %s:TileHdr:size=%ld,stride=%ld,mode=%ld,pred=%ld,offset=%ld", name,
                headerSize, headerStride, headerMode, prediction, headerOffset);
    PELLUM_FLOW(level_.traces, " %s:TileData:mode=%ld, offset=%ld, bufSize=%ld", name, tileMode,
                dataOffset, dataSize);
}

// --- the pyramid ---------------------------------------------------------------------------------

/// Each level has a plane of its own. The auxiliary scaler makes the first, unless it is busy with
/// a stream; the decimators A to D make the others. A level that can't be made is left out. In a
/// pyramid's own step that scaler is free, whichever stream it reads.
void JobDma::PreparePyramid() {
    constexpr int aux_luma = 166, decimators = 4;
    const sFlowBasePyramidConfig& config = job_.pyramidConfig;
    const bool all_decimated = config.numberOfPyrLevels == pyramid_levels(job_);
    const bool from_aux_stream = job_.pplMode != FLOW_PPL_MODE_YUV_REPLAY &&
                                 !job_.IsPyramidStep() && pyramid_source(job_) != OUT_CLRPROC &&
                                 pyramid_source_config(job_).scalerId == VFLOWFISKE_AUX_SCL;
    // Each decimator channel has its own bit, counted from the first luma level: channel 170 is
    // tested at first_luma_level_bit + 2.
    const auto wanted = [&](int channel) {
        const int number = first_luma_level_bit + channel - first_decimator;
        return (job_.dmaEnInfo[FLOWFISKE_DMA_GROUP_BES] & bit(number)) != 0;
    };
    PELLUM_FLOW(level_.traces, " ch=%d,job=%#x,pyramidIn:w=%d,h=%d, msMode=%d", channel_.chId,
                job_.ispJobId, config.inWidth, config.inHeight, job_.msMode);
    // This destination is added before any buffer is taken, so the job has one even if no level
    // can be made.
    AddDestination(Block::SECOND, aux_scaler);

    CBufferPool* const pool = pools_[VFLOWFISKE_BUFFER_POOL_AUXSCL_PYR_Y];
    job_.buf[OUT_PYR_Y] = take_buffer(pool);
    if (!job_.buf[OUT_PYR_Y])
        PELLUM_ERROR(level_.errors, " No pyramid buf available for Kesto/VIO. Kesto %d/%d",
                     channel_.chId, job_.frame.frameCount);
    // Only levels that are asked for advance the count. If the auxiliary scaler makes none, the
    // first wanted decimator writes level 0.
    std::size_t level = 0;
    if (!from_aux_stream || (!all_decimated && config.bChromaPyrEn))
        AddLevel(aux_luma, OUT_PYR_Y, level++);
    for (int channel = first_decimator; channel < first_decimator + 2 * decimators; channel += 2)
        if (wanted(channel)) AddLevel(channel, OUT_PYR_Y, level++);

    if (!config.bChromaPyrEn) return;
    job_.buf[OUT_PYR_UV] = take_buffer(pools_[VFLOWFISKE_BUFFER_POOL_AUXSCL_PYR_UV]);
    // Chroma starts at level 1. It comes from channel 169, or from 168 + 3 = 171 if the decimators
    // make all levels, because A then belongs to level 0.
    level = 1;
    for (int channel = first_decimator + (all_decimated ? 3 : 1);
         channel < first_decimator + 2 * decimators; channel += 2)
        if (wanted(channel)) AddLevel(channel, OUT_PYR_UV, level++);
}

void JobDma::AddLevel(int channel, Buffer buffer, std::size_t level) const {
    static constexpr Block pyramid = {nullptr, FLOWFISKE_DMA_GROUP_BES, Block::SECOND, {}};
    static constexpr const char* names[] = {"PYRLumaA", "PYRChromaA", "PYRLumaB", "PYRChromaB",
                                            "PYRLumaC", "PYRChromaC", "PYRLumaD", "PYRChromaD"};
    const sFlowBasePyramidConfig& config = job_.pyramidConfig;
    // The level is also the plane's index, so it is bounded by the planes a buffer can have as
    // well as by the configuration.
    if (!job_.buf[buffer] ||
        level >= std::min<std::size_t>(config.numberOfPyrLevels, CBuffer::idTot))
        return;
    const auto halved = [&](unsigned int size) {
        // Divides by two to the power of level + 1 and rounds up: 1081 gives 1082 >> 1 = 541 at
        // level 0 and 1084 >> 2 = 271 at level 1.
        return static_cast<std::uint16_t>((size + (2u << level) - 1) >> (level + 1));
    };
    // The result is ignored, so a level that doesn't fit is logged and the job goes on.
    Program(pyramid, channel < first_decimator ? "AuxSclDstLuma" : names[channel - first_decimator],
            channel, buffer, level,
            {{0, 0, halved(config.inWidth), halved(config.inHeight)},
             component_format(config.dmaFmt),
             config.packType});
}

} // namespace flow
