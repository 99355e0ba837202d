#include "chip/host/korvo/syslog.h"

#include "kernel/link/endpoint.h"

#include <cstdio>
#include <cstring>
#include <vector>

namespace chip {

namespace {

enum class Type : std::uint8_t { small_buffer = 1, large_buffer = 2, line = 5, geometry = 8 };

std::string_view text_in(const char* data, std::size_t size) {
    const std::string_view whole(data, size);
    return whole.substr(0, whole.find('\0'));
}

} // namespace

Syslog::Syslog(Coprocessor& coprocessor, KorvoHost& host)
    : coprocessor_(coprocessor), host_(host), buffer_(coprocessor) {
    host.handle(kor_endpoints::syslog, [this](std::uint64_t payload) { take(payload); });
}

void Syslog::take(std::uint64_t payload) {
    switch (static_cast<Type>(payload >> 52 & 0xf)) {
    case Type::geometry:
        entries_ = payload & 0xffffff;
        message_size_ = payload >> 24 & 0xffffff;
        break;
    case Type::small_buffer:
    case Type::large_buffer: {
        kor_buffer_message buffer{payload};
        if (buffer.address() == 0) {
            buffer = buffer_.lend(buffer);
            host_.post(kor_endpoints::syslog, buffer.value);
        }
        ring_ = buffer.address();
        break;
    }
    case Type::line:
        show(static_cast<std::uint32_t>(payload));
        host_.post(kor_endpoints::syslog, payload); // the firmware may use the entry again
        break;
    default:
        break;
    }
}

void Syslog::show(std::uint32_t index) const {
    const std::size_t size = sizeof(kor_syslog_entry) + message_size_;
    const auto entry = coprocessor_.memory(ring_ + index * size, size);
    if (index >= entries_ || entry.empty()) return;
    kor_syslog_entry head;
    std::memcpy(&head, entry.data(), sizeof head);
    const char* const text = reinterpret_cast<const char*>(entry.data()) + sizeof head;
    listener_({head.type & ~kor_syslog_entry::cut, text_in(head.source, sizeof head.source),
               text_in(text, message_size_), (head.type & kor_syslog_entry::cut) != 0});
}

void print_line(const Syslog::Line& line) {
    std::printf("log %u: %.*s%s  [%.*s]\n", line.flags & 7, static_cast<int>(line.text.size()),
                line.text.data(), line.is_cut ? "..." : "", static_cast<int>(line.source.size()),
                line.source.data());
}

} // namespace chip
