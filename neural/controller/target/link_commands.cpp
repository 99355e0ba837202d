// The commands that bind the link to the camera's firmware, and unbind it.

#include "neural/common/framework/CRPCClient.h"
#include "neural/controller/target/CNEXOController.h"
#include "neural/server/CNexoServer.h"
#include "pellum/board.h"
#include "pellum/hardware/CMMU.h"
#include "pellum/mediabus/CDMediaBusManager.h"
#include "platform/kedri/neighbour.h"

namespace {

// Every record about the endpoint goes out under this trace class.
constexpr std::size_t endpoint_class = 1;
constexpr std::uint32_t trace_bind = 10, trace_unbind = 12; ///< the next number: it is done

// The checks run from left to right, so the address becomes a pointer and is wired only after the
// board has accepted the range and the alignment suits a ring header. True leaves a wiring that
// unwire_ring has to undo with the same address and length.
bool wire_ring(std::uint32_t address, std::uint32_t length) {
    return pellum::board.takes(address, length) && address % alignof(sIOPRingBuffer_t) == 0 &&
           CMMU::Instance()->WireShared(pellum::board.pointer_to(address), length, 0, __LINE__) ==
               0;
}

void unwire_ring(std::uint32_t address, std::uint32_t length) {
    CMMU::Instance()->UnwireShared(pellum::board.pointer_to(address), length, 0, __LINE__);
}

/// Both or none.
bool wire_rings(const sCQelCmdIpcEndpoint& it) {
    if (!wire_ring(it.readBufAddr, it.readBufLen)) return false;
    if (wire_ring(it.writeBufAddr, it.writeBufLen)) return true;
    // The caller sees only false and cannot tell which ring failed, so the first one is released
    // here.
    unwire_ring(it.readBufAddr, it.readBufLen);
    return false;
}

void unwire_rings(const sCQelCmdIpcEndpoint& it) {
    unwire_ring(it.readBufAddr, it.readBufLen);
    unwire_ring(it.writeBufAddr, it.writeBufLen);
}

} // namespace

// Shows the endpoint just as the host sent it, before any check; firstWord only changes the label
// of the first field.
void CNEXOController::AnnounceEndpoint(std::uint32_t trace, const char* firstWord) const {
    const sCQelCmdIpcEndpoint& it = cmd_.endpoint;
    hRpc_->TracePost2Host(endpoint_class, trace, it.readBufAddr, it.writeBufAddr, it.doorBellReg,
                          it.doorBellBit);
    Announce("[%s]  CMD = %#04x [%s] : id = %d\n", int{current_.id});
    Print("%s 0x%x, writeBufAddr 0x%x, readBufLen 0x%x, writeBufLen 0x%x, DoorBellBit 0x%x, "
          "DoorBellReg 0x%x\n",
          firstWord, it.readBufAddr, it.writeBufAddr, it.readBufLen, it.writeBufLen, it.doorBellBit,
          it.doorBellReg);
}

/// Whichever endpoint the host names, it is the camera's.
eCQelCmdStatus CNEXOController::CmdEndpointSet() {
    namespace own = kedri::neighbour;
    const sCQelCmdIpcEndpoint& it = cmd_.endpoint;
    AnnounceEndpoint(trace_bind, "readBufAddr");
    // A second bind is refused before anything is touched. The rings come last, so a refusal by
    // the first two tests leaves no ring to release.
    if (bound_ || !own::map_doorbell(it.doorBellReg) || !wire_rings(it)) return CQEL_STATUS_FAILURE;
    if (pDMBus_->IpcEndpointSet(neural::link::endpoint, it.readBufAddr, it.readBufLen,
                                it.writeBufAddr, it.writeBufLen, it.doorBellReg, it.doorBellBit,
                                own::interrupt, own::clear_register, own::bit) != 0) {
        unwire_rings(it);
        return CQEL_STATUS_FAILURE;
    }
    // The unbind command arrives in cmd_ as well, so the addresses to unwire later are kept apart
    // from it.
    bound_ = it;
    // CmdEndpointUnset leaves the server alone, so a later bind that finds it registered goes
    // straight on to the bus.
    if (!pServer_->SapRegistered()) {
        pServer_->RegSapService();
        pServer_->Start();
        pServer_->ProgramSetup();
    }
    pDMBus_->Start();
    hRpc_->TracePost2Host(endpoint_class, trace_bind + 1);
    return CQEL_STATUS_SUCCESS;
}

/// Waits for the calls that the server still has.
eCQelCmdStatus CNEXOController::CmdEndpointUnset() {
    constexpr unsigned endpoint = neural::link::endpoint;
    AnnounceEndpoint(trace_unbind, "ReadRinbBufAddr");
    // Here the host's id has to match, whereas CmdEndpointSet ignores it.
    if (!bound_ || cmd_.endpoint.id != endpoint) return CQEL_STATUS_FAILURE;
    pDMBus_->IpcEndpointUnset(endpoint);
    pDMBus_->WaitUntilEndPointState(endpoint, ECDMEDIABUSMANGER_ENDPOINT_CB_STATE_IDLE);
    pDMBus_->Stop();
    // The rings must stay wired until the endpoint is idle and the bus has stopped. The addresses
    // are those of the bind, not those in this command.
    unwire_rings(*bound_);
    bound_.reset();
    hRpc_->TracePost2Host(endpoint_class, trace_unbind + 1);
    return CQEL_STATUS_SUCCESS;
}
