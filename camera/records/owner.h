#pragma once
// What the rows of records need; rows.inc tells how to read them.

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <type_traits>
#include <utility>

/// Who writes a field of a frame's metadata.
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

namespace camera {

inline constexpr int record_lines = 200; ///< of a header with records, at most

template <int line>
struct RecordRow {
    static_assert(line < record_lines);
};

template <typename Field>
void start_with(Field& it, const std::type_identity_t<Field>& value) {
    std::memcpy(&it, &value, sizeof(it));
}

/// Makes the next frame's record of a copy: what held for one frame only starts anew.
template <typename Block>
void renew(Block& it) {
    const auto row = [&](auto line) {
        if constexpr (requires { Block::renew(it, line); }) Block::renew(it, line);
    };
    [&]<int... lines>(std::integer_sequence<int, lines...>) { (row(RecordRow<lines>{}), ...); }
    (std::make_integer_sequence<int, record_lines>{});
}

} // namespace camera
