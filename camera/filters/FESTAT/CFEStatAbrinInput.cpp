// How a frame is taken, and the engine set up for it.

#include "arch/round_up.h"
#include "camera/common/trace.h"
#include "camera/drivers/FE/CConfigDrv.h"
#include "camera/filters/FESTAT/CFEStatAbrin.h"
#include "camera/records/host/sections.h"
#include "camera/records/pipeline/shading_grid.h"
#include "rtxc/arm.h"

namespace {

// The two halves of engine 0; those of engine 1 follow them.
constexpr unsigned to_preparation = 564, to_measurement = 566;

// What the host can ask of a frame that it sends back.
constexpr std::uint16_t first_pixel_code = 4, last_pixel_code = 12, thumbnail_code = 14,
                        local_histogram_code = 15;

// The semaphore is zeroed as it is read, so a frame signals it once however often this is called.
// ProcessCompletedToNext relies on that: InputProcessNext may already have let the capture go on
// for the same frame. Zero means that nobody waits.
void let_capture_go_on(std::int64_t& semaphore) {
    if (const auto it = static_cast<SEMA>(std::exchange(semaphore, 0))) pellum::port::signal(it);
}

/// The host's section for statistics, moved up to a multiple of 64. Null: there is none, or the
/// record would reach into the next.
void* section_for(const HostBlock& host, std::uint32_t size) {
    // Asking for a single byte finds out where the section starts, or that there is none, before
    // the size is tested.
    const std::span<std::byte> first = host.bytes(CISP_META_DATA_STATS, 1);
    if (first.empty()) return nullptr;
    sCIspMetaDataShared& directory = *host.header();
    // The unsigned negation gives the distance to the next multiple of 64: an address that is 16
    // past one yields 48, and an aligned address yields 0.
    const std::size_t skipped = -reinterpret_cast<std::uintptr_t>(first.data()) % 64;
    const std::size_t offset = first.data() - reinterpret_cast<std::byte*>(&directory);
    // The comparison with offset is strict so that the section's own entry doesn't count. With
    // offset 1000, 24 bytes skipped and a size of 4096, the record ends at 5120, and another
    // section that starts at 5000 is in the way.
    const auto in_the_way = [&](std::uint32_t other) {
        return other > offset && other < offset + skipped + size;
    };
    // The range has to include the skipped bytes, since the record ends that much later than the
    // section's start suggests.
    if (host.bytes(CISP_META_DATA_STATS, skipped + size).data() != first.data() ||
        std::ranges::any_of(directory.offsets, in_the_way))
        return nullptr;
    // The host finds the record through this directory, so the entry has to follow the move. It
    // changes only after the checks have passed; a refusal leaves the directory as it was.
    directory.offsets[CISP_META_DATA_STATS] = static_cast<std::uint32_t>(offset + skipped);
    return first.data() + skipped;
}

} // namespace

// --- the queue -----------------------------------------------------------------------------------

void CFEStatAbrin::BufferProcessor(std::size_t pin, std::size_t count, CBuffer** buffers,
                                   std::size_t size, void* extra) {
    PELLUM_CHECK_TEXT(ASSERT, "0", pin == 0);
    FrameDesc frame;
    for (std::size_t i = 0; i < count; ++i) {
        HeldBuffer held(buffers[i]);
        // Buffers beyond the slots of a frame are wrapped as well, and go out of scope with held
        // at the end of the round.
        if (i < frame.ref.size()) frame.ref[i] = std::move(held);
    }
    // A call with none of these three buffers brings no frame: it is the notice that one is late.
    if (!frame.ref[CIC_BUFFER_RAW] && !frame.ref[CIC_BUFFER_METADATA] && !frame.ref[CIC_BUFFER_LTM])
        return InputLate();
    // Raw or LTM data alone won't do, because the later steps read the metadata without testing
    // for it.
    PELLUM_CHECK(PRE, frame.ref[CIC_BUFFER_METADATA].as<sMetaData>() != nullptr);
    // The smaller size wins: a short block leaves the remaining fields as they were initialised,
    // and a long one is cut off.
    std::memcpy(&frame.info, extra, std::min(size, sizeof(frame.info)));
    // A full queue drops the new frame and keeps the older ones. No event is posted, as there
    // would be nothing more to take.
    if (inputsWaiting_ == inputQueue_.size()) {
        PELLUM_ERROR(debugLevel_, "%s: Buffer reference cannot be put to the queue!\n", NameGet());
        return;
    }
    inputQueue_[inputsWaiting_++] = std::move(frame);
    // The event follows the store, because its handler may take the frame from the queue straight
    // away.
    hFSM.Post(Event::BUFFER);
}

