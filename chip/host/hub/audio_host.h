#pragma once
// The host's driver for the hub's audio service and its voice trigger.

#include "alwayson/audio/wire.h"
#include "chip/host/hub/hub_host.h"

namespace chip::hub {

/// How the microphones' bits become 16,000 samples a second, or nearly.
struct Decimation {
    std::uint32_t hertz = 2'400'000;
    std::uint8_t factors[3] = {15, 5, 2};
};
/// With filters designed for those factors, and the time that the microphones take to settle.
audio::PDMLowPowerConfig pdm_configuration(const Decimation& decimation = {});

class AudioHost {
  public:
    static constexpr char audio_service[] = "zeph-audio", voice_service[] = "zeph-voicetrigger";

    explicit AudioHost(HubHost& hub) : hub_(hub) {}

    // --- nodes; what is long goes through shared memory ---
    Response command(audio::ControllerCommand::Kind kind, const Bytes& payload = {},
                     std::uint32_t room = 0);
    /// The reply is the value alone.
    Response get(audio::Code node, std::uint32_t property, std::uint32_t room = 0);
    template <typename... Values>
    Response set(audio::Code node, std::uint32_t property, const Values&... values) {
        const Bytes data = pack(values...);
        return command(audio::ControllerCommand::set_property,
                       pack(node, property, static_cast<std::uint32_t>(data.size()), data));
    }
    /// The address is as wide as the node wants it.
    Response read_registers(audio::Code node, const Bytes& address, std::uint32_t length);
    Response write_registers(audio::Code node, const Bytes& address, const Bytes& data);

    // --- the microphones and the DSP ---
    Response configure_microphones(const Decimation& decimation = {});
    Response select_channels(const audio::ZEPHChannelControl& channels);
    Response request(audio::Code chain, audio::Code state);
    Response load_dsp_image(const Bytes& image);

    // --- the voice trigger ---
    Response load_keyword(const Bytes& blob);
    Response start_listening() { return hub_.command(voice_service, voice::command::start); }

  private:
    HubHost& hub_;
};

/// A report of the audio service.
struct AudioBlock {
    /// Nothing for another report, and for a live one that is cut off or has a wrong checksum.
    static std::optional<AudioBlock> from(const OSPRYReportHeader& header,
                                          std::span<const std::byte> payload, bool was_stored);

    audio::AudioReportPrefix prefix;
    /// Live blocks have one. The history hasn't: it comes through the store ring, when the host
    /// wakes.
    std::optional<audio::AudioPacketHeader> packet;
    std::vector<std::int16_t> samples;
};

/// The bytes of a WAV file.
Bytes wave_file(std::span<const std::int16_t> samples, std::uint16_t channels, std::uint32_t rate);

} // namespace chip::hub
