// What other filters send to the capture filter.

#include "camera/filters/IC/core/common.h"

#include "camera/drivers/LensCtrlDrv/motion_sample.h"
#include "camera/records/exposure/capture_messages.h"
#include "camera/records/pipeline/shading_grid.h"

// Takes what arrives on the input pins: buffers come through BufferProcessor, short messages of a
// few words through DataProcessor, and both choose by the pin. Exposure and focus results are
// passed on at once, whether or not there is a current setting. White balance, shading and LTM
// buffers are taken only while currSetting exists, and are kept in members until a newer one
// replaces them. Commands for the projector and the bursts share the exposure pin as messages,
// whose first word holds both a kind and a value.
void CImageCaptureAbrin::BufferProcessor(std::size_t pin, std::size_t buffers, CBuffer** ref,
                                         std::size_t, void*) {
    // A case that keeps a buffer moves it out of here. The others end with this array, whichever
    // return is taken.
    std::array<HeldBuffer, PELLUMMSG_REF_MAX> held;
    for (std::size_t i = 0; i < buffers; ++i)
        held[i] = HeldBuffer(ref[i]);
    HeldBuffer& first = held[0];
    // What is kept for the frames goes back at the stop: nothing may come after that.
    const bool capturing = currSetting != nullptr;

    switch (pin) {
    case CIC_INPUT_AE:
        PELLUM_CHECK(ASSERT, buffers == 1);
        if (const auto* const result = first.as<sAEMetaDataExt>()) AeControl(*result);
        return;
    case CIC_INPUT_AF:
        PELLUM_CHECK(ASSERT, buffers == 1);
        if (const auto* const result = first.as<sAFMetaData>()) AfControl(*result);
        // Posted even if the buffer held no focus result, so that an active flash sequence hears
        // of the update either way.
        return hFSMFlash.PostIfActive(ic::FlashEvent::STROBE_AF_UPDATED);
    case CIC_INPUT_AWB:
        PELLUM_CHECK(ASSERT, buffers >= 2);
        if (const auto* const result = first.as<sAWBMetaData>(); result != nullptr && capturing)
            AwbControl(*result);
        if (!held[1] || !capturing) return;
        // One that is still here has not been taken by a frame; the newest wins.
        if (awbBuffer) PELLUM_TRACE(debugLevel_, " %s: AWB buffer dropped!", NameGet());
        awbBuffer = std::move(held[1]);
        return;
    case CIC_INPUT_REPROCESS:
        PELLUM_CHECK(PRE, buffers == 3, return );
        PELLUM_CHECK(PRE, ref[0] != 0, return );
        PELLUM_CHECK(PRE, ref[1] != 0, return );
        if (!capturing || !IsReprocessing() || IsStopping()) return;
        // The fetch behind the last image may have left none, so it is tried once more. Without a
        // metadata buffer the image is not processed.
        if (!pMetaDataBuf) MetaBufferGet();
        if (!pMetaDataBuf) return;
        RawImageProcess(ref[0], ref[1], ref[2]);
        return MetaBufferGet();
    case CIC_INPUT_LSC:
        if (!capturing) return;
        if (!first) PELLUM_TRACE(debugLevel_, " %s: LSC buffer unavailable!", NameGet());
        if (first && lscPending) PELLUM_TRACE(debugLevel_, " %s: LSC buffer dropped!", NameGet());
        if (first) lscBuffer = std::move(first);
        // After an empty message lscBuffer still holds the previous grid, which becomes pending
        // again under its old counter.
        if (const auto* const shading = lscBuffer.as<sLensShadingMeta>()) {
            lscCounter = shading->settingCounter;
            lscPending = true;
            lscForwarded = false;
        }
        return;
    case CIC_INPUT_LTM:
        PELLUM_CHECK(PRE, ref[0] != 0, return );
        if (!capturing) return;
        ltmBuffer = std::move(first);
        ++ltmCounter;
        return;
    case CIC_INPUT_HR_LTM:
        PELLUM_CHECK(PRE, ref[0] != 0, return );
        if (capturing) currSettingHRLTM = std::move(first);
        return;
    case CIC_INPUT_MOTION:
        if (auto* const motion =
                HostBlock(pHostMetaDataBuf.get()).section<sCIspMetaDataSharedMotion>()) {
            const u16 count = motion->count;
            const auto* const record = first.as<sMotionDataMeta>();
            // count is also the index of the next free entry: with 5 samples the new one goes to
            // samples[5] and count becomes 6. Once the section is full, further samples are
            // dropped until count is lower again.
            if (record == nullptr || count >= CISP_MOTION_MAX_SAMPLES) return;
            motion->samples[count] = lens::host_sample(*record);
            motion->count = count + 1;
        }
        return;
    case CIC_INPUT_DHP:
        PELLUM_CHECK(PRE, ref[0] != 0, return );
        if (capturing)
            CLogger::Print("IC %s DHP buffer received: %p\n", NameGet(),
                           static_cast<void*>(ref[0]));
        return;
    default:
        PELLUM_CHECK(ASSERT, false);
    }
}

