/*
 * Answers the requests by which the host sets up the firmware and handles its statistics. Each
 * endpoint switches on the opcode, and every branch ends in an ack, an info reply or an error.
 * Both share set_item, which searches the table of regions that it is given, so an item is
 * accepted only on the endpoint whose table lists it.
 */
#include "dmaio/control.h"

#include "dmaio/board_setup.h"
#include "dmaio/log.h"
#include "dmaio/segment_list.h"
#include "dmaio/statistics.h"

namespace dmaio {

namespace {

// Entries with an apply function need work once their region is set. The lambdas are there because
// tunables_apply has to be told which of the two lists to take.
constexpr RegionItem control_regions[] = {
    {dma_item::segment_list, &segment_list, segment_unit, 0, most_segment_units},
    {dma_item::responses, &response_buffer, sizeof(dma_response), 0, most_response_slots},
    {dma_item::log, &log.buffer},
    {.item = dma_item::register_windows,
     .region = &register_windows,
     .least = sizeof(dma_register_windows),
     .apply = mmio_windows_apply},
    {.item = dma_item::device_table,
     .region = &device_table,
     .least = sizeof(dma_device_table),
     .apply = device_table_load},
    {.item = dma_item::wrapper_tunables,
     .region = &wrapper_tunables.list,
     .apply = [] { tunables_apply(wrapper_tunables); }},
    {.item = dma_item::shim_tunables,
     .region = &shim_tunables.list,
     .apply = [] { tunables_apply(shim_tunables); }},
};
constexpr RegionItem perf_regions[] = {{dma_item::statistics, &statistics_buffer}};

// The message's parameter picks the item and its data describes the region. A false result becomes
// invalid_configuration, so the host can't tell from the answer which check has failed.
void set_item(ep_object& endpoint, const dma_ep_msg& message, std::span<const RegionItem> regions) {
    if (set_region_item(regions, message.parameter, message.data))
        ep_send_ack(endpoint, message);
    else
        ep_send_error(endpoint, message, dma_error::invalid_configuration);
}

} // namespace

void ControlEndpoint::handle_msg(const dma_ep_msg& message) {
    switch (message.opcode) {
    case dma_request::hello:
        return ep_send_ack(*this, message);
    case dma_request::version:
        // Only parameter 0 is known here. The info reply repeats it and carries protocol_version
        // as its value.
        if (message.parameter != 0)
            return ep_send_error(*this, message, dma_error::invalid_configuration);
        return ep_send_reply(*this, message, dma_reply::info, protocol_version);
    case dma_request::set_item:
        return set_item(*this, message, control_regions);
    default:
        return ep_send_error(*this, message, dma_error::unsupported_opcode);
    }
}

void PerfEndpoint::handle_msg(const dma_ep_msg& message) {
    switch (message.opcode) {
    case dma_request::set_item:
        return set_item(*this, message, perf_regions);
    case dma_request::reset_statistics:
        stats_reset();
        return ep_send_ack(*this, message);
    case dma_request::publish_statistics:
        // The ack goes out after the call, so a host that waits for it doesn't read the statistics
        // too early.
        stats_publish();
        return ep_send_ack(*this, message);
    default:
        return ep_send_error(*this, message, dma_error::unsupported_opcode);
    }
}

} // namespace dmaio
