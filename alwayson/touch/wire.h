#pragma once
// What crosses the link to the touch controller, and what the host hears of it.

#include <cstddef>
#include <cstdint>

namespace zeph::touch {

// --- the link; numbers have their high byte first ---------------------------------------------

/// A header of six bytes, a body, and a byte that makes the body sum to 0 as the header does.
namespace frame {
inline constexpr std::uint8_t sync = 0x0f;
/// With the sequence number: set in a request and in its response.
inline constexpr std::uint8_t solicited = 0x80, sequence_bits = 0x3f;
inline constexpr std::size_t header_size = 6;
/// The body begins with a request's operation and a response's status.
inline constexpr std::size_t data_offset = header_size + 2, overhead = data_offset + 1;
} // namespace frame

enum class Operation : std::uint8_t { set_report = 1, get_report = 2 };

/// Those from `wake` on are placeholders.
enum class Kind : std::uint8_t {
    gesture = 1,       ///< a Gesture's number, then X and Y in 16 bits each
    third_gesture = 2, ///< the same layout
    message = 3,       ///< to and from the charger
    wake = 4,          ///< the controller listens again
    attention = 5,
    value = 6,       ///< a byte: the orientation that the controller goes by
    mode = 7,        ///< a byte, which the hub confirms
    orientation = 8, ///< 32 bits, to the controller
};
enum Gesture : std::uint8_t { tap = 1, second_gesture = 2 };

/// A request's status when no response has come, or one that is too long.
inline constexpr std::uint8_t no_response = 8;

// --- the host; little-endian ------------------------------------------------------------------

inline constexpr std::uint32_t second_gesture_enable = 208, selected_value = 209, attention = 211,
                               link_enable = 212; ///< properties

struct SelectedValue {
    static constexpr std::uint64_t orientation = 0;
    std::uint64_t selector, value;
};

inline constexpr std::uint8_t tap_report = 0x90, second_gesture_report = 0x91,
                              third_gesture_report = 0x92, attention_report = 0x93,
                              mode_report = 0xd0;
/// Comes twice: with state 1, then 0.
struct GestureReport {
    std::uint8_t id, state;
    std::uint16_t x, y; ///< from 0 to 32768; y runs against the controller's
};

} // namespace zeph::touch
