/*
 * Answers the camera firmware's ring messages one at a time. An arriving message is parked in
 * waiting_ and reaches answer() at once, or when a stall ends. There the header's id picks a
 * handler, which changes a copy of the message that is then written back over the same memory
 * before the reply goes out. Remote calls pass through call() to run(), which finds the procedure
 * by number and hands it views of its buffers; the constructor registers the file procedures in
 * that same table.
 */
#include "chip/host/camera/rpc_server.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace chip {

RpcServer::RpcServer(PellumHost& host)
    : coprocessor_(host.coprocessor()), channel_(host.channel("IO_T2H")) {
    serve_file(rpc::file_info, &RpcServer::measure);
    serve_file(rpc::file_read, &RpcServer::read);
    serve_file(rpc::file_write, &RpcServer::write);
    channel_.receive([this](const RingMessage& message) {
        waiting_ = message; // the client sends one at a time
        // Passing the present state changes nothing but answers the message at once unless the
        // host is stalled.
        stall(stalled_);
    });
}

void RpcServer::stall(bool stalled) {
    stalled_ = stalled;
    // The exchange empties waiting_ before answer() runs, so a message that arrives during the
    // answer isn't erased afterwards.
    if (!stalled && waiting_) answer(*std::exchange(waiting_, std::nullopt));
}

// --- messages ---

/// On a copy, which goes back as the answer. What is too short comes back as it is.
template <typename Message>
void RpcServer::handle(const RingMessage& message, void (RpcServer::*handler)(Message&)) {
    const auto memory = coprocessor_.memory(message.address, message.size);
    Message copy{};
    if (memory.size() < sizeof(copy)) return;
    std::memcpy(static_cast<void*>(&copy), memory.data(), sizeof(copy));
    (this->*handler)(copy);
    std::memcpy(memory.data(), &copy, sizeof(copy));
}

void RpcServer::answer(const RingMessage& message) {
    rpc::Header header;
    const auto start = coprocessor_.memory(message.address, sizeof(header));
    std::ranges::copy(start, reinterpret_cast<std::byte*>(&header));
    switch (header.id) {
    case CISP_CMD_BACK_CHANNEL_RPC:
        handle(message, &RpcServer::call);
        break;
    case CISP_CMD_CH_SIGNPOST_NOTIFICATION_GROUP:
        handle(message, &RpcServer::take);
        break;
    case CISP_CMD_CH_ERROR_NOTIFICATION:
        handle(message, &RpcServer::note);
        break;
    case CISP_CMD_CH_FRAMEDONE_TIMEOUT:
    case CISP_CMD_CH_FOCUS_DRIVER_INIT_FAILED:
        handle(message, &RpcServer::notify);
        break;
    case CISP_CMD_CH_POWER_CONTROL:
        handle(message, &RpcServer::switch_power);
        break;
    case CISP_CMD_MCACHE_REQUEST:
        handle(message, &RpcServer::request);
        break;
    case CISP_CMD_MCACHE_UPDATE:
        handle(message, &RpcServer::update);
        break;
    case CISP_CMD_MCACHE_RELEASE:
        handle(message, &RpcServer::release);
        break;
    }
    // An unknown id gets its reply too, with the memory unchanged. The second field never exceeds
    // the message's size: size 256 and argument 64 give 64.
    channel_.send({message.address, std::min(message.size, message.argument), 0});
}

void RpcServer::take(rpc::TraceGroup& group) {
    // The count comes from the message, so it is capped before it is used as the end of the array.
    traces.emplace_back(group.records,
                        group.records + std::min(group.count, rpc::trace_records_max));
}

// --- procedures ---

void RpcServer::call(rpc::Call& message) {
    const auto time = [this] { return coprocessor_.now() / 4; }; // at the time code's 6 MHz
    rpc::Procedure& procedure = message.rpcList[0];
    procedure.hostReceiveTime = time();
    procedure.status = run(procedure);
    procedure.hostSendTime = time();
}

rpc::Status RpcServer::run(const rpc::Procedure& procedure) {
    const auto known = procedures_.find(procedure.id);
    // The count has to be checked before the span below is made of it, or the loop could run past
    // bufferList.
    if (known == procedures_.end() || procedure.nbfOfBuf > rpc::buffers_max)
        return EXE_STATUS_RUN_ERROR_PARAMETER;
    // A buffer without memory still takes its place in the list, so that buffers[1] is the second
    // one whatever became of the first.
    std::vector<std::span<std::byte>> buffers; // empty where there is no memory
    for (const rpc::Buffer& buffer : std::span(procedure.bufferList, procedure.nbfOfBuf))
        buffers.push_back(coprocessor_.memory(buffer.addr, buffer.size));
    return known->second(buffers);
}

