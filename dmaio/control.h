#pragma once
// The endpoints that the host configures the firmware with and reads its statistics from.

#include "dmaio/endpoint.h"

namespace dmaio {

class ControlEndpoint final : public ep_object {
  public:
    ControlEndpoint() : ep_object(control_endpoint) {}
    void handle_msg(const dma_ep_msg& message) override;
};

class PerfEndpoint final : public ep_object {
  public:
    PerfEndpoint() : ep_object(perf_endpoint) {}
    void handle_msg(const dma_ep_msg& message) override;
};

} // namespace dmaio
