#include "camera/filters/IC/algorithms/ProjectorTable.h"

#include <algorithm>

namespace ic {

namespace {

using u32 = std::uint32_t;
using Row = IRProjectorControl;
using enum ProjectorMode::Attribute;

bool ends_loop(const Row& row) { return (row.mode.attributes & 0x6000) == 0x2000; }
bool starts_loop(const Row& row) { return !ends_loop(row) && row.mode.attributes & loopStart; }

/// Up to the first character that is no digit.
u32 number_of(std::string_view word) {
    const bool negative = word.starts_with('-');
    word.remove_prefix(negative);
    const bool hex = word.starts_with("0x") || word.starts_with("0X");
    word.remove_prefix(hex ? 2 : 0);
    const u32 base = hex ? 16 : 10;
    u32 value = 0;
    for (const char letter : word) {
        const std::size_t digit =
            std::string_view("0123456789abcdef").find(letter >= 'A' ? letter | 0x20 : letter);
        if (digit >= base) break;
        value = value * base + static_cast<u32>(digit);
    }
    return negative ? -value : value;
}

} // namespace

ScriptLine::ScriptLine(std::string_view text) {
    while (size < fields.size()) {
        text.remove_prefix(std::min(text.find_first_not_of(" \t"), text.size()));
        if (text.empty() || text[0] == '#' || text[0] == '/') return;
        const std::size_t length = std::min(text.find_first_of(" \t"), text.size());
        fields[size++] = number_of({text.data(), length});
        text.remove_prefix(length);
    }
}

std::string_view next_line(std::string_view& text) {
    const std::string_view line(text.data(), std::min(text.find_first_of("\r\n"), text.size()));
    text.remove_prefix(std::min(line.size() + 1, text.size()));
    return line;
}

std::size_t count_lines(std::string_view text) {
    std::size_t count = 0;
    while (!text.empty())
        count += ScriptLine(next_line(text)).Counts();
    return count;
}

bool ProjectorTable::ModeSet(ProjectorMode request, std::size_t index, u32 count,
                             const ProjectorSpec& made) {
    constexpr std::size_t flood = 2, kinds[] = {1, 0, flood, 3, 4}; // in what it was made for
    Row& row = modes_[index];
    bool complete = true;
    if (!(request.attributes & withoutPulses)) {
        for (const std::size_t* kind = kinds; const auto pulse : ProjectorMode::pulses) {
            auto& [current, delay, width] = request.*pulse;
            if (width == calibrated || width == half)
                width = *kind == flood ? made.pulseWidth[flood] >> (width == half) : 0;
            complete = complete && (current != calibrated || made.calCurrent[*kind] != 0);
            current = current == usual        ? made.maxCurrent[*kind]
                      : current == calibrated ? made.calCurrent[*kind]
                                              : current;
            sProjectorPulse& kept = row.mode.*pulse;
            if (current != keep) kept.current = current;
            if (delay != keep) kept.delay = delay;
            if (width != keep) kept.pulseWidth = width;
            ++kind;
        }
        row.flags |= Row::loaded;
        row.pulseWidth = widths_.Of(request);
    }
    if (!(request.attributes & keepsAttributes) && row.flags & Row::loaded) {
        row.mode.attributes = request.attributes & 0xFFFFFF;
        row.mode.mode = row.pulseWidth;
    }
    if (request.attributes & inSequence && request.mode < modeCount)
        sequence_[request.mode] = {static_cast<std::uint16_t>(index),
                                   static_cast<std::uint16_t>(count)};
    return complete;
}

void ProjectorTable::IdleModeSet(ProjectorMode mode) {
    mode.attributes = applied;
    mode.mode = widths_.Of(mode);
    idle_ = {Row::idle, 0, 0, mode.mode, mode};
}

bool ProjectorTable::SequenceSet(const std::uint16_t* order, const std::uint16_t* repeats) {
    Sequence sequence;
    for (std::size_t i = 0; i < modeCount && order[i] < modeCount; ++i)
        sequence[i] = {order[i], repeats[i]};
    if (Expand(sequence, idleCount_, nullptr) > maxRows) return false;
    sequence_ = sequence;
    return true;
}

bool ProjectorTable::IdleCountSet(std::uint8_t count) {
    if (Expand(sequence_, count, nullptr) > maxRows) return false;
    idleCount_ = count;
    return true;
}

std::size_t ProjectorTable::Expand(const Sequence& sequence, std::size_t idleCount,
                                   Rows* out) const {
    std::size_t count = 0;
    for (const Step& step : sequence) {
        if (step.mode >= modeCount) break;
        Row row = modes_[step.mode];
        if (starts_loop(row)) {
            if (out != nullptr) out->loopStart = out->count;
        } else if (ends_loop(row)) {
            ++count;
            if (out != nullptr && step.repeat != 0) out->LoopEnd(step.repeat);
        } else {
            count += (idleCount + 1) * step.repeat;
            row.mode.attributes = applied;
            row.mode.mode = row.pulseWidth;
            row.repeat = step.repeat;
            for (row.index = 0; out != nullptr && row.index < step.repeat; ++row.index) {
                for (Row idle = idle_; idle.index < idleCount; ++idle.index)
                    out->Add(idle);
                out->Add(row);
            }
        }
    }
    return count;
}

bool ProjectorTable::Build(u32 exposed) {
    Rows rows;
    if (!rows.Reserve(Expand(sequence_, idleCount_, nullptr))) return false;
    Expand(sequence_, idleCount_, &rows);
    if (rows.count == 0) return false;
    Install(std::move(rows), exposed);
    return true;
}

bool ProjectorTable::ScriptLoad(std::string_view text) {
    constexpr u32 loop_start = 0xF0, loop_end = 0xF1, most_repeats = 0xFFFFFE, most_current = 65534;
    Rows rows;
    const std::size_t most = count_lines(text);
    if (!rows.Reserve(most)) return false;
    while (!text.empty() && rows.count < most) { // the host can change the text meanwhile
        const ScriptLine line(next_line(text));
        const auto& field = line.fields;
        if (!line.Counts()) continue;
        if (field[0] == loop_start) {
            rows.loopStart = rows.count;
        } else if (field[0] == loop_end) {
            rows.LoopEnd(field[1] > most_repeats ? Row::endless : field[1]);
        } else {
            const auto pulse = [&](u32 current) {
                return sProjectorPulse{current > most_current ? 0 : current, field[4], field[5]};
            };
            ProjectorMode mode = {0,  0, 0, pulse(field[1]), pulse(field[2]), pulse(field[3]),
                                  {}, {}};
            rows.Add({Row::loaded, 1, 0, widths_.Of(mode), mode});
        }
    }
    script_ = std::move(rows);
    return true;
}

void ProjectorTable::ScriptEnable(u32 exposed) {
    if (HasScript()) Install(std::exchange(script_, {}), exposed);
}

void ProjectorTable::Install(Rows rows, u32 exposed) {
    const bool dark = !Exists() && rows.rows[0].pulseWidth < exposed;
    Row& bridge = rows.rows[rows.count] = Exists() ? Current() : rows.rows[0];
    bridge.repeat = Row::endless;
    for (const auto pulse : ProjectorMode::pulses)
        if (dark) (bridge.mode.*pulse).current = 0;
    current_ = Exists() || dark ? rows.count : 0;
    table_ = std::move(rows);
}

void ProjectorTable::Advance() {
    current_ = Current().repeat == Row::endless ? 0 : (current_ + 1) % table_.count;
    Row& loop = table_.rows[current_];
    if (loop.mode.attributes != loopEnd) return;
    if (loop.repeat != Row::endless && loop.repeat != 0) --loop.repeat;
    current_ = loop.repeat != 0 ? loop.index : (current_ + 1) % table_.count;
}

bool ProjectorTable::Rows::Reserve(std::size_t size) {
    if (size <= maxRows) rows = HeapArray<Row>(size + 1, std::nothrow);
    return static_cast<bool>(rows);
}

void ProjectorTable::Rows::Add(const Row& row) { rows[count++] = row; }

/// A loop without a start, or without a frame, is left out.
void ProjectorTable::Rows::LoopEnd(u32 repeat) {
    const std::size_t first = std::exchange(loopStart, maxRows);
    if (first >= count) return;
    Row row = {Row::loaded, repeat, static_cast<u32>(first), 0, {}};
    row.mode.attributes = loopEnd;
    Add(row);
}

} // namespace ic
