#include "camera/test_controller/TestNetworks.h"

#include "camera/filters/nexo/CNexoClient.h"
#include "camera/filters/nexo/link.h"
#include "pellum/board.h"
#include "pellum/mediabus/CDMediaBusManager.h"
#include "pellum/objects/CLogger.h"
#include "pellum/tasks/CSemaphorePool.h"

#include <algorithm>
#include <cstring>
#include <new>

namespace camera {

namespace {

/// With the command's buffers from `first` on.
sNexoIpcProgramCallParam record_of(const NetworkCommand& command, std::uint32_t first) {
    sNexoIpcProgramCallParam it{.bufNbr = first, .progCallPacket = command.packet};
    for (const auto& buffer : std::span(command.buffers, command.buffer_count)) {
        it.bufAddr[it.bufNbr] = pellum::board.pointer_to(buffer.address);
        it.bufSize[it.bufNbr] = buffer.size;
        it.bufIndex[it.bufNbr++] = buffer.index;
    }
    return it;
}

} // namespace

std::uint32_t TestNetworks::Run(std::span<std::byte> message) {
    if (message.size() < sizeof(NetworkCommand)) return 0;
    if (client_ == nullptr) {
        constexpr int priority = 50;
        client_ = new (std::nothrow) CNexoClient("NexoClient", parent_, priority);
        arrivals_ = new (std::nothrow) NetworkCommand::Arrival[room];
        arrival_ = CSemaphorePool::Instance()->ObjectAcquire();
    }
    auto& it = *reinterpret_cast<NetworkCommand*>(message.data());
    it.result = Serve(it);
    it.downs = downs_;
    for (it.arrival_count = 0; told_ != arrived_ && it.arrival_count < std::size(it.arrivals);)
        it.arrivals[it.arrival_count++] = arrivals_[told_++ % room];
    return sizeof(it);
}

int TestNetworks::Serve(NetworkCommand& it) {
    NetworkCommand::Buffer& buffer = it.buffers[0];
    switch (it.verb) {
    case NetworkCommand::bind:
        return bind_neural_link(it.rings);
    case NetworkCommand::unbind:
        return unbind_neural_link(it.value);
    case NetworkCommand::add_user:
        return AddUser(it.packet.hdr.userId);
    case NetworkCommand::open:
        return Open(it);
    case NetworkCommand::get_buffer:
        buffer.address =
            pellum::board.address_of(client_->GetIpcSharedBuffer(buffer.size, buffer.index));
        return 0;
    case NetworkCommand::call:
        return Call(it);
    case NetworkCommand::bypass:
        return client_->PropertyWrite(CNexoClient::bypassProperty, it.value);
    case NetworkCommand::listen:
        return Listen();
    case NetworkCommand::send:
        return Send(it);
    case NetworkCommand::describe:
        return client_->Info(CLogger::Print), 0;
    default:
        return 0;
    }
}

int TestNetworks::AddUser(std::uint32_t number) {
    if (number >= std::size(users_)) return -1;
    const auto hear = [](void* record, std::size_t, void* user) {
        const auto& call = *static_cast<sNexoIpcProgramCallParam*>(record);
        const User& it = *static_cast<User*>(user);
        it.owner->Note({it.number, call.bufNbr, call.progCallPacket});
    };
    const auto down = [](void* user) { ++static_cast<User*>(user)->owner->downs_; };
    users_[number] = {this, number};
    return client_->RegIpcSapCallBack(number, neural::link::sap, hear, &users_[number],
                                      number + 1 < std::size(users_) ? +down : nullptr);
}

int TestNetworks::Open(NetworkCommand& command) {
    const std::uint32_t user = command.packet.hdr.userId, slot = command.packet.builtinProgramId;
    static sNexoProgramBlock it; // too large for the stack
    if (client_->GetProgramDescription(user, neural::link::sap, slot, &it.description) != 0 ||
        client_->LoadProgram(user, neural::link::sap, slot, &it.context) != 0)
        return -1;
    NetworkCommand::Network& network = command.network = {it.description.version,
                                                          it.description.numIoBuffers,
                                                          {},
                                                          it.context.programId,
                                                          it.context.processId};
    std::copy_n(it.description.iobufs, std::size(network.buffers), network.buffers);
    return 0;
}

int TestNetworks::Call(const NetworkCommand& command) {
    sNexoIpcProgramCallParam record = record_of(command, 1);
    const auto call = [&] {
        return client_->CallProcedure(command.packet.hdr.userId, neural::link::sap,
                                      command.packet.builtinProgramId, &record);
    };
    if (command.value == 0) return call();
    for (std::uint32_t sent = 0, before = arrived_; arrived_ - before < command.value;) {
        if (sent == command.value || sent - (arrived_ - before) >= command.window)
            pellum::port::wait(arrival_, PELLUM_FOR_EVER);
        else if (++sent, call() != 0)
            return -1;
    }
    return 0;
}

int TestNetworks::Listen() {
    const auto hear = [](sCDMediaBusManagerRecvBufMsg* message, unsigned, void* subPacket,
                         unsigned size, void* self) {
        NetworkCommand::Arrival it{NetworkCommand::users, message->bufNbr, {}};
        if (size != 0)
            std::memcpy(static_cast<void*>(&it.packet), subPacket,
                        std::min<std::size_t>(size, sizeof(it.packet)));
        static_cast<TestNetworks*>(self)->Note(it);
        return 0;
    };
    CDMediaBusManager& bus = *CDMediaBusManager::Instance();
    bus.UnRegSAP(neural::link::endpoint, neural::link::sap);
    return bus.RegSAP(neural::link::endpoint, neural::link::sap, hear, this);
}

int TestNetworks::Send(const NetworkCommand& command) {
    const sNexoIpcProgramCallParam it = record_of(command, 0);
    return CDMediaBusManager::Instance()->SendBufMsg(neural::link::endpoint, neural::link::sap,
                                                     &command.packet, command.value, it.bufNbr,
                                                     it.bufAddr, it.bufSize, it.bufIndex);
}

/// On a task that is more urgent than the controller's.
void TestNetworks::Note(const NetworkCommand::Arrival& arrival) {
    arrivals_[arrived_++ % room] = arrival;
    pellum::port::signal(arrival_);
}

} // namespace camera
