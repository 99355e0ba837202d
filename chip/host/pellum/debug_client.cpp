#include "chip/host/pellum/debug_client.h"

#include <algorithm>

namespace chip {

namespace debug = pellum::debug;

namespace {

std::string text_of(std::span<const char> field) {
    return {field.data(), strnlen(field.data(), field.size())};
}

DebugClient::Object describe(const debug::Object& it) {
    return {it.handle, text_of(it.name), it.level, it.children};
}

/// A name that is too long stays so: the agent says it.
template <typename Record>
Record named(std::string_view name) {
    Record record = {};
    name.copy(record.name, sizeof(record.name));
    return record;
}

} // namespace

bool DebugClient::exchange(std::span<std::byte> record, std::size_t room, std::string* text) {
    std::vector<std::byte> request(record.begin(), record.end());
    request.resize(record.size() + room);
    const auto answer = sender_.ask(request, 0);
    status_.reset();
    if (!answer || answer->size() != request.size()) return false;
    std::copy_n(answer->data(), record.size(), record.data());
    debug::Header header;
    std::memcpy(&header, record.data(), sizeof(header));
    status_ = header.status;
    if (text != nullptr)
        *text = text_of({reinterpret_cast<const char*>(answer->data()) + record.size(), room});
    return status_ == Status::done;
}

std::optional<DebugClient::Object> DebugClient::known(Command command) {
    const auto answer = ask(command, debug::Known{});
    return answer ? std::optional(describe(answer->object)) : std::nullopt;
}

std::optional<std::uint32_t> DebugClient::value(Command command, Handle handle,
                                                std::uint32_t value) {
    const auto answer = ask(command, debug::Value{{}, handle, value});
    return answer ? std::optional(answer->value) : std::nullopt;
}

std::optional<DebugClient::Object> DebugClient::find(std::string_view name) {
    const auto answer = ask(Command::object_by_name, named<debug::ObjectByName>(name));
    if (!answer) return std::nullopt;
    return Object{answer->handle, std::string(name), answer->level, answer->children};
}

std::vector<DebugClient::Object> DebugClient::children(Handle object) {
    std::vector<Object> all;
    const std::uint32_t total = value(Command::children, object).value_or(0);
    for (std::uint32_t index = 0; index < total; ++index) {
        const auto answer = ask(Command::child, debug::Child{{}, object, index, {}});
        if (!answer || answer->child.handle == 0) break; // some have gone meanwhile
        all.push_back(describe(answer->child));
    }
    return all;
}

bool DebugClient::special_function(Handle object, const std::array<std::uint64_t, 4>& arguments) {
    debug::SpecialFunction record = {{}, object, {}};
    std::ranges::copy(arguments, record.arguments);
    return ask(Command::special_function, record).has_value();
}

std::vector<DebugClient::Machine> DebugClient::machines() {
    std::vector<Machine> all;
    const std::uint32_t total =
        ask(Command::machines, debug::Count{}).value_or(debug::Count{}).count;
    for (std::uint32_t index = 0; index < total; ++index)
        if (const auto answer = ask(Command::machine, debug::Machine{{}, index, 0, {}}))
            all.push_back({answer->handle, text_of(answer->name)});
    return all;
}

std::optional<DebugClient::Handle> DebugClient::find_machine(std::string_view table) {
    const auto answer = ask(Command::machine_by_name, named<debug::MachineByName>(table));
    return answer ? std::optional(answer->handle) : std::nullopt;
}

std::optional<std::string> DebugClient::report(Command command, std::uint32_t capacity) {
    std::string text;
    if (!ask(command, debug::Report{{}, capacity}, capacity, &text)) return std::nullopt;
    return text;
}

std::optional<std::string> DebugClient::report_on(Command command, Handle handle,
                                                  std::uint32_t capacity) {
    std::string text;
    if (!ask(command, debug::ReportOn{{}, handle, capacity}, capacity, &text)) return std::nullopt;
    return text;
}

bool DebugClient::start_counters(std::span<const std::uint32_t> events) {
    debug::StartCounters record = {};
    std::copy_n(events.data(), std::min(events.size(), std::size(record.events)), record.events);
    return ask(Command::start_counters, record).has_value();
}

std::optional<debug::StopCounters> DebugClient::stop_counters() {
    return ask(Command::stop_counters, debug::StopCounters{});
}

std::optional<debug::UnitTests> DebugClient::unit_tests() {
    return ask(Command::unit_tests, debug::UnitTests{});
}

} // namespace chip
