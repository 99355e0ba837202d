/*
 * Sends commands as plain words and remembers how a setting was before it was touched. as_it_is()
 * finds the question that belongs to a setting, asks it and files the answer under command and
 * channel in settings_before; set_back() later sends that record through the same ask(), or does
 * nothing if there is none.
 */
#include "camera/test/histories/records.h"

namespace camera::test {

chip::CameraHost::Status ask(Device& it, const wire::CommandRow& row, std::uint16_t channel,
                             Record& record, std::size_t length) {
    const std::size_t room = std::max<std::size_t>(length, row.size);
    record.resize(room / 4 + 1);
    // Written anew each time, so a record kept from one command can be sent as another.
    record[0] = 0, record[1] = row.id, record[2] = channel;
    return it.camera.ask(std::as_writable_bytes(std::span(record)).first(room),
                         length != 0 ? length : room);
}

const wire::CommandRow* question_for(const wire::CommandRow& row) {
    std::string name = row.name;
    if (!name.ends_with("_SET") || row.size == sizeof(wire::Bare)) return nullptr;
    // These may come back a line longer, in other units or in another order, and who moves an
    // actuator by hand takes it from its loop.
    for (const char* const part :
         {"FRAME_RATE", "OFFSET_EST", "FOCUS_LIMITS", "OUTPUT_CONFIG", "ACTUATOR"})
        if (name.find(part) != name.npos) return nullptr;
    name.replace(name.size() - 3, 1, "G");
    const auto it = std::ranges::find(wire::commands, name, &wire::CommandRow::name);
    // A shorter answer would leave needed fields unfilled, and a longer one would be cut off by
    // as_it_is().
    const bool isEnough =
        it != std::end(wire::commands) && it->size >= row.least && it->size <= row.size;
    return isEnough ? it : nullptr;
}

std::optional<Record> as_it_is(Device& it, const wire::CommandRow& row, std::uint16_t channel) {
    const auto* const question = question_for(row);
    Record record;
    if (question == nullptr || ask(it, *question, channel, record) != done) return {};
    record.resize(row.size / 4 + 1);
    // try_emplace keeps the first answer, so after three changes the record from before the first
    // is still there.
    it.settings_before.try_emplace({row.id, channel}, record);
    return record;
}

void set_back(Device& it, const wire::CommandRow& row, std::uint16_t channel) {
    const auto before = it.settings_before.find({row.id, channel});
    if (before != it.settings_before.end()) ask(it, row, channel, before->second);
}

} // namespace camera::test
