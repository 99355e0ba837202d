// Prints checksums of what has vector code of its own on AArch64, to show that it computes the
// same.

#include "alwayson/audio/dsp/dsp.h"
#include "alwayson/audio/keyword/KeywordNetwork.h"
#include "alwayson/audio/trainer/blob_writer.h"
#include "arch/round_up.h"

#include <bit>
#include <cstdio>

namespace {

// The state lives across calls, so another order of draws changes the checksums after it. The 24
// bits that remain fit a float exactly.
std::uint32_t next_random() {
    static std::uint32_t state = 1;
    return (state = state * 1664525 + 1013904223) >> 8;
}

template <typename T>
std::vector<T> random_values(std::size_t count, float scale) {
    // Values lie in [-scale / 2, scale / 2), and the cast to an integer truncates: 255.9 gives
    // -127 to 127.
    std::vector<T> values(count);
    for (T& value : values)
        value = static_cast<T>((static_cast<float>(next_random()) / (1 << 24) - 0.5f) * scale);
    return values;
}

void show(const char* name, const std::vector<float>& values) {
    std::uint32_t sum = 0;
    for (const float value : values)
        sum = sum * 31 + std::bit_cast<std::uint32_t>(value);
    std::printf("%s %08x\n", name, static_cast<unsigned>(sum));
}

} // namespace

int main() {
    auto values = random_values<float>(512, 20);
    // One more than 4 * 127, so a loop over vectors of four has a rest to handle. The checksum
    // also covers the three values past the count.
    const int count = 509;
    dsp_exp(values.data(), values.data(), &count);
    show("exp", values);
    // exp leaves positive values, as sqrt and log need.
    dsp_sqrt(values.data(), values.data(), &count);
    dsp_log(values.data(), values.data(), &count);
    show("log", values);
    // The second transform works on the first half of what the first has written, so one checksum
    // shows both.
    dsp_fft512_real(values.data(), values.data());
    dsp_fft256_real(values.data(), values.data());
    show("fft", values);

    // Fewer than 16 inputs, a multiple of 16, and 20 * 16 + 5, as rows are padded to 16: 5 inputs
    // give 8 rows, or 128 weights.
    for (const std::uint32_t inputs : {5, 48, 325}) {
        const std::uint32_t outputs = inputs % 7 + 3;
        const auto weights =
            random_values<std::int8_t>(arch::round_up(inputs, 16) * outputs, 255.9f);
        const trainer::BlobDescription description{
            .network = {.inputs = inputs},
            .layers = {
                {nde::LayerKind::quantised_log_softmax, outputs,
                 trainer::bytes_of(weights, random_values<std::int32_t>(outputs, 999), 0.01f)}}};
        trainer::Blob section = description.networkSection(), memory(1000);
        nde::Arena arena(memory);
        nde::KeywordNetwork network;
        if (!network.setup(section, arena)) return 1;
        std::vector<float> result(outputs);
        network.forward(random_values<float>(inputs, 2).data(), result.data());
        show("quantised", result);
    }
    return 0;
}
