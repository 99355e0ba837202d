// Recorded frames in the sensor's place. Each enters the sensor interface through its input DMA and
// goes through the machine "IC" like any other; its recorded block becomes its record.
//
// After the last frame, and after one that can't be read, the machine rests in FRAMEDONE until the
// host asks for another replay or stops the channel.

#include "camera/filters/IC/core/common.h"

#include "camera/filters/IC/algorithms/recorded_block.h"

#include <cmath>
#include <cstdio>

namespace {

constexpr ic::u32 replay_metadata_tag = 0x52504D, replay_raw_tag = 0x525052; // "RPM", "RPR"

sCaptureFormat replayed_format(sCaptureFormat format, const sCIspMetaDataSharedInput& input,
                               ic::u16 version) {
    constexpr ic::u16 first_with_companding = 2330;
    format.pixelFormat = static_cast<ic::u8>(input.pixelFormat);
    format.packType = input.packType & 0xF;
    format.compressed = input.compressed != 0;
    format.compandType = version >= first_with_companding ? input.compandType & 0xF : 0;
    return format;
}

/// Into compressed memory only the interface can write.
bool copies_rows(const ic::Replay& replay, const sCaptureFormat& channel) {
    return !replay.noCopy && !channel.compressed;
}

bool has_free_buffer(const CBufferPool* pool) {
    return pool != nullptr && pool->BufferInPoolGet() > 0;
}

} // namespace

// --- the host's orders ---------------------------------------------------------------------------

void CImageCaptureAbrin::CmdReplay(const char* input, std::size_t frames, bool loop,
                                   eReplayInputOption option, const char* metadata, CBuffer* raw,
                                   CBuffer* hostMetaData) {
    const bool rests = hFSM.In(State::FRAMEDONE);
    if (!rests && (currSetting != nullptr || !IsStopped()))
        return CAMERA_REFUSE("%s: a replay can't begin while frames flow", NameGet());
    if (option != REPLAY_INPUT_NUMBERED_FILES && frames != 1)
        return CAMERA_REFUSE("replay.numFrames == 1");
    if (option == REPLAY_INPUT_BUFFERS) {
        if (raw == nullptr) return CAMERA_REFUSE("replay.pInputRawBuffer != 0");
        if (hostMetaData == nullptr) return CAMERA_REFUSE("replay.pInputHostMetaBuffer != 0");
    }
    if (rests && frames == 0) return CAMERA_REFUSE("%s: a replay of no frames", NameGet());

    const u32 recoveryMask = options.recoveryMask;
    ic::Replay last; // which stays ordered when this one is refused
    if (!rests) last = std::move(replay);
    if (!IsReplaying()) replay.recoveryMask = recoveryMask;
    options.recoveryMask = frames != 0 ? 0 : replay.recoveryMask;
    std::snprintf(replay.rawName, sizeof(replay.rawName), "%s", input);
    std::snprintf(replay.metaDataName, sizeof(replay.metaDataName), "%s", metadata ? metadata : "");
    replay.numFrames = frames;
    replay.frameIndex = 0;
    replay.skipped = 0;
    replay.loop = loop;
    replay.kind = option;
    const bool lent = option == REPLAY_INPUT_BUFFERS;
    replay.pInputRawBuffer = HeldBuffer::Share(lent ? raw : nullptr);
    replay.pInputHostMetaBuffer = HeldBuffer::Share(lent ? hostMetaData : nullptr);

    constexpr std::size_t switches = 16;
    constexpr u32 no_interface = 1 << 2;
    if (rests) {
        // The command that wakes the camera would have to wait for the film, which waits for it.
        if (!loop && StreamingMode() != STREAMING_MODE_STANDBY) Hold(ic::Awaited::replay);
        hFSM.Post(Event::NEXT);
    } else if (u32 word = 0; IsReplaying() &&
                             CEnvironment::instance->BootArg(switches, &word) == 0 &&
                             word & no_interface) {
        if (ReplayReadInputRawFormat()) return;
        replay = std::move(last);
        options.recoveryMask = recoveryMask;
        CAMERA_REFUSE("%s: the replay has no format", NameGet());
    }
}

void CImageCaptureAbrin::ReplayStart() {
    if (!hFSM.In(State::IDLE)) return; // from standby, where frames have gone on
    PELLUM_MESSAGE(debugLevel_, "%s: Replay started ", NameGet());
    replay.frameTime = replay.frameIndex = 0;
    hFSM.Post(Event::RVSYNC);
    hFSM.Post(Event::STREAMING_STARTED);
}

/// A frame that is under way is let finish: its DMA reads the replay's memory.
void CImageCaptureAbrin::ReplayStop() {
    hFSM.Post(Event::RVSYNC);
    hFSM.Post(Event::FVSYNC);
    if (hFSM.In(State::STOPPING)) hFSM.Post(Event::REPLAY_STOP);
}

