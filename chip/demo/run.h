#pragma once
// The machine of a program that works with the whole chip.

#include "chip/demo/whole_chip.h"

#include <cstdio>
#include <memory>

namespace chip::demo {

/// Boots the images that the command line names first, and calls show(chip, the other words).
/// Where that fails, it prints what the firmwares have logged. Answers what main() returns.
/// `prepare` may change the board before that.
template <typename Show>
int run(
    int argc, char** argv, Show show, std::size_t images = 6,
    void (*prepare)(WholeChip&) = [](WholeChip&) {}) {
    const std::span words(argv, static_cast<std::size_t>(argc));
    const auto cores = std::make_unique<Cores>();
    if (words.size() <= images || !cores->load(words.subspan(1, images))) return 2;
    const auto chip = std::make_unique<WholeChip>(*cores);
    prepare(*chip);
    std::printf("\n%zu images start, each on a core of its own\n", images);
    if (chip->boot() && show(*chip, words.subspan(1 + images))) return 0;
    chip->print_logs();
    return 1;
}

} // namespace chip::demo
