#include "camera/test_controller/TestLending.h"

#include "pellum/check.h"
#include "pellum/link/CEnvironment.h"
#include "pellum/make.h"

#include <algorithm>
#include <cstring>
#include <new>
#include <utility>

namespace camera {

namespace {

using Action = LendingCommand::Action;
constexpr std::uint32_t refused = LendingCommand::refused;

CBufferPoolDynamicManagerSynch* build_manager(CObject* parent) {
    constexpr int priority = 40; // above the controller
    char name[CObject::nameSize];
    auto* const manager = pellum::create<CBufferPoolDynamicManagerSynch>(
        "manager != 0", parent->NameAppend(name, "PoolMan"), parent, priority,
        CEnvironment::ChannelManagerGet("BUF_H2T"), CEnvironment::ChannelIndexGet("BUF_H2T"),
        CEnvironment::ChannelManagerGet("BUF_T2H"), CEnvironment::ChannelIndexGet("BUF_T2H"),
        LendingCommand::pools, false);
    return manager;
}

} // namespace

std::uint32_t TestLending::Run(std::span<std::byte> message) {
    LendingCommand command;
    if (message.size() < sizeof(command)) return sizeof(TestCommand);
    std::memcpy(&command, message.data(), sizeof(command));
    if (manager_ == nullptr) manager_ = build_manager(parent_);
    command.value = command.pool < command.pools ? Serve(command) : refused;
    std::memcpy(message.data(), &command, sizeof(command));
    return sizeof(command);
}

std::uint32_t TestLending::Serve(LendingCommand& command) {
    switch (command.action) {
    case Action::configure:
        return Configure(command);
    case Action::take:
        return Take(command);
    case Action::show:
        return Show(command);
    case Action::release:
        return Release(command.value);
    case Action::recycle:
        manager_->Recycle(command.pool, CBufferPoolDynamicManager::eRecycleMode{command.value});
        return 0;
    case Action::in_flight:
        return static_cast<std::uint32_t>(manager_->InFlight(command.pool));
    case Action::finish:
        return Finish();
    }
    return refused;
}

std::uint32_t TestLending::Configure(const LendingCommand& command) {
    CBufferPoolDynamic*& pool = pools_[command.pool];
    if (pool != nullptr || command.count == 0 || command.count > command.places) return refused;
    char name[CObject::nameSize];
    pool = pellum::create<CBufferPoolDynamic>(
        "pool != 0", parent_->NameAppend(name, "Pool", static_cast<int>(command.pool)), parent_,
        manager_, false, command.pool, command.count, false, true, false);
    const std::size_t size = command.value, alignment = 64;
    return static_cast<std::uint32_t>(pool->Configure(1, &size, &alignment, nullptr));
}

std::uint32_t TestLending::Take(LendingCommand& command) {
    CBufferPoolDynamic* const pool = pools_[command.pool];
    CBuffer** const place = std::ranges::find(held_, nullptr);
    if (pool == nullptr || place == std::end(held_) || command.count > pool->BufferSizeGet())
        return refused;
    CBuffer* const buffer = *place = pool->Get(0);
    if (buffer == nullptr) return refused;
    std::fill_n(static_cast<std::byte*>(buffer->DataPointer()), command.count, command.paint);
    buffer->PayloadSet(command.count);
    command.tag = buffer->Tag();
    return static_cast<std::uint32_t>(place - held_);
}

std::uint32_t TestLending::Show(const LendingCommand& command) {
    CBuffer* buffers[PELLUM_INTERPROC_BUFF_TOT];
    if (command.count > std::size(buffers)) return refused;
    for (std::uint32_t i = 0; i < command.count; ++i)
        buffers[i] = Held(command.place[i]);
    manager_->GiveAccessToHost(command.value, command.count, buffers, sizeof(command.tag),
                               &command.tag);
    return 0;
}

std::uint32_t TestLending::Release(std::uint32_t place) {
    if (Held(place) == nullptr) return refused;
    std::exchange(held_[place], nullptr)->Release();
    return 0;
}

std::uint32_t TestLending::Finish() {
    for (CBufferPoolDynamic*& pool : pools_)
        delete std::exchange(pool, nullptr);
    delete std::exchange(manager_, nullptr);
    return 0;
}

} // namespace camera
