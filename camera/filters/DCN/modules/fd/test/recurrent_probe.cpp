// The face detector's recurrent stage and its projection on weights that come through standard
// input, row after row. Writes what each step leaves, and the last one's projection.

#include "camera/filters/DCN/modules/fd/face_post_processor.h"
#include "camera/filters/DCN/modules/fd/matrices.h"
#include "camera/numerics/packing.h"

#include <cstdio>
#include <cstdlib>
#include <vector>

namespace {

constexpr std::uint32_t columns = kFwDetectorFdColumns, rows = kFwDetectorFdRows;
constexpr std::uint32_t inputs = kFwDetectorFdInputs, hidden = kFwDetectorFdHidden;
constexpr std::uint32_t outputs = 234, steps = 3;

using Values = std::vector<float>;

Values read(std::size_t count) {
    Values values(count);
    if (std::fread(values.data(), sizeof(float), count, stdin) != count) std::exit(2);
    return values;
}

void write(const Values& values) {
    std::fwrite(values.data(), sizeof(float), values.size(), stdout);
}

} // namespace

int main() {
    Values weights[FwDetectorGru::gate_count][3];
    FwDetectorGru::Gate gates[FwDetectorGru::gate_count];
    for (int gate = 0; gate < FwDetectorGru::gate_count; ++gate) {
        const auto packed = [&](int which, std::uint32_t depth) {
            Values& to = weights[gate][which];
            to.resize(hidden * depth);
            pack_rows(read(hidden * depth).data(), hidden, static_cast<int>(depth), to.data());
            return FwDetectorBuffer::Floats(to.data(), depth, hidden);
        };
        gates[gate].W = packed(0, inputs);
        gates[gate].U = packed(1, hidden);
        weights[gate][2] = read(hidden);
        gates[gate].b = FwDetectorBuffer::Floats(weights[gate][2].data(), 1, hidden);
    }
    Values projection(outputs * hidden), picture;
    pack_outputs(read(outputs * hidden).data(), outputs, hidden, projection.data());
    picture = read(columns * rows * inputs);

    Values scratch(FwDetectorGru::minScratchBufferBytes(rows, columns, inputs, hidden) / 4);
    FwDetectorGru stage;
    if (!stage.start({columns, rows, steps}, gates,
                     FwDetectorBuffer::Bytes(scratch.data(), scratch.size() * 4)))
        return 1;
    Values states[steps];
    FwDetectorBuffer views[steps];
    for (std::uint32_t step = 0; step < steps; ++step) {
        states[step].resize(columns * rows * hidden);
        views[step] = FwDetectorBuffer::Floats(states[step].data(), rows, columns * hidden);
    }
    if (!stage.process(FwDetectorBuffer::Floats(picture.data(), rows, columns * inputs), views))
        return 1;
    for (const Values& state : states)
        write(state);
    Values result(outputs);
    for (std::uint32_t cell = 0; cell < columns * rows; ++cell) {
        fwDetectorVectorDotBatch(
            FwDetectorBuffer::Floats(projection.data(), outputs, hidden),
            FwDetectorBuffer::Floats(states[steps - 1].data() + cell * hidden, 1, hidden),
            FwDetectorBuffer::Floats(result.data(), 1, outputs));
        write(result);
    }
}
