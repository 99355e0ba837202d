/*
 * Translates between ring packets and service calls. Incoming packets are split in receive;
 * runCommand passes a command to the channel's service with the channel itself as completion
 * record, and commandCompleted frees the channel and sends the response. Reports go the other way,
 * from OSPRY_endpoint_forward_report through sendReport to the endpoint. Each channel has room for
 * one pending command, guarded by its busy flag, and responses and reports draw on one sequence
 * counter.
 */
#include "alwayson/OSPRY/endpoints/EndpointAdapter.h"

#include "alwayson/OSPRY/core/ospry.h"
#include "alwayson/OSPRY/endpoints/SharedMemoryEndpoint.h"
#include "alwayson/OSPRY/profile.h"

namespace {

/// The pieces of one ring entry. The array is left unset, since most entries use little of it.
class PieceList {
  public:
    // The union keeps the array's elements from being constructed here; only the first count_ of
    // them may be read.
    PieceList() {}
    /// False when there would be too many.
    bool add(OSPRYPieces more) {
        // All or nothing: on false the list is as it was. count_ never exceeds the array's size
        // here, so the subtraction can't wrap.
        if (more.size() > std::size(pieces_) - count_) return false;
        for (const OSPRYBytes piece : more)
            pieces_[count_++] = piece;
        return true;
    }
    template <typename T>
    void addRecord(const T& record) {
        // Unlike add, this checks no limit, so it is for the few records at the start of a list.
        // Only a view is stored: the record must outlive the sending.
        pieces_[count_++] = OSPRY_bytes_of(record);
    }
    OSPRYPieces all() const { return {pieces_, count_}; }

  private:
    union {
        OSPRYBytes pieces_[OSPRYRing::most_pieces];
    };
    std::size_t count_ = 0;
};

// runCommand cuts the first word off a command's payload and copies a whole SharedCommand out of a
// shared one, so receive turns away anything shorter.
constexpr std::size_t least_payload(ZephPacketKind kind) {
    if (kind == ZephPacketKind::command) return sizeof(std::uint32_t);
    return kind == ZephPacketKind::shared_command ? sizeof(zeph::SharedCommand) : 0;
}

void map_region(kor_host_buffer& region, std::uint64_t address, std::uint32_t size,
                std::uint32_t line) {
    // An empty region isn't mapped, and its address isn't looked at.
    if (size != 0)
        OSPRY_require("EndpointAdapter", line, region.map(address, size, kor_mc::shared));
}

} // namespace

void EndpointAdapter::connect(OSPRYServiceRecord* record, std::uint32_t channel) {
    if (connected_ == room_.size()) OSPRY_abort("EndpointAdapter", 33, connected_);
    // Both must be unique, because channelFor searches by number and sendReport by record.
    for (const Channel& each : channels())
        if (each.record == record || each.number == channel) KOR_abort("bad endpoint connection");
    room_[connected_].record = record;
    room_[connected_++].number = channel;
}

void EndpointAdapter::registerServices() {
    // The services are given the endpoint, not this adapter. OSPRY_endpoint_forward_report expects
    // that same type of pointer and finds the adapter through it.
    for (const Channel& channel : channels())
        OSPRY_service_call(channel.record, OSPRY_command::register_endpoint, &endpoint_);
}

void EndpointAdapter::power(std::uint32_t value) {
    for (const Channel& channel : channels())
        OSPRY_service_call(channel.record, OSPRY_command::endpoint_power, &endpoint_, value);
}

// --- from the other side ----------------------------------------------------------------------

EndpointAdapter::Channel& EndpointAdapter::channelFor(std::uint32_t number) const {
    for (Channel& channel : channels())
        // The camera's links have one service each, and the camera names no channel.
        if (channel.number == number || endpoint_.isInterruptEndpoint()) return channel;
    OSPRY_abort("EndpointAdapter", 99, number);
}

