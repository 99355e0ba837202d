#pragma once
// Log lines in a buffer that the host has lent and looks into from time to time. When it is full,
// the oldest line goes.

#include "pellum/objects/CLogger.h"

class CLoggerSharedBuffer final : public CLogger {
  public:
    CLoggerSharedBuffer(VSnprint_t print_into, void* buffer, std::uint32_t size,
                        std::uint32_t entrySize);

    /// Whether a buffer like this can hold lines: the first entry is its header.
    static constexpr bool IsUsable(std::uint32_t size, std::uint32_t entrySize) {
        constexpr std::uint32_t header = 8, entries = 3;
        return entrySize >= header && size / entrySize >= entries;
    }

  private:
    static int PrintSharedBuffer(const char* format, va_list arguments);
    static int LinePrintSharedBuffer(const char* prefix, const char* file, std::size_t line,
                                     const char* format, va_list arguments);
    static void Append(const char* text);
    static std::uint32_t Next(std::uint32_t offset);

    static char* buffer;
    static std::uint32_t size, entrySize;
    static std::uint32_t write; ///< the host could change what the header says
};