bool CImageCaptureAbrin::BurstWaits() {
    CImageCaptureAEMultiQ& queue = exposure.aeUpdateQueue;
    // Goes from the newest row to the oldest. The test comes before the decrement, so 3 rows are
    // visited as 2, 1, 0 and an empty queue not at all.
    for (std::size_t row = queue.UpdateQueueSize(); row-- != 0;)
        if (const auto& meta = queue[row].meta; meta && meta->bracketingCapture) return true;
    return false;
}

// The caller has made sure that currSetting is there.
void CImageCaptureAbrin::AwbControl(const sAWBMetaData& result) {
    sMetaData& meta = *currSetting;
    // All frames of a bracket have the same white balance.
    if (!FrameSetting()->ae.bracketingCapture) meta.awb = result;
    // Within a bracket meta.awb is still the earlier result, so this repeats its gains instead of
    // taking the new ones.
    std::ranges::copy(meta.awb.gains, meta.wbGains); // with the module's own
    // A later result without flashUpdate leaves the flag standing. It is raised in a bracket too,
    // though the result itself is not kept then.
    flash.awbReceived |= result.flashUpdate != 0;
    if (result.flashUpdate) hFSMFlash.Post(ic::FlashEvent::STROBE_AWB_UPDATED);
    if (!IsReprocessing()) hSensor->UpdateHdrWB(meta.wbGains[0], meta.wbGains[3]);
}

void CImageCaptureAbrin::DataProcessor(std::size_t pin, std::size_t size, void* data) {
    std::array<u32, 4> words = {};
    // A shorter message leaves the remaining words zero and a longer one is cut: 8 bytes fill
    // words[0] and words[1] only.
    std::memcpy(words.data(), data, std::min(size, sizeof(words)));
    // The 64-bit value has its low half first: words[2] = 5 and words[3] = 1 give 0x100000005.
    if (pin == CIC_INPUT_PDE && hProjector != nullptr)
        hProjector->PDESafetyUpdate(words[0], u64{words[3]} << 32 | words[2]);
    if (pin != CIC_INPUT_AE) return;

    namespace message = capture_message;
    const u32 value = message::value_of(words[0]);
    switch (message::kind_of(words[0])) {
    case message::window:
        if (options.debug & 8)
            CLogger::Print(" %s CIC_INPUT_AE Quenti: %08x %08x\n", NameGet(), words[0], words[1]);
        // Without a projector even a zero second word ends in windowRequest.
        if (words[1] == 0 && hProjector != nullptr)
            hProjector->QuentiSignal(value, CProjectorControl::off);
        else
            projector.windowRequest = value;
        return;
    case message::first_exposure:
        // Two words carry four fields. A value of 0x020190 gives type 2 and a last field of 400;
        // words[1] = 0x00030064 gives 100 and 3 between them.
        if (hProjector != nullptr)
            hProjector->FirstPulseSet({static_cast<eStrobeType>(value >> 16 & 0xFF),
                                       words[1] & 0xFFFF, words[1] >> 16, static_cast<u16>(value)});
        return;
    case message::pause:
        // The whole word is compared, not its kind: any other word of this kind passes false.
        return PauseRequest(words[0] == message::pause);
    case message::darkness:
        return ProjectorDarken();
    case message::burst_dropped: // with a rest, the stabiliser has left its mode for stills
        if (!IsCapturing() || StreamingMode() == STREAMING_MODE_STANDBY) return;
        exposure.burstIsDropped = true;
        // Focus waits for its last frame. That of an earlier one, which is still being taken,
        // counts by itself.
        if (currSetting != nullptr && !currSetting->ae.bracketingCapture && !BurstWaits())
            ++currSetting->ae.bracketsTaken;
    }
}