void EndpointAdapter::receive(std::uint32_t number, OSPRYBytes packet, std::uint32_t entryFlags) {
    Channel& channel = channelFor(number);
    if (packet.size() < sizeof(ZephTlPacketHeader) + sizeof(OSPRYReportHeader))
        OSPRY_abort("EndpointAdapter", 103, packet.size());
    if (const auto version = static_cast<int>(packet[0]);
        version != ZephTlPacketHeader::current_version)
        KOR_abort("Cannot handle version=%d", version);

    // One packet may carry several reports, each a header and its payload, back to back. Leftover
    // bytes too few for a header end the loop without an error.
    for (OSPRYBytes rest = packet.subspan(sizeof(ZephTlPacketHeader));
         rest.size() >= sizeof(OSPRYReportHeader);) {
        OSPRYReportHeader header;
        // Copied out, since a report may begin at any byte offset.
        std::memcpy(&header, rest.data(), sizeof header);
        const ZephPacketKind kind = header.kind();
        // The loop's condition keeps this subtraction from wrapping. Past this check the whole
        // payload is known to lie within the packet.
        if (header.payloadSize > rest.size() - sizeof header ||
            header.payloadSize < least_payload(kind))
            OSPRY_abort("EndpointAdapter", 103, header.payloadSize);

        // Commands need a completion and take their own path. Other kinds below acknowledgement go
        // to the service as a pointer to the header, which tells the payload's size; the remaining
        // kinds are skipped.
        if (kind == ZephPacketKind::command || kind == ZephPacketKind::shared_command)
            runCommand(channel, header, rest.subspan(sizeof header, header.payloadSize));
        else if (kind < ZephPacketKind::acknowledgement)
            OSPRY_service_call(channel.record,
                               kind == ZephPacketKind::response ? OSPRY_command::response_packet
                                                                : OSPRY_command::data_packet,
                               rest.data(), entryFlags, nullptr, nullptr, &endpoint_);
        rest = rest.subspan(sizeof header + header.payloadSize);
    }
}

void EndpointAdapter::runCommand(Channel& channel, const OSPRYReportHeader& header,
                                 OSPRYBytes payload) {
    const bool is_shared = header.kind() == ZephPacketKind::shared_command;
    // The firmware's own commands would take the data for pointers.
    if (const bool is_internal = header.type >= zeph::command::first_internal;
        is_internal || channel.busy) {
        // A refused shared command is still answered with a SharedResponse, so the reply keeps its
        // usual form. Refusal changes nothing in the channel, which may belong to a pending
        // command.
        const zeph::SharedResponse nothing;
        const OSPRYBytes reply = is_shared ? OSPRY_bytes_of(nothing) : OSPRYBytes();
        return _sendResponse(channel.number, header.type, header.value,
                             is_internal ? OSPRY_ERR_UNSUPPORTED : OSPRY_ERR_BUSY, {&reply, 1});
    }

    // All that commandCompleted reads from the channel must be in place before the service's entry
    // is called.
    channel.busy = true;
    channel.tag = header.value;
    channel.is_shared = is_shared;
    OSPRYBytes data = payload.subspan(sizeof(std::uint32_t));
    if (is_shared) {
        zeph::SharedCommand regions;
        std::memcpy(&regions, payload.data(), sizeof regions);
        map_region(channel.reply_region, regions.reply_address, regions.reply_size, 196);
        map_region(channel.request_region, regions.request_address, regions.request_size, 209);
        // Kept for the response, which names the host's address rather than the mapped one; 0 when
        // there is no reply region.
        channel.reply_address = regions.reply_size != 0 ? regions.reply_address : 0;
        data = {channel.request_region.data, channel.request_region.size};
    }
    const kor_host_buffer& reply = channel.reply_region;
    // Assigns only the completion part of the channel; its number, record, regions and tag stay as
    // they are.
    static_cast<OSPRYCommandCompletion&>(channel) = {
        commandCompleted, this, header.type, data.data(), data.size(), reply.data, reply.size};
    // Lives in this frame, so the service may use the pointer to it only until entry returns.
    std::size_t capacity = reply.size;
    channel.record->entry(channel.record->instance,
                          {data.data(), data.size(), reply.data, &capacity, &channel, &endpoint_});
}

void EndpointAdapter::commandCompleted(void* adapter, OSPRYCommandCompletion* completion,
                                       OSPRYResult status, OSPRYPieces reply) {
    // Valid because runCommand passes nothing but channels as completions.
    Channel& channel = *static_cast<Channel*>(completion);
    const zeph::SharedResponse shared{
        .reply_address = status == OSPRY_OK ? channel.reply_address : 0,
        .reply_length = static_cast<std::uint32_t>(channel.replyLength)};
    const OSPRYBytes shared_bytes = OSPRY_bytes_of(shared);
    // The reply of a shared command already lies in the host's region, so the response carries
    // only its address and length. Both regions are unmapped before the host hears of it.
    if (channel.is_shared) {
        channel.request_region.unmap();
        channel.reply_region.unmap();
        reply = {&shared_bytes, 1};
    }
    // The channel is free before the host can know of it.
    const std::uint32_t code = channel.code;
    // Code and tag are copied while busy still holds: once it falls, the next command may
    // overwrite them.
    const std::uint16_t tag = channel.tag;
    channel.busy = false;
    static_cast<EndpointAdapter*>(adapter)->_sendResponse(channel.number, code, tag, status, reply);
}

