/*
 * Connects the host to the hub's endpoints. Messages arrive in take(), which lends each endpoint
 * memory, finds its rings there and drains them when a doorbell rings. take_packet() splits what
 * drain() reads: responses wait in responses_ for await(), reports go to the listener, and
 * announcements fill services_. Commands go the other way: post() writes them to the endpoint's
 * command ring and rings, then await() lets the firmware run until a response with the same tag
 * turns up. sleep() and wake() stop and start the endpoints around the change of the host's power
 * state.
 */
#include "chip/host/hub/hub_host.h"

#include <algorithm>
#include <cstdio>

namespace chip::hub {

using zeph::MessageType;

HubHost::HubHost(Coprocessor& coprocessor, KorvoHost& host)
    : coprocessor_(coprocessor), host_(host) {
    for (const auto& [number, name] : zeph::host_endpoints) {
        // The handler below keeps a reference to this element. That holds because a deque doesn't
        // move its elements when it grows at the end; a vector would.
        Endpoint& added = endpoints_.emplace_back(Endpoint{number, name});
        host.handle(number, [this, &added](std::uint64_t word) { take(added, {word}); });
    }
}

// The query at the end is there for its timing. One announcement is enough to end the wait, but
// the answer can come only after the last one, so services_ is complete when this returns true.
bool HubHost::open() {
    // The hub announces all its services before it serves a command.
    return host_.greet() && host_.wait([this] { return !services_.empty(); }) &&
           get(services_.front().name, zeph::property::unit);
}

// The pointer stays valid while more services are announced, since services_ is a deque that only
// grows at its end.
const Service* HubHost::find(std::string_view name) const {
    const auto service = std::ranges::find(services_, name, &Service::name);
    return service == services_.end() ? nullptr : &*service;
}

// The number has to be one of zeph::host_endpoints, because the search result is dereferenced
// without a check.
HubHost::Endpoint& HubHost::endpoint(std::uint32_t number) {
    return *std::ranges::find(endpoints_, number, &Endpoint::number);
}

// --- messages ---------------------------------------------------------------------------------

void HubHost::tell(const Endpoint& to, MessageType type, std::uint64_t value) {
    host_.post(to.number, zeph::Message::make(type, value).word);
}

void HubHost::take(Endpoint& from, zeph::Message message) {
    const auto region = zeph::Region::from(message.value());
    // The hub names the place of a ring within the lent area. A region that reaches past the area,
    // or has no room beyond the ring's own indices, gives an empty Ring, which reads nothing and
    // refuses writes.
    const auto ring = [&] {
        const bool fits =
            region.offset + region.size <= from.area.size && region.size > zeph::wide_ring.entries;
        return fits ? Ring({from.area.data + region.offset, region.size}) : Ring();
    };
    switch (message.type()) {
    case MessageType::hello:
        return tell(from, MessageType::hello_answer, zeph::protocol_version);
    case MessageType::memory_wanted:
        // A repeated request gives the earlier area back first, so an endpoint holds one area at
        // most.
        if (from.area) coprocessor_.take_back(from.area);
        // Assigning a whole new Endpoint also empties its three rings, which would otherwise point
        // into the area just given back.
        from = {from.number, from.name, coprocessor_.lend(region.size)};
        return tell(from, MessageType::memory_granted, from.area.address);
    case MessageType::store_ring:
        from.store = ring();
        return;
    case MessageType::command_ring:
        from.commands = ring();
        return;
    case MessageType::report_ring:
        from.reports = ring();
        return;
    case MessageType::extra_step:
        return tell(from, MessageType::extra_step_done);
    case MessageType::started:
    case MessageType::stopped:
        // set_running() waits for this flag. The rings are drained on both messages, so entries
        // written before the change don't need another doorbell.
        from.is_running = message.type() == MessageType::started;
        return drain(from);
    case MessageType::doorbell:
        // While the host sleeps, a stopped endpoint's doorbell is only noted and its rings are
        // left alone. An endpoint that hasn't confirmed its stop yet is still drained.
        if (!is_asleep_ || from.is_running) return drain(from);
        wake_requests_.push_back({from.number, static_cast<std::uint32_t>(message.value())});
        return;
    default:
        return;
    }
}

// --- from the hub -----------------------------------------------------------------------------

void HubHost::drain(Endpoint& from) {
    if (!reads_) return;
    // What is stored is the older.
    while (const auto entry = from.store.read())
        take_packet(from, *entry, true);
    while (const auto entry = from.reports.read())
        take_packet(from, *entry, false);
}

void HubHost::take_packet(const Endpoint& from, const Ring::Entry& entry, bool wasStored) {
    std::span<const std::byte> rest = entry.payload;
    // A packet is one transport header, then sub-packets of a report header and its payload.
    // `done` is the length at the front of `rest` that has been dealt with: first the transport
    // header, then each sub-packet in turn.
    for (std::size_t done = sizeof(ZephTlPacketHeader);
         rest.size() >= done + sizeof(OSPRYReportHeader);) {
        rest = rest.subspan(done);
        const auto header = unpack<OSPRYReportHeader>(rest);
        done = sizeof header + header.payloadSize;
        // A sub-packet that claims more bytes than are left ends the packet; those before it have
        // already been delivered.
        if (done > rest.size()) return;
        const Bytes payload(rest.begin() + sizeof header,
                            rest.begin() + static_cast<std::ptrdiff_t>(done));

        if (header.kind() == ZephPacketKind::response && payload.size() >= sizeof(OSPRYResult)) {
            // The header's value is the tag that post() gave the request. The status is cut off
            // the front of the payload, and what remains is the reply.
            responses_.emplace_back(
                std::uint16_t{header.value},
                Response{unpack<OSPRYResult>(payload),
                         {payload.begin() + sizeof(OSPRYResult), payload.end()}});
            continue;
        }
        const auto sender = std::ranges::find_if(services_, [&](const Service& service) {
            return service.endpoint == from.number && service.channel == entry.channel;
        });
        if (sender != services_.end()) {
            listener_({*sender, header, payload, wasStored});
        } else if (header.type == zeph::report::announcement) {
            // Reached only for a channel without a service, so a repeated announcement adds no
            // duplicate but goes to the listener. The name needs no terminating zero when it fills
            // its field, hence strnlen.
            const auto said = unpack<zeph::Announcement>(payload);
            services_.push_back({{said.name, strnlen(said.name, sizeof said.name)},
                                 said.id,
                                 said.flags,
                                 from.number,
                                 entry.channel});
        }
    }
}

// Doorbells that rang while reading was off have had no effect, so turning it on has to drain
// every endpoint. When it is turned off, drain() returns at once.
void HubHost::set_reading(bool reads) {
    reads_ = reads;
    for (Endpoint& each : endpoints_)
        drain(each);
}

bool HubHost::pass(std::uint64_t microseconds) {
    // The clock makes 24 ticks in a microsecond: 1000 microseconds are 24000 ticks. post() divides
    // by the same number for its timestamp.
    const std::uint64_t ticks = 24 * microseconds;
    // The condition is there to poll the host while the firmware runs. It yields false each time,
    // so it never ends the run early.
    coprocessor_.run_until(ticks, [this] { return host_.poll(), false; });
    return !coprocessor_.stopped();
}

// --- commands ---------------------------------------------------------------------------------

std::optional<std::uint16_t> HubHost::post(const Service& service, ZephPacketKind kind,
                                           std::uint16_t code, const Bytes& payload) {
    // Tags start at 1 and wrap to 0 after 65535. A tag is used up even when the ring then refuses
    // the entry.
    const OSPRYReportHeader header{.payloadSize = static_cast<std::uint32_t>(payload.size()),
                                   .subtype = OSPRYReportHeader::subtype_of(kind),
                                   .type = code,
                                   .value = ++tag_,
                                   .timestamp = coprocessor_.now() / 24,
                                   .replyCapacity = zeph::reply_capacity};
    Endpoint& to = endpoint(service.endpoint);
    // The doorbell follows only once the entry is in the ring. A command ring that the hub hasn't
    // laid out yet refuses the entry just as a full one does.
    if (!to.commands.write(
            {service.channel, pack(ZephTlPacketHeader{.sequence = tag_}, header, payload)}))
        return std::nullopt;
    tell(to, MessageType::commands_waiting);
    return tag_;
}

Response HubHost::await(std::uint16_t tag) {
    const auto find_response = [&] {
        return std::ranges::find(responses_, tag, &decltype(responses_)::value_type::first);
    };
    // A response that has already come is found at once. After a timeout the default Response is
    // returned, whose status is OSPRY_ERR_TIMEOUT; if the answer comes later, it stays in
    // responses_.
    if (!host_.wait([&] { return find_response() != responses_.end(); })) return {};
    const Response response = std::move(find_response()->second);
    responses_.erase(find_response());
    return response;
}

Response HubHost::ask(std::string_view name, ZephPacketKind kind, std::uint16_t code,
                      const Bytes& payload) {
    const Service* const service = find(name);
    if (!service) return {OSPRY_ERR_NOT_FOUND};
    const auto tag = post(*service, kind, code, payload);
    return tag ? await(*tag) : Response{OSPRY_ERR_OVERRUN};
}

Response HubHost::command(std::string_view service, std::uint16_t code, const Bytes& data) {
    // A zero word precedes the data, so the property number that get() packs lies at offset 4 of
    // the payload.
    return ask(service, ZephPacketKind::command, code, pack(std::uint32_t{0}, data));
}

Response HubHost::shared_command(std::string_view service, std::uint16_t code, const Bytes& data,
                                 std::uint32_t room) {
    // The reply starts at the next multiple of 4096 above the request, so the two never share such
    // a block: 100 bytes of data put it at 4096, and 4096 bytes put it at 8192.
    const std::size_t reply_offset = (data.size() / 4096 + 1) * 4096;
    const SharedMemory memory = coprocessor_.lend(reply_offset + room);
    if (!memory) return {OSPRY_ERR_NO_MEMORY};
    std::ranges::copy(data, memory.data);
    Response response =
        ask(service, ZephPacketKind::shared_command, code,
            pack(zeph::SharedCommand{0, memory.address + reply_offset, memory.address, room,
                                     static_cast<std::uint32_t>(data.size())}));
    // Without a reply this reads as zero and the result is empty. The hub's length is capped at
    // `room`, so the copy stays within the lent memory.
    const std::uint32_t length = unpack<zeph::SharedResponse>(response.reply).reply_length;
    response.reply.assign(memory.data + reply_offset,
                          memory.data + reply_offset + std::min(length, room));
    // A hub that hasn't answered may still write there.
    if (response.status != OSPRY_ERR_TIMEOUT) coprocessor_.take_back(memory);
    return response;
}

// --- sleep ------------------------------------------------------------------------------------

bool HubHost::set_running(bool runs) {
    // All endpoints are told before the wait begins. take() changes is_running when the hub
    // confirms, and the wait ends when no endpoint is left in the opposite state.
    for (const Endpoint& each : endpoints_)
        tell(each, runs ? MessageType::start : MessageType::stop);
    return host_.wait(
        [&] { return std::ranges::count(endpoints_, !runs, &Endpoint::is_running) == 0; });
}

// The flag is set before the endpoints stop, so a doorbell from one that has already stopped
// counts as a wake request. If they don't all stop in time, the power state isn't changed, but the
// flag stays set until wake().
bool HubHost::sleep(KorvoHost::Power state) {
    wake_requests_.clear();
    is_asleep_ = true;
    return set_running(false) && host_.set_host_power(state);
}

// The reverse order of sleep(): doorbells are served again first, then the power comes on, and
// only then are the endpoints started.
bool HubHost::wake() {
    is_asleep_ = false;
    return host_.set_host_power(KorvoHost::Power::on) && set_running(true);
}

// Each item is a tag that takes one byte, followed by a four-byte number, by characters up to a
// zero, or by nothing for any other tag, which becomes a line break.
std::string state_text(std::span<const std::byte> items) {
    std::string text;
    for (std::size_t at = 0; at < items.size();) {
        const auto tag = unpack<zeph::TextItem>(items, at++);
        if (tag == zeph::TextItem::number) {
            char digits[12];
            std::snprintf(digits, sizeof digits, "%u", unpack<unsigned>(items, at));
            text += digits;
            at += sizeof(std::uint32_t);
        } else if (tag == zeph::TextItem::text) {
            // unpack() gives zero past the end, so a text without its terminator stops there, and
            // the outer loop ends too.
            while (const char character = unpack<char>(items, at++))
                text += character;
        } else {
            text += '\n';
        }
    }
    return text;
}

} // namespace chip::hub
