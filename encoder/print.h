#pragma once

#include <cstdarg>

// Where the encoder's plain classes print. The image hands the lines to the framework's logger;
// until someone listens they are dropped. The pointer is set once, before the first task runs.
using EncoderPrintFunction = void (*)(const char* format, va_list arguments);
extern EncoderPrintFunction encoderPrintFunction;

[[gnu::format(printf, 1, 2)]] void encoderPrint(const char* format, ...);
