#include "graphics/core/ring_writer.h"

#include <algorithm>
#include <cstring>

namespace graphics {

namespace {

/// Where a type has its fields, from the start of the record.
struct Layout {
    Statistics type;
    std::uint8_t words_at = 0;
    std::uint8_t words = 0;
    std::uint8_t long_at = 0; ///< 0: none
};
constexpr Layout layouts[] = {
    {Statistics::energy, 0, 0, 28},       {Statistics::power_up, 0, 0, 4},
    {Statistics::power_off, 0, 0, 4},     {Statistics::utilisation, 12, 4, 4},
    {Statistics::partial_renders, 24, 1}, {Statistics::failure, 20, 2},
    {Statistics::power_filters, 4, 6},    {Statistics::performance_state, 12, 4, 4},
    {Statistics::local_power, 12, 1, 4},
};

void fill(wire::StatisticsRecord& record, Statistics type, std::span<const std::uint64_t> fields) {
    record.type = static_cast<std::uint32_t>(type);
    const auto* const layout = std::ranges::find(layouts, type, &Layout::type);
    if (layout == std::end(layouts)) return;
    auto* const start = reinterpret_cast<std::byte*>(&record);
    for (std::size_t i = 0; i < layout->words && i < fields.size(); ++i) {
        const auto word = static_cast<std::uint32_t>(fields[i]);
        std::memcpy(start + layout->words_at + i * sizeof word, &word, sizeof word);
    }
    if (layout->long_at && fields.size() > layout->words)
        std::memcpy(start + layout->long_at, &fields[layout->words], sizeof fields[0]);
}

RingNotifier notifier;

bool is_full(const wire::RingControl& control) {
    return free_records(control.read, control.write) == 0;
}

/// Callers are in a hurry: a few looks, no more.
bool wait_for_room(const wire::RingControl& control) {
    static bool has_warned = false;
    bool told = false;
    for (int attempt = 0; attempt < 6 && is_full(control); ++attempt) {
        if (!told) told = notify_host();
        if (!has_warned)
            kqoLogPrintf("WARNING: Waiting for space to add statistics! Consider resizing buffer "
                         "or adjust interrupt heuristics");
        has_warned = true;
    }
    return !is_full(control);
}

} // namespace

void kqoStatsAdd(Statistics type, std::span<const std::uint64_t> fields) {
    const RingClaim claim;
    if (!claim) return;
    const auto& [control, records] = kqoInitRecord->statistics;
    if (is_full(*control) && !wait_for_room(*control)) return;
    fill(records[control->write % wire::ring_size], type, fields);
    advance(*control);
    notifier.after_write(*control);
}

} // namespace graphics
