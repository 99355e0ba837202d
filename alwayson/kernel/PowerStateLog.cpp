/*
 * Keeps, for each state, the time spent in it and the number of entries. enter() closes the
 * running interval and credits it to the state being left, and read() uses the same step to bring
 * the current state up to date. Setting up comes first: until then enter() and reset() do nothing,
 * publish() returns false and read() aborts. The counters change with interrupts masked, since an
 * interrupt may enter a state too.
 */
#include "alwayson/kernel/PowerStateLog.h"

#include "alwayson/kernel/log.h"
#include "arch/processor.h"
#include "kernel/memory/malloc.h"

#include <algorithm>
#include <cstdio>

void PowerStateLog::setUp(std::span<const char* const> legends) {
    auto* const items = static_cast<Item*>(_kor_calloc(legends.size(), sizeof(Item)));
    if (!items) return;
    // Only the span is kept, so the caller's legends must live as long as the log.
    legends_ = legends;
    items_ = {items, legends.size()};
    reset();
}

void PowerStateLog::setUpValues(std::span<const std::uint32_t> values) {
    using Text = char[12];
    const std::size_t count = values.size();
    // One block: the legends, the values, and the legends' texts.
    auto** const legends = static_cast<const char**>(
        _kor_calloc(count + 1, sizeof(char*) + sizeof(std::uint32_t) + sizeof(Text)));
    if (!legends) return;
    auto* const copy = reinterpret_cast<std::uint32_t*>(legends + count + 1);
    auto* const texts = reinterpret_cast<Text*>(copy + count);
    for (std::size_t i = 0; i < count; ++i) {
        copy[i] = values[i];
        // Twelve characters hold the longest text, "-2147483648", and its final zero.
        std::snprintf(texts[i], sizeof(Text), "%d", static_cast<int>(values[i]));
        legends[i] = texts[i];
    }
    legends[count] = "off";
    values_ = {copy, count};
    // This is set before setUp(), whose reset() counts the first entry into the current state.
    current_ = static_cast<std::uint32_t>(count);
    setUp({legends, count + 1});
}

bool PowerStateLog::publish(const kor_report_name& name) {
    if (items_.empty()) return false;
    const auto read_state = [](void* log, std::uint32_t state, std::uint64_t* entries) {
        const Item item = static_cast<PowerStateLog*>(log)->read(state);
        *entries = item.entries;
        return item.microseconds;
    };
    // The host's reads come back with this pointer, so a published log must stay where it is.
    _kor_report_add_entry(&report_, name, legends_, read_state, this);
    return true;
}

void PowerStateLog::reset() {
    if (items_.empty()) return;
    const arch::IrqMask masked;
    std::ranges::fill(items_, Item{});
    changed_at_ = OSPRY_get_current_timestamp();
    items_[current_].entries = 1;
}

void PowerStateLog::enter(std::uint32_t state) {
    if (state >= items_.size()) return;
    const arch::IrqMask masked;
    const std::uint64_t now = OSPRY_get_current_timestamp();
    items_[current_].microseconds += now - changed_at_;
    changed_at_ = now;
    // Entering the current state again adds its time but no entry, which is what read() relies on.
    if (state != current_) ++items_[state].entries;
    current_ = state;
}

// For the values 400, 200 and 100, a value of 250 enters state 1, 50 enters state 2 as the last
// one, and 0 enters state 3, "off".
void PowerStateLog::enterValue(std::uint32_t value) {
    const auto off = static_cast<std::uint32_t>(values_.size());
    if (value == 0 || off == 0) return enter(off);
    std::uint32_t state = 0;
    while (state + 1 < off && values_[state] > value)
        ++state;
    enter(state);
}

PowerStateLog::Item PowerStateLog::read(std::uint32_t state) {
    // Unlike enter(), which ignores an unknown state, reading one stops the firmware.
    if (state >= items_.size()) OSPRY_abort("powerlog", 59, state);
    const arch::IrqMask masked;
    // The mask taken above also covers the copy below, so no other entry comes in between.
    enter(current_);
    return items_[state];
}