/// The capture filter has given up waiting for this one, which is still waiting for a frame that
/// wasn't armed. The frame that goes ahead now will complete that one; if it doesn't, the second
/// does. What has queued up meanwhile is past, and would keep the filter a frame behind for good.
void CFEStatAbrin::InputLate() {
    hDrv->RegDump();
    InputQueueFlush();
    // The count rises only while a frame is being processed, and FrameBegin sets it back to 0. The
    // first notice makes it 1 and is let pass; the second makes it 2 and forces completion,
    // whatever has been collected.
    if (hFSM.In(State::PROCESSING, State::PROCESSING_NEXT_READY) && ++lateFrames_ > 1)
        hFSM.Post(Event::STAT_COMPLETED);
}

void CFEStatAbrin::InputQueueFlush() {
    // Assigning an empty descriptor drops the references that the slot held, which lowering the
    // count alone wouldn't do. While the filter is stopping, this is also the handler for BUFFER,
    // so new frames are thrown out on arrival.
    while (inputsWaiting_ != 0)
        inputQueue_[--inputsWaiting_] = {};
}

void CFEStatAbrin::InputTake(FrameDesc& frame) {
    PELLUM_CHECK_TEXT(ASSERT, "h->frameDescCurr->pBuff != 0", inputsWaiting_ != 0);
    frame = std::move(inputQueue_[0]);
    // The rest moves up one place to keep the order of arrival. With 3 waiting, slots 1 and 2 go
    // to 0 and 1 and the count becomes 2; with 1 waiting, the range is empty.
    std::move(inputQueue_.begin() + 1, inputQueue_.begin() + inputsWaiting_--, inputQueue_.begin());
}

// --- a frame -------------------------------------------------------------------------------------

void CFEStatAbrin::InputProcess() {
    InputTake(frameDescCurr);
    InputProcessCommon(frameDescCurr);
    ConfigRTDMAs(frameDescCurr.Meta());
    // The completion masks are armed before the capture goes on. Interrupts that came earlier
    // would not be counted, and the frame would wait for them in vain.
    FrameBegin();
    let_capture_go_on(frameDescCurr.info.semaAckReady);
}

void CFEStatAbrin::InputProcessNext() {
    InputTake(frameDescNext);
    // One for the bank that is at work has to wait its turn.
    const FrameDesc& next = frameDescNext;
    // Returning here leaves the record null, and by that ProcessCompletedToNext sees that the
    // frame still has to be set up. Its capture isn't let go on until then either.
    if (HardwareBank(next.Meta().channel, next.info.bank) ==
        HardwareBank(channel_, frameDescCurr.bank))
        return;
    InputProcessCommon(frameDescNext);
    // InputProcessCommon has selected the next frame's bank. The current frame is still at work,
    // so its bank is selected again for whatever accesses the registers meanwhile.
    hDrv->RegisterBankSelect(frameDescCurr.bank);
    let_capture_go_on(frameDescNext.info.semaAckReady);
}

void CFEStatAbrin::ProcessCompletedToNext() {
    // This comes first because it deals with the outgoing frame, which the next line overwrites.
    ProcessCompleted();
    FrameDesc& frame = frameDescCurr = std::exchange(frameDescNext, {});
    // Either the frame had to wait for its bank, or it found no place for its record. In the
    // second case this is another attempt, since a buffer may have come back meanwhile.
    if (frame.record == nullptr) InputProcessCommon(frame);
    // Needed for a frame that was set up ahead, as InputProcessNext switched back to the other
    // bank afterwards.
    hDrv->RegisterBankSelect(frame.bank);
    FrameBegin();
    let_capture_go_on(frame.info.semaAckReady);
}