// --- to the other side ------------------------------------------------------------------------

void EndpointAdapter::_sendResponse(std::uint32_t channel, std::uint32_t code, std::uint16_t tag,
                                    OSPRYResult status, OSPRYPieces reply) {
    const ZephTlPacketHeader transport = OSPRY_transport_header_init(nextSequence(), 0);
    // The payload size covers the status as well as the reply, as the status goes first in the
    // payload.
    const OSPRYReportHeader header = OSPRY_report_header_init(
        static_cast<std::uint16_t>(code | OSPRYReportHeader::response_bit),
        sizeof status + OSPRY_iovec_length(reply), ZephPacketKind::response, tag);
    PieceList pieces;
    pieces.addRecord(transport);
    pieces.addRecord(header);
    pieces.addRecord(status);
    // A response that has too many pieces or finds no room is logged and lost; it isn't tried
    // again.
    if (!pieces.add(reply) || !endpoint_.send(channel, pieces.all(), OSPRY_report::doorbell_now, 0))
        OSPRY_log(OSPRY_level::information, "EndpointAdapter", 378, "%s: queue is full (%#x)",
                  "_sendResponse", 0u);
}

OSPRY_SAMPLE_PATH bool EndpointAdapter::sendReport(const OSPRYServiceRecord* record,
                                                   std::uint32_t wakeReason, std::uint32_t flags,
                                                   OSPRYPieces report) {
    // The number is used up even if the report is then lost, which leaves a gap in the sequence.
    const ZephTlPacketHeader transport = OSPRY_transport_header_init(
        nextSequence(), endpoint_.isInterruptEndpoint() ? 0 : OSPRY_get_current_timestamp());
    PieceList pieces;
    pieces.addRecord(transport);

    // Declared outside the block because the list points into it until the send. The array `first`
    // may end earlier, since add copies the views themselves.
    OSPRYReportHeader marked; // a copy: others get the same report
    if ((flags & OSPRY_report::wake) && endpoint_.state() != SharedMemoryEndpoint::State::running &&
        !report.empty() && report[0].size() >= sizeof marked) {
        std::memcpy(&marked, report[0].data(), sizeof marked);
        marked.reserved |= OSPRYReportHeader::woke_host;
        OSPRY_profile_wake(wakeReason, marked.type);
        // The marked copy replaces the header, and the rest of the first piece follows from its
        // old place. The loss of that piece from `report` keeps it from being sent twice.
        const OSPRYBytes first[] = {OSPRY_bytes_of(marked), report[0].subspan(sizeof marked)};
        pieces.add(first);
        report = report.subspan(1);
    }

    // With a single service its number is used even if the record doesn't match; with several, an
    // unknown record goes out on channel 0.
    std::uint32_t number = connected_ == 1 ? room_[0].number : 0;
    for (const Channel& channel : channels())
        if (channel.record == record) number = channel.number;
    return pieces.add(report) && endpoint_.send(number, pieces.all(), flags, wakeReason);
}

OSPRY_SAMPLE_PATH void OSPRY_endpoint_forward_report(void* endpoint, const OSPRYReport& report) {
    constexpr std::uint16_t for_services_only[] = {zeph::report::raw_acceleration, 0xf4};
    if (std::ranges::count(for_services_only, std::uint16_t{report.header->type}) != 0) return;
    OSPRYBytes pieces[] = {OSPRY_bytes_of(*report.header), report.payload};
    // A payload that starts right behind its header is joined with it into one piece. Either way
    // the first piece begins with a whole header, as sendReport requires.
    const bool is_contiguous = report.payload.data() == pieces[0].data() + pieces[0].size();
    if (is_contiguous) pieces[0] = {pieces[0].data(), OSPRY_iovec_length(pieces)};
    static_cast<SharedMemoryEndpoint*>(endpoint)->adapter.sendReport(
        report.record, report.flags >> OSPRY_report::reason_shift, report.flags,
        {pieces, is_contiguous ? 1u : 2u});
}
