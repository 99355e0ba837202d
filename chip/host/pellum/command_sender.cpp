#include "chip/host/pellum/command_sender.h"

#include "chip/devices/core/refuse.h"

#include <algorithm>
#include <utility>

namespace chip {

CommandSender::CommandSender(PellumHost& host, std::string_view channel)
    : host_(host), channel_(host.channel(channel)) {
    channel_.receive([this](const RingMessage& answer) { take(answer); });
}

CommandSender::~CommandSender() {
    channel_.receive(nullptr);
    forget_earlier_life();
    for (const SharedMemory& buffer : free_buffers_)
        host_.coprocessor().take_back(buffer);
}

bool CommandSender::post(const RingMessage& command, Channel::Receiver listener,
                         const SharedMemory& buffer) {
    forget_earlier_life();
    if (!channel_.send(command)) return false;
    sent_.push_back({command.address, std::move(listener), buffer});
    return true;
}

void CommandSender::take(const RingMessage& answer) {
    const auto it = std::ranges::find(sent_, answer.address, &Sent::address);
    if (it == sent_.end())
        refuse("commands", answer.address, "the firmware answers what it wasn't asked");
    const Sent command = std::move(*it);
    sent_.erase(it);
    command.listener(answer);
    put_back(command.buffer);
}

void CommandSender::forget_earlier_life() {
    if (life_ == channel_.life()) return;
    life_ = channel_.life();
    for (const Sent& command : sent_)
        put_back(command.buffer);
    sent_.clear();
}

SharedMemory CommandSender::take_buffer(std::size_t size) {
    const auto it = std::ranges::find_if(
        free_buffers_, [size](const SharedMemory& buffer) { return buffer.size >= size; });
    if (it == free_buffers_.end()) return host_.coprocessor().lend(size);
    const SharedMemory buffer = *it;
    free_buffers_.erase(it);
    return buffer;
}

void CommandSender::put_back(const SharedMemory& buffer) {
    if (buffer) free_buffers_.push_back(buffer);
}

bool CommandSender::send(std::span<const std::byte> command, std::size_t room,
                         std::function<void(Answer)> listener) {
    const std::size_t size = std::max(command.size(), room);
    const SharedMemory buffer = take_buffer(size);
    if (!buffer) return false;
    std::ranges::copy(command, buffer.data);
    const RingMessage message{static_cast<std::uint32_t>(buffer.address),
                              static_cast<std::uint32_t>(command.size()),
                              static_cast<std::uint32_t>(room)};
    const auto finish = [buffer, size, listener = std::move(listener)](const RingMessage& answer) {
        if (answer.size > size) refuse("commands", answer.size, "the answer has no room");
        listener({buffer.data, answer.size});
    };
    if (post(message, finish, buffer)) return true;
    put_back(buffer);
    return false;
}

std::optional<std::vector<std::byte>> CommandSender::ask(std::span<const std::byte> command,
                                                         std::size_t room) {
    std::optional<std::vector<std::byte>> result;
    const auto listener = [&result](Answer answer) {
        result.emplace(answer.begin(), answer.end());
    };
    if (!host_.wait([&] { return send(command, room, listener); })) return std::nullopt;
    const std::uint32_t address = sent_.back().address;
    if (!host_.wait([&] { return result.has_value(); })) // it may still come, but nobody listens
        std::ranges::find(sent_, address, &Sent::address)->listener = [](const RingMessage&) {};
    return result;
}

} // namespace chip
