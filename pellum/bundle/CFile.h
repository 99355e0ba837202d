#pragma once
// Prints into an area of fixed size, one text behind the other, with a NUL behind the last.

#include <cstdarg>
#include <cstdint>

class CFile {
  public:
    CFile(char* area, std::uint32_t size)
        : pSharedMemory_(area), pCurPrintPtr_(area), logSpaceLetf_(size) {}

    /// The number of characters. They have to fit.
    [[gnu::format(printf, 2, 3)]] int Print(const char* format, ...);
    /// Characters so far.
    std::uint32_t Size() const {
        return static_cast<std::uint32_t>(pCurPrintPtr_ - pSharedMemory_);
    }

  private:
    int printInternal(const char* format, va_list arguments);

    char* const pSharedMemory_;
    char* pCurPrintPtr_;
    std::uint32_t logSpaceLetf_;
};
