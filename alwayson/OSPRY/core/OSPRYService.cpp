#include "alwayson/OSPRY/core/OSPRYService.h"

#include "alwayson/OSPRY/core/ospry.h"
#include "alwayson/OSPRY/endpoints/SharedMemoryEndpoint.h"
#include "kernel/memory/malloc.h"

#include <new>

namespace {

template <typename Node>
void append_to(Node*& head, Node* node) {
    Node** link = &head;
    while (*link)
        link = &(*link)->next;
    *link = node;
}

OSPRYBytes data_of(const OSPRYCommand& command) {
    return {static_cast<const std::byte*>(command.data), command.data ? command.length : 0};
}

void free_client(OSPRYServiceClient* client) {
    client->pingPong.close();
    _kor_free(client);
}

} // namespace

OSPRYResult OSPRY_service_entry(OSPRYService* instance, const OSPRYCommand& command) {
    if (instance) return instance->dispatch(command);
    OSPRY_command_complete(command.completion, OSPRY_ERR_NOT_FOUND);
    return OSPRY_ERR_NOT_FOUND;
}

bool OSPRY_serve_source_command(RunLoop* loop, const OSPRYCommand& command) {
    const std::uint32_t code = command.completion->code;
    if (code != OSPRY_command::add_source && code != OSPRY_command::remove_source) return false;
    auto* const source = static_cast<RunLoopEventSource*>(const_cast<void*>(command.data));
    code == OSPRY_command::add_source ? loop->addEventSource(source)
                                      : loop->removeEventSource(source);
    OSPRY_command_complete(command.completion, OSPRY_OK);
    return true;
}

// --- extensions -------------------------------------------------------------------------------

void OSPRYServiceExtension::attach(OSPRYService* owner) {
    service = owner;
    append_to(owner->extensions, this);
}

template <typename Key>
OSPRYResult
OSPRYService::askExtensions(OSPRYResult (OSPRYServiceExtension::*operation)(Key, OSPRYRequest&),
                            Key key, OSPRYRequest& request) {
    for (OSPRYServiceExtension* extension = extensions; extension; extension = extension->next)
        if (const OSPRYResult result = (extension->*operation)(key, request);
            result != OSPRY_ERR_UNSUPPORTED)
            return result;
    return OSPRY_ERR_UNSUPPORTED;
}

OSPRYResult OSPRYService::init(RunLoop* loop) {
    for (OSPRYServiceExtension* extension = extensions; extension; extension = extension->next)
        if (const OSPRYResult result = extension->init(loop)) return result;
    return OSPRY_OK;
}

OSPRYResult OSPRYService::getProperty(std::uint32_t id, OSPRYRequest& request) {
    const OSPRYResult result = askExtensions(&OSPRYServiceExtension::getProperty, id, request);
    if (result != OSPRY_ERR_UNSUPPORTED || id != zeph::property::unit) return result;
    return request.answerWord(record->unit);
}

OSPRYResult OSPRYService::setProperty(std::uint32_t id, OSPRYRequest& request) {
    return askExtensions(&OSPRYServiceExtension::setProperty, id, request);
}

OSPRYResult OSPRYService::getPropertyByName(const char* name, OSPRYRequest& request) {
    return askExtensions(&OSPRYServiceExtension::getPropertyByName, name, request);
}

OSPRYResult OSPRYService::setPropertyByName(const char* name, OSPRYRequest& request) {
    return askExtensions(&OSPRYServiceExtension::setPropertyByName, name, request);
}

OSPRYResult OSPRYService::processCommand(std::uint32_t code, OSPRYRequest& request) {
    return askExtensions(&OSPRYServiceExtension::processCommand, code, request);
}

// --- the endpoint, and other services ---------------------------------------------------------

void OSPRYService::publish() {
    if (!endpoint || endpoint->isInterruptEndpoint()) return;
    zeph::Announcement announcement{{}, record->id, record->flags, 0};
    std::strncpy(announcement.name, record->name, sizeof announcement.name - 1);
    const OSPRYReportHeader header =
        OSPRY_report_header_init(zeph::report::announcement, sizeof announcement);
    const OSPRYBytes pieces[] = {OSPRY_bytes_of(header), OSPRY_bytes_of(announcement)};
    OSPRY_endpoint_report(endpoint, record, pieces);
}

void OSPRYService::notify(std::uint32_t kind, std::uint64_t argument, OSPRYBytes data,
                          const void* sender) {
    if (kind == OSPRY_notification::value_changed) handleNotification(argument, data, sender);
}

