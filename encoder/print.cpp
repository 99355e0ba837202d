/*
 * Passes printf-style lines on to whatever function encoderPrintFunction points to, as a va_list
 * valid only during that call.
 */
#include "encoder/print.h"

EncoderPrintFunction encoderPrintFunction = nullptr;
bool encoderDebugPrints = false;
// The default reports task 0, so it can be called without any setup.
int (*encoderTaskId)() = [] { return 0; };

void encoderPrint(const char* format, ...) {
    if (!encoderPrintFunction) return;
    va_list arguments;
    va_start(arguments, format);
    encoderPrintFunction(format, arguments);
    va_end(arguments);
}

void encoderDebug(const char* format, ...) {
    if (!encoderPrintFunction || !encoderDebugPrints) return;
    va_list arguments;
    va_start(arguments, format);
    encoderPrintFunction(format, arguments);
    va_end(arguments);
}
