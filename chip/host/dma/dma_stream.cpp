/*
 * Queues buffers for one endpoint and collects them when the firmware gives them back. Each buffer
 * gets a free tag and a record in the shared segment list, and both stay taken until take() hears
 * that the buffer is done or the request fails. Finished buffers wait in done_ until wait()
 * fetches them, also after a stop().
 */
#include "chip/host/dma/dma_stream.h"

namespace chip {

using dmaio::dma_error;
namespace dma_request = dmaio::dma_request;

DmaStream::DmaStream(DmaHost& dma, std::uint8_t endpoint) : dma_(dma), endpoint_(endpoint) {
    dma.handle_done(endpoint, [this](const dmaio::dma_ep_msg& message) { take(message); });
}

DmaAnswer DmaStream::configure(const dmaio::dma_configuration& configuration) {
    const auto unit = dma_.segment_list().add(std::as_bytes(std::span(&configuration, 1)));
    // An empty answer counts as false, just like a request that got no reply.
    if (!unit) return {};
    const auto answer = dma_.request(endpoint_, dma_request::configure, 0, *unit);
    // The record is needed only until the answer is there, whether that is yes or no.
    dma_.segment_list().remove(*unit);
    return answer;
}

DmaAnswer DmaStream::queue(std::span<const dmaio::dma_segment> segments, std::uint8_t parameter) {
    // Tags start at 1 and the lowest free one is taken: with 1 and 3 outstanding, the next is 2.
    std::uint8_t tag = 1;
    while (tag <= tags && outstanding_[tag])
        ++tag;
    if (tag > tags) return {};

    const dmaio::dma_buffer_header header{.unused = {},
                                          .flags = 0,
                                          .unused_2 = {},
                                          .segment_count =
                                              static_cast<std::uint32_t>(segments.size()),
                                          .unused_3 = {}};
    // Header and segments have to lie one after the other, as the firmware gets a single unit
    // number for both.
    std::vector<std::byte> record;
    for (const auto part : {std::as_bytes(std::span(&header, 1)), std::as_bytes(segments)})
        record.insert(record.end(), part.begin(), part.end());
    const auto unit = dma_.segment_list().add(record);
    if (!unit) return {};

    // A short buffer may be back before this function is.
    outstanding_[tag] = true;
    units_[tag] = *unit;
    // After a refusal for lack of slots, the next request carries the flag that makes the firmware
    // accept buffers again; its own answer then decides whether the one after needs it too.
    if (refused_) parameter |= dmaio::accept_again;
    const auto answer = dma_.request({endpoint_, tag, dma_request::queue_buffer, parameter, *unit});
    refused_ = answer.is(dma_error::no_buffer_slot);
    if (!answer) release(tag);
    return answer;
}

void DmaStream::release(std::uint32_t tag) {
    outstanding_[tag] = false;
    dma_.segment_list().remove(units_[tag]);
}

void DmaStream::take(const dmaio::dma_ep_msg& message) {
    // During a stop, this is false for what comes back before the stop's answer and true for what
    // comes after it.
    gave_back_ = dma_.is_answered();
    if (message.parameter != dmaio::buffer_done || message.tag > tags || !outstanding_[message.tag])
        return;
    release(message.tag);
    // Read right away, as the slot belongs to the tag and the next buffer with that tag will use
    // it again.
    const auto times = dma_.response(endpoint_, message.tag);
    done_.push_back({message.tag, message.data, times.queue_time, times.completion_time});
}

bool DmaStream::stop() {
    gave_back_ = false;
    // With nothing outstanding the firmware says so in a message of its own.
    return request(dma_request::stop) &&
           dma_.host().wait([this] { return gave_back_ && outstanding_.none(); });
}

std::optional<DmaStream::Progress> DmaStream::query() {
    const auto answer = request(dma_request::query);
    if (!answer) return std::nullopt;
    return Progress{answer.message.parameter, answer.message.data};
}

std::optional<DmaStream::Done> DmaStream::wait() {
    if (!dma_.host().wait([this] { return !done_.empty(); })) return std::nullopt;
    const Done done = done_.front();
    done_.pop_front();
    return done;
}

} // namespace chip
