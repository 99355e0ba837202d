#pragma once
// The walk over the service table that brings the services to life.

#include "alwayson/OSPRY/core/OSPRYService.h"

/// Gives a service a channel on an endpoint. An endpoint that no route names serves the services
/// of its own name, each under its id.
struct OSPRYEndpointRoute {
    const char* endpoint;
    std::uint8_t unit;
    std::uint32_t channel;
    const char* service;
};

/// Init, probe, set-up, attach, start and publish, each for all services before the next. Runs the
/// loop while it waits for the host's handshakes. The caller holds access to the DRAM segment.
void OSPRY_init(RunLoop* loop, std::span<OSPRYServiceRecord> table,
                std::span<const OSPRYEndpointRoute> routes);
