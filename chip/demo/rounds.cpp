// chip-rounds HUB CAMERA NEURAL ENCODER GPU DMA HEAP [ROUNDS]: the story in a small size, again and
// again. After the last round each firmware must have what it had after the first: heap, pools, and
// memory of its host's. HEAP is the GPU's, as ADDRESS:SIZE.

#include "chip/demo/accounts.h"
#include "chip/demo/chores.h"
#include "chip/demo/listener.h"
#include "chip/demo/recorder.h"
#include "chip/demo/run.h"

#include <cstdio>
#include <cstdlib>
#include <memory>

namespace chip::demo {
namespace {

class Story {
  public:
    explicit Story(WholeChip& chip) : chip_(chip) {
        chip.camera.board.scene().surfaces = board_at(-0.08f, 0, 1);
    }
    bool begin() { return listener_.prepare() && chip_.link_motion(); }
    bool round() {
        return listener_.sleep_until_called(10) && chip_.bind() && recorder_.start() && work() &&
               recorder_.stop() && chores_.finish() && chip_.unbind() &&
               chip_.sleep([] { return true; });
    }

  private:
    bool work() {
        constexpr unsigned frames = 4;
        for (unsigned frame = 0; frame < frames; ++frame)
            if (!recorder_.next() || !chores_.tend()) return false;
        return true;
    }

    WholeChip& chip_;
    Listener listener_{chip_.hub};
    Recorder recorder_{chip_};
    Chores chores_{chip_};
};

/// What each firmware has, in a line of its own for each kind.
using Holdings = std::vector<std::pair<std::string, std::size_t>>;
Holdings holdings(WholeChip& chip, const Place& gpu_heap) {
    Holdings all;
    const auto accounts = take_accounts(chip, gpu_heap);
    for (std::size_t n = 0; n < accounts.size(); ++n) {
        monitor::Core& core = *chip.cores.all()[n];
        const std::string name = core.settings().name;
        all.emplace_back(name + ", heap in use", accounts[n].heap);
        all.emplace_back(name + ", memory within reach", core.reach());
        for (const auto& [kind, free] : accounts[n].objects)
            all.emplace_back(name + ", free" + kind, free);
    }
    return all;
}

bool compare(const Holdings& first, const Holdings& last) {
    std::printf("\n%-44s %10s %10s\n", "", "first", "last");
    for (std::size_t n = 0; n < first.size(); ++n)
        std::printf("%-44s %10zu %10zu%s\n", first[n].first.c_str(), first[n].second,
                    last[n].second, first[n] == last[n] ? "" : "  DIFFERS");
    return first == last;
}

} // namespace
} // namespace chip::demo

int main(int argc, char** argv) {
    using namespace chip::demo;
    return run(argc, argv, [](WholeChip& chip, std::span<char* const> words) {
        if (!check(!words.empty(), "the place of the GPU's heap is missing")) return false;
        const Place gpu_heap(words[0]);
        const int rounds = words.size() > 1 ? std::atoi(words[1]) : 20;
        const auto story = std::make_unique<Story>(chip);
        Holdings first;
        bool good = story->begin();
        for (int n = 0; good && n < rounds; ++n) {
            std::printf("\nRound %d\n", n + 1);
            good = story->round();
            if (n == 0) first = holdings(chip, gpu_heap);
        }
        return good && compare(first, holdings(chip, gpu_heap));
    });
}
