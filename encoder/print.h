#pragma once

#include <cstdarg>

/// Where the encoder's plain classes print. The image hands the lines to the framework's logger;
/// until someone listens they are dropped. The variables are set once, before the first task runs.
using EncoderPrintFunction = void (*)(const char* format, va_list arguments);
extern EncoderPrintFunction encoderPrintFunction;
extern bool encoderDebugPrints;
/// Names the running task in the lines that tell of entering an operation.
extern int (*encoderTaskId)();

/// What must always appear: errors, warnings, dumps that were asked for.
[[gnu::format(printf, 1, 2)]] void encoderPrint(const char* format, ...);

/// What an object tells of its own work. Silent unless encoderDebugPrints.
[[gnu::format(printf, 1, 2)]] void encoderDebug(const char* format, ...);
