#pragma once
// The ring that the host lends the hub for its trace.

#include "alwayson/profile_wire.h"
#include "chip/host/hub/hub_host.h"

namespace chip::hub {

class ProfileRing {
  public:
    ProfileRing(Coprocessor& coprocessor, HubHost& hub, std::uint32_t slots);

    Response attach();
    /// Takes what the hub has written since.
    std::vector<OSPRYProfileRecord> drain();
    zeph::profile::RingHeader& header() {
        return *reinterpret_cast<zeph::profile::RingHeader*>(memory_.data);
    }

  private:
    HubHost& hub_;
    const std::uint32_t size_; ///< with the header
    SharedMemory memory_;
};

/// One line, without its end.
std::string describe(const OSPRYProfileRecord& record);

} // namespace chip::hub
