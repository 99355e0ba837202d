#pragma once
// The host's part in everything that a Korvo kernel tells of its firmware. Every firmware that has
// these endpoints waits for its host to serve them.

#include "chip/host/korvo/crash_log_endpoint.h"
#include "chip/host/korvo/io_reports.h"
#include "chip/host/korvo/syslog.h"

namespace chip {

struct KorvoServices {
    KorvoServices(Coprocessor& coprocessor, KorvoHost& host)
        : crash_logs(coprocessor, host), syslog(coprocessor, host), io_reports(coprocessor, host) {}

    CrashLogs crash_logs;
    Syslog syslog;
    IoReports io_reports;
};

} // namespace chip
