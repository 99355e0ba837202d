// keyword-probe WHAT: runs a part of the detector on its input and writes floats, for judge.py.
// The input is the length of a blob, the blob, and then floats or samples.

#include "alwayson/audio/dsp/dsp.h"
#include "alwayson/audio/keyword/FrontEnd.h"
#include "alwayson/audio/keyword/KeywordNetwork.h"
#include "alwayson/audio/keyword/MeanNormaliser.h"
#include "alwayson/audio/trainer/Detector.h"

#include <cstdio>
#include <cstdlib>
#include <string_view>

namespace {

template <typename T>
std::vector<T> take(std::size_t most = SIZE_MAX) {
    std::vector<T> values;
    // The limit is tested before the read, so what follows it stays in stdin for the next take().
    // An incomplete value at the end is dropped.
    for (T value; values.size() < most && std::fread(&value, sizeof value, 1, stdin) == 1;)
        values.push_back(value);
    return values;
}

void give(std::span<const float> values) {
    if (!values.empty()) std::fwrite(values.data(), sizeof(float), values.size(), stdout);
}

void require(bool accepted) {
    if (!accepted) std::exit(3);
}

// The fft needs 256 or 512 floats, as any count but 256 goes to the 512 kernel. A name that
// matches none gives the input back unchanged.
void kernel(std::string_view name) {
    auto values = take<float>();
    const int count = static_cast<int>(values.size());
    if (name == "fft")
        (count == 256 ? dsp_fft256_real : dsp_fft512_real)(values.data(), values.data());
    if (name == "exp") dsp_exp(values.data(), values.data(), &count);
    if (name == "log") dsp_log(values.data(), values.data(), &count);
    give(values);
}

void features(nde::Bytes blob, const nde::BlobHeader& header, nde::Arena& arena) {
    nde::ModelParameters model;
    nde::FrontEndParameters parameters;
    nde::NormParameters norm;
    nde::FrontEnd front_end;
    nde::MeanNormaliser normaliser;
    // The order matters: the front end needs the sample rate from the model, and the normaliser
    // needs the count of features that the front end's setup settles. A refusal ends the program
    // before a part that wasn't set up is used.
    require(nde::read(blob, header.offModel, model) && nde::read(blob, header.offNorm, norm) &&
            nde::read(blob, header.offFrontEnd, parameters) &&
            front_end.setup(parameters, model.sampleRate, arena) &&
            (!model.normalises || normaliser.setup(norm, front_end.features().size(), arena)));
    for (const std::int16_t& sample : take<std::int16_t>())
        if (front_end.feed({&sample, 1}))
            give(model.normalises ? normaliser.normalise(front_end.features())
                                  : front_end.features());
}

void network(nde::Bytes section, nde::Arena& arena) {
    nde::KeywordNetwork net;
    require(net.setup(section, arena));
    const auto inputs = take<float>();
    std::vector<float> outputs(net.shape().outputs);
    // The count of floats must be a multiple of the inputs, as forward() gets no length: 52 floats
    // run a network of 26 inputs twice.
    for (std::size_t at = 0; at < inputs.size(); at += net.shape().inputs) {
        net.forward(&inputs[at], outputs.data());
        give(outputs);
    }
}

/// After each packet: whether it triggered, and the state.
void detect(nde::Bytes blob) {
    trainer::Detector detector(blob);
    require(detector.accepted());
    // A packet is 20 ms at 16 kHz; the last may be shorter, and an empty one ends the loop.
    for (std::vector<std::int16_t> packet; !(packet = take<std::int16_t>(320)).empty();) {
        const float triggers = detector.hear(packet).size();
        const VoiceTriggerEngineState& state = detector.state;
        // Going through int makes a place before the first sample small and negative: 0xffffffff
        // becomes -1. As a float it's exact up to 2^24 samples.
        const auto place = [](std::uint32_t sample) -> float { return static_cast<int>(sample); };
        give({{triggers, place(state.bestStart), place(state.bestEnd), state.bestScore}});
    }
}

} // namespace

int main(int argc, char** argv) {
    const std::string_view what = argc == 2 ? argv[1] : "";
    // The blob comes off stdin first, so take() in the chosen part starts at its own input. The
    // kernels need a blob in front too, though they ignore it.
    const auto blob = take<std::byte>(take<std::uint32_t>(1).at(0));
    std::vector<std::byte> memory(trainer::BlobDescription::buffer_size);
    nde::Arena arena(memory);
    nde::BlobHeader header;
    nde::read(blob, 0, header);
    if (what == "features")
        features(blob, header, arena);
    else if (what == "network")
        network(std::span(blob).subspan(header.offNet, header.sizeNet), arena);
    else if (what == "detect")
        detect(blob);
    else
        kernel(what);
}
