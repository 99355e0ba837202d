#include "alwayson/OSPRY/core/OSPRY_init.h"

#include "alwayson/OSPRY/core/ospry.h"
#include "alwayson/OSPRY/endpoints/SharedMemoryEndpoint.h"
#include "alwayson/OSPRY/power/DRAMAccess.h"
#include "kernel/memory/malloc.h"

namespace {

using Record = OSPRYServiceRecord;
using Routes = std::span<const OSPRYEndpointRoute>;

bool is_alive(const Record& record) { return record.name && !(record.flags & Record::failed); }

/// One step of the start. A failure is the service's end.
bool walk(Record& record, std::uint32_t code, RunLoop* loop, const void* argument = nullptr) {
    if (OSPRY_service_call(&record, code, loop, reinterpret_cast<std::uintptr_t>(argument)))
        record.flags |= Record::failed;
    return is_alive(record);
}

OSPRY_IN_DRAM void init_and_probe(RunLoop* loop, std::span<Record> table) {
    std::uint32_t next_id = Record::first_id;
    for (Record& record : table) {
        if (!is_alive(record)) continue;
        if (record.id == Record::no_id) record.id = next_id++;
        walk(record, OSPRY_command::init, loop, &record);
    }
    for (Record& record : table) {
        if (!is_alive(record)) continue;
        std::uint32_t rank = record.rank;
        walk(record, OSPRY_command::probe, loop, &rank);
        record.rank = static_cast<std::uint16_t>(rank);
    }
}

OSPRY_IN_DRAM void set_up_and_list(RunLoop* loop, std::span<Record> table) {
    std::size_t count = 0;
    for (Record& record : table) {
        const auto outranks = [&record](const Record& other) {
            return is_alive(other) && other.rank > record.rank &&
                   std::strcmp(other.name, record.name) == 0;
        };
        if (is_alive(record) && std::ranges::any_of(table, outranks))
            record.flags |= Record::failed;
        if (!is_alive(record) || !walk(record, OSPRY_command::set_up, loop)) continue;
        record.flags |= Record::set_up;
        ++count;
    }

    auto** const list = static_cast<Record**>(_kor_calloc(count, sizeof(Record*)));
    if (!list) OSPRY_abort("OSPRY_init", __LINE__, count);
    std::size_t listed = 0;
    for (const std::uint32_t lateness : {0u, Record::late})
        for (Record& record : table)
            if (is_alive(record) && (record.flags & Record::late) == lateness)
                list[listed++] = &record;
    OSPRY_service_list = {list, listed};
}

OSPRY_IN_DRAM std::optional<std::uint32_t>
channel_of(const Record& record, const SharedMemoryEndpoint& endpoint, Routes routes) {
    bool is_routed = false;
    for (const OSPRYEndpointRoute& route : routes) {
        if (route.unit != endpoint.unit || std::strcmp(route.endpoint, endpoint.name) != 0)
            continue;
        if (std::strcmp(route.service, record.name) == 0) return route.channel;
        is_routed = true;
    }
    if (is_routed || std::strcmp(record.name, endpoint.name) != 0) return std::nullopt;
    return record.id;
}

OSPRY_IN_DRAM void OSPRY_endpoints_attach(RunLoop* loop, Routes routes) {
    for (auto* endpoint = SharedMemoryEndpoint::first; endpoint; endpoint = endpoint->next)
        endpoint->prepare();
    for (auto* endpoint = SharedMemoryEndpoint::first; endpoint; endpoint = endpoint->next) {
        for (Record* const record : OSPRY_service_list) {
            const auto channel = channel_of(*record, *endpoint, routes);
            if (!channel || (record->flags & Record::hidden)) continue;
            endpoint->adapter.connect(record, *channel);
            OSPRY_service_call(record, OSPRY_command::attach_endpoint, endpoint, endpoint->unit);
        }
        if (endpoint->isInterruptEndpoint()) continue; // its service starts it
        if (endpoint->flags & endpoint->start_without_waiting)
            endpoint->start(loop);
        else
            endpoint->startAndWait(loop);
    }
}

} // namespace

OSPRY_IN_DRAM void OSPRY_init(RunLoop* loop, std::span<Record> table, Routes routes) {
    init_and_probe(loop, table);
    set_up_and_list(loop, table);
    OSPRY_endpoints_attach(loop, routes);
    for (Record* const record : OSPRY_service_list)
        OSPRY_service_call(record, OSPRY_command::start, loop);
    for (Record* const record : OSPRY_service_list)
        if (!(record->flags & Record::hidden)) OSPRY_service_call(record, OSPRY_command::publish);
    OSPRY_log(OSPRY_level::information, "OSPRY_init", 305, "===( ZEPH IS READY )===");
}
