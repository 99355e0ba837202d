/*
 * Formats report lines for whatever printer the caller passes in, and keeps nothing between calls.
 */
#include "pellum/link/report.h"

#include "pellum/version.h"

#include <cstdio>

namespace pellum {

void print_size(PellumPrinter print, std::uint64_t size) {
    constexpr std::uint64_t mega = 1 << 20;
    print("                  size : %zu [%#08x] [%zu.%zu MB]\n", static_cast<std::size_t>(size),
          static_cast<unsigned>(size), static_cast<std::size_t>(size / mega),
          static_cast<std::size_t>(size % mega * 100 / mega));
}

void print_boot_words(PellumPrinter print, std::span<const std::uint32_t> words, std::size_t kept) {
    constexpr std::size_t a_line = 6;
    print("  Boot arguments entries : %zu\n", words.size());
    std::size_t n = 0;
    // n moves on only by whole lines that are there, so the subtraction can't wrap. With 14 words
    // and kept 2 the loop prints words 0 to 5 and 6 to 11, then stops because 2 is less than 8;
    // the last line gets the other two.
    for (; words.size() - n >= a_line + kept; n += a_line)
        print("    %04zu: %#08x %#08x %#08x %#08x %#08x %#08x\n", n, words[n], words[n + 1],
              words[n + 2], words[n + 3], words[n + 4], words[n + 5]);
    if (n == words.size()) return;
    // At most kept + 5 words are left here. The offset takes 9 characters up to 9999 and a word up
    // to 11, so seven words need 87 with the NUL: the buffer suits a kept of up to 2.
    char line[96];
    int length = std::snprintf(line, sizeof(line), "    %04zu:", n);
    for (; n < words.size(); ++n)
        length += std::snprintf(line + length, sizeof(line) - static_cast<std::size_t>(length),
                                " %#0x", words[n]);
    print("%s\n", line);
}

void print_sections(PellumPrinter print, const ImageSections& it) {
    const std::size_t text = it.text + it.cstring + it.constant;
    const std::size_t data = it.data + it.bss + it.common + it.noinit;
    print("  TEXT : %zu [%#x] - text %zu, cstring  %zu, const %zu\n", text,
          static_cast<unsigned>(text), it.text, it.cstring, it.constant);
    print("  DATA : %zu [%#x] - data %zu, bss %zu, common %zu, noinit %zu\n", data,
          static_cast<unsigned>(data), it.data, it.bss, it.common, it.noinit);
}

void print_heap(PellumPrinter print, std::size_t free, std::size_t allocated) {
    print("  Heap free space : %zu [%#08x]\n", free, static_cast<unsigned>(free));
    print("  Heap allocated space : %zu [%#08x]\n", allocated, static_cast<unsigned>(allocated));
}

void print_sources(PellumPrinter print) {
    const char *name, *version;
    // The first answer other than 0 ends the list, and name and version are read only after a 0.
    for (std::size_t i = 0; GetRepositoryInfo(i, &name, &version) == 0; ++i)
        print("  %s : %s\n", name, version);
    print("  Tool-chain : %s - %s [%s]\n", GetToolchainName(), GetToolchainVersion(),
          GetToolchainType());
}

} // namespace pellum
