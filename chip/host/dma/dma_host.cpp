/*
 * Talks to the DMA firmware through one mailbox endpoint and lends it the memory it works with. A
 * request clears answer_, sends its word and waits until take() has stored a reply; messages that
 * report something done go to the handler of their endpoint instead, even while a request is
 * waiting. open() has to succeed before streams can use the segment list and the response slots.
 * Larger data is handed over as shared memory, by page number and size.
 */
#include "chip/host/dma/dma_host.h"

#include <algorithm>
#include <cstring>

namespace chip {

using dmaio::dma_ep_msg;
namespace dma_item = dmaio::dma_item;
namespace dma_reply = dmaio::dma_reply;
namespace dma_request = dmaio::dma_request;

namespace {

// One slot for each buffer that each endpoint can have queued.
constexpr std::uint32_t response_slots = dmaio::endpoint_count * dmaio::buffers_per_endpoint;

/// The first bytes are the firmware's own.
constexpr std::size_t log_begin = 4;

// The division drops a remainder, so memory given by its page has to begin on a page boundary.
std::uint32_t page(const SharedMemory& memory) {
    return static_cast<std::uint32_t>(memory.address / dmaio::item_page_size);
}

} // namespace

DmaHost::DmaHost(Coprocessor& coprocessor, KorvoHost& host)
    : coprocessor_(coprocessor), host_(host), segment_list_(coprocessor) {
    // The handler keeps this object's address, so the object must stay where it is while the host
    // can still deliver messages.
    host.handle(dmaio::mailbox_endpoint,
                [this](std::uint64_t payload) { take(dmaio::from_word(payload)); });
}

void DmaHost::take(const dma_ep_msg& message) {
    // There is a single answer_, so only one request can be under way at a time. A report for an
    // endpoint without a handler is dropped.
    if (message.opcode != dma_reply::done)
        answer_ = {message};
    else if (message.endpoint < handlers_.size() && handlers_[message.endpoint])
        handlers_[message.endpoint](message);
}

DmaAnswer DmaHost::request(const dma_ep_msg& message) {
    // Without this the previous answer would end the wait at once. If no reply comes, the answer
    // stays all zero and counts as false.
    answer_ = {};
    host_.send(dmaio::mailbox_endpoint, dmaio::to_word(message));
    host_.wait([this] { return is_answered(); });
    return answer_;
}

DmaAnswer DmaHost::request(std::uint8_t endpoint, std::uint8_t opcode, std::uint8_t parameter,
                           std::uint32_t data) {
    tag_ = static_cast<std::uint8_t>(std::max(tag_ + 1, 1));
    return request({endpoint, tag_, opcode, parameter, data});
}

DmaAnswer DmaHost::set_item(std::uint8_t endpoint, std::uint8_t item, std::uint32_t value) {
    return request(endpoint, dma_request::set_item, item, value);
}

bool DmaHost::give(std::uint8_t endpoint, std::uint8_t item, const SharedMemory& memory) {
    // The size belongs in the item right after the page's. Missing memory gives false before
    // anything is sent, and a refused page keeps the size from being sent.
    return memory && set_item(endpoint, item, page(memory)) &&
           set_item(endpoint, static_cast<std::uint8_t>(item + 1),
                    static_cast<std::uint32_t>(memory.size));
}

bool DmaHost::give_copy(std::uint8_t item, std::span<const std::byte> data) {
    const SharedMemory memory = coprocessor_.lend(data.size());
    // The bytes must be in place before give() tells the firmware where they are.
    if (memory) std::ranges::copy(data, memory.data);
    return give(dmaio::control_endpoint, item, memory);
}

bool DmaHost::open() {
    constexpr auto control = dmaio::control_endpoint;
    const SharedMemory& segments = segment_list_.memory();
    responses_ = coprocessor_.lend(response_slots * sizeof(dmaio::dma_response));
    // The chain stops at the first step that fails, so a firmware with another protocol version is
    // never given any memory.
    return segments && responses_ && request(control, dma_request::hello) &&
           request(control, dma_request::version).message.data == dmaio::protocol_version &&
           set_item(control, dma_item::segment_list, page(segments)) &&
           set_item(control, dma_item::segment_list_units, dmaio::most_segment_units) &&
           set_item(control, dma_item::responses, page(responses_)) &&
           set_item(control, dma_item::response_slots, response_slots);
}

bool DmaHost::describe_board(const dmaio::dma_device_table& devices,
                             const dmaio::dma_register_windows& windows) {
    // The register windows go first; if they are refused, the device table isn't sent.
    return give_copy(dma_item::register_windows, std::as_bytes(std::span(&windows, 1))) &&
           give_copy(dma_item::device_table, std::as_bytes(std::span(&devices, 1)));
}

bool DmaHost::tune_wrapper(std::span<const dmaio::dma_tunable> tunables) {
    return give_copy(dma_item::wrapper_tunables, std::as_bytes(tunables));
}

bool DmaHost::tune_shims(std::span<const dmaio::dma_tunable> tunables) {
    return give_copy(dma_item::shim_tunables, std::as_bytes(tunables));
}

bool DmaHost::open_log(std::size_t size) {
    log_ = coprocessor_.lend(size);
    return give(dmaio::control_endpoint, dma_item::log, log_);
}

std::string DmaHost::log() const {
    // Also keeps the subtraction below from wrapping around. A log of 16 bytes holds at most 12
    // characters of text.
    if (log_.size <= log_begin) return {};
    const char* const text = reinterpret_cast<const char*>(log_.data) + log_begin;
    // The text ends at its first zero byte, or with the memory if it fills all of it.
    return {text, strnlen(text, log_.size - log_begin)};
}

bool DmaHost::reset_statistics() {
    return static_cast<bool>(request(dmaio::perf_endpoint, dma_request::reset_statistics));
}

std::optional<dmaio::dma_perf_stats> DmaHost::statistics() {
    if (!statistics_) {
        statistics_ = coprocessor_.lend(sizeof(dmaio::dma_perf_stats));
        if (!give(dmaio::perf_endpoint, dma_item::statistics, statistics_)) return std::nullopt;
    }
    // The copy is made only after the firmware has answered, as before that the memory may still
    // hold older figures.
    if (!request(dmaio::perf_endpoint, dma_request::publish_statistics)) return std::nullopt;
    dmaio::dma_perf_stats statistics;
    std::memcpy(&statistics, statistics_.data, sizeof statistics);
    return statistics;
}

// Needs the memory that open() lends, and checks neither number itself; DmaStream::take() checks
// the tag before it asks.
dmaio::dma_response DmaHost::response(std::uint32_t endpoint, std::uint32_t tag) const {
    dmaio::dma_response response;
    std::memcpy(&response, responses_.data + dmaio::response_slot(endpoint, tag) * sizeof response,
                sizeof response);
    return response;
}

} // namespace chip
