/*
 * Checks the two rings that the host names, wires them in the memory manager and gives them to the
 * client along with the link's interrupt. Wiring encloses the binding: it comes before the
 * client's set and is undone after its unset, so the client doesn't hold a ring that isn't wired.
 * The bound pair is kept, and unbinding lets go of that one.
 */
#include "camera/filters/nexo/link.h"

#include "camera/filters/nexo/CNexoClient.h"
#include "pellum/board.h"
#include "pellum/hardware/CMMU.h"
#include "pellum/mediabus/ring_layout.h"

namespace camera {

namespace {

// The neighbour sets this bit in our interrupt controller, and we clear it.
constexpr unsigned link_interrupt = 0x66, link_bit = 0x40;
constexpr std::uintptr_t link_clear_register = 0x22B40098C;

sCIspRingPair bound_rings;

bool is_ring(std::uint32_t address, std::uint32_t length) {
    // A length equal to the header's would leave no room for data, so it is refused.
    return length > sizeof(sIOPRingBuffer_t) && address % alignof(sIOPRingBuffer_t) == 0 &&
           pellum::board.takes(address, length);
}

/// What the memory manager, the media bus and the processor would stop at. The client lends a block
/// for each network before the neighbour has read anything.
bool can_be_bound(const sCIspRingPair& it) {
    constexpr std::uint32_t device_window = 0xf0000000, device_window_size = 0x0ff00000;
    constexpr std::uint32_t lent_block = 2 * sIOPRingBuffer_t::line; // its message
    // The unsigned differences show that the rings don't overlap. With the write ring at 0x1000,
    // 0x400 long, a read ring at 0x1200 is only 0x200 away and is refused. One at 0x800 makes the
    // first difference wrap to a huge number, and the second, 0x800, is compared with the read
    // ring's length.
    return is_ring(it.readAddress, it.readLength) && is_ring(it.writeAddress, it.writeLength) &&
           it.writeLength > sizeof(sIOPRingBuffer_t) + NEXO_NET_TOT * lent_block &&
           it.readAddress - it.writeAddress >= it.writeLength &&
           it.writeAddress - it.readAddress >= it.readLength &&
           it.notifierAddress - device_window < device_window_size && it.notifierAddress % 4 == 0;
}

void wire_rings(const sCIspRingPair& it, bool wired) {
    for (const auto& [address, length] :
         {std::pair(it.readAddress, it.readLength), std::pair(it.writeAddress, it.writeLength)}) {
        const void* const ring = pellum::board.pointer_to(address);
        const int rc = wired ? CMMU::Instance()->WireShared(ring, length, 0, __LINE__)
                             : CMMU::Instance()->UnwireShared(ring, length, 0, __LINE__);
        PELLUM_CHECK(ASSERT, rc == 0);
    }
}

} // namespace

int bind_neural_link(const sCIspRingPair& it) {
    constexpr unsigned endpoint = neural::link::endpoint;
    CNexoClient* const client = CNexoClient::instance;
    if (client == nullptr || CNexoClient::inited[endpoint] || !can_be_bound(it)) return -1;
    wire_rings(it, true);
    if (client->IpcEndpointSet(endpoint, it.readAddress, it.readLength, it.writeAddress,
                               it.writeLength, it.notifierAddress, it.notifierValue, link_interrupt,
                               link_clear_register, link_bit) != 0) {
        // The client has refused, so the wiring is undone, and -1 again means that nothing has
        // changed.
        wire_rings(it, false);
        return -1;
    }
    bound_rings = it;
    return 0;
}

int unbind_neural_link(std::uint32_t endpoint) {
    CNexoClient* const client = CNexoClient::instance;
    // The client refuses an endpoint that isn't bound, so the rings aren't unwired twice.
    if (client == nullptr || client->IpcEndpointUnset(endpoint) != 0) return -1;
    wire_rings(bound_rings, false);
    return 0;
}

} // namespace camera
