#include "chip/host/pellum/buffer_lender.h"

#include "chip/devices/core/refuse.h"

#include <algorithm>
#include <cstring>

namespace chip {

namespace lending = pellum::lending;

BufferLender::BufferLender(PellumHost& host, Listener listener)
    : host_(host), to_firmware_(host.channel("BUF_H2T")), from_firmware_(host.channel("BUF_T2H")),
      listener_(std::move(listener)),
      messages_(host.coprocessor().lend(most * sizeof(pellumInterProcMsg))) {
    to_firmware_.receive([this](const RingMessage& slot) {
        if (slot.argument != lending::acknowledgement)
            refuse("lending", slot.argument, "that is no acknowledgement");
        ++acknowledged_;
    });
    from_firmware_.receive([this](const RingMessage& slot) { take(slot); });
}

BufferLender::~BufferLender() {
    withhold_acknowledgements(false);
    to_firmware_.receive(nullptr);
    from_firmware_.receive(nullptr);
    if (messages_) host_.coprocessor().take_back(messages_);
}

void BufferLender::forget_earlier_life() {
    if (life_ == to_firmware_.life()) return;
    life_ = to_firmware_.life();
    sent_ = acknowledged_ = 0;
    withheld_.clear();
}

// --- lending ---

bool BufferLender::has_room() {
    forget_earlier_life();
    return sent_ - acknowledged_ < most;
}

bool BufferLender::send(const RingMessage& slot) {
    if (!to_firmware_.send(slot)) return false;
    ++sent_;
    return true;
}

bool BufferLender::lend(std::uint32_t pool, std::uint64_t address, std::uint32_t tag) {
    return has_room() && send({static_cast<std::uint32_t>(address), tag, lending::exchange | pool});
}

bool BufferLender::lend(std::span<const Buffer> buffers) {
    if (buffers.empty() || std::ssize(buffers) > PELLUM_INTERPROC_BUFF_TOT)
        refuse("lending", buffers.size(), "no message holds so many buffers");
    if (!messages_ || !has_room()) return false;
    pellumInterProcMsg message = {.id = PELLUM_INTERPROC_MSG_EXCHANGE, .buff = {}};
    message.buff.buffers = static_cast<std::int32_t>(buffers.size());
    std::ranges::copy(buffers, message.buff.descr);
    const std::size_t place = sent_ % most * sizeof(message); // acknowledgements keep their order
    std::memcpy(messages_.data + place, &message, sizeof(message));
    return send({static_cast<std::uint32_t>(messages_.address + place), sizeof(message),
                 lending::exchange | lending::message});
}

bool BufferLender::settle() {
    forget_earlier_life();
    return host_.wait([this] { return acknowledged_ == sent_; });
}

// --- returns ---

void BufferLender::take(const RingMessage& slot) {
    forget_earlier_life();
    pellumInterProcMsg message;
    const auto place = host_.coprocessor().memory(slot.address, sizeof(message));
    if (place.empty() || slot.size != sizeof(message) || (slot.argument & lending::message) == 0)
        refuse("lending", slot.address, "that is no message");
    std::memcpy(&message, place.data(), sizeof(message));
    const pellumInterProcMsgBuff& list = message.buff;
    const bool shown = !PELLUM_INTERPROC_BUFF_EXCHANGE_FLAG_CHECK(slot.argument);
    if (message.id != (shown ? PELLUM_INTERPROC_MSG_ACCESS : PELLUM_INTERPROC_MSG_EXCHANGE) ||
        list.buffers < 0 || list.buffers > PELLUM_INTERPROC_BUFF_TOT ||
        (shown && list.extraSize > sizeof(list.extra)))
        refuse("lending", slot.address, "the message makes no sense");

    Return it = {.buffers = {list.descr, list.descr + list.buffers}, .pin = {}, .extra = {}};
    if (shown) {
        it.pin = slot.argument & lending::number;
        it.extra.assign(list.extra, list.extra + list.extraSize);
    }
    withheld_.push_back(slot.address);
    acknowledge();
    listener_(it);
}

void BufferLender::withhold_acknowledgements(bool withholds) {
    forget_earlier_life();
    withholds_ = withholds;
    acknowledge();
}

void BufferLender::acknowledge() {
    if (withholds_) return;
    for (const std::uint32_t message : withheld_) // each in the slot where it came
        from_firmware_.send({message, 0, lending::acknowledgement});
    withheld_.clear();
}

} // namespace chip
