// The infrared projector's light, as far as exposure control asks for it: that of the host's
// sequence, and its own, which an identification or a dim room needs. Both end here. Who else there
// is, and who goes first, is in camera/filters/IC/projector/README.md.

#include "camera/filters/Algorithm/3A/exposure/AEChannelIR.h"

using namespace aaa::exposure;

/// For good. A result says so, too, but none may come: exposure is held or stops, and dots are not
/// measured.
void AEChannelIR::LightEnd() { PostWords({capture_message::darkness}); }

// --- exposure control's own ----------------------------------------------------------------------

/// The light ends with its mode. Beside a sequence the capture filter plays nothing but its
/// exposures, so other modes wait for its end.
void AEChannelIR::CoreModeSet(u32 mode) {
    usualMode = mode;
    if (Repeats()) return;
    AEChannel::CoreModeSet(mode);
    if (mode == ir_mode_unlit || mode == ir_mode_prepare) LightEnd();
}

/// The host may have chosen one itself, which nothing else would end.
void AEChannelIR::HostsLitModeEnd(eAEMode next) {
    if (KVZState() == kvz::OFF && is_lit_mode(usualMode)) CoreModeSet(operationMode = next);
}

/// A lit mode that is set at rest would outlast an "off" ahead of the stream.
bool AEChannelIR::CmdPropertyWrite(u32 property, u32 value) {
    const bool taken = AEChannel::CmdPropertyWrite(property, value);
    if (stopped && property == AE_PROPERTY_MODE) HostsLitModeEnd(AE_MODE_NORMAL);
    return taken;
}

/// Nobody leads it any more.
void AEChannelIR::ChannelCleanUp() {
    if (!stopped && !Repeats()) LightEnd();
    AEChannel::ChannelCleanUp();
}

// --- the host's sequence -------------------------------------------------------------------------

/// It begins with a frame that shows the latest result, and ends at once.
bool AEChannelIR::CmdProjectorSequenceSet(const sAEProjectorRepeatSequenceParams* params) {
    AE_REQUIRE(params->repeatCount <= AE_BRACKETING_CAPTURE_MAX);
    if (params->repeatCount == 0) {
        if ((ordered ? *ordered : played).repeatCount == 0) return true; // there is none
        SequenceEnd();
    }
    ordered = *params;
    NextBegin();
    return true;
}

/// An identification that goes on has its light again, and a lock its exposure: a cancel leaves the
/// sensor that of the last pattern.
void AEChannelIR::SequenceEnd() {
    played = {};
    HeldRestore();
    operationMode = eAEMode{ir_mode_unlit};
    if (KVZState() == kvz::OFF) usualMode = operationMode;
    AEChannel::CoreModeSet(usualMode);
    LightEnd();
}

/// The capture filter has dropped the sequence.
void AEChannelIR::CmdStreamEnded() {
    ordered.reset();
    if (Repeats()) SequenceEnd();
    HostsLitModeEnd(AE_MODE_NORMAL);
}

void AEChannelIR::ProcessRepeatSequence() {
    PostExposureControlProcess(true);
    sAEMetaDataExt& result = frame->result;
    if (ordered && NumberHasCome()) {
        pCAE->SetProjectorRepeatSequence(*ordered, result, frame->hostAE, frame->meta);
        played = *std::exchange(ordered, {});
        if (Repeats()) AEChannel::CoreModeSet(operationMode = eAEMode{ir_mode_follow});
        result.counter = updatesSent += played.repeatCount;
        result.contextSwitchConfig = CONTEXT_SWITCH_CONFIG_NONE;
    } else {
        ReportOnly();
    }
    if (!ordered) Post(EV_AE_REPEAT_SEQUENCE_STOP);
    result.flickerFreq = 60 * MainsFrequency::hertz;
    PostResult();
}
