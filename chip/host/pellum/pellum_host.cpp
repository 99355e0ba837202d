#include "chip/host/pellum/pellum_host.h"

#include <algorithm>
#include <cstring>

namespace chip {

namespace role = pellum::scratch;

PellumHost::PellumHost(Coprocessor& coprocessor, const Link& link, const sVersionRecord& image)
    : coprocessor_(coprocessor), link_(link), image_(image), memory_(coprocessor),
      log_(coprocessor, channel("TERMINAL")) {
    serve("SHAREDMALLOC", [this](const RingMessage& request) { return memory_.answer(request); });
}

// --- the start ---

bool PellumHost::greet() {
    for (unsigned number = 0; number < role::total; ++number)
        scratch(number) = 0;
    link_.doorbells.reset();
    coprocessor_.start();
    take_back_all(); // nobody has it any more
    if (!wait_for_handshake()) return false;
    const auto wish = [this](unsigned number) {
        return static_cast<std::uint32_t>(scratch(number));
    };
    wishes_ = {wish(role::answer), wish(role::table_size), wish(role::descriptor_size),
               wish(role::ready), wish(role::published)};
    return true;
}

bool PellumHost::wait_for_handshake() {
    return wait([this] { return scratch(role::handshake) == pellum_handshake_word; });
}

void PellumHost::take_back_all() {
    for (auto& [name, channel] : channels_)
        channel.close();
    log_.watch({}, 0);
    memory_.take_back_all();
    for (const SharedMemory& memory : lent_)
        coprocessor_.take_back(memory);
    lent_.clear();
    table_.clear();
}

SharedMemory PellumHost::lend_for_good(std::size_t size) {
    if (size == 0) return {};
    const SharedMemory memory = coprocessor_.lend(size);
    if (memory) lent_.push_back(memory);
    return memory;
}

sBootArgs PellumHost::prepare(const Offer& offer) {
    const auto address = [this](std::size_t size) {
        return static_cast<std::uint32_t>(lend_for_good(size).address);
    };
    sBootArgs block = {};
    block.channel_memory = address(wishes_.table_size);
    block.channel_memory_size = wishes_.table_size;
    block.shared_base = image_.shared_base;
    block.shared_size = image_.shared_size;
    block.extra_heap_size = offer.extra_heap != 0 ? offer.extra_heap : wishes_.extra_heap;
    block.extra_heap_base = address(block.extra_heap_size);
    block.platform_id = offer.platform;
    if (offer.log_entries != 0) {
        block.log_entry_size = offer.log_entry_size;
        block.log_buffer_size = offer.log_entries * offer.log_entry_size;
        block.log_buffer = address(block.log_buffer_size);
    }
    return block;
}

bool PellumHost::lend(const sBootArgs& block, std::span<const std::uint32_t> words) {
    const SharedMemory place = lend_for_good(sizeof(block) + words.size_bytes());
    if (!place) return false;
    sBootArgs complete = block;
    complete.additional_words = static_cast<std::uint32_t>(words.size());
    std::memcpy(place.data, &complete, sizeof(complete));
    std::ranges::copy(std::as_bytes(words), place.data + sizeof(complete));

    scratch(role::answer) = place.address;
    scratch(role::handshake) = static_cast<std::uint32_t>(~pellum_handshake_word);
    if (!wait_for_handshake()) return false;
    if (block.log_buffer != 0)
        log_.watch({coprocessor_.memory(block.log_buffer, block.log_buffer_size).data(),
                    block.log_buffer, block.log_buffer_size},
                   block.log_entry_size);
    return read_table(static_cast<std::uint32_t>(scratch(role::answer)), wishes_.channels,
                      wishes_.descriptor_size);
}

bool PellumHost::read_table(std::uint32_t address, std::uint32_t channels,
                            std::uint32_t descriptor_size) {
    table_ = read_channel_table(coprocessor_, address, channels, descriptor_size);
    return !table_.empty();
}

bool PellumHost::open() {
    for (const ChannelDescription& description : table_)
        channel(description.name).open(description.host_end(), description.group);
    scratch(role::ready) = pellum_handshake_word;
    return wait([this] { return scratch(role::ready) == 0; });
}

bool PellumHost::start(const Offer& offer) {
    return greet() && lend(prepare(offer), offer.words) && open();
}

// --- sleep ---

bool PellumHost::wait_for_sleep() {
    return wait([this] { return scratch(role::answer) == pellum_handshake_word; });
}

bool PellumHost::resume() {
    scratch(role::answer) = 0;
    // Anything but 0 tells the firmware to go on where it was.
    scratch(role::handshake) = static_cast<std::uint32_t>(~pellum_handshake_word);
    coprocessor_.start();
    return wait_for_handshake();
}

// --- life ---

Channel& PellumHost::channel(std::string_view name) {
    const auto known = channels_.find(name);
    if (known != channels_.end()) return known->second;
    return channels_.try_emplace(std::string(name), link_.doorbells).first->second;
}

void PellumHost::serve(std::string_view name, Server server) {
    Channel& it = channel(name);
    it.receive([&it, server = std::move(server)](const RingMessage& message) {
        it.send(server(message)); // the slot of the message has room for its answer
    });
}

void PellumHost::poll() {
    if (const std::uint32_t rung = link_.doorbells.take(); rung != 0)
        for (auto& [name, channel] : channels_)
            if (rung >> channel.group() & 1) channel.poll();
    log_.poll();
}

std::optional<sVersionRecord> read_version_record(Coprocessor& coprocessor, std::uint64_t image) {
    const auto place = coprocessor.memory(image + sVersionRecord::offset, sizeof(sVersionRecord));
    if (place.empty()) return std::nullopt;
    sVersionRecord record;
    std::memcpy(&record, place.data(), sizeof(record));
    return record;
}

} // namespace chip
