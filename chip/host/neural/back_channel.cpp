#include "chip/host/neural/back_channel.h"

#include <algorithm>
#include <cstring>

namespace chip {

BackChannel::BackChannel(PellumHost& host)
    : coprocessor_(host.coprocessor()), channel_(host.channel("IO_T2H")) {
    channel_.receive([this](const RingMessage& message) {
        stalled_ ? waiting_.push_back(message) : answer(message);
    });
}

void BackChannel::stall(bool stalled) {
    stalled_ = stalled;
    for (; !stalled && !waiting_.empty(); waiting_.pop_front())
        answer(waiting_.front());
}

template <typename Record>
std::optional<Record> BackChannel::read(std::uint64_t address, std::size_t size) {
    const std::span bytes = coprocessor_.memory(address, size);
    if (bytes.empty() || size > sizeof(Record)) return std::nullopt;
    Record record = {};
    std::memcpy(&record, bytes.data(), size);
    return record;
}

template <typename Record>
bool BackChannel::keep(std::vector<Record>& records, const RingMessage& message) {
    const auto record = read<Record>(message.address, message.size);
    if (record) records.push_back(*record);
    return record.has_value();
}

void BackChannel::answer(const RingMessage& message) {
    auto header = read<sCQelCmdHeader>(message.address);
    if (header && !take(header->id, message)) {
        header->status = CQEL_STATUS_FAILURE;
        std::memcpy(coprocessor_.memory(message.address, sizeof(*header)).data(), &*header,
                    sizeof(*header));
    }
    channel_.send(message);
}

bool BackChannel::take(std::uint16_t id, const RingMessage& message) {
    switch (id) {
    case CQEL_CMD_PROGRAM_EVENT:
        return keep(events, message);
    case CQEL_CMD_DBG_EVENT:
        return keep(debug_events, message);
    case CQEL_CMD_CH_RESET_NOTIFICATION:
        return keep(resets, message);
    case CQEL_CMD_CH_ERROR_NOTIFICATION:
        return keep(errors, message);
    case CQEL_CMD_CH_POWER_CONTROL: {
        const auto control = read<sCQelCmdPowerControl>(message.address, message.size);
        if (control) power = (control->state & 1) != 0;
        return control.has_value();
    }
    case CQEL_CMD_CH_SIGNPOST_NOTIFICATION_GROUP: {
        const auto group = read<sCQelCmdSignpostGroup>(message.address, message.size);
        if (!group || group->count > group->most) return false;
        traces.emplace_back(group->records, group->records + group->count);
        return true;
    }
    case CQEL_CMD_BACK_CHANNEL_RPC: {
        const auto call = read<sCQelCmdBackChannelRpc>(message.address, message.size);
        return call && serve_file(*call);
    }
    default:
        return false;
    }
}

bool BackChannel::serve_file(const sCQelCmdBackChannelRpc& call) {
    using File = sCQelCmdBackChannelRpc::File;
    const auto file = read<File>(call.buffer[0].address);
    if (!file || file->nameLen > sizeof(file->name)) return false;
    const std::string name(file->name, file->nameLen);
    const std::span data = call.buffers == 2
                               ? coprocessor_.memory(call.buffer[1].address, call.buffer[1].length)
                               : std::span<std::byte>();
    const auto [first, second] = file->words;

    if (call.operation == call.file_write) {
        if (first > data.size()) return false;
        std::vector<std::byte>& content = files[name];
        if (second == 0) content.clear();
        content.insert(content.end(), data.begin(), data.begin() + first);
        return true;
    }
    const auto found = files.find(name);
    if (found == files.end()) return false;
    const std::vector<std::byte>& content = found->second;
    if (call.operation == call.file_info) {
        const auto length = static_cast<std::uint32_t>(content.size());
        const std::span place = coprocessor_.memory(call.buffer[0].address, sizeof(File));
        std::memcpy(place.data() + offsetof(File, words), &length, sizeof(length));
        return true;
    }
    if (call.operation != call.file_read || second > data.size() ||
        std::uint64_t{first} + second > content.size())
        return false;
    std::copy_n(content.begin() + first, second, data.begin());
    return true;
}

} // namespace chip
