/*
 * Measures how deep a stack has gone by filling it with a repeated eight-byte pattern and later
 * searching from its low end, which is reached last, for the first word that differs.
 */
#include "kernel/threads/stack_watermark.h"

#include "kernel/abort.h"

#include <algorithm>
#include <cstdint>
#include <cstring>

namespace {

constexpr char pattern_text[] = "KORSTACK";
constexpr std::size_t word = sizeof(std::uint64_t);

std::uint64_t pattern() {
    std::uint64_t value;
    std::memcpy(&value, pattern_text, word);
    return value;
}

} // namespace

void _kor_stack_fill(void* stack_base, std::size_t stack_size) {
    auto* const words = static_cast<std::uint64_t*>(stack_base);
    std::fill_n(words, stack_size / word, pattern());
    stack_size %= word;
    KOR_ASSERT("stack_watermark", stack_size == 0);
}

std::size_t _kor_stack_used(const void* stack_base, std::size_t stack_size) {
    const auto* const words = static_cast<const std::uint64_t*>(stack_base);
    const auto* const end = words + stack_size / word;
    const auto* const used =
        std::find_if(words, end, [value = pattern()](std::uint64_t w) { return w != value; });
    // Everything above that word counts as used, untouched gaps included: with the lowest 600 of
    // 1024 bytes intact, the answer is 424.
    return static_cast<std::size_t>(end - used) * word;
}
