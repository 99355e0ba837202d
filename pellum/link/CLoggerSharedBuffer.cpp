/*
 * Keeps log lines in a ring of equal entries in memory that the host reads. A line is formatted on
 * the stack, then Append() copies it to the entry at `write` and publishes the new offset in the
 * header. The offsets count bytes from the start of the buffer, and the first entry is left to the
 * header.
 */
#include "pellum/link/CLoggerSharedBuffer.h"

#include "arch/processor.h"
#include "pellum/link/wire.h"

#include <algorithm>
#include <cstring>

char* CLoggerSharedBuffer::buffer = nullptr;
std::uint32_t CLoggerSharedBuffer::size = 0;
std::uint32_t CLoggerSharedBuffer::entrySize = 0;
std::uint32_t CLoggerSharedBuffer::write = 0;

namespace {

// A line is made on the stack and appended in one go, so that nobody waits for whoever is
// interrupted while he prints.
constexpr std::size_t longest_line = 256;

} // namespace

CLoggerSharedBuffer::CLoggerSharedBuffer(VSnprint_t print_into, void* memory, std::uint32_t bytes,
                                         std::uint32_t entry)
    : CLogger(PrintSharedBuffer, print_into) {
    buffer = static_cast<char*>(memory);
    size = bytes;
    // Equal offsets mean an empty ring. Nothing may print before this body has run, as the base
    // class already has the print method while `buffer` is still unset.
    write = entrySize = entry;
    *reinterpret_cast<sSharedLogHeader*>(buffer) = {.write = entry, .read = entry};
    DebugOutMethod = ErrorOutMethod = AssertOutMethod = LinePrintSharedBuffer;
}

std::uint32_t CLoggerSharedBuffer::Next(std::uint32_t offset) {
    // Goes on only if a whole entry fits after the next offset, otherwise back to the first line.
    // With 1000 bytes and entries of 256, 256 leads to 512, but 512 leaves 488, less than 2 * 256,
    // and leads back to 256. The product has 64 bits so that a huge entry size can't overflow.
    return size - offset >= 2 * std::uint64_t{entrySize} ? offset + entrySize : entrySize;
}

void CLoggerSharedBuffer::Append(const char* text) {
    auto& header = *reinterpret_cast<volatile sSharedLogHeader*>(buffer);
    const std::size_t length = std::strlen(text) + 1;
    // Holds to the end of the function, so that an interrupt's line can't take the same entry.
    const arch::IrqMask mask;
    std::memcpy(buffer + write, text, length);
    write = Next(write);
    // Meeting `read` would make a full ring look empty, so the oldest line is dropped and one
    // entry stays free. With lines at 256, 512 and 768, the third one brings `write` back to 256
    // and moves `read` to 512.
    if (header.read == write) header.read = Next(write);
    arch::memory_barrier(); // the line comes before the news of it
    header.write = write;
}

int CLoggerSharedBuffer::PrintSharedBuffer(const char* format, va_list arguments) {
    char text[longest_line];
    // Bounded by the stack buffer and by the entry, as Append() copies without a check: entries of
    // 128 bytes allow 128, entries of 512 only 256.
    const int count =
        vsnprint(text, std::min<std::size_t>(sizeof(text), entrySize), format, arguments);
    if (count > 0) Append(text);
    return count;
}

int CLoggerSharedBuffer::LinePrintSharedBuffer(const char* prefix, const char* file,
                                               std::size_t line, const char* format,
                                               va_list arguments) {
    char text[longest_line];
    const int count = BuildMessageString(text, std::min<std::size_t>(sizeof(text), entrySize),
                                         prefix, file, line, format, arguments);
    if (count > 0) Append(text);
    return count;
}
