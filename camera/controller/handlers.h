#pragma once
// Tables of handlers for the host's commands. A handler takes its context and the record that the
// list of commands names for its identifier, or the context alone:
//
//     int crop_get(BaseCall& call, sCIspCmdChCropGet& record);
//     constexpr HostHandler<BaseCall> handlers[] = {on<CISP_CMD_CH_CROP_GET, crop_get>, ...};
//
// The record has passed the gate (CommandGate.h): it is whole, and nobody else changes it.

#include "camera/wire/commands.h"

#include <functional>
#include <span>

namespace camera {

template <typename Context>
struct HostHandler {
    eCIspCmdID id;
    int (*run)(Context& context, uCIspCmd& command);
};

template <eCIspCmdID id, auto function>
struct On {
    template <typename Context>
    constexpr operator HostHandler<Context>() const {
        return {id, [](Context& context, [[maybe_unused]] uCIspCmd& command) -> int {
                    if constexpr (std::is_invocable_v<decltype(function), Context&>)
                        return std::invoke(function, context);
                    else
                        return std::invoke(function, context,
                                           reinterpret_cast<wire::RecordOf<id>&>(command));
                }};
    }
};
template <eCIspCmdID id, auto function>
inline constexpr On<id, function> on{};

template <typename Context>
using HostHandlers = std::span<const HostHandler<Context>>;

/// Null when none of the tables has one.
template <typename Context>
const HostHandler<Context>* find_handler(std::initializer_list<HostHandlers<Context>> tables,
                                         std::uint16_t id) {
    for (const HostHandlers<Context> table : tables)
        for (const HostHandler<Context>& handler : table)
            if (handler.id == id) return &handler;
    return nullptr;
}

} // namespace camera
