#include "chip/host/pellum/log_reader.h"

#include <atomic>
#include <string>

namespace chip {

namespace {

std::string_view text_of(std::span<const std::byte> bytes) {
    const std::string_view all(reinterpret_cast<const char*>(bytes.data()), bytes.size());
    return all.substr(0, all.find('\0'));
}

} // namespace

LogReader::LogReader(Coprocessor& coprocessor, Channel& terminal)
    : coprocessor_(coprocessor), terminal_(terminal) {
    read_terminal(true);
}

void LogReader::read_terminal(bool reads) {
    if (reads)
        terminal_.receive([this](const RingMessage& message) { take(message); });
    else
        terminal_.receive(nullptr);
}

void LogReader::take(const RingMessage& message) {
    const HeldTime held(coprocessor_); // a burst of lines would hold up the chip's next events
    listener_(LogKind{message.argument},
              text_of(coprocessor_.memory(message.address, message.size)));
    terminal_.send({}); // nobody waits for it, but the slot is free again
}

void LogReader::watch(const SharedMemory& buffer, std::uint32_t entry_size) {
    buffer_ = buffer;
    entry_size_ = entry_size;
}

void LogReader::poll() {
    if (!buffer_) return;
    auto& header = *reinterpret_cast<sSharedLogHeader*>(buffer_.data);
    const std::atomic_ref read(header.read), write(header.write);
    for (auto place = read.load(); place != write.load(); place = read.load()) {
        if (place < entry_size_ || place + entry_size_ > buffer_.size) return; // not set up yet
        const std::string line(text_of({buffer_.data + place, entry_size_}));
        auto next = place + entry_size_;
        if (next + entry_size_ > buffer_.size) next = entry_size_;
        // Otherwise the firmware has dropped the line, and may have written over it.
        if (read.compare_exchange_strong(place, next)) listener_(LogKind::print, line);
    }
}

} // namespace chip
