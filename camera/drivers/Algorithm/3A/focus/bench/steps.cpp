// Counts the instructions of all that the focus core does for one frame, from SetStats() to its
// last report, and finds the worst frame of a whole search: its start and its end included.

#include "camera/drivers/Algorithm/3A/focus/test/FocusRig.h"
#include "camera/drivers/Algorithm/3A/test/bare.h"

#include <cstdio>
#include <numeric>

using namespace aaa;
using namespace aaa::test;

namespace {

constexpr u64 frame_limit = 1'150'000; ///< about a quarter of a frame at 240 a second
// This comes to 19968 bytes. row() fails a measurement whose stack went deeper, even when its
// instructions are within the limit.
constexpr std::size_t stack_limit = 3328 * 6;
/// The figures to beat: instructions on x86-64, and frames.
constexpr u64 to_beat = 16'000;
constexpr int frames_to_beat = 30, lens_delay = 2;

// __wrap_malloc() raises this for the whole life of the program and nothing resets it, so
// measure() has to work with differences.
unsigned allocations = 0;

// The worst of several steps. Instructions and stack are maxima taken separately, so they may stem
// from different steps, while allocations are a sum over all of them.
struct Cost {
    u64 instructions = 0;
    std::size_t stack = 0;
    unsigned allocations = 0;
};

/// Paints the stack below its own frame, and looks how much of the paint is gone.
[[gnu::noinline]] void measure(const std::function<void()>& work, Cost& worst) {
    // 64 KiB, well beyond stack_limit, so that a run over the limit still ends inside the paint
    // and its depth can be told.
    constexpr std::size_t words = 8192;
    constexpr u64 paint = 0x5afe5afe5afe5afe;
    // Volatile, because otherwise the compiler could drop writes that nothing seems to read, or
    // assume in the loop below that the paint is still there.
    volatile u64* top;
    asm volatile("mov %0, sp" : "=r"(top));
    volatile u64* deepest = top - words;
    for (std::size_t i = 0; i < words; ++i)
        deepest[i] = paint;
    const unsigned before = allocations;
    worst.instructions = std::max(worst.instructions, instructions_of(work));
    worst.allocations += allocations - before;
    // Goes up from the far end to the first word that has changed. Gaps that the work left
    // unwritten inside its frames therefore count as used. A first change 1000 words below the top
    // gives 8000 bytes.
    while (*deepest == paint)
        ++deepest;
    worst.stack = std::max(worst.stack, (top - deepest) * sizeof(u64));
}

/// Twice, so that a start has a history to clear.
bool row(const char* name, FocusRig& rig, bool tracks, u64 limit) {
    Cost worst;
    // The hook holds a reference to a local of this function. Once row() has returned it must be
    // replaced before the rig runs again, by the next row() or by hand as in plain_search().
    rig.around = [&](const auto& work) { measure(work, worst); };
    for (int round = 0; round < 2; ++round) {
        // Both rounds start from the same code, so the second differs only by the history that the
        // first has left.
        rig.lens = 30;
        tracks ? rig.Track() : rig.Search();
    }
    std::printf("%-58s %9llu %9llu %6zu %5d\n", name,
                static_cast<unsigned long long>(worst.instructions),
                static_cast<unsigned long long>(limit), worst.stack, rig.steps);
    if (worst.allocations != 0) std::printf("  %u allocations\n", worst.allocations);
    return worst.instructions <= limit && worst.stack <= stack_limit && worst.allocations == 0;
}

// The rows share one rig and its settings add up, so their order matters: a row moved elsewhere
// would measure another set of features. The results are joined with &=, which runs and prints the
// later rows after a failure too.
bool all_features() {
    FocusRig rig({.newStats = true, .afTileMode = true});
    FocusScene& scene = rig.scene;
    rig.UseDebugSections();
    rig.core.FocusModeSet(1);
    scene.Place({220});
    scene.down = _sVector3d{0, 0, 1};
    scene.UseWindows(16);
    for (std::size_t grid = 0; grid < focus::tile_grids; ++grid)
        scene.UseGrid(grid, 0, 0, 4);
    std::puts("16 windows, ten filters, four grids of tiles, and the debug sections:");
    bool good = row("  preset search in matrix mode", rig, false, frame_limit);

    u8 codes[32];
    // Starts at -1 and adds 8 before each use, which gives 7, 15, 23 and so on up to 255: 32
    // codes, with the near end among them.
    std::ranges::generate(codes, [code = -1]() mutable { return u8(code += 8); });
    rig.core.SetSearchPosition(codes, std::size(codes));
    good &= row("  the same with 32 positions", rig, false, frame_limit);
    rig.modes.adaptiveSearch = rig.modes.jitterEnable = true;
    good &= row("  adaptive search in matrix mode", rig, false, frame_limit);
    scene.UseFaceWindow(0);
    good &=
        row("  adaptive search, by a face's tiles and then the frame's", rig, false, frame_limit);
    good &= row("  adaptive peak tracking, likewise", rig, true, frame_limit);

    rig.modes.blurMMode = true;
    for (const eBlurMObject object : {BLURM_DEFAULT, BLURM_TTF})
        scene.UseBlurObject(object);
    good &= row("  adaptive search by blur", rig, false, frame_limit);

    rig.modes.blurMMode = false;
    sMetaData& meta = scene.meta;
    meta.frameRate = 0;
    meta.af.afStepSizeMedium = meta.af.afStepSizeCoarse = 1;
    good &= row("  adaptive peak tracking in steps of 1, its hill full", rig, true, frame_limit);

    u8 every_code[256];
    std::iota(every_code, std::end(every_code), 0);
    rig.core.SetSearchPosition(every_code, std::size(every_code));
    // Assigning a whole new value also puts the modes not named here back to their defaults, so
    // the adaptive search and the probing of the rows above are off again.
    rig.modes = {.newStats = true, .afTileMode = true};
    scene.Header().faceAFSize = {};
    scene.Place({250});
    good &= row("  preset search in matrix mode, over all 256 codes", rig, false, frame_limit);
    return good;
}

bool plain_search() {
    FocusRig rig;
    rig.core.PeakPredictionEnable(true);
    rig.UseEarlyOut();
    // 30 cm are 3.33 dioptres. With code 255 at 10 cm, that is about code 85.
    rig.scene.Place({1 / 0.3f / FocusScene::dioptres_a_code});
    std::puts("Beside the figures to beat, whose instructions were counted on x86-64:");
    const bool good = row("  plain search with one window", rig, false, to_beat);
    // Takes out the hook that row() left behind; the search below is run for its frames and not
    // for its instructions.
    rig.around = [](const auto& work) { work(); };
    rig.lens = u16(1 / FocusScene::dioptres_a_code);
    rig.Search();
    // Each move costs lens_delay frames on top of the steps themselves: 14 steps with 8 moves
    // would make 14 + 2 * 8 = 30 frames, just within the figure to beat.
    const int frames = rig.steps + lens_delay * int(rig.path.size());
    std::printf("%-58s %9d %9d\n", "  frames from 1 m to 30 cm, two lost after each move", frames,
                frames_to_beat);
    return good && frames <= frames_to_beat;
}

} // namespace

extern "C" void* __real_malloc(std::size_t size);
// Takes effect when the linker is given --wrap=malloc: calls to malloc then arrive here, and
// __real_malloc is the library's own.
extern "C" void* __wrap_malloc(std::size_t size) {
    ++allocations;
    return __real_malloc(size);
}

int main() {
    std::printf("%-58s %9s %9s %6s %5s\n", "instructions of the worst step", "", "at most", "stack",
                "steps");
    // A plain & and not &&, so that the second table is printed even if the first has failed.
    const bool good = all_features() & plain_search();
    std::printf("The filter's stack has %zu bytes. A core takes %zu, and its history %zu.\n",
                stack_limit, sizeof(CAFAFEESKO),
                (sizeof(focus::PlainRow) + sizeof(focus::Detail)) *
                    (AF_MAX_NUM_SEARCH_POSITIONS + focus::probe_positions));
    return good ? 0 : 1;
}
