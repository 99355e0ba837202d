#pragma once
// The camera's end of its three links to the hub, with the host's part in setting them up. It
// answers pings by itself.

#include "alwayson/camera_link_wire.h"
#include "chip/devices/core/wrapper.h"
#include "chip/host/hub/hub_host.h"

namespace chip::hub {

class CameraPeer final : private Device {
  public:
    using Index = zeph::link::Index;
    struct Packet {
        OSPRYReportHeader header;
        Bytes payload;
    };

    /// Before the firmware starts.
    CameraPeer(Coprocessor& coprocessor, Wrapper& wrapper, HubHost& hub);

    /// Lends the link its rings. The addresses of doorbells and the lines are placeholders.
    zeph::link::Configuration configuration(Index index);
    /// Configures the link and enables it.
    bool open(Index index);

    /// False when the ring is full.
    bool send(Index index, ZephPacketKind kind, std::uint16_t type, const Bytes& payload);
    /// Waits five milliseconds at most for the answer, as the camera does.
    Response ask(Index index, std::uint16_t type, const Bytes& data = {});
    /// All that has come, but for pings and the answers that `ask` has taken.
    std::vector<Packet>& received(Index index) { return links_.at(index).received; }

  private:
    struct Link {
        SharedMemory memory{};
        Ring to_hub{}, from_hub{};
        std::uint16_t sequence = 0;
        std::vector<Packet> received{};
    };

    bool post(Index index, const OSPRYReportHeader& header, const Bytes& payload);
    // The page of doorbells.
    std::uint64_t read(std::uint64_t, unsigned) override { return 0; }
    void write(std::uint64_t offset, unsigned bytes, std::uint64_t value) override;

    Coprocessor& coprocessor_;
    Wrapper& wrapper_;
    HubHost& hub_;
    std::array<Link, zeph::link::count> links_;
};

} // namespace chip::hub
