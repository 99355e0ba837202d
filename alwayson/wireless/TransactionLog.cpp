#include "alwayson/wireless/TransactionLog.h"

#include "alwayson/OSPRY/core/utilities.h"

namespace {
constexpr std::size_t longest_log_line = 217, bytes_in_log_line = 50;
} // namespace

void TransactionLog::writeBytes(const char* first, const char* further, OSPRYBytes bytes) {
    const char* name = first;
    do {
        char line[longest_log_line + 1] = {};
        const std::size_t count = std::min(bytes.size(), bytes_in_log_line);
        OSPRY_string_append(line, sizeof line, "[%04x]%s", count_++, name);
        for (const std::byte each : bytes.first(count))
            OSPRY_string_append(line, sizeof line, " %02X", static_cast<unsigned>(each));
        sink(context, line);
        bytes = bytes.subspan(count);
        name = further;
    } while (!bytes.empty());
}

void TransactionLog::writeError(const char* operation) {
    char line[longest_log_line + 1] = {};
    OSPRY_string_append(line, sizeof line, "ERROR! %s is not immediate", operation);
    sink(context, line);
}

OSPRYResult TransactionLog::write(BusOperations steps, OSPRYBytes received) {
    if (!sink) return OSPRY_ERR_INTERNAL;
    for (const BusOperation& step : steps) {
        const bool is_immediate = step.flags & BusOperation::is_inline;
        const auto value = [&](const char* name, const char* operation) {
            is_immediate ? writeBytes(name, name, OSPRY_bytes_of(step.data).first(2))
                         : writeError(operation);
        };
        switch (step.type) {
        case BusOperation::read: {
            const OSPRYBytes bytes =
                received.first(std::min<std::size_t>(step.length, received.size()));
            received = received.subspan(bytes.size());
            is_immediate ? writeBytes("[I2C    Read]", "[I2CReadCont]", bytes)
                         : writeError("ReadOperation");
            break;
        }
        case BusOperation::write:
            writeBytes("[I2C   Write]", "[I2CWriteCon]", step.bytes());
            break;
        case BusOperation::address_to_read:
            value("[I2C ReadReg]", "ReadRegisterOperation");
            break;
        case BusOperation::address_to_write:
            value("[I2CWriteReg]", "WriteRegisterOperation");
            break;
        default:
            value("[???????????]", "OperationNotFound");
        }
    }
    return OSPRY_OK;
}
