#include "chip/host/hub/audio_host.h"

#include "alwayson/audio/registers.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <numeric>

namespace chip::hub {

using namespace audio;

namespace {

/// A sinc in a Blackman window. The corner is a fraction of the input's rate.
std::vector<double> low_pass(std::size_t count, double corner, double gain) {
    constexpr double turn = 2 * std::numbers::pi;
    std::vector<double> taps(count); // an even count, so that no tap lies at the middle
    for (std::size_t i = 0; i < count; ++i) {
        const double offset = i - (count - 1) / 2.0, angle = turn * offset / (count + 1);
        taps[i] = std::sin(turn * corner * offset) / offset *
                  (0.42 + 0.5 * std::cos(angle) + 0.08 * std::cos(2 * angle));
    }
    const double sum = std::accumulate(taps.begin(), taps.end(), 0.0);
    for (double& tap : taps)
        tap *= gain / sum;
    return taps;
}

} // namespace

PDMLowPowerConfig pdm_configuration(const Decimation& decimation) {
    constexpr std::uint8_t comb_order = 4, second_taps = 40, third_taps = 80;
    const auto [first, second, third] = decimation.factors;
    PDMLowPowerConfig config{.fifoWord = sizeof(std::int16_t),
                             .sleepSource = clock_source::pll,
                             .pdmFrequency = decimation.hertz,
                             .factors = {first, second, third},
                             .stageSettings = {comb_order, second_taps, third_taps},
                             // The thump's 20 ms, and its way through the filters.
                             .settleTimeCount = 1,
                             .settleTimes = {24}};
    // Full scale is half of the bits' range; the second stage makes up for it.
    for (const auto& taps :
         {low_pass(second_taps, 0.5 / second, 2), low_pass(third_taps, 0.48 / third, 1)})
        for (const double tap : taps)
            config.coefficients[config.coefficientCount++] =
                static_cast<std::uint32_t>(std::lrint(tap * audio_registers::decimator::unity));
    return config;
}

// --- commands ---------------------------------------------------------------------------------

Response AudioHost::command(ControllerCommand::Kind kind, const Bytes& payload,
                            std::uint32_t room) {
    const auto length = static_cast<std::uint32_t>(sizeof(SubPacket) + payload.size());
    const Bytes packet = pack(SubPacket{.kind = kind, .length = length}, payload);
    return room == 0 && length <= zeph::reply_capacity
               ? hub_.command(audio_service, command::sub_packet, packet)
               : hub_.shared_command(audio_service, command::sub_packet, packet, room);
}

Response AudioHost::get(Code node, std::uint32_t property, std::uint32_t room) {
    constexpr std::uint32_t head = sizeof(std::uint32_t);
    Response response =
        command(ControllerCommand::get_property,
                pack(ControllerCommand::GetDevicePropertyInputPacket{node, property, 0}),
                room ? room + head : 0);
    if (response.reply.size() >= head)
        response.reply.erase(response.reply.begin(), response.reply.begin() + head);
    return response;
}

Response AudioHost::read_registers(Code node, const Bytes& address, std::uint32_t length) {
    const ControllerCommand::RegisterAccessInputPacket head{node, std::uint8_t(address.size())};
    return command(ControllerCommand::register_access, pack(head, address, length), length);
}

Response AudioHost::write_registers(Code node, const Bytes& address, const Bytes& data) {
    const ControllerCommand::RegisterAccessInputPacket head{
        .node = node, .width = std::uint8_t(address.size()), .writes = true};
    return command(ControllerCommand::register_access,
                   pack(head, address, static_cast<std::uint32_t>(data.size()), data));
}

Response AudioHost::configure_microphones(const Decimation& decimation) {
    return set(node::low_power_pdm, PDMProperties::kLowPowerConfig, pdm_configuration(decimation));
}

Response AudioHost::select_channels(const ZEPHChannelControl& channels) {
    return set(node::input, IOHandlerProperties::kChannelControl, channels);
}

Response AudioHost::request(Code chain, Code state) {
    return hub_.command(
        audio_service, command::power_request,
        pack(ClientPowerRequest{.target = chain, .client = code("host"), .state = state}));
}

Response AudioHost::load_dsp_image(const Bytes& image) {
    // The register images of the one before may have other sizes.
    if (Response released = set(node::dsp, DUNVOProperties::kReleaseRegisterImages, 1); !released)
        return released;
    return set(node::firmware, FirmwareAssetProperties::kFirmware, image);
}

Response AudioHost::load_keyword(const Bytes& blob) {
    return hub_.shared_command(voice_service, voice::command::configure, blob, 0);
}

// --- what comes back --------------------------------------------------------------------------

std::optional<AudioBlock> AudioBlock::from(const OSPRYReportHeader& header,
                                           std::span<const std::byte> payload, bool was_stored) {
    AudioBlock block{unpack<AudioReportPrefix>(payload), {}, {}};
    if (header.type != audio_report || payload.size() < sizeof block.prefix ||
        block.prefix.length != payload.size())
        return std::nullopt;
    payload = payload.subspan(sizeof block.prefix);
    if (!was_stored) {
        block.packet = unpack<AudioPacketHeader>(payload);
        if (payload.size() < sizeof(AudioPacketHeader) || block.packet->length != payload.size())
            return std::nullopt;
        payload = payload.subspan(sizeof(AudioPacketHeader));
        std::uint32_t checksum = 0;
        for (std::size_t at = 0; at + 4 <= payload.size(); at += 4)
            checksum ^= unpack<std::uint32_t>(payload, at);
        if (checksum != block.packet->checksum) return std::nullopt;
    }
    block.samples.resize(payload.size() / sizeof(std::int16_t));
    std::ranges::copy(payload.first(payload.size() / 2 * 2),
                      std::as_writable_bytes(std::span(block.samples)).begin());
    return block;
}

Bytes wave_file(std::span<const std::int16_t> samples, std::uint16_t channels, std::uint32_t rate) {
    const auto tag = [](const char(&text)[5]) { return __builtin_bswap32(code(text)); };
    constexpr std::uint16_t plain_samples = 1, bits = 16;
    const auto bytes = std::as_bytes(samples);
    const auto size = static_cast<std::uint32_t>(bytes.size());
    const auto frame_size = static_cast<std::uint16_t>(channels * bits / 8);
    return pack(tag("RIFF"), 36 + size, tag("WAVE"), tag("fmt "), 16, plain_samples, channels, rate,
                rate * frame_size, frame_size, bits, tag("data"), size,
                Bytes(bytes.begin(), bytes.end()));
}

} // namespace chip::hub
