#pragma once
// Passing a request on to another service. OSPRY_ERR_NOT_FOUND when that is null.

#include "alwayson/OSPRY/core/ospry.h"

/// Null when there is none.
inline OSPRYServiceRecord* OSPRY_service_named(const char* name) {
    OSPRYServiceRecord* record = nullptr;
    OSPRY_service_find_by_name(name, &record);
    return record;
}

inline OSPRYResult OSPRY_forward_command(OSPRYServiceRecord* to, std::uint32_t code,
                                         OSPRYBytes data, OSPRYRequest& request) {
    if (!to) return OSPRY_ERR_NOT_FOUND;
    request.replyLength = request.reply.size();
    return OSPRY_service_call(to, code, data.data(), data.size(), request.reply.data(),
                              request.reply.empty() ? nullptr : &request.replyLength,
                              request.sender);
}

inline OSPRYResult OSPRY_forward_get(OSPRYServiceRecord* to, std::uint32_t id,
                                     OSPRYRequest& request) {
    return OSPRY_forward_command(to, zeph::command::get_property, OSPRY_bytes_of(id), request);
}

inline OSPRYResult OSPRY_forward_set(OSPRYServiceRecord* to, std::uint32_t id,
                                     const OSPRYRequest& request) {
    if (!to) return OSPRY_ERR_NOT_FOUND;
    return OSPRY_service_set_property(to, id, request.data.data(), request.data.size(),
                                      request.sender);
}
