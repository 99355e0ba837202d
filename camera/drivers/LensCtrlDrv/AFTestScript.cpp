#include "camera/drivers/LensCtrlDrv/AFTestScript.h"

#include "arch/saturate.h"

#include <algorithm>
#include <array>
#include <iterator>
#include <optional>
#include <string_view>
#include <utility>

namespace {

using Numbers = std::array<float, 8>;

bool ends_line(char c) { return c == '\r' || c == '\n' || c == '\0'; }
bool is_digit(char c) { return c >= '0' && c <= '9'; }

/// Takes what it has read from the text. Only the first of its signs counts.
float read_number(std::string_view& text) {
    const bool negative = text.starts_with('-');
    const auto skip = [&text] { text.remove_prefix(1); };
    while (text.starts_with('-') || text.starts_with('+'))
        skip();
    double value = 0, unit = 1;
    for (; !text.empty() && is_digit(text[0]); skip())
        value = value * 10 + (text[0] - '0');
    if (text.starts_with('.'))
        for (skip(); !text.empty() && is_digit(text[0]); skip())
            value += (text[0] - '0') * (unit /= 10);
    return static_cast<float>(negative ? -value : value);
}

/// A line with a single number, and nothing behind it, is none.
std::optional<Numbers> parse(std::string_view line) {
    line.remove_prefix(std::min(line.find_first_not_of(" \t"), line.size()));
    if (line.starts_with('#') || line.starts_with('/')) return std::nullopt;
    Numbers numbers = {};
    for (std::size_t i = 0; i < numbers.size(); ++i) {
        numbers[i] = read_number(line);
        const std::size_t space = line.find(' ');
        if (space == line.npos) return i > 0 ? std::optional(numbers) : std::nullopt;
        line.remove_prefix(std::min(line.find_first_not_of(' ', space), line.size()));
        if (line.empty()) break;
    }
    return numbers;
}

AFTestScript::Command command_of(const Numbers& it) {
    AFTestScript::Command command = {arch::saturate<std::uint32_t>(it[0]), {}, {}};
    std::transform(&it[1], &it[4], command.fixed,
                   [](float value) { return arch::saturate<std::int32_t>(value * 256); });
    std::transform(&it[4], it.data() + it.size(), command.whole,
                   [](float value) { return arch::saturate<std::int32_t>(value); });
    return command;
}

template <typename Take>
void for_each_command(std::span<const char> text, Take take) {
    for (auto line = text.begin(); line != text.end();) {
        const auto end = std::find_if(line, text.end(), ends_line);
        if (const auto numbers = parse({line, end})) take(command_of(*numbers));
        line = end == text.end() ? end : end + 1;
    }
}

} // namespace

bool AFTestScript::Load(std::span<const char> text, bool append) {
    const AFTestScript old = std::exchange(*this, {});
    const std::size_t kept = append ? old.count_ : 0;
    std::size_t count = kept;
    for_each_command(text, [&](const Command&) { ++count; });
    commands_ = HeapArray<Command>(count, std::nothrow);
    if (!commands_) return false;
    std::copy_n(old.commands_.get(), kept, commands_.get());
    count_ = kept;
    for_each_command(text, [&](const Command& it) {
        if (count_ < count) commands_[count_++] = it;
    });
    return true;
}

AFTestScript::Command AFTestScript::Next() {
    const Command it = commands_[next_];
    next_ = (next_ + 1) % count_;
    return it;
}
