#pragma once
// The four types of work have the same fields, each at a place of its own.

#include "graphics/wire/command.h"

namespace graphics {

/// Calls the function with the record as what its type says. False when that isn't work.
template <typename Command, typename Function>
bool with_work(Command& command, Function function) {
    // clang-format off
    switch (wire::CommandType{command.type}) {
    case wire::CommandType::vertex:       function(command.vertex);       return true;
    case wire::CommandType::render:       function(command.render);       return true;
    case wire::CommandType::continuation: function(command.continuation); return true;
    case wire::CommandType::compute:      function(command.compute);      return true;
    default:                                                              return false;
    }
    // clang-format on
}

/// Null for a record that isn't work.
inline const wire::StampSlot* stamp_of(const wire::Command& command) {
    const wire::StampSlot* stamp = nullptr;
    with_work(command, [&](const auto& work) { stamp = &work.stamp; });
    return stamp;
}

} // namespace graphics
