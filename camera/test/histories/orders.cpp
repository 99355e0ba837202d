/*
 * Turns rows of the command table into acts that a story can run and undo. Running one builds the
 * command's default record, replaces it by the device's present one where that can be asked for,
 * scatters numbers drawn from the seed over it, sends it and adds a line to the device's answers.
 * What it takes to go back is kept in settings_before, so undo belongs after run, on the same
 * device.
 */
#include "camera/test/histories/orders.h"

#include "camera/controller/test/any_property.h"
#include "camera/test/histories/records.h"

#include <cstring>
#include <sstream>

namespace camera::test {

namespace {

/// Not sent at all.
constexpr const char* spared[] = {
    // They end the stream or the session, or starve it.
    "CH_START",
    "CH_STOP",
    "CH_RESET",
    "CH_STANDBY",
    "CH_CAMERA_CONFIG_",
    "CH_BUFFER_",
    "SENSOR_POWER_O",
    "SENSOR_STREAM_STANDBY",
    "OUTPUT_ENABLE",
    // They only ask.
    "_GET",
    // Tools for registers, buses and the factory, which break things if one wants to.
    "_I2C_",
    "_DIAG",
    "NVSTORAGE_DATA_SET",
    "SENSOR_CUSTOM_SETTING",
    // Their memory is the host's own.
    "GENERAL_PROCESS",
    "RAW_FRAME_PROCESS",
    "FILE_LOAD",
    "FILE_MULTIPLE_LOAD",
};

bool is_order(const wire::CommandRow& row) {
    return !row.is(wire::query) && !row.is(wire::system) &&
           std::ranges::none_of(
               spared, [&](const char* part) { return std::strstr(row.name, part) != nullptr; });
}

/// By which the host takes it back, with the same record.
const wire::CommandRow* opposite_of(const wire::CommandRow& row) {
    // The first fitting end wins, so _SELECT_ON has to stand before _ON; otherwise such a name
    // would be sought with _SELECT_OFF instead of _TORCH_OFF.
    constexpr std::pair<std::string_view, const char*> opposites[] = {
        {"_SUSPEND", "_RESUME"}, {"_STOP", "_START"},     {"_START", "_STOP"},
        {"_DISABLE", "_ENABLE"}, {"_ENABLE", "_DISABLE"}, {"_SELECT_ON", "_TORCH_OFF"},
        {"_ON", "_OFF"},         {"_MANUAL_SET", "_OFF"}, {"_SEQUENCE_SET", "_SEQUENCE_CANCEL"}};
    // Blocks that are on anyway, and an identification that nobody has begun.
    constexpr const char* usual[] = {
        "AE_START", "AWB_START", "LTM_START", "COLOR_LSC_START", "HARDWARE_BLOCK_ENABLE",
        "KVZ_STOP"};
    const std::string_view name = row.name;
    for (const char* const end : usual)
        if (name.ends_with(end)) return nullptr;
    for (const auto& [end, other] : opposites)
        if (name.ends_with(end)) {
            // CISP_CMD_CH_AE_STOP would lose its last five characters and get _START. A name that
            // the table lacks gives null, and no later pair is tried.
            const auto it = std::ranges::find(
                wire::commands, std::string(name.substr(0, name.size() - end.size())) + other,
                &wire::CommandRow::name);
            return it != std::end(wire::commands) ? it : nullptr;
        }
    return nullptr;
}

/// Small numbers everywhere, as if somebody meant them.
void fill(std::span<std::byte> fields, Dice& dice) {
    const std::size_t width = std::size_t{1} << dice.below(3);
    for (std::size_t at = 0; at + width <= fields.size(); at += width) {
        const std::uint32_t number = dice.below(4);
        // The low bytes have to come first in memory, or one or two bytes of a number below 4
        // would be zeros.
        std::memcpy(&fields[at], &number, width);
    }
}

/// Something unusual in one field.
void spoil(std::span<std::byte> fields, Dice& dice) {
    // The first ones say what becomes of the others.
    constexpr std::size_t first = 32;
    if (dice.below(4) != 0) fields = fields.first(std::min(fields.size(), first));
    const std::size_t width = std::size_t{1} << dice.below(3);
    // Without this, an empty payload would leave no place to draw from, and the copy would go past
    // its end.
    if (fields.size() < width) return;
    // One byte gives 0xff, two give 0xffff, and four shift by nothing. For one byte the numbers
    // are then 0, 1, 2, 232, 255, 127 and 128, the last two being where a signed field changes its
    // sign.
    const std::uint32_t largest = ~0u >> (32 - 8 * width);
    const std::uint32_t numbers[] = {
        0, 1, 2, 1000 & largest, largest, largest / 2, largest / 2 + 1};
    const std::uint32_t number = numbers[dice.below(std::size(numbers))];
    std::memcpy(&fields[dice.below(fields.size() / width) * width], &number, width);
}

void send(Device& it, const wire::CommandRow& row, std::uint16_t channel, unsigned value,
          Record record) {
    // The same value draws the same numbers in the same order, so another draw put in between
    // changes what the recorded stories send.
    Dice dice(value);
    // This has to come before the span, which would point into the old memory once the vector is
    // replaced.
    if (const auto now = as_it_is(it, row, channel)) record = *now;
    const auto fields = std::as_writable_bytes(std::span(record))
                            .subspan(wire::payload_start)
                            .first(row.size - wire::payload_start);
    if (row.id == CISP_CMD_CH_PROPERTY_WRITE) {
        constexpr std::uint32_t bus_clock = 0x505; // a tool's, too
        do
            record[head] = any_property([&](std::uint32_t limit) { return dice.below(limit); });
        while (record[head] == bus_clock);
        spoil(fields.subspan(4), dice);
    } else {
        // Filling comes first, since it writes over the payload and would wipe out what spoil()
        // has put there.
        if (value != 0 && dice.below(3) == 0) fill(fields, dice);
        for (unsigned i = dice.below(3); value != 0 && i > 0; --i)
            spoil(fields, dice);
    }
    // Its end may be missing, or there is more.
    const std::size_t length =
        value == 0 || dice.below(8) != 0 ? 0 : wire::payload_start + dice.below(row.size);

    constexpr std::size_t shown = 8;
    std::ostringstream text;
    text << camera_names[channel] << " " << row.name << std::hex;
    for (std::size_t i = head; i < std::min(record.size(), head + shown); ++i)
        text << " " << record[i];
    if (length != 0) text << std::dec << " in " << length << " bytes";
    // ask() writes the answer over the record, so the text and this copy are made before it.
    const Record sent = record;
    const auto answer = ask(it, row, channel, record, length);
    // After a successful stop the record is kept for the start, with which undo then sends it. A
    // refused order leaves nothing to take back.
    if (const auto* const opposite = opposite_of(row); opposite != nullptr && answer == done)
        it.settings_before[{opposite->id, channel}] = sent;
    text << (answer == done ? ": done" : answer ? ": refused" : ": no answer");
    it.answers.push_back(text.str());
}

template <std::size_t i>
Act order() {
    static constexpr const wire::CommandRow& row = wire::commands[i];
    const auto run = [](Device& it, std::uint16_t channel, unsigned value) {
        const wire::RecordOf<row.id> usual = {};
        Record record(row.size / 4 + 1);
        std::memcpy(record.data(), &usual, sizeof(usual));
        send(it, row, channel, value, record);
    };
    const auto undo = [](Device& it, std::uint16_t channel) {
        set_back(it, row, channel);
        if (const auto* const opposite = opposite_of(row)) set_back(it, *opposite, channel);
    };
    return {row.name, run, undo};
}

} // namespace

std::span<const Act> orders() {
    static const std::vector<Act> all = []<std::size_t... i>(std::index_sequence<i...>) {
        std::vector<Act> found;
        // One of them writes some hundred properties.
        const auto add = [&](const wire::CommandRow& row, const Act& act) {
            // Acts are drawn by index, so a hundred equal entries make this one a hundred times as
            // likely as another.
            const std::size_t weight = row.id == CISP_CMD_CH_PROPERTY_WRITE ? 100 : 1;
            if (is_order(row)) found.insert(found.end(), weight, act);
        };
        (add(wire::commands[i], order<i>()), ...);
        return found;
    }
    (std::make_index_sequence<std::size(wire::commands)>());
    return all;
}

} // namespace camera::test
