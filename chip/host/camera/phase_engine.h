#pragma once
// The host runs the pixel engine of phase detection for the firmware.

#include "camera/filters/Algorithm/PDAF/pixelengine/PDAFPixelEngine.h"
#include "chip/host/camera/rpc_server.h"

namespace chip {

inline constexpr std::uint32_t phase_engine_offered = 0xF
                                                      << 14; ///< of the RPC client's enable word

/// The planes come first, then the context, which takes the results.
inline rpc::Status run_phase_engine(RpcServer::Buffers buffers) {
    const auto plane = [&](std::size_t k) {
        return reinterpret_cast<const std::uint8_t*>(buffers[k].data());
    };
    auto* const context = reinterpret_cast<PDAF::PixelEngine::Context*>(buffers.back().data());
    if (buffers.back().size() != sizeof(*context)) return EXE_STATUS_RUN_ERROR_PARAMETER;
    if (buffers.size() == 2)
        Process_x1(plane(0), context);
    else if (buffers.size() == 3)
        Process_x2(plane(0), plane(1), context);
    else
        Process_x4(plane(0), plane(1), plane(2), plane(3), context);
    return EXE_STATUS_OK;
}

inline void serve_phase_engine(RpcServer& server) {
    for (const std::uint32_t procedure : {14, 15, 17})
        server.serve(procedure, run_phase_engine);
}

} // namespace chip
