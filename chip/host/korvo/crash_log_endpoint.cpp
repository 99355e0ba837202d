/*
 * Lends the firmware memory for its crash logs and keeps the place of the newest one. Messages
 * arrive through the handler in take(), which runs while the host polls; request() posts a command
 * and waits for take() to raise the count.
 */
#include "chip/host/korvo/crash_log_endpoint.h"

#include "kernel/link/endpoint.h"

namespace chip {

using Command = kor_crashlog_command;
using kor_endpoints::crashlog;

CrashLogs::CrashLogs(Coprocessor& coprocessor, KorvoHost& host)
    : coprocessor_(coprocessor), host_(host), buffer_(coprocessor) {
    host.handle(crashlog, [this](std::uint64_t payload) { take({payload}); });
}

void CrashLogs::take(kor_buffer_message message) {
    // Without an address the message asks for memory; with one it announces a log.
    if (message.address() == 0) {
        host_.post(crashlog, buffer_.lend(message).value);
    } else {
        latest_ = message;
        ++count_;
    }
}

std::optional<CrashLog> CrashLogs::latest() const {
    return CrashLog::read(coprocessor_.memory(latest_.address(), latest_.size()));
}

std::optional<CrashLog> CrashLogs::request(Command command) {
    // Taken before the command is posted, so that the log it causes makes a difference.
    const unsigned before = count_;
    host_.post(crashlog, static_cast<std::uint64_t>(command));
    if (!host_.wait([&] { return count_ != before; })) return std::nullopt;
    return latest();
}

std::optional<CrashLog> CrashLogs::snapshot() { return request(Command::snapshot); }
std::optional<CrashLog> CrashLogs::crash() { return request(Command::crash); }
bool CrashLogs::clear() { return host_.send(crashlog, static_cast<std::uint64_t>(Command::clear)); }

} // namespace chip
