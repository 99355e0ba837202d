#include "alwayson/audio/capture/VemraZEPHAudioRMSDevice.h"

#include "alwayson/audio/check.h"
#include "alwayson/audio/dsp/lanes.h"

namespace audio {

VemraZEPHAudioRMSDevice::VemraZEPHAudioRMSDevice(VemraZEPHAudioPropertyTable& table,
                                                 const Wiring& wiring)
    : super({node::meter, node::meter, false}, table, wiring) {
    value(RMSProperties::kSetting) = 25;
    value(RMSProperties::kEnabled) = value(RMSProperties::kBlockMode) = 1;
    value(RMSProperties::kAveragingLength) = 16000;
    table[RMSProperties::kLevels].view(levels_);
}

OSPRYResult VemraZEPHAudioRMSDevice::init(AudioProvider* inProvider, RunLoop* inRunLoop) {
    AUDIO_REQUIRE(0 == mPropertyTable[AudioNodeProperties::kDeviceDownstreamDeviceCount].value,
                  OSPRY_ERR_UNSUPPORTED);
    AUDIO_TRY(super::init(inProvider, inRunLoop));
    return OSPRY_OK;
}

OSPRYResult VemraZEPHAudioRMSDevice::_setProperty(std::uint32_t id, OSPRYBytes data) {
    if (id != RMSProperties::kAveragingLength) return super::_setProperty(id, data);
    const auto length = value_of<std::uint32_t>(data);
    AUDIO_REQUIRE(data.size() == sizeof length && length != 0, OSPRY_ERR_BAD_ARGUMENT);
    return super::_setProperty(id, OSPRY_bytes_of(length));
}

/// Of a longer sample the top 16 bits count.
std::int32_t VemraZEPHAudioRMSDevice::square(OSPRYBytes frames, std::size_t frame,
                                             std::size_t channel) const {
    const std::size_t end =
        (frame * mUpstreamFormat.channels + channel + 1) * mUpstreamFormat.bytesPerSample;
    const auto sample = dsp::load<std::int16_t>(&frames[end - sizeof(std::int16_t)]);
    return sample * sample;
}

OSPRYResult VemraZEPHAudioRMSDevice::_writeOutputFrames(OSPRYBytes frames, const StreamPlace&) {
    if (!value(RMSProperties::kEnabled)) return OSPRY_OK;
    ++value(AudioNodeProperties::kEventCount);
    value(AudioNodeProperties::kBytesWritten) += frames.size();

    // In block mode the whole block is one step of the running mean, otherwise each frame is.
    constexpr float gain = 17.7827941f / 32768;
    const std::size_t count = frames.size() / mUpstreamFormat.frameSize();
    const std::size_t step = value(RMSProperties::kBlockMode) ? count : 1;
    const float weight = std::min(1.0 * step / value(RMSProperties::kAveragingLength), 1.0);
    for (std::size_t channel = 0; channel < std::size(levels_); ++channel)
        for (std::size_t first = 0; first < count; first += step) {
            std::int64_t sum = 0;
            if (channel < mUpstreamFormat.channels)
                for (std::size_t frame = first; frame < first + step; ++frame)
                    sum += square(frames, frame, channel);
            const float mean = gain * gain * static_cast<float>(sum) / static_cast<float>(step);
            levels_[channel] = levels_[channel] * (1 - weight) + mean * weight;
        }
    return OSPRY_OK;
}

} // namespace audio
