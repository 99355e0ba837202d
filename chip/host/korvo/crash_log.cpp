/*
 * Checks a crash log and splits it into sections that can be looked up by tag. read() copies the
 * log first and then walks the copy, so the sections point into memory that the CrashLog owns.
 * Moving the log keeps them valid, because a moved vector hands over its buffer. find() and
 * message() rely on that walk having succeeded.
 */
#include "chip/host/korvo/crash_log.h"

#include "arch/tag.h"

#include <algorithm>
#include <cstring>

namespace chip {

using Header = kor_crashlog_header;

std::optional<CrashLog> CrashLog::read(std::span<const std::byte> bytes) {
    CrashLog log;
    // The shortest log is two headers, the one in front and its repetition at the end.
    if (bytes.size() < 2 * sizeof(Header)) return std::nullopt;
    std::memcpy(&log.header_, bytes.data(), sizeof(Header));
    // `used` covers both headers. It is checked against the span before anything is copied by it.
    const std::size_t used = log.header_.used;
    if (log.header_.magic != Header::expected_magic ||
        log.header_.format != Header::current_format || used < 2 * sizeof(Header) ||
        used > bytes.size())
        return std::nullopt;

    // The firmware may write its next log at any time: this one is looked at in a copy.
    log.bytes_.assign(bytes.begin(), bytes.begin() + static_cast<std::ptrdiff_t>(used));
    const std::span<const std::byte> whole = log.bytes_;
    if (!std::ranges::equal(whole.first(sizeof(Header)), whole.last(sizeof(Header))))
        return std::nullopt;

    auto rest = whole.subspan(sizeof(Header), used - 2 * sizeof(Header));
    while (!rest.empty()) {
        kor_crashlog_section head;
        if (rest.size() < sizeof head) return std::nullopt;
        std::memcpy(&head, rest.data(), sizeof head);
        // A section's size includes its head. A smaller one, such as 0, would leave `rest` as it
        // is and the loop would never end.
        if (head.size < sizeof head || head.size > rest.size()) return std::nullopt;
        log.sections_.push_back(
            {head.tag, head.flags, rest.subspan(sizeof head, head.size - sizeof head)});
        rest = rest.subspan(head.size);
    }
    return log;
}

std::optional<std::uint32_t> CrashLog::second_type() const {
    return header_.flags & Header::crashed_again ? std::optional(header_.second_type)
                                                 : std::nullopt;
}

// The first section wins if a tag occurs twice. The pointer lasts as long as the log's list of
// sections.
const CrashLog::Section* CrashLog::find(std::uint32_t tag) const {
    const auto found = std::ranges::find(sections_, tag, &Section::tag);
    return found == sections_.end() ? nullptr : &*found;
}

std::string_view CrashLog::message() const {
    constexpr std::size_t before_text = 4;
    const Section* const section = find(arch::tag("Cstr"));
    if (!section || section->data.size() <= before_text) return {};
    const std::string_view text(reinterpret_cast<const char*>(section->data.data()),
                                section->data.size());
    // Four bytes precede the text. If the zero is at 9, the text is 9 - 4 = 5 characters long;
    // without a zero the count is huge and substr() stops at the section's end.
    return text.substr(before_text, text.find('\0', before_text) - before_text);
}

const char* crash_type_name(std::uint32_t type) {
    switch (type) {
    case 1:
        return "undefined instruction";
    case 2:
        return "unexpected system call";
    case 3:
        return "instruction abort";
    case 4:
        return "data abort";
    case 9:
        return "exception";
    case 10:
        return "system error";
    case 32:
        return "the firmware gave up";
    case 33:
        return "forced by the fast interrupt";
    case 34:
        return "forced by message";
    case 64:
        return "snapshot";
    default:
        return "unknown";
    }
}

} // namespace chip
