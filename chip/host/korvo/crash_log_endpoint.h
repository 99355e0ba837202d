#pragma once
// Endpoint 1 of a Korvo firmware: the host lends memory for crash logs and gets to know of each.

#include "chip/host/korvo/crash_log.h"
#include "chip/host/korvo/korvo_host.h"
#include "chip/host/korvo/lent_buffer.h"

namespace chip {

class CrashLogs {
  public:
    CrashLogs(Coprocessor& coprocessor, KorvoHost& host);

    /// Has the firmware write a log and go on.
    std::optional<CrashLog> snapshot();
    /// Has it write a log and stop.
    std::optional<CrashLog> crash();
    /// The log has been read: the firmware forgets it.
    bool clear();

    /// The firmware's latest log, whatever the reason; nothing before the first one.
    std::optional<CrashLog> latest() const;
    /// How many there were.
    unsigned count() const { return count_; }

  private:
    void take(kor_buffer_message message);
    std::optional<CrashLog> request(kor_crashlog_command command);

    Coprocessor& coprocessor_;
    KorvoHost& host_;
    LentBuffer buffer_;
    kor_buffer_message latest_{};
    unsigned count_ = 0;
};

} // namespace chip
