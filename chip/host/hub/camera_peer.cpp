#include "chip/host/hub/camera_peer.h"

#include <algorithm>

namespace chip::hub {

namespace {
constexpr std::uint32_t camera_ring_size = 0x1000, first_camera_line = 40;
} // namespace

CameraPeer::CameraPeer(Coprocessor& coprocessor, Wrapper& wrapper, HubHost& hub)
    : coprocessor_(coprocessor), wrapper_(wrapper), hub_(hub) {
    coprocessor.attach(zeph::link::doorbell_page, zeph::link::doorbell_page_size, *this);
}

zeph::link::Configuration CameraPeer::configuration(Index index) {
    Link& link = links_.at(index);
    if (!link.memory) link.memory = coprocessor_.lend(2 * camera_ring_size);
    link.to_hub = Ring({link.memory.data, camera_ring_size});
    link.from_hub = Ring({link.memory.data + camera_ring_size, camera_ring_size});
    return {.index = index,
            .doorbell_address = zeph::link::doorbell_page + 4 * index,
            .doorbell_value = 1,
            .from_camera = link.memory.address,
            .from_camera_size = camera_ring_size,
            .interrupt = first_camera_line + index,
            .to_camera = link.memory.address + camera_ring_size,
            .to_camera_size = camera_ring_size};
}

bool CameraPeer::open(Index index) {
    return hub_.set("galdrincontrol", zeph::link::configuration, configuration(index)) &&
           hub_.set("galdrincontrol", zeph::link::enabled, index, 1u);
}

bool CameraPeer::post(Index index, const OSPRYReportHeader& header, const Bytes& payload) {
    if (!links_.at(index).to_hub.write({0, pack(ZephTlPacketHeader{}, header, payload)}))
        return false;
    constexpr std::uint64_t trigger_set = 0x900;
    const std::uint32_t line = first_camera_line + index;
    wrapper_.interrupts().write(trigger_set + line / 32 * 4, 4, 1u << line % 32);
    return true;
}

bool CameraPeer::send(Index index, ZephPacketKind kind, std::uint16_t type, const Bytes& payload) {
    return post(index,
                {.payloadSize = static_cast<std::uint32_t>(payload.size()),
                 .version = 0,
                 .subtype = OSPRYReportHeader::subtype_of(kind),
                 .type = type,
                 .value = links_.at(index).sequence++,
                 .replyCapacity = kind == ZephPacketKind::command ? 256u : 0},
                payload);
}

Response CameraPeer::ask(Index index, std::uint16_t type, const Bytes& data) {
    std::vector<Packet>& packets = received(index);
    const auto answer = [&] {
        return std::ranges::find_if(packets, [type](const Packet& each) {
            return each.header.type == (type | OSPRYReportHeader::response_bit);
        });
    };
    if (!send(index, ZephPacketKind::command, type, pack(0u, data)) ||
        !coprocessor_.run_until(24 * 5000, [&] { return answer() != packets.end(); }))
        return {};
    const Bytes payload = answer()->payload;
    packets.erase(answer());
    return {unpack<OSPRYResult>(payload), {payload.begin() + sizeof(OSPRYResult), payload.end()}};
}

void CameraPeer::write(std::uint64_t offset, unsigned, std::uint64_t) {
    constexpr std::size_t headers = sizeof(ZephTlPacketHeader) + sizeof(OSPRYReportHeader);
    const auto index = static_cast<Index>(offset / 4);
    Link& link = links_.at(index);
    while (const auto entry = link.from_hub.read()) {
        Packet packet{unpack<OSPRYReportHeader>(entry->payload, sizeof(ZephTlPacketHeader)),
                      {entry->payload.begin() + headers, entry->payload.end()}};
        if (packet.header.type != zeph::link::ping) {
            link.received.push_back(std::move(packet));
            continue;
        }
        packet.header.type = zeph::link::ping_answer;
        packet.header.subtype = OSPRYReportHeader::subtype_of(ZephPacketKind::response);
        packet.header.timestamp = coprocessor_.now() / 24;
        post(index, packet.header, packet.payload);
    }
}

} // namespace chip::hub
