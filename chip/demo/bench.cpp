// chip-bench HUB CAMERA NEURAL ENCODER GPU DMA HEAP STACK...: what each firmware costs while the
// camera records and the others work beside it. The last words are the places of the GPU's heap and
// of the interrupts' stacks, each as ADDRESS:SIZE. Fails when a stack is more than three quarters
// full, or a frame is dropped.

#include "chip/demo/accounts.h"
#include "chip/demo/chores.h"
#include "chip/demo/listener.h"
#include "chip/demo/recorder.h"
#include "chip/demo/run.h"
#include "chip/monitor/instructions.h"

#include <cstdio>
#include <cstdlib>
#include <memory>

namespace chip::demo {
namespace {

constexpr double ticks_a_millisecond = 24'000;

class Bench {
  public:
    Bench(WholeChip& chip, const Place& gpu_heap) : chip_(chip), gpu_heap_(gpu_heap) {
        chip.camera.board.scene().surfaces = board_at(-0.08f, 0, 1);
        // All cameras count; only one streams.
        for (unsigned number = 0; number < 4; ++number)
            chip.camera.board.front_end().interface(number).listen(
                [this](const SensorInterface::Passage& passage) { frame_ = passage.frame; });
        recorder_.on_coded = [this] { coded_at_.push_back(chip_.cores.encoder.now()); };
    }

    bool run(std::span<char* const> stacks) {
        constexpr unsigned observed = 15; // frames
        if (!listener_.prepare() || !chip_.link_motion() || !chip_.bind() || !recorder_.start() ||
            !work(start))
            return false;
        const Counts before = count();
        if (!work(measured)) return false;
        const Counts after = count();

        for (unsigned frame = 0; frame < observed; ++frame) {
            if (!work(1)) return false;
            const auto accounts = take_accounts(chip_, gpu_heap_);
            for (std::size_t n = 0; n < accounts.size(); ++n) {
                const std::size_t peak = std::max(peaks_[n], accounts[n].peak_heap);
                peaks_[n] = std::max(peak, accounts[n].heap);
            }
        }
        return recorder_.stop() && print(before, after, stacks) && print_delay();
    }

  private:
    static constexpr unsigned start = 15, measured = 60; // frames

    struct Counts {
        double seconds;
        std::array<std::uint32_t, 6> instructions;
    };
    Counts count() {
        Counts counts{chip_.seconds(), {}};
        for (std::size_t n = 0; monitor::Core* const core : chip_.cores.all())
            core->look_inside([&] {
                monitor::count_instructions();
                counts.instructions[n++] = static_cast<std::uint32_t>(monitor::instructions());
            });
        return counts;
    }

    bool work(unsigned frames) {
        for (; frames > 0; --frames) {
            if (!recorder_.next() || !chores_.tend()) return false;
            // The frame whose preview has just come is the last that the sensor has sent.
            sent_at_.resize(recorder_.camera().count(), frame_.end);
        }
        return true;
    }

    bool print(const Counts& before, const Counts& after, std::span<char* const> stacks) {
        std::printf("\n%-14s %14s %20s   %s\n", "", "instructions/s", "peak heap, KiB",
                    "deepest stack, bytes");
        auto accounts = take_accounts(chip_, gpu_heap_);
        bool is_good = true;
        for (std::size_t n = 0; n < accounts.size(); ++n) {
            monitor::Core& core = *chip_.cores.all()[n];
            if (n < stacks.size()) {
                const Place place(stacks[n]);
                accounts[n].stacks.push_back(
                    {"interrupts", place.size, touched_stack(core, place)});
            }
            const auto fullness = [](const Account::Stack& stack) {
                return static_cast<double>(stack.used) / static_cast<double>(stack.size);
            };
            const Account::Stack& worst =
                *std::ranges::max_element(accounts[n].stacks, {}, fullness);
            const double rate =
                (after.instructions[n] - before.instructions[n]) / (after.seconds - before.seconds);
            std::printf("%-14s %14.0f %9zu of %7zu   %5zu of %5zu, %s\n", core.settings().name,
                        rate, peaks_[n] >> 10, accounts[n].heap_size >> 10, worst.used, worst.size,
                        worst.name.c_str());
            for (const Account::Stack& stack : accounts[n].stacks) {
                if (fullness(stack) <= 0.75) continue;
                std::printf("  TOO FULL: %s, %zu of %zu\n", stack.name.c_str(), stack.used,
                            stack.size);
                is_good = false;
            }
        }
        return is_good;
    }

    bool print_delay() const {
        double sum = 0, longest = 0;
        for (std::size_t n = start; n < start + measured; ++n) {
            const double delay =
                static_cast<double>(coded_at_[n] - sent_at_[n]) / ticks_a_millisecond;
            sum += delay;
            longest = std::max(longest, delay);
        }
        std::printf(
            "\nfrom the end of a sensor's frame to its coded bytes: %.1f ms, at most %.1f\n",
            sum / measured, longest);
        std::printf("%zu frames at %u a second, none dropped\n", recorder_.camera().count(),
                    Previews::frame_rate);
        return true;
    }

    WholeChip& chip_;
    const Place gpu_heap_;
    Listener listener_{chip_.hub};
    Recorder recorder_{chip_};
    Chores chores_{chip_};

    SensorFrame frame_{};
    std::vector<std::uint64_t> sent_at_, coded_at_; ///< for each frame of the recording
    std::array<std::size_t, 6> peaks_{};
};

} // namespace
} // namespace chip::demo

int main(int argc, char** argv) {
    using namespace chip::demo;
    return run(argc, argv, [](WholeChip& chip, std::span<char* const> words) {
        if (!check(!words.empty(), "the place of the GPU's heap is missing")) return false;
        return std::make_unique<Bench>(chip, Place(words[0]))->run(words.subspan(1));
    });
}