/// From here on the filter waits for the current frame.
void CFEStatAbrin::FrameBegin() {
    FrameDesc& frame = frameDescCurr;
    ++frameCounter_;
    lateFrames_ = 0;
    collected = 0;
    // A frame without a record has no header either, so nothing is expected of it.
    expected = StatInterruptSelect(frame.header);
    // Signals left over from the last frame would be taken for this one's. The loop includes ALL,
    // which has a signal of its own besides those of the separate kinds.
    for (int kind = 0; kind <= ALL; ++kind)
        pellum::port::clear(signals_[semaFirstKind + kind]);
    passesEnded_ = 0;
    if (frame.record == nullptr) {
        // With no passes and nothing expected, WaitForStats completes the frame immediately.
        frame.passes = 0;
    } else if (frame.FromMemory()) {
        if (!frame.Host().bytes(CISP_META_DATA_DMA).empty())
            hDrv->RawDMADrvGet()->DMAConfigInfoGet(channel_, frame.Host());
        // The route of a frame from memory also programs the raw DMA, which the frame before may
        // still be using, so it is set here and not ahead of time. The source is started only
        // after that.
        RouteSet(frame);
        const eRegisterBank bank = HardwareBank(channel_, frame.bank);
        CConfigDrv::Instance(nullptr)->SourceGo(MemorySource(), bank, bank);
    }
}

void CFEStatAbrin::InputProcessCommon(FrameDesc& frame) {
    TracePoint(KTRACE_EVENT_STATIN);
    sMetaData& meta = frame.Meta();
    const HostBlock host = frame.Host();
    StatsPipe& pipe = *pipe_;
    const bool master = meta.masterCam != 0;
    // The first frame has no predecessor and compares equal to itself. The flag is sticky: going
    // from master to not master sets it, and a further frame that isn't master leaves it set.
    masterChanged_ |= std::exchange(wasMaster_, master).value_or(master) != master;

    // The bank is the one that the frame's own channel starts.
    frame.bank = eRegisterBankSelection{HardwareBank(meta.channel, frame.info.bank) !=
                                        HardwareBank(channel_, 0)};
    // The selection comes before the commands and the pipe's setup, so that what they write goes
    // to this frame's bank.
    hDrv->RegisterBankSelect(frame.bank);
    CommandProcess();
    // In this mode the frame is measured in two passes, and the sizes come from the sensor instead
    // of the buffer's description.
    const bool twoPasses = meta.sifrActive != 0;
    frame.passes = twoPasses ? 2 : 1;
    const u32 width = twoPasses ? meta.sensorWidth : frame.info.width;
    const u32 height = twoPasses ? meta.sensorHeight : frame.info.height;
    const sBTRect& crop = meta.zoom.sensorReadOutCropRect;
    // A crop with no width or no height stands for the whole frame.
    pipe.DecimationProcess(
        meta, crop.width != 0 && crop.height != 0 ? crop : sBTRect{0, 0, width, height},
        frame.bank);
    pipe.WindowsProcess(meta, host);

    const auto scaled = [](u32 size, const festat::Axis& axis) {
        // The ratio has 16 fraction bits: 4000 at a ratio of 32768 gives 2000. The product is
        // formed in 64 bits, as a size of 65536 at full ratio would already overflow 32.
        return static_cast<std::uint16_t>(std::uint64_t{size} * axis.ratio >> 16);
    };
    const std::uint16_t scaledWidth = scaled(width, pipe.x), scaledHeight = scaled(height, pipe.y);
    hDrv->Config(scaledWidth, scaledHeight, eFEFirstPixelType{meta.format.firstPixel}, scaledWidth,
                 scaledHeight);
    // This size is after the pipe's further shift: 2000 with a shift of 1 is passed as 1000.
    hDrv->StatBESrcFrameSizeSet(scaledWidth >> pipe.x.shift, scaledHeight >> pipe.y.shift);

    const auto* const shading = frame.ref[CIC_BUFFER_LSC].as<sLensShadingMeta>();
    if (shading == nullptr && frameCounter_ == 0)
        PELLUM_WARNING(debugLevel_, "lscBuffer is null, bypass LSC in stats pipe\n");
    const uLensShadingConfiguration grid =
        shading != nullptr ? shading->for_whole_lines() : uLensShadingConfiguration{};
    pipe.ShadingProcess(grid);
    TracePoint(KTRACE_EVENT_STATDMA);
    pipe.MetaDataProcess(meta, host, meta.channel != channel_);
    TracePoint(KTRACE_EVENT_STATMETAPROCESS);
    InputProcessPDP(meta, frame.bank, frameCounter_ == 0);
    // The header has to be current before the destination is sought: its total size decides what
    // fits, and OutputPrepare copies it into the record.
    pipe.HeaderUpdate();
    pipe.UpdateHostMetaAFWindow(host);

    DestinationGet(frame);
    // Without a record no output is programmed. The rest of the setup has still been done, and
    // FrameBegin lets the frame end at once.
    if (frame.record != nullptr) {
        OutputPrepare(frame);
        OutputsSet(frame);
        if (!frame.FromMemory()) RouteSet(frame);
    }
    TracePoint(KTRACE_EVENT_STATPROGRAMMED);
}