/// When the channel has stopped. Its next start is with the sensor again.
void CImageCaptureAbrin::ReplayEnd() {
    if (!IsReplaying()) return;
    ReplayInputEnable(false);
    CConfigDrv& isp = *CConfigDrv::Instance(nullptr);
    isp.DataDestinationConfig(ReplaySource(), DATA_DST_NONE, REGISTER_BANK_0);
    isp.SourceGo(ReplaySource(), Bank(), Bank());
    isp.InSel(eInSel{static_cast<u32>(sifIndex)}, InterfaceDestination());
    port::stop_timer(pReplayTimer);
    replay.waits = false;
    ReplayRelease();
    replay.numFrames = 0;
    options.recoveryMask = replay.recoveryMask;
    frameDoneTimeoutFrames = usualTimeoutFrames;
    config.lastIndex = ic::none32; // the sensor hasn't heard of its configuration
}

void CImageCaptureAbrin::ReplayRelease() {
    replay.frameIndex = replay.numFrames;
    replay.pInputHostMetaData = {};
    replay.pInputRawData = {};
    replay.pInputHostMetaBuffer.Release();
    replay.pInputRawBuffer.Release();
    Answer(ic::Awaited::replay);
}

// --- reading -------------------------------------------------------------------------------------

/// Reads the first `size` bytes of the current frame's file; 0 means all. False: it hasn't so many.
bool CImageCaptureAbrin::ReplayFileRead(ic::SharedBlock& block, bool raw, std::size_t size) {
    CRPCClient* const pRpc = CRPCClient::instance;
    PELLUM_CHECK(PRE, pRpc != NULL, return false);
    const char* const extension = raw ? "raw" : "meta";
    sCIspCmdBackChannelDbgRPCFileInfo file = {};
    const int length =
        replay.kind == REPLAY_INPUT_NAMED_FILES
            ? std::snprintf(file.name, sizeof(file.name), "%s",
                            raw ? replay.rawName : replay.metaDataName)
        : replay.numFrames == 1 || (raw && replay.singleRaw)
            ? std::snprintf(file.name, sizeof(file.name), "%s.%s", replay.rawName, extension)
            : std::snprintf(file.name, sizeof(file.name), "%s-%zu.%s", replay.rawName,
                            static_cast<std::size_t>(replay.frameIndex), extension);
    file.nameLen = static_cast<u32>(length);
    const bool found =
        file.nameLen < sizeof(file.name) && pRpc->FileInfo(&file) == 0 && file.info.size != 0;
    if (size == 0 && found) size = file.info.size;
    if (found && size <= file.info.size &&
        block.Resize(size, raw ? replay_raw_tag : replay_metadata_tag) &&
        pRpc->FileRead(file.name, file.nameLen, block.data(), size, 0) == 0)
        return true;
    file.name[sizeof(file.name) - 1] = '\0';
    PELLUM_ERROR(debugLevel_, "%s: Read %s (%p size %zu) failed!", NameGet(), file.name,
                 static_cast<void*>(block.data()), size);
    return false;
}

bool CImageCaptureAbrin::ReplayReadMetaDataFile() {
    return replay.kind == REPLAY_INPUT_BUFFERS ||
           ReplayFileRead(replay.pInputHostMetaData, false, 0);
}

/// The host can write to the block at any time: from here on the copy of its input section counts.
bool CImageCaptureAbrin::ReplayReadInputRawFormat() {
    if (!ReplayReadMetaDataFile()) return false;
    const HostBlock block = replay.Block();
    const auto* const pInput = block.section<sCIspMetaDataSharedInput>();
    if (pInput == nullptr) {
        PELLUM_ERROR(debugLevel_, "%s: %s", NameGet(), "pInput != 0");
        return false;
    }
    reprocess.input = *pInput;
    replay.format = replayed_format(config.format, reprocess.input, block.header()->version);
    return true;
}

/// Answers why the frame can't be replayed, or null.
const char* CImageCaptureAbrin::ReplayFrameLoad() {
    if (!ReplayReadInputRawFormat()) return "it has no metadata";
    const sCIspMetaDataSharedInput& input = reprocess.input;
    if (input.configIndex >= hSensor->TotalConfigsGet() || input.size.width != config.sensorWidth ||
        input.size.height != config.sensorHeight)
        return "it is of another configuration";
    if (const char* const fault = RecordedFormatCheck(replay.format.pixelFormat)) return fault;
    const std::size_t size = std::size_t{input.size.height} * input.rawStride;
    if (!ic::holds_frame(nullptr, input.rawStride, size, input, replay.format.pixelFormat))
        return "its rows don't hold its pixels";
    if (replay.kind != REPLAY_INPUT_BUFFERS)
        return ReplayFileRead(replay.pInputRawData, true, size) ? nullptr : "it has no pixels";
    return ic::holds_frame(replay.Raw(), input.rawStride, replay.pInputRawBuffer->Size(), input,
                           replay.format.pixelFormat)
               ? nullptr
               : "its buffer doesn't hold it";
}

