#include "encoder/print.h"

EncoderPrintFunction encoderPrintFunction = nullptr;

void encoderPrint(const char* format, ...) {
    if (!encoderPrintFunction) return;
    va_list arguments;
    va_start(arguments, format);
    encoderPrintFunction(format, arguments);
    va_end(arguments);
}
