#include "pellum/bundle/CFile.h"

#include "pellum/check.h"

#include <cstdio>

int CFile::Print(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    const int size = printInternal(format, arguments);
    va_end(arguments);
    return size;
}

int CFile::printInternal(const char* format, va_list arguments) {
    auto size =
        static_cast<std::uint32_t>(std::vsnprintf(pCurPrintPtr_, logSpaceLetf_, format, arguments));
    PELLUM_CHECK(ASSERT, size <= logSpaceLetf_, size = logSpaceLetf_);
    logSpaceLetf_ -= size;
    pCurPrintPtr_ += size;
    return static_cast<int>(size);
}
