// What finding faces costs beyond the network: instructions, stack and memory.

#include "camera/drivers/Algorithm/3A/test/bare.h"
#include "camera/filters/DCN/modules/fd/models.h"

#include <cstdio>
#include <cstring>

namespace {

// 15 % of a frame at 30 a second, one instruction a nanosecond.
constexpr unsigned long long limit = 5'000'000;
constexpr std::size_t stack_limit = 3072; ///< of a task that has 4096 bytes

FwDetectorFdPostProcState state;
FwDetectorFdPostProc detector;
sCIspFwDetectorFDResults results;
std::uint8_t output[128][8][64]; ///< the network's planes

/// A card at each so many anchors, as the placeholder network would tell it.
void show_cards(unsigned distance) {
    std::memset(output, 0, sizeof(output));
    for (unsigned anchor = 0; anchor < 56; anchor += distance) {
        const std::uint8_t card[] = {100, 128, 128, 80};
        for (int plane = 0; plane < 4; ++plane)
            output[plane][anchor / 7][anchor % 7] = card[plane];
    }
}

bool process() {
    return detector.process({output, 1024, 7, 64, kFwDetectorBufferPixelFormatTypeUInt8}, 1,
                            CISP_FW_DETECTOR_FD_SENSITIVITY_DEFAULT, results);
}

/// How far below this function the work writes.
[[gnu::noinline]] std::size_t stack_of(bool (*work)()) {
    constexpr std::size_t depth = 16384, own = 128;
    constexpr std::uint8_t untouched = 0xA5;
    auto* const lowest = static_cast<volatile std::uint8_t*>(__builtin_frame_address(0)) - depth;
    for (std::size_t i = 0; i < depth - own; ++i)
        lowest[i] = untouched;
    work();
    std::size_t i = 0;
    while (i < depth && lowest[i] == untouched)
        ++i;
    return depth - i;
}

} // namespace

int main() {
    if (!detector.start(fwDetectorFaceModel, {}, state, false, {}, SysPlatformId{2})) return 1;
    bool good = true;
    const auto print = [&good](const char* what, unsigned long long value,
                               unsigned long long most) {
        std::printf("%-40s %12llu %12llu\n", what, value, most);
        good = good && value <= most;
    };
    std::printf("%-40s %12s %12s\n", "", "", "limit");
    for (const auto& [what, distance] :
         {std::pair{"instructions with one card", 56u}, {"with one at each anchor", 1u}}) {
        show_cards(distance);
        print(what, aaa::test::instructions_of(process), limit);
    }
    print("bytes of stack", stack_of(process), stack_limit);
    std::printf("%-40s %12zu\n%-40s %12zu\n", "bytes of the caller's memory", sizeof(state),
                "bytes of its set-up in the image", sizeof(fwDetectorFaceModel));
    return good && results.numResults != 0 ? 0 : 1;
}
