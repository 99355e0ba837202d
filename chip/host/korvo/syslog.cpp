#include "chip/host/korvo/syslog.h"

#include <array>
#include <cstdio>
#include <cstring>
#include <vector>

namespace chip {

namespace {

constexpr std::uint32_t endpoint = 2;

enum class Type : std::uint8_t { small_buffer = 1, large_buffer = 2, line = 5, geometry = 8 };

struct EntryHead {
    std::uint32_t flags;
    std::uint32_t unused;
    std::array<char, 24> source;
};
static_assert(sizeof(EntryHead) == 32);
constexpr std::uint32_t cut = 1u << 31;

std::string_view text_in(const char* data, std::size_t size) {
    const std::string_view whole(data, size);
    return whole.substr(0, whole.find('\0'));
}

} // namespace

Syslog::Syslog(Coprocessor& coprocessor, KorvoHost& host)
    : coprocessor_(coprocessor), host_(host), buffer_(coprocessor) {
    host.handle(endpoint, [this](std::uint64_t payload) { take(payload); });
}

void Syslog::take(std::uint64_t payload) {
    switch (static_cast<Type>(payload >> 52 & 0xf)) {
    case Type::geometry:
        entries_ = payload & 0xffffff;
        message_size_ = payload >> 24 & 0xffffff;
        break;
    case Type::small_buffer:
    case Type::large_buffer: {
        BufferMessage buffer{payload};
        if (buffer.address() == 0) {
            buffer = buffer_.lend(buffer);
            host_.post(endpoint, buffer.payload);
        }
        ring_ = buffer.address();
        break;
    }
    case Type::line:
        show(static_cast<std::uint32_t>(payload));
        host_.post(endpoint, payload); // the firmware may use the entry again
        break;
    default:
        break;
    }
}

void Syslog::show(std::uint32_t index) const {
    const std::size_t size = sizeof(EntryHead) + message_size_;
    const auto entry = coprocessor_.memory(ring_ + index * size, size);
    if (index >= entries_ || entry.empty()) return;
    EntryHead head;
    std::memcpy(&head, entry.data(), sizeof head);
    const char* const text = reinterpret_cast<const char*>(entry.data()) + sizeof head;
    listener_({head.flags & ~cut, text_in(head.source.data(), head.source.size()),
               text_in(text, message_size_), (head.flags & cut) != 0});
}

void print_line(const Syslog::Line& line) {
    std::printf("log %u: %.*s%s  [%.*s]\n", line.flags & 7, static_cast<int>(line.text.size()),
                line.text.data(), line.is_cut ? "..." : "", static_cast<int>(line.source.size()),
                line.source.data());
}

} // namespace chip
