#pragma once
// Serves the camera firmware's channel "IO_T2H": files, procedures, traces, errors, power and the
// memory cache. Whatever has come is kept here for the host to look at. Files live in memory, so
// that no name that a firmware gives reaches a real one.

#include "camera/wire/rpc.h"
#include "chip/host/pellum/pellum_host.h"

namespace chip {

class RpcServer {
  public:
    explicit RpcServer(PellumHost& host);
    ~RpcServer() { channel_.receive(nullptr); }
    RpcServer(const RpcServer&) = delete;
    RpcServer& operator=(const RpcServer&) = delete;

    /// The call's buffers, as the host sees them.
    using Buffers = std::span<const std::span<std::byte>>;
    using Procedure = std::function<rpc::Status(Buffers buffers)>;
    /// Calls of other numbers are answered as wrong parameters.
    void serve(std::uint32_t id, Procedure procedure) { procedures_[id] = std::move(procedure); }

    /// A busy host: while it is stalled a message waits, and with it the firmware's client.
    void stall(bool stalled);
    bool has_waiting() const { return waiting_.has_value(); }

    std::map<std::string, std::vector<std::byte>, std::less<>> files;
    std::vector<std::vector<rpc::TraceRecord>> traces; ///< group by group
    std::vector<rpc::ErrorNotification> errors;
    std::vector<sCIspControllerCmdHdrCh> notifications; ///< of channels
    std::optional<bool> power;

    /// Bytes of the memory cache that no stream has. Each gets what it wants, or what is left.
    std::uint32_t cache_left = 4 << 20;

  private:
    void answer(const RingMessage& message);
    template <typename Message>
    void handle(const RingMessage& message, void (RpcServer::*handler)(Message&));

    void call(rpc::Call& message);
    rpc::Status run(const rpc::Procedure& procedure);
    void take(rpc::TraceGroup& group);
    void note(rpc::ErrorNotification& error) { errors.push_back(error); }
    void notify(sCIspControllerCmdHdrCh& message) { notifications.push_back(message); }
    void switch_power(rpc::PowerControl& control) { power = (control.state & 1) != 0; }
    void request(rpc::MCacheRequest& message);
    void update(rpc::MCacheUpdate& message) {
        message.granted = grant(message.streamId, message.size);
    }
    void release(rpc::MCacheRelease& message) { grant(message.streamId, 0); }
    std::uint32_t grant(std::uint32_t stream, std::uint32_t size);

    using FileProcedure = rpc::Status (RpcServer::*)(std::string_view name, rpc::FileBlock& block,
                                                     std::span<std::byte> data);
    void serve_file(std::uint32_t id, FileProcedure procedure);
    rpc::Status measure(std::string_view name, rpc::FileBlock& block, std::span<std::byte>);
    rpc::Status read(std::string_view name, rpc::FileBlock& block, std::span<std::byte> data);
    rpc::Status write(std::string_view name, rpc::FileBlock& block, std::span<std::byte> data);

    Coprocessor& coprocessor_;
    Channel& channel_;
    bool stalled_ = false;
    std::optional<RingMessage> waiting_;
    std::map<std::uint32_t, Procedure> procedures_;
    std::map<std::uint32_t, std::uint32_t> cache_shares_; ///< by stream
};

} // namespace chip