void CFEStatAbrin::DestinationGet(FrameDesc& frame) {
    const u32 size = pipe_->Header().statBufferSizeTotal;
    void* place = section_for(frame.Host(), size);
    // The host's own section is preferred; the pool is asked only when that can't be used.
    if (place == nullptr && buffPool_[CFESTAT_POOL_STATS] != nullptr) {
        HeldBuffer buffer = HeldBuffer::From(buffPool_[CFESTAT_POOL_STATS]);
        PELLUM_CHECK_TEXT(ASSERT, "pFrameDesc->statsBuffer", static_cast<bool>(buffer));
        // The buffers were sized at the start. A command may have asked for more since.
        if (buffer->Size() >= size) {
            place = buffer->DataPointer();
            // The frame keeps the buffer, since the record lies inside it and the DMA writes there
            // after this method has returned.
            frame.statsBuffer = std::move(buffer);
        } else {
            PELLUM_ERROR(debugLevel_, "%s: the statistics need %u bytes, a buffer has %zu",
                         NameGet(), size, buffer->Size());
        }
    }
    frame.record = static_cast<_FE_3A_Stats_Fiske*>(place);
    if (place == nullptr)
        PELLUM_MESSAGE(debugLevel_, "%s: Output buffer unavailable, input dropped.", NameGet());
}

/// Each record has its own copy of the header: the pipe's may be a frame ahead.
void CFEStatAbrin::OutputPrepare(FrameDesc& frame) {
    // Takes whichever of the two copies the current frame isn't using: slot 1 if that one has slot
    // 0, otherwise slot 0. The current frame's header thus stays intact while the next is
    // prepared.
    _FE_3A_Stats_Fiske& header = headers_[frameDescCurr.header == headers_.data()];
    frame.header = &header;
    *frame.record = header = pipe_->Header();
    // The processor has written the header through its cache, while the statistics behind it come
    // from the DMA.
    WriteBackDataCacheRange(frame.record, sizeof(*frame.record));
    if (!frame.statsBuffer) return;
    // The DMA fills this buffer, so a later write-back of old cache lines would spoil the results.
    // Readers need the lines invalidated instead, if the buffer is cached.
    frame.statsBuffer->WriteBackSet(false);
    frame.statsBuffer->InvalidateSet(frame.statsBuffer->Cached());
}

// --- the way to memory ---------------------------------------------------------------------------