void OSPRYService::endpointNotificationCallback(SharedMemoryEndpoint* from, EndpointEvent event,
                                                std::uint64_t argument) {
    switch (event) {
    case EndpointEvent::attach:
        if (endpoint) OSPRY_abort("OSPRYService", 450);
        endpoint = from;
        return;
    case EndpointEvent::ready:
        if (from == endpoint)
            OSPRY_service_register_data_callback(record, OSPRY_endpoint_forward_report, from, from);
        return;
    case EndpointEvent::power:
        if (argument <= 1) powerStateChanged(from, argument == 1);
        return;
    }
}

// --- clients ----------------------------------------------------------------------------------

OSPRYServiceClient* OSPRYService::findClient(std::uint64_t id) const {
    OSPRYServiceClient* client = clients_;
    while (client && client->id != id)
        client = client->next;
    return client;
}

OSPRYResult OSPRYService::open(OSPRYRequest& request) {
    const auto wanted = request.read<zeph::OpenClient>();
    const bool has_region = wanted.kind == zeph::OpenClient::ping_pong;
    if (has_region && request.data.size() < sizeof wanted) return OSPRY_ERR_BAD_ARGUMENT;
    void* const memory = _kor_malloc(sizeof(OSPRYServiceClient));
    if (!memory) return OSPRY_fail("OSPRYService", 579, OSPRY_ERR_NO_MEMORY);
    auto* const client =
        new (memory) OSPRYServiceClient{.id = wanted.id, .kind = wanted.kind, .record = record};
    if (has_region) client->pingPong.open(wanted.address, wanted.size, wanted.capacity);

    if (const OSPRYResult result = openClient(client)) {
        free_client(client);
        return OSPRY_fail("OSPRYService", 620, result);
    }
    append_to(clients_, client);
    return OSPRY_OK;
}

/// Ends every client of that id: a host that has opened one twice takes back the memory of both.
OSPRYResult OSPRYService::close(OSPRYRequest& request) {
    const auto id = request.read<std::uint64_t>();
    if (!findClient(id)) OSPRY_fail("OSPRYService", 660, OSPRY_ERR_NOT_FOUND);
    while (OSPRYServiceClient* const client = findClient(id)) {
        closeClient(client);
        OSPRYServiceClient** link = &clients_;
        while (*link != client)
            link = &(*link)->next;
        *link = client->next;
        free_client(client);
    }
    return OSPRY_OK;
}

// --- the dispatcher ---------------------------------------------------------------------------

/// The data are a client's id, and after it somewhere the name and then the value.
OSPRYResult OSPRYService::runByName(OSPRYRequest& request, std::size_t nameOffset,
                                    std::size_t nameLength, bool sets) {
    if (nameLength > request.data.size() - nameOffset) return OSPRY_ERR_BAD_ARGUMENT;
    char name[64] = {};
    std::memcpy(name, request.data.data() + nameOffset, std::min(nameLength, sizeof name - 1));
    if (const auto client = request.read<std::uint64_t>()) request.sender = findClient(client);
    request.data = request.data.subspan(nameOffset + nameLength);
    return sets ? setPropertyByName(name, request) : getPropertyByName(name, request);
}

OSPRYResult OSPRYService::runRequest(std::uint32_t code, OSPRYRequest& request) {
    using Self = OSPRYService;
    using namespace zeph::command;
    static constexpr OSPRYHandler<Self> commands[] = {
        {report_descriptor, 0, OSPRY_method<&Self::getReportDescriptor>},
        {set_property, 5,
         [](Self& self, OSPRYRequest& r) {
             const std::uint32_t id = r.word();
             r.data = r.data.subspan(sizeof id);
             return self.setProperty(id, r);
         }},
        {get_property, 4,
         [](Self& self, OSPRYRequest& r) {
             return r.data.size() == 4 ? self.getProperty(r.word(), r) : OSPRY_ERR_BAD_ARGUMENT;
         }},
        {set_property_by_name, 12,
         [](Self& self, OSPRYRequest& r) { return self.runByName(r, 12, r.word(2), true); }},
        {get_property_by_name, 8,
         [](Self& self, OSPRYRequest& r) {
             return self.runByName(r, 8, r.data.size() - 8, false);
         }},
        {open_client, offsetof(zeph::OpenClient, address), OSPRY_method<&Self::open>},
        {close_client, 8, OSPRY_method<&Self::close>},
    };
    if (const auto result = OSPRY_serve(commands, *this, code, request)) return *result;

    if (code == OSPRY_command::data_packet || code == OSPRY_command::response_packet) {
        // In place of a length the caller gave the entry's flags; the header has the length.
        request.entryFlags = static_cast<std::uint32_t>(request.data.size());
        OSPRYReportHeader header;
        std::memcpy(&header, request.data.data(), sizeof header);
        request.data = {request.data.data(), sizeof header + header.payloadSize};
    }
    return processCommand(code, request);
}

