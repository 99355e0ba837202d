#pragma once

#include "camera/common/rpc/CRPCClient.h"

namespace camera {

/// Marks the progress of a start in the host's traces.
inline void milestone(std::uint32_t number, std::size_t channel = rpc::firmware_trace_channel) {
    if (CRPCClient* const client = CRPCClient::instance)
        client->TracePost2Host(channel, rpc::milestone_type, number, 0, 0, 0);
}

} // namespace camera