// --- files ---

void RpcServer::serve_file(std::uint32_t id, FileProcedure procedure) {
    serve(id, [this, procedure](Buffers buffers) {
        rpc::FileBlock block;
        if (buffers.empty() || buffers[0].size() < sizeof(block))
            return EXE_STATUS_RUN_ERROR_PARAMETER;
        std::memcpy(&block, buffers[0].data(), sizeof(block));
        // Some count their whole buffer as the name.
        const std::size_t room = std::min<std::size_t>(block.nameLen, sizeof(block.name));
        // Ends at the first zero byte, or at room if there is none, so a nameLen that covers the
        // whole array still gives "a.bin" as five characters. The view points into the local block
        // and is good only during this call.
        const std::string_view name(block.name, strnlen(block.name, room));
        block.result = (this->*procedure)(name, block,
                                          buffers.size() > 1 ? buffers[1] : std::span<std::byte>());
        // Written back after a failure as well, so the caller finds the same result in the block
        // and in the procedure's status.
        std::memcpy(buffers[0].data(), &block, sizeof(block));
        return block.result;
    });
}

rpc::Status RpcServer::measure(std::string_view name, rpc::FileBlock& block, std::span<std::byte>) {
    const auto file = files.find(name);
    if (file == files.end()) return EXE_STATUS_RUN_ERROR_FILE_ACCESS;
    block.info.size = static_cast<std::uint32_t>(file->second.size());
    return EXE_STATUS_OK;
}

/// As much as there is.
rpc::Status RpcServer::read(std::string_view name, rpc::FileBlock& block,
                            std::span<std::byte> data) {
    const auto file = files.find(name);
    if (file == files.end()) return EXE_STATUS_RUN_ERROR_FILE_ACCESS;
    // An offset equal to the file's size passes and copies nothing. With 10 bytes in the file,
    // offset 8 and size 4 copy the last 2.
    if (block.read.size > data.size() || block.read.offset > file->second.size())
        return EXE_STATUS_RUN_ERROR_PARAMETER;
    const auto rest = std::span(file->second).subspan(block.read.offset);
    std::copy_n(rest.begin(), std::min<std::size_t>(rest.size(), block.read.size), data.begin());
    return EXE_STATUS_OK;
}

rpc::Status RpcServer::write(std::string_view name, rpc::FileBlock& block,
                             std::span<std::byte> data) {
    if (block.write.size > data.size()) return EXE_STATUS_RUN_ERROR_PARAMETER;
    // Creates the file if there is none; the size is checked first, so a refused write leaves no
    // empty file behind.
    std::vector<std::byte>& file = files[std::string(name)];
    if (block.write.append == 0) file.clear();
    file.insert(file.end(), data.begin(), data.begin() + block.write.size);
    return EXE_STATUS_OK;
}

// --- the memory cache ---

std::uint32_t RpcServer::grant(std::uint32_t stream, std::uint32_t size) {
    // The old share goes back before the new one is taken, so cache_left plus all shares stays
    // constant. With 1 MiB left, a stream that holds 3 MiB and asks for 2 MiB gets 2, and 2 are
    // left. Size 0 just returns the share, which is how release() works.
    std::uint32_t& share = cache_shares_[stream];
    cache_left += share;
    share = std::min(size, cache_left);
    cache_left -= share;
    return share;
}

void RpcServer::request(rpc::MCacheRequest& message) {
    constexpr std::uint32_t first_own_mark = 32; // below are those of streams without a share
    message.granted = grant(message.streamId, message.size);
    message.numofdsids =
        message.streamId == CISP_MCACHE_STREAM_ID_WARPER_GDC ? CISP_MAX_MCACHE_DSIDS : 1;
    // Each stream has a block of CISP_MAX_MCACHE_DSIDS marks of its own, so two streams never
    // share one. Stream 0 begins at 32.
    for (std::uint32_t i = 0; i < message.numofdsids; ++i)
        message.dsids[i] = first_own_mark + CISP_MAX_MCACHE_DSIDS * message.streamId + i;
}

} // namespace chip
