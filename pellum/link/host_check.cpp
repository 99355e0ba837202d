/*
 * Logs the text of a host check that did not hold.
 */
#include "pellum/link/host_check.h"

#include "pellum/objects/CLogger.h"

void pellum::host_is_wrong(const char* text) {
    CLogger::Log("ERR: the host's message is wrong: not %s\n", text);
}
