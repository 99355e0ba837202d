#pragma once
// The wireless charger's registers and reports, and what its service adds for the host. Everything
// is little-endian.

#include <cstdint>

namespace zeph::wireless {

enum Register : std::uint8_t {
    command = 0xf1,
    product_id = 0xfa,
    vendor_id = 0xfb,
    descriptor_length = 0xfc,
    descriptor = 0xfd,
};

enum class ReportType : std::uint8_t { input, output, feature };

/// What is written to the command register. To get a report, an Answer is read next, and then its
/// data. To set one, its length in 16 bits and its data follow, and a status byte is read.
struct Command {
    enum Operation : std::uint8_t { get_report = 2, set_report = 3 };
    static constexpr std::uint8_t code_of(ReportType type) {
        return static_cast<std::uint8_t>(0x1f + 0x10 * static_cast<int>(type));
    }

    std::uint8_t type_code;
    Operation operation;
    std::uint8_t number;
};
struct [[gnu::packed]] Answer {
    std::uint8_t status;
    std::uint16_t length;
};

/// To and from the touch controller; the host never sees it.
inline constexpr std::uint8_t touch_message = 0x82;
inline constexpr std::uint8_t hub_started = 0x83;

struct [[gnu::packed]] AnalyticsReport {
    static constexpr std::uint8_t number = 0xa0;
    enum Kind : std::uint8_t { flag, value, sum };

    std::uint8_t id = number;
    Kind kind = flag;
    std::uint32_t event = 0;
    std::uint8_t is_for_host = 0; ///< alone: the hub doesn't count it
    std::uint32_t amount = 0, unused = 0;
};
static_assert(sizeof(AnalyticsReport) == 15);

// --- the host ---------------------------------------------------------------------------------

inline constexpr std::uint32_t inject_input = 208, transaction_logging = 209; ///< properties
/// A report's type. Its payload is a zero byte, and a text with its end.
inline constexpr std::uint16_t log_line = 0xd0;

} // namespace zeph::wireless
