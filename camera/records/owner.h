#pragma once

#include <cstddef>
#include <cstdint>
#include <type_traits>

/// Who writes a field of a frame's metadata; see rows.inc.
enum class eMetaDataOwner {
    capture,
    exposure,
    focus,
    white_balance,
    shading,
    algorithm_control,
    lens,
    statistics,
    tone,
    history,
    flow
};