// --- a frame -------------------------------------------------------------------------------------

/// False: there is no frame now. No recorded frame is lost for want of a buffer: it waits.
bool CImageCaptureAbrin::ReplayFrameMetaInputSetup() {
    if (!pHostMetaDataBuf ||
        !(has_free_buffer(buffPool_[CIC_POOL_RAW]) || has_free_buffer(buffPool_[CIC_POOL_RAW_1])))
        return false;
    PELLUM_MESSAGE(debugLevel_, "%s: Replay frame (#%zu)  [%d, %d]", NameGet(),
                   static_cast<std::size_t>(replay.frameIndex), config.sensorWidth,
                   config.sensorHeight);
    if (const char* const fault = ReplayFrameLoad()) {
        ReplayFail(fault);
        return false;
    }
    ReplayHostMetaDataConvert(replay.Block(), *currSetting);
    replay.format.firstPixel = currSetting->format.firstPixel;
    if (copies_rows(replay, config.format)) currSetting->format = replay.format;
    currSetting->inputPixelFormat = currSetting->format.pixelFormat;
    return true;
}

void CImageCaptureAbrin::ReplayFail(const char* why) {
    PELLUM_ERROR(debugLevel_, "%s: the replay ends at frame %zu: %s", NameGet(),
                 static_cast<std::size_t>(replay.frameIndex), why);
    if (awaited == ic::Awaited::replay) {
        awaited = ic::Awaited::nothing;
        CmdAbandon();
    }
    ReplayRelease();
}

void CImageCaptureAbrin::ReplayHostMetaDataConvert(const HostBlock& block, sMetaData& meta) {
    const sCIspMetaDataShared& header = *block.header();
    if (header.version != CISP_META_DATA_VERSION)
        PELLUM_WARNING(debugLevel_, "Metadata version not matching, input(%d), current(%d).",
                       header.version, CISP_META_DATA_VERSION);
    PELLUM_MESSAGE(debugLevel_, "%s: Hostmeta #%d, ts %lld", NameGet(), header.frameCount,
                   static_cast<long long>(header.timestamp.value()));
    RecordedSettingsRestore(block, meta);
    // The block has the time of all rows.
    meta.readoutTime = static_cast<u32>(
        ic::quotient(u64{meta.readoutTime} * zoom.sensorReadOutCropRect.height, meta.sensorHeight));
    meta.hr.gain = reprocess.input.hrGain;
    ic::replayed_settings_restore(block, meta);
    meta.ae.sifrShutter = ExposureOf(meta.ae.sifrTimeUs);
    currentFrameRate = std::max<u32>(meta.frameRate, 1);
    const float lines =
        256e6f / static_cast<float>(currentFrameRate) / hSensor->MicrosecondPerHLineGet();
    meta.ae.vFrameSize =
        std::max<u32>(SensorConfig().frameLength, arch::saturate<u32>(std::ceil(lines)));
}

/// The interface writes what the copy has written, less the crop; the copy serves a firmware whose
/// interface's output nobody has set up.
bool CImageCaptureAbrin::ReplayRowsCopy() {
    const sCIspMetaDataSharedInput& input = reprocess.input;
    const std::size_t outStride = pCapturedFrame->Stride();
    if (input.size.height * outStride > pCapturedFrame->Size() ||
        !ic::holds_frame(nullptr, outStride, pCapturedFrame->Size(), input,
                         replay.format.pixelFormat))
        return false;
    auto* const to = static_cast<std::byte*>(pCapturedFrame->DataPointer());
    for (std::size_t y = 0; y < input.size.height; ++y)
        std::memcpy(to + y * outStride, replay.Raw() + y * input.rawStride,
                    std::min<std::size_t>(input.rawStride, outStride));
    pCapturedFrame->WriteBack();
    hDMAOut->ConfigFormat(*ic::dma_format(replay.format.pixelFormat),
                          eFEPixelPackType{replay.format.packType},
                          eDMACompandExpandType{replay.format.compandType});
    return true;
}

