#include "camera/neighbour/Station.h"

#include "pellum/board.h"
#include "pellum/objects/CLogger.h"
#include "pellum/port/port.h"
#include "pellum/tasks/CSemaphorePool.h"
#include "pellum/tasks/CSignalPool.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace neighbour {

namespace {

constexpr int priority = 50;
constexpr std::size_t stack = 2048;
constexpr std::size_t tickets = 80;
constexpr unsigned endpoint = 0;
// The access point for what goes back, and for what has come back.
constexpr unsigned requests = 0, replies = 1;

} // namespace

Station::Station(CObject* parent, const Site& site, CChannelManager* io, std::size_t ioIndex)
    : CController("STATION", parent, priority, false, io, ioIndex, nullptr, 0), site_(site),
      bus_("DMBusManager", this, priority, tickets, site.initialises_rings, true),
      arrival_(CSemaphorePool::Instance()->ObjectAcquire()) {
    for (std::size_t i = 0; i < sizeof(subPacket_); ++i)
        subPacket_[i] = static_cast<std::byte>(i);
    bus_.Start();
    CSignalPool::Instance()->Acquire();
    Spawn(stack, {&arrival_, 1}, true);
}

int Station::CmdProcessor(void* message, std::uint32_t insize, std::uint32_t* outsize) {
    if (insize != sizeof(Order)) return 0;
    auto& order = *static_cast<Order*>(message);
    *outsize = 0;
    if (order.verb == Verb::unbind) {
        unbinding_ = &order;
        CTaskPool::Instance()->Spawn("UNBIND", priority, stack, Unbind, this, true);
    } else if (order.verb == Verb::exchange) {
        exchange_ = &order;
        toSend_ = toComeBack_ = order.count;
        Serve();
    } else {
        Answer(order, Run(order));
    }
    return 0;
}

int Station::Run(Order& order) {
    int refused = 0;
    unsigned handle;
    switch (order.verb) {
    case Verb::bind:
        return Bind(order.rings);
    case Verb::ping:
        return bus_.PropertyWrite(CDMediaBusManager::pingProperty, 1);
    case Verb::lend:
        return bus_.IpcSharedMemoryMalloc(endpoint, block_size, blockIndex_, handle, block_);
    case Verb::take_back:
        return bus_.IpcSharedMemoryFree(endpoint, block_, blockIndex_);
    case Verb::send:
        for (std::uint32_t i = 0; i < order.count; ++i)
            refused += Send(order.load) != 0;
        return refused;
    case Verb::hold:
    case Verb::give_back:
        holds_ = order.verb == Verb::hold;
        Serve();
        return 0;
    case Verb::listen:
        return order.count != 0 ? bus_.Start() : bus_.Stop();
    case Verb::describe:
        bus_.Info(CLogger::Print);
        return 0;
    default:
        return 0;
    }
}

void Station::Answer(Order& order, int result) {
    eCDMediaBusManagerEndPointCBState state;
    bus_.GetEndPointState(endpoint, state);
    const Arrival& last = arrivals_[(arrived_ - 1) % room];
    const auto right = std::ranges::mismatch(std::span(last.subPacket, last.size), subPacket_).in2;
    order.result = result;
    order.block = pellum::board.address_of(block_);
    order.state = state;
    order.arrived = arrived_;
    order.last = {last.message.bufNbr, static_cast<std::uint32_t>(right - subPacket_)};
    Post(&order, sizeof(order));
}

int Station::Bind(const Rings& rings) {
    const int rc =
        bus_.IpcEndpointSet(endpoint, rings.read, rings.read_length, rings.write,
                            rings.write_length, rings.doorbell, rings.doorbell_bit, site_.interrupt,
                            site_.acknowledge_register, 1u << site_.interrupt % 32);
    for (const unsigned sap : {requests, replies})
        bus_.RegSAP(endpoint, sap, Receive, this);
    return rc;
}

/// On a task of its own: the host may have to give another order before it ends.
void Station::Unbind() {
    auto& station = *static_cast<Station*>(CTaskPool::InqTaskArg());
    for (const unsigned sap : {requests, replies})
        station.bus_.UnRegSAP(endpoint, sap);
    const int rc = station.bus_.IpcEndpointUnset(endpoint);
    station.bus_.WaitUntilEndPointState(endpoint, ECDMEDIABUSMANGER_ENDPOINT_CB_STATE_IDLE);
    station.Answer(*station.unbinding_, rc);
    CTaskPool::Instance()->Terminate(0);
}

// --- traffic ---------------------------------------------------------------------------------

int Station::Send(const Load& load) {
    void* addresses[maxNexoIpcBufMsg];
    std::uint64_t sizes[maxNexoIpcBufMsg];
    unsigned indexes[maxNexoIpcBufMsg];
    const auto count = std::min<unsigned>(load.buffers, maxNexoIpcBufMsg);
    for (unsigned i = 0; i < count; ++i) {
        addresses[i] = static_cast<std::byte*>(block_) + i * buffer_size;
        sizes[i] = buffer_size;
        indexes[i] = blockIndex_;
    }
    return bus_.SendBufMsg(endpoint, requests, subPacket_, load.sub_packet, count, addresses, sizes,
                           indexes);
}

int Station::Receive(sCDMediaBusManagerRecvBufMsg* message, unsigned, void* subPacket,
                     unsigned subPacketSize, void* station) {
    auto& it = *static_cast<Station*>(station);
    Arrival& arrival = it.arrivals_[it.arrived_ % room];
    arrival.message = *message;
    arrival.size = subPacketSize;
    if (subPacket != nullptr) std::memcpy(arrival.subPacket, subPacket, subPacketSize);
    ++it.arrived_;
    pellum::port::signal(it.arrival_);
    return 0;
}

int Station::Return(const Arrival& arrival) {
    const sCDMediaBusManagerRecvBufMsg& it = arrival.message;
    for (unsigned i = 0; i < it.bufNbr; ++i)
        ++*static_cast<std::uint32_t*>(it.bufAddr[i]);
    return bus_.SendBufMsg(endpoint, replies, arrival.subPacket, arrival.size, it.bufNbr,
                           it.bufAddr, it.bufSize, it.bufIndex);
}

int Station::SignalProcessor(SEMA) {
    Serve();
    return 0;
}

void Station::Serve() {
    for (; !holds_ && served_ != arrived_; ++served_) {
        const Arrival& arrival = arrivals_[served_ % room];
        if (arrival.message.sapId == requests)
            Return(arrival);
        else if (exchange_ != nullptr)
            --toComeBack_;
    }
    if (exchange_ == nullptr) return;
    int rc = 0;
    for (; rc == 0 && toSend_ != 0 && toComeBack_ - toSend_ < exchange_->window; --toSend_)
        rc = Send(exchange_->load);
    if (rc != 0 || toComeBack_ == 0) Answer(*std::exchange(exchange_, nullptr), rc);
}

} // namespace neighbour
