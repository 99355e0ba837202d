#include "pellum/debug/commands.h"
#include "pellum/debug/names.h"
#include "pellum/objects/CFSM.h"

namespace pellum::debug {

namespace {

// The host may ask before the start-up has come to the machines' manager.
std::size_t total() { return CFSM::Instance() != nullptr ? CFSM::Instance()->TotGet() : 0; }
void* by_index(int index) {
    return CFSM::Instance() != nullptr ? CFSM::Instance()->FSMByIndexGet(index) : nullptr;
}
void* by_table(const char* name) {
    return CFSM::Instance() != nullptr ? CFSM::Instance()->FSMByNameGet(name) : nullptr;
}

void* find(std::uint32_t handle) {
    for (int i = 0; void* const it = by_index(i); ++i)
        if (handle_of(it) == handle) return it;
    return nullptr;
}

} // namespace

Status machines(const Request& request, Count& record) {
    record.count = static_cast<std::uint32_t>(total());
    if (request.prints()) CLogger::Print("FSM TOT = %d\n", static_cast<int>(record.count));
    return Status::done;
}

Status machine(const Request& request, Machine& record) {
    void* const it = by_index(static_cast<int>(record.index));
    if (it == nullptr)
        return request.fail("%s:  CMD = %x - Wrong FSM index: %u > %zu\n", record.index, total());
    record.handle = handle_of(it);
    copy(record.name, CFSM::NameGet(it));
    request.say("%s: FSM BY INDEX - FSM[%03d] %p [%s]\n", record.index, it, record.name);
    return Status::done;
}

Status machine_by_name(const Request& request, MachineByName& record) {
    const void* const it = by_name(request, record.name, by_table);
    if (it == nullptr) return Status::failed;
    record.handle = handle_of(it);
    request.say("%s: FSM BY NAME - handle : %p, name %s\n", it, record.name);
    return Status::done;
}

Status machine_level(const Request& request, Value& record) {
    void* const it = find(record.handle);
    if (it == nullptr) return wrong_component(request, record.handle);
    record.value = static_cast<std::uint32_t>(CFSM::DebugLevelGet(it));
    request.say("%s: GET FSM DEBUG LEVEL - handle: %p [%s] - level = %d\n", it, CFSM::NameGet(it),
                record.value);
    return Status::done;
}

Status set_machine_level(const Request& request, Value& record) {
    void* const it = find(record.handle);
    if (it == nullptr) return wrong_component(request, record.handle);
    const int wanted = level_of(record.value);
    record.value = static_cast<std::uint32_t>(CFSM::DebugLevelSet(it, wanted));
    request.say("%s: SET DEBUG LEVEL - FSM: %p [%s] - level = %d [before = %d]\n", it,
                CFSM::NameGet(it), wanted, record.value);
    return Status::done;
}

Status machine_log(const Request& request, ReportOn& record) {
    void* const it = find(record.handle);
    if (it == nullptr)
        return request.fail("%s: CMD = %x - Wrong FSM handle : %p\n",
                            reinterpret_cast<void*>(std::uintptr_t{record.handle}));
    CFSM::Log(it, request.printer(record));
    return Status::done;
}

} // namespace pellum::debug
