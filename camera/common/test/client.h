#pragma once
// A firmware with an RPC client, and a host that serves it.

#include "camera/common/rpc/CRPCClient.h"
#include "camera/test/rig.h"
#include "chip/host/camera/rpc_server.h"
#include "pellum/link/CEnvironment.h"

namespace camera::test {

struct Client : CRPCClient {
    explicit Client(std::uint32_t enabled = 1)
        : CRPCClient("RPCDaemon", nullptr, 56, CEnvironment::ChannelManagerGet("IO_T2H"),
                     CEnvironment::ChannelIndexGet("IO_T2H")) {
        Enable(enabled);
    }
};

struct Served : Rig {
    /// The first arguments of all records so far.
    std::vector<std::uint32_t> traced() const {
        std::vector<std::uint32_t> all;
        for (const auto& group : server.traces)
            for (const rpc::TraceRecord& record : group)
                all.push_back(record.arguments[0]);
        return all;
    }
    chip::RpcServer server{host};
};

} // namespace camera::test
