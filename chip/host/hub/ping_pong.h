#pragma once
// A client that finds a service's latest sample in memory of its own, without asking for it.

#include "chip/host/hub/hub_host.h"

namespace chip::hub {

class PingPongClient {
  public:
    struct Sample {
        std::uint64_t value; ///< a sensor's is the time
        Bytes payload;
    };

    PingPongClient(Coprocessor& coprocessor, HubHost& hub, std::string service, std::uint64_t id)
        : coprocessor_(coprocessor), hub_(hub), service_(std::move(service)), id_(id) {}

    /// For samples of up to so many bytes.
    Response open(std::uint32_t capacity);
    Response close();
    /// Nothing before the first one.
    std::optional<Sample> latest() const;

  private:
    Coprocessor& coprocessor_;
    HubHost& hub_;
    const std::string service_;
    const std::uint64_t id_;
    SharedMemory memory_{};
    std::uint32_t capacity_ = 0;
};

} // namespace chip::hub
