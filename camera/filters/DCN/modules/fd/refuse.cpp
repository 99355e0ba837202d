/*
 * Passes a printf-style message on to the log and returns false.
 */
#include "camera/filters/DCN/modules/fd/refuse.h"

#include "pellum/objects/CLogger.h"

bool fwDetectorRefuse(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    CLogger::VPrint(format, arguments);
    va_end(arguments);
    return false;
}
