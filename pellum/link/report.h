#pragma once
// The lines that the environments of all platforms have in their reports.

#include "pellum/types.h"

#include <span>

namespace pellum {

struct ImageSections {
    std::size_t text, cstring, constant, data, bss, common, noinit;
};

void print_size(PellumPrinter print, std::uint64_t size);
/// In lines of six as long as `kept` or more words are left behind them; the rest in a last line.
void print_boot_words(PellumPrinter print, std::span<const std::uint32_t> words, std::size_t kept);
void print_sections(PellumPrinter print, const ImageSections& sections);
void print_heap(PellumPrinter print, std::size_t free, std::size_t allocated);
/// The repositories and the tool chain of the version record.
void print_sources(PellumPrinter print);

} // namespace pellum