void CFEStatAbrin::OutputsSet(FrameDesc& frame) {
    _FE_3A_Stats_Fiske& record = *frame.record;
    const _FE_3A_Stats_Fiske& header = *frame.header;
    const auto place = [&](const sStatArea& area) -> void* {
        // An area of size 0 is switched off and yields null rather than an address that belongs to
        // its neighbour.
        return area.size != 0 ? record.At<std::byte>(area.offset) : nullptr;
    };
    void *thumbnail = place(header.thumbnail), *localHist = place(header.localHist);

    const sMetaData& meta = frame.Meta();
    const bool reprocessed = meta.format.path == STREAMING_MODE_REPROCESS;
    const auto* const pOutput = frame.Host().section<sCIspMetaDataSharedOutput>();
    u32 pixels = pipe_->pixelOutputSource;
    const HeldBuffer& output = frame.ref[CIC_BUFFER_RAW_REF];
    // The pipe's own choice of pixels doesn't hold for reprocessing; there the host has to ask for
    // them.
    if (reprocessed) pixels = StatsPipe::noPixelOutput;
    if (reprocessed && pOutput != nullptr && pOutput->filled == 1 && output) {
        // Two engines share the host's buffer. What doesn't fit into it stays in the record.
        const auto redirect = [&](void*& address, u32 size) {
            // The frame's own channel writes at the start, the other engine behind it at a
            // multiple of 64. For 1000 bytes that is offset 1024, so the second part needs a
            // buffer of at least 2024. A null address stays null.
            const std::size_t offset = meta.channel == channel_ ? 0 : arch::round_up(size, 64);
            if (address != nullptr && offset + size <= output->Size())
                address = static_cast<std::byte*>(output->DataPointer()) + offset;
        };
        const std::uint16_t code = pOutput->formatCode;
        if (code == thumbnail_code) {
            redirect(thumbnail, header.thumbnail.size);
        } else if (code == local_histogram_code) {
            redirect(localHist, header.localHist.size);
        } else if (code < first_pixel_code || code > last_pixel_code) {
            PELLUM_ERROR(debugLevel_, "%s: the host asks for an output %u", NameGet(), code);
        } else if (meta.channel == channel_) {
            // Codes 4 to 12 become sources 0 to 8. Only the engine of the frame's own channel
            // delivers them, because the pixels start at the beginning of the shared buffer.
            pixels = code - first_pixel_code;
        }
    }
    if (pixels != StatsPipe::noPixelOutput) PixelOutputSet(frame, pixels, reprocessed);

    void *const tiles = record.At<std::byte>(header.tiles.offset), *const misc = place(header.misc);
    PELLUM_MESSAGE(debugLevel_, "%s: output setup to %p (tile=%p, misc=%p)\n", NameGet(),
                   static_cast<void*>(&record), tiles, misc);
    hDrv->StatsDMATransfer(misc, tiles, header.packedEnd, header.tiles.size,
                           header.lrsEnable ? header.lrsHeight : 0,
                           header.lcsEnable ? header.lcsWidth : 0);
    hDrv->TileMiscStatDMAOutputEnable(true);
    hDrv->ThumbnailDMATransfer(thumbnail, header.thumbnail.size);
    hDrv->LocalHistogramDMATransfer(localHist, header.localHist.size);
    const u32 afTiles = u32{header.afTileColumns} * header.afTileRows;
    if (afTiles != 0)
        hDrv->AFTileDMATransfer(record.At<std::byte>(header.afTileOffset),
                                afTiles * sizeof(_AF_Tile_Stat_Elem));
    // Switched off explicitly when there are no tiles, so that an earlier setting doesn't stay in
    // force. StatInterruptSelect waits for the focus tiles under the same condition; if the two
    // differed, a frame could wait for an interrupt that doesn't come.
    hDrv->AFTileDMAOutputEnable(afTiles != 0);
}

