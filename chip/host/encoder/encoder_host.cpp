#include "chip/host/encoder/encoder_host.h"

#include "chip/devices/core/refuse.h"
#include "encoder/board.h"
#include "encoder/records/boot.h"

#include <algorithm>

namespace chip {
namespace {

constexpr std::size_t shared_region_size = 8 << 20;
constexpr std::uint64_t handshake_patience = 5 * 24'000'000; // counter ticks

} // namespace

EncoderHost::EncoderHost(Coprocessor& coprocessor, ScratchWrapper& wrapper)
    : coprocessor_(coprocessor), wrapper_(wrapper), region_(coprocessor, shared_region_size),
      extra_heap_(coprocessor.lend(encoder_board::extra_heap_size_min)),
      pellum_(region_, {wrapper.scratch(), wrapper.doorbells()}, {}), commands_(pellum_, "IO") {
    read_notifications(true);
}

EncoderHost::~EncoderHost() {
    if (extra_heap_) coprocessor_.take_back(extra_heap_);
}

bool EncoderHost::is_firmwares(std::uint64_t address, std::size_t size) const {
    const auto overlaps = [=](const SharedMemory& memory) {
        return address < memory.address + memory.size && memory.address < address + size;
    };
    return address < encoder_board::ram_size || overlaps(region_.whole()) || overlaps(extra_heap_);
}

// --- the start ---

bool EncoderHost::start() {
    pellum_.take_back_all();
    sent_.clear();
    wrapper_.doorbells().reset();
    scratch(0) = kEncoderHandshake;
    coprocessor_.start();
    if (!region_.whole() || !extra_heap_ || !hear_doorbell()) return false;
    const auto channels = static_cast<std::uint32_t>(scratch(0));
    const std::uint64_t table_size = scratch(1);
    const auto descriptor_size = static_cast<std::uint32_t>(scratch(2));
    if (scratch(3) > extra_heap_.size) return false;

    scratch(2) = region_.whole().size;
    if (!exchange(region_.whole().address)) return false;
    region_.place_at(scratch(0) | scratch(1) << 32);

    const SharedMemory table = region_.lend(table_size);
    const SharedMemory block = region_.lend(sizeof(EncoderBootArguments));
    if (!table || !block) return false;
    EncoderBootArguments arguments{};
    arguments.channelTable = table.address;
    arguments.extraHeap = extra_heap_.address;
    arguments.extraHeapSize = static_cast<std::uint32_t>(extra_heap_.size);
    std::memcpy(block.data, &arguments, sizeof(arguments));
    return exchange(block.address) &&
           pellum_.read_table(static_cast<std::uint32_t>(scratch(0)), channels, descriptor_size) &&
           pellum_.open();
}

bool EncoderHost::hear_doorbell() {
    return coprocessor_.run_until(handshake_patience,
                                  [this] { return wrapper_.doorbells().take() & 1; });
}

bool EncoderHost::exchange(std::uint64_t address) {
    scratch(0) = static_cast<std::uint32_t>(address);
    scratch(1) = address >> 32;
    wrapper_.doorbells().ring(0);
    return hear_doorbell();
}

bool EncoderHost::power_down() {
    sCMirelCmdHeader command{};
    command.id = CMIREL_CMD_POWER_DOWN;
    const auto is_down = [this] { return scratch(0) == kEncoderHandshake; };
    return send(command) && (wait(is_down) || is_down());
}

// --- commands ---

std::uint32_t EncoderHost::send_tagged(std::span<std::byte> command) {
    const std::uint32_t tag = ++last_tag_;
    std::memcpy(&command[offsetof(sCMirelCmdHeader, tag)], &tag, sizeof(tag));
    return send_bytes(command) ? tag : 0;
}

bool EncoderHost::send_bytes(std::span<const std::byte> command) {
    SharedMemory buffer;
    if (!wait([&] { return bool(buffer = region_.lend(command.size())); })) return false;
    std::ranges::copy(command, buffer.data);
    sCMirelCmdHeader header{};
    std::memcpy(&header, buffer.data, std::min(command.size(), sizeof(header)));

    const auto size = static_cast<std::uint32_t>(command.size());
    const RingMessage message{static_cast<std::uint32_t>(buffer.address), size, size};
    const auto handed_back = [this, address = buffer.address,
                              number = ++last_sent_](const RingMessage&) {
        if (number < last_handed_back_)
            refuse("encoder's commands", address, "one that was sent later came back before it");
        last_handed_back_ = number;
        for (Sent& sent : sent_)
            sent.is_handed_back |= sent.buffer.address == address;
        release_buffers();
    };
    if (!wait([&] { return commands_.post(message, handed_back); })) {
        region_.take_back(buffer);
        return false;
    }
    const bool is_init = header.id == CMIREL_CMD_AVC_INIT || header.id == CMIREL_CMD_HEVC_INIT;
    sent_.push_back({buffer, header.tag, false, is_init && size >= sizeof(header)});
    return true;
}

void EncoderHost::release_buffers() {
    std::erase_if(sent_, [this](const Sent& sent) {
        const bool is_free = sent.is_handed_back && !sent.needs_answer;
        if (is_free) region_.take_back(sent.buffer);
        return is_free;
    });
}

// --- notifications ---

void EncoderHost::read_notifications(bool reads) {
    if (!reads) return pellum_.channel("IO_T2H").receive(nullptr);
    pellum_.serve("IO_T2H", [this](const RingMessage& message) {
        take(message);
        return message;
    });
}

void EncoderHost::take(const RingMessage& message) {
    uCMirelNotification said{};
    const auto bytes = region_.memory(message.address, message.size);
    if (bytes.size() < sizeof(said.plain) || bytes.size() > sizeof(said))
        refuse("encoder's notifications", message.address, "that is none");
    std::memcpy(&said, bytes.data(), bytes.size());

    Answer answer{MirelCompletion{said.header.id}, said.header.clientId, said.header.tag,
                  said.plain.error};
    if (answer.what == CMIREL_DONE_SLICE) answer.number = said.slice.slice;
    if (answer.what == CMIREL_DONE_COMPLETE) {
        answer.number = said.complete.frameNumber;
        answer.plane = said.complete.plane;
        answer.error = said.complete.error;
    }
    answers_.push_back(answer);
    for (Sent& sent : sent_)
        if (sent.tag == answer.tag && answer.what == CMIREL_DONE_INIT) sent.needs_answer = false;
    release_buffers();
    if (const auto it = listeners_.find(answer.client); it != listeners_.end()) it->second(answer);
}

std::optional<EncoderHost::Answer> EncoderHost::wait_for(std::uint32_t tag) {
    if (tag == 0) return std::nullopt;
    std::size_t seen = 0;
    const auto has_come = [&] {
        for (; seen < answers_.size(); ++seen)
            if (answers_[seen].tag == tag && answers_[seen].what != CMIREL_DONE_SLICE) return true;
        return false;
    };
    return wait(has_come) ? std::optional(answers_[seen]) : std::nullopt;
}

void EncoderHost::listen(std::uint32_t client, Listener listener) {
    if (listener)
        listeners_[client] = std::move(listener);
    else
        listeners_.erase(client);
}

} // namespace chip
