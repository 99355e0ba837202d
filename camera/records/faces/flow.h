#pragma once

#include <cstdint>

/// What a face identification is for. Frames have it in `ae.irMarker`.
enum eKVZFlow : std::uint32_t {
    KVZ_FLOW_AUTHENTICATION,
    KVZ_FLOW_ENROLLMENT,
    KVZ_FLOW_ATTENTION,
    KVZ_FLOW_AUTHENTICATION_COACHING_3DOD,
    KVZ_FLOW_NONE = 0xFFFFFFFF,
};
