#include "alwayson/audio/capture/VemraZEPHDataCallback.h"

#include "alwayson/audio/check.h"

namespace audio {

VemraZEPHDataCallback::VemraZEPHDataCallback(VemraZEPHAudioPropertyTable& table,
                                             const Wiring& wiring)
    : VemraZEPHAudioNode({node::callback, code("call"), false}, table, wiring) {
    table[DataCallbackProperties::kRingSize].fix(sizeof ring_);
    table[DataCallbackProperties::kRingEntries].fix(std::size(ring_));
    table[DataCallbackProperties::kRegistration].view(registration_);
}

OSPRYResult VemraZEPHDataCallback::setPropertyForHost(std::uint32_t id, OSPRYBytes data) {
    AUDIO_REQUIRE(id != DataCallbackProperties::kRegistration, OSPRY_ERR_BAD_ARGUMENT);
    return setProperty(id, data);
}

void VemraZEPHDataCallback::setExtractor(const VemraZEPHAudioChannelExtractor& extractor) {
    const kor_lock_guard guard(mLock);
    discontinuity_ |= extractor != extractor_;
    extractor_ = extractor;
}

OSPRYResult VemraZEPHDataCallback::_startAudio(bool&) {
    next_ = 0;
    discontinuity_ = false;
    return OSPRY_OK;
}

/// A block of several channels takes several packets: to take less of it would hold up the whole
/// stream.
OSPRYResult VemraZEPHDataCallback::_writeOutputFrames(OSPRYBytes frames, const StreamPlace& place) {
    ++value(AudioNodeProperties::kEventCount);
    while (registration_.function) {
        AudioPacket<room>& packet = ring_[next_];
        const auto [consumed, produced] = extractor_.extract(frames, packet.payload);
        if (produced == 0) break;
        frames = frames.subspan(consumed);
        const std::uint64_t later = frames.size() / extractor_.fullSize();
        const std::uint64_t time = place.timeStamp - later * 1'000'000 / mUpstreamFormat.sampleRate;
        packet.init({.source = getIdentifier(),
                     .kind = AudioPacketHeader::data,
                     .flags = discontinuity_ ? AudioPacketHeader::discontinuity : 0,
                     .timeStamp = time},
                    {packet.payload, produced});
        registration_.function(registration_.userData, packet.bytes(), time,
                               place.position - later);
        discontinuity_ = false;
        value(AudioNodeProperties::kBytesWritten) += produced;
        next_ = (next_ + 1) % std::size(ring_);
    }
    return OSPRY_OK;
}

} // namespace audio