/// The engine's own pixels, at a quarter of the size; two responses of the focus filters at half.
void CFEStatAbrin::PixelOutputSet(FrameDesc& frame, u32 source, bool reprocessed) {
    HeldBuffer buffer = frame.ref[reprocessed ? CIC_BUFFER_RAW_REF : CIC_BUFFER_STAT0];
    CBufferPool* const pool = buffPool_[CFESTAT_POOL_RAW];
    if (!buffer) buffer = HeldBuffer::From(pool);
    // Pixels are an extra: without a buffer the frame goes on and delivers its statistics alone.
    if (!buffer) {
        PELLUM_MESSAGE(debugLevel_,
                       pool == nullptr ? "%s: Raw DMA Output buffer pool unavailable."
                                       : "%s: Raw DMA Output buffer unavailable.",
                       NameGet());
        return;
    }
    const auto format = eDMAPixelFormat{DMA_PIXEL_FORMAT_STATS_RGB + source};
    PELLUM_CHECK_TEXT(ASSERT, "0",
                      source <= DMA_PIXEL_FORMAT_STATS_AF_CAM_YF1 - DMA_PIXEL_FORMAT_STATS_RGB);
    const int shift = format == DMA_PIXEL_FORMAT_STATS_AF_BAYER_YF0 ||
                              format == DMA_PIXEL_FORMAT_STATS_AF_BAYER_YF1
                          ? 1
                          : 2;
    // A frame of 4000 by 3000 gives 1000 by 750 pixels, or 2000 by 1500 for the two focus
    // responses.
    const std::uint16_t width = frame.info.width >> shift, height = frame.info.height >> shift;
    // The stride is in bytes and the row in bits, hence the 8: 1000 pixels of 10 bits need a
    // stride of at least 1250.
    if (8 * buffer->Stride() < width * CDMADrv::GetBitsPerPixel(format) ||
        buffer->Stride() * height > buffer->Size()) {
        PELLUM_WARNING(debugLevel_, "%s: the buffer for pixels is too small", NameGet());
        return;
    }
    CDMADrv& dma = *hDrv->OutDMADrvGet();
    dma.Config(width, height, format, eFEPixelPackType{frame.Meta().format.packType},
               DMA_COMPAND_NONE);
    dma.DMAConfig(buffer->DataPointer(), static_cast<std::uint16_t>(buffer->Stride()), 0, 0);
    dma.Enable(true);
    // Keeps the buffer with the frame while the DMA writes; the local reference ends here.
    frame.rawBuffer = std::move(buffer);
}

// --- the way into the engine ---------------------------------------------------------------------

eDataSource CFEStatAbrin::MemorySource() const {
    // Counts on the sources of the engines following each other in the enumeration.
    return eDataSource{DATA_SOURCE_VELMO_SENS0_DMA + static_cast<u32>(mStatId)};
}

void CFEStatAbrin::RouteSet(FrameDesc& frame) {
    constexpr u32 first_memory_input = 4, first_sensor_input = 9, own_first_half = 41;
    const sMetaData& meta = frame.Meta();
    eDataSource source{meta.statInputIndex};
    // A replayed frame comes from a DMA, but through the channel's interface all the same.
    const u32 sensor = source < DATA_SOURCE_VELMO_SENS0_DMA ? u32{source} : meta.format.input;
    // The inputs are numbered like the sensors: the third sensor's source, two after the first,
    // gives input 11. For a frame from memory this is replaced below.
    u32 input = first_sensor_input + sensor - DATA_SOURCE_VELMO_SENS0;
    if (frame.FromMemory()) {
        const HeldBuffer& raw = frame.ref[CIC_BUFFER_RAW];
        const std::uint8_t format = meta.format.pixelFormat;
        CDMADrv& dma = *hDrv->RawDMADrvGet();
        // The 16-bit format needs a translation; the other codes are passed on with the same
        // value.
        dma.Config(frame.info.width, frame.info.height,
                   format == FE_PIXEL_FORMAT_RAW16 ? DMA_PIXEL_FORMAT_RAW16
                                                   : eDMAPixelFormat{format},
                   eFEPixelPackType{meta.format.packType}, DMA_COMPAND_NONE);
        dma.DMAConfig(raw->DataPointer(), static_cast<std::uint16_t>(raw->Stride()), 0, 0);
        dma.Enable(true);
        source = MemorySource();
        input = first_memory_input + mStatId;
    }
    CConfigDrv& isp = *CConfigDrv::Instance(nullptr);
    const eDataDestination first{to_preparation + mStatId}, second{to_measurement + mStatId};
    isp.DataDestinationConfig(source, first, HardwareBank(channel_, frame.bank));
    isp.DataDestinationConfig(source, second, HardwareBank(channel_, frame.bank));
    isp.InSel(eInSel{input}, first);
    // The second half is fed by the first half of the same engine, not by the source: input 41 for
    // engine 0 and 42 for engine 1.
    isp.InSel(eInSel{own_first_half + mStatId}, second);
}