void CImageCaptureAbrin::ReplayFrameRawInputSetup() {
    sMetaData& meta = *currSetting;
    if (pCapturedFrame && copies_rows(replay, config.format) && !ReplayRowsCopy()) {
        RawDMADisable();
        pCapturedFrame.Release();
        return ReplayFail("(pInput->rawHeight * outStride) <= pCapturedFrame->Size()");
    }
    replay.frameTime += ic::quotient(u64{IspTimestampFrequency()} * 256, currentFrameRate);
    FrameStartStamp(replay.frameTime);
    FrameEndStamp();
    meta.timestamp = replay.frameTime;

    const sCIspMetaDataSharedInput& input = reprocess.input;
    hDMAIn->Config(input.size.width, input.size.height, *ic::dma_format(replay.format.pixelFormat),
                   eFEPixelPackType{replay.format.packType},
                   eDMACompandExpandType{replay.format.compandType});
    hDMAIn->DMAConfig(replay.Raw(), input.rawStride, 0, 0);
    hDMAIn->PixelScaleOffsetConfig(0, 0, false);
    // Rows that the interface left out of the film aren't there to be left out again.
    const sBTRect& crop = config.inputCrop;
    const int above = std::max(crop.y - input.sensorReadOutCropRect.y, 0);
    hSif->Crop(static_cast<u16>(crop.x), static_cast<u16>(above),
               static_cast<u16>(crop.x + crop.width),
               static_cast<u16>(above + RawHeightGet(crop.height)));
    meta.statInputIndex = ReplaySource();
    replay.ready = true;
    if (++replay.frameIndex == replay.numFrames && replay.loop) replay.frameIndex = 0;
}

/// The frame is fed in after the recorded blanking, or as the host has chosen. A timer waits for
/// that: other cameras' frames need the filter's task meanwhile.
bool CImageCaptureAbrin::ReplayFrameTrigger() {
    if (!std::exchange(replay.ready, false)) {
        ReplayFrameSkip();
        return true;
    }
    replay.skipped = 0;
    const u32 frameLength = currSetting->ae.vFrameSize;
    const auto blanking = arch::saturate<u32>(
        hSensor->MicrosecondPerHLineGet() *
        static_cast<float>(frameLength - std::min<u32>(frameLength, config.sensorHeight)));
    constexpr u32 longest = 1000; // the recorded rate is the host's word
    const u32 rate = replay.fixedFrameRate;
    const bool isRate = rate > 1 && rate <= 1000; // a manual control sets the top bit and the last
    const u32 gap = std::min(isRate ? 1000 / rate : blanking / 1000, longest);
    PELLUM_MESSAGE(debugLevel_, "%s: ReplayFrameTrigger with vblank %d us @%f ", NameGet(),
                   blanking, ic::seconds(IspTimeCodeGet()));
    replay.waits = true;
    port::start_timer(pReplayTimer, std::max(gap, 1u), 0, semaArray[ic::replaySema]);
    return true;
}

void CImageCaptureAbrin::ReplayFrameFeed() {
    if (!std::exchange(replay.waits, false)) return;
    port::stop_timer(pReplayTimer);
    constexpr u32 first_memory_input = 4;
    CConfigDrv& isp = *CConfigDrv::Instance(nullptr);
    ReplayInputEnable(true);
    isp.InSel(eInSel{first_memory_input + ReplayGetDMAInputIndex()}, InterfaceDestination());
    isp.DataDestinationConfig(ReplaySource(), InterfaceDestination(), REGISTER_BANK_0);
    isp.SourceGo(ReplaySource(), Bank(), Bank());
    isp.DataDestinationConfig(ReplaySource(), DATA_DST_NONE, REGISTER_BANK_0); // for the next frame
    clock.armTime = IspTimeCodeGet();
    ic::profile("\tSIFGO");

    port::stop_timer(pFrameDoneTimer);
    hFSM.Post(Event::RVSYNC); // which fills the host's block
    ic::checkpoints_copy(replay.Block(), HostBlock(pHostMetaDataBuf.get()), debugLevel_);
}

/// The frame is read as fast as the memory gives it, and the bus has to know for so long.
void CImageCaptureAbrin::ReplayInputEnable(bool on) {
    constexpr u8 most = 127;
    CConfigDrv& isp = *CConfigDrv::Instance(nullptr);
    isp.SispBWROverride(on, on ? most : 0, on, on ? most : 0);
    isp.SispLTROverride(on, most, on, most);
    hDMAIn->Enable(on);
}

/// No interrupt ends a frame that hasn't been fed in; a timer does, and commands get their turn.
/// While a sender waits for the film's end they get none, not even a stop: a host that lends no
/// more buffers would never have its camera back.
void CImageCaptureAbrin::ReplayFrameSkip() {
    constexpr u32 pause_ms = 5, longest_ms = 4000;
    if (awaited == ic::Awaited::replay && ++replay.skipped > longest_ms / pause_ms)
        ReplayFail("no buffer comes for it");
    port::start_timer(pReplayTimer, pause_ms, 0, semaArray[ic::frameDoneSema]);
}

/// False: it was the last.
bool CImageCaptureAbrin::ReplayFrameDone() {
    ReplayInputEnable(false);
    if (replay.frameIndex < replay.numFrames) return true;
    ReplayRelease();
    FSMCmdProcessor();
    return false;
}
