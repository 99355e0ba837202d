#include "chip/host/korvo/crash_log_endpoint.h"

namespace chip {

namespace {

constexpr std::uint32_t endpoint = 1;
constexpr std::uint64_t crash_command = 34, snapshot_command = 64, clear_command = 0x10000;

} // namespace

CrashLogs::CrashLogs(Coprocessor& coprocessor, KorvoHost& host)
    : coprocessor_(coprocessor), host_(host), buffer_(coprocessor) {
    host.handle(endpoint, [this](std::uint64_t payload) { take({payload}); });
}

void CrashLogs::take(BufferMessage message) {
    if (message.address() == 0) {
        host_.post(endpoint, buffer_.lend(message).payload);
    } else {
        latest_ = message;
        ++count_;
    }
}

std::optional<CrashLog> CrashLogs::latest() const {
    return CrashLog::read(coprocessor_.memory(latest_.address(), latest_.size()));
}

std::optional<CrashLog> CrashLogs::request(std::uint64_t command) {
    const unsigned before = count_;
    host_.post(endpoint, command);
    if (!host_.wait([&] { return count_ != before; })) return std::nullopt;
    return latest();
}

std::optional<CrashLog> CrashLogs::snapshot() { return request(snapshot_command); }
std::optional<CrashLog> CrashLogs::crash() { return request(crash_command); }
bool CrashLogs::clear() { return host_.send(endpoint, clear_command); }

} // namespace chip
