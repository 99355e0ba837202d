#pragma once
// Properties of the host's that are plain switches.

#include "pellum/objects/CLogger.h"

#include <utility>

template <typename ControlBlock>
struct PropertySwitch {
    std::uint32_t id;
    bool ControlBlock::*field;
    const char* text; ///< for the console, with the new state; null: nothing is said
};

/// False: the property is none of them.
template <typename ControlBlock, std::size_t count>
bool set_switch(ControlBlock& cb, const PropertySwitch<ControlBlock> (&switches)[count],
                std::uint32_t id, std::uint32_t value) {
    for (const PropertySwitch<ControlBlock>& it : switches) {
        if (it.id != id) continue;
        cb.*it.field = value != 0;
        if (it.text != nullptr) CLogger::Print(it.text, cb.*it.field);
        return true;
    }
    return false;
}

/// The debug level that these bits ask for: the last one counts. Without any, it stays.
inline int debug_level_of(std::uint32_t bits, int level) {
    for (const auto& [bit, wanted] : {std::pair{0, 30}, std::pair{1, 40}, std::pair{10, 20}})
        if ((bits >> bit & 1) != 0) level = wanted;
    return level;
}