/// Nothing when the code is none of those whose arguments are pointers and numbers.
std::optional<OSPRYResult> OSPRYService::runInternal(std::uint32_t code,
                                                     const OSPRYCommand& command) {
    auto* const loop = static_cast<RunLoop*>(const_cast<void*>(command.data));
    auto* const from = static_cast<SharedMemoryEndpoint*>(const_cast<void*>(command.data));
    const auto kind = static_cast<std::uint32_t>(reinterpret_cast<std::uintptr_t>(command.data));
    switch (code) {
    case OSPRY_command::init:
        record = reinterpret_cast<OSPRYServiceRecord*>(command.length);
        return init(loop);
    case OSPRY_command::probe:
        return probe(loop, reinterpret_cast<std::uint32_t*>(command.length));
    case OSPRY_command::set_up:
        return setUp(loop);
    case OSPRY_command::start:
        start(loop);
        return OSPRY_OK;
    case OSPRY_command::publish:
        publish();
        return OSPRY_OK;
    case OSPRY_command::notify:
        notify(kind, command.length,
               {static_cast<const std::byte*>(command.reply),
                reinterpret_cast<std::uintptr_t>(command.replyLength)},
               command.sender);
        return OSPRY_OK;
    case OSPRY_command::message:
    case OSPRY_command::message_with_reply:
        return handleMessage(kind,
                             {reinterpret_cast<const std::byte*>(command.length),
                              reinterpret_cast<std::uintptr_t>(command.reply)},
                             command.sender,
                             reinterpret_cast<const OSPRYReplyHandler*>(command.replyLength));
    case OSPRY_command::attach_endpoint:
        endpointNotificationCallback(from, EndpointEvent::attach, command.length);
        return OSPRY_OK;
    case OSPRY_command::register_endpoint:
        endpointNotificationCallback(from, EndpointEvent::ready, 0);
        return OSPRY_OK;
    case OSPRY_command::endpoint_power:
        endpointNotificationCallback(from, EndpointEvent::power, command.length);
        return OSPRY_OK;
    case OSPRY_command::send_report:
        if (const OSPRYBytes report = data_of(command); endpoint)
            OSPRY_endpoint_report(endpoint, record, {&report, 1});
        return OSPRY_OK;
    default:
        return std::nullopt;
    }
}

template <typename Operation>
OSPRYResult OSPRYService::completeWithReply(const OSPRYCommand& command, Operation operation) {
    std::byte own_buffer[zeph::reply_capacity];
    OSPRYRequest request{data_of(command), own_buffer, command.sender};
    if (command.reply && command.replyLength)
        request.reply = {static_cast<std::byte*>(command.reply), *command.replyLength};
    const OSPRYResult result = operation(request);
    const std::size_t length = result == OSPRY_OK ? request.replyLength : 0;
    // Before the completion, after which the caller's variables may be gone.
    if (command.replyLength) *command.replyLength = length;
    OSPRY_command_complete_buffer(command.completion, result, request.reply.first(length));
    return result;
}

void OSPRYService::dispatchRequest6(const OSPRYCommand& command) {
    completeWithReply(command, [this](OSPRYRequest& request) { return serviceRequest6(request); });
}

void OSPRYService::dispatchRequest7(const OSPRYCommand& command) {
    completeWithReply(command, [this](OSPRYRequest& request) { return serviceRequest7(request); });
}

OSPRYResult OSPRYService::dispatch(const OSPRYCommand& command) {
    const std::uint32_t code = command.completion->code;
    if (const auto result = runInternal(code, command)) {
        OSPRY_command_complete(command.completion, *result);
        return *result;
    }
    if (code == zeph::command::request_6) {
        dispatchRequest6(command);
        return OSPRY_OK;
    }
    if (code == zeph::command::request_7) {
        dispatchRequest7(command);
        return OSPRY_OK;
    }
    return completeWithReply(command,
                             [&](OSPRYRequest& request) { return runRequest(code, request); });
}
