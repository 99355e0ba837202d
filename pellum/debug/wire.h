#pragma once
// What the host asks on "DEBUG". A slot is {request, its size, any word} and comes back as it went,
// with the answer in the request; with size 0 when the agent couldn't even leave a status there.
//
// Handles are numbers that the agent has told, never 0. Names end with a NUL.

#include <cstddef>
#include <cstdint>

namespace pellum::debug {

/// Each with its request.
enum class Command : std::uint16_t {
    configuration = 0,      ///< Report
    task_times = 1,         ///< Report
    task_times_verbose = 2, ///< Report
    tasks = 3,              ///< Report
    root = 4,               ///< Known
    object_by_name = 5,     ///< ObjectByName
    children = 6,           ///< Value
    child = 7,              ///< Child
    object_list = 8,        ///< ReportOn; handle 0 is the root
    info = 9,               ///< ReportOn
    info_recursive = 10,    ///< ReportOn; handle 0 is the root
    level = 11,             ///< Value
    set_level = 12,         ///< Value: the new level, then the previous one
    set_levels = 13,        ///< the same with all below it; handle 0 is the root
    machines = 14,          ///< Count
    machine = 15,           ///< Machine
    machine_by_name = 16,   ///< MachineByName
    machine_level = 17,     ///< Value
    set_machine_level = 18, ///< Value
    machine_log = 19,       ///< ReportOn
    heap = 20,              ///< Report
    interrupts = 21,        ///< Report
    kernel_objects = 22,    ///< Report
    start_counters = 23,    ///< StartCounters
    stop_counters = 24,     ///< StopCounters
    mmu_log = 25,           ///< Report
    unit_tests = 26,        ///< UnitTests
    environment = 27,       ///< Known
    special_function = 28,  ///< SpecialFunction
};

enum class Status : std::uint16_t { done = 0, failed = 1, unknown = 2 };

} // namespace pellum::debug

struct sCDebugAgentCmdHdr {
    std::uint32_t unused;
    pellum::debug::Command command;
    pellum::debug::Status status;
    std::uint32_t print; ///< not 0: the firmware's log tells of the request
};
static_assert(sizeof(sCDebugAgentCmdHdr) == 12);
static_assert(offsetof(sCDebugAgentCmdHdr, command) == 4);
static_assert(offsetof(sCDebugAgentCmdHdr, status) == 6);

namespace pellum::debug {

using Header = sCDebugAgentCmdHdr;
using Name = char[32];
inline constexpr std::uint32_t highest_level = 255;
inline constexpr std::uint32_t most_counters = 8;

/// The text follows, cut to the capacity and to the request's size. Capacity 0: into the log.
struct Report {
    Header header;
    std::uint32_t capacity;
};
struct ReportOn {
    Header header;
    std::uint32_t handle;
    std::uint32_t capacity;
};
static_assert(sizeof(Report) == 16 && sizeof(ReportOn) == 20);

struct Object {
    std::uint32_t handle;
    Name name;
    std::uint32_t level;
    std::uint32_t children;
};

struct Known {
    Header header;
    Object object;
};
static_assert(offsetof(Known, object.name) == 16 && offsetof(Known, object.children) == 52);

struct ObjectByName {
    Header header;
    Name name;
    std::uint32_t handle;
    std::uint32_t level;
    std::uint32_t children;
};
static_assert(offsetof(ObjectByName, handle) == 44 && sizeof(ObjectByName) == 56);

struct Child {
    Header header;
    std::uint32_t handle;
    std::uint32_t index; ///< 0 is the newest
    Object child;        ///< handle 0: there are fewer
};
static_assert(offsetof(Child, child) == 20 && offsetof(Child, child.level) == 56);

struct Value {
    Header header;
    std::uint32_t handle;
    std::uint32_t value;
};
struct Count {
    Header header;
    std::uint32_t count;
};
static_assert(sizeof(Value) == 20 && sizeof(Count) == 16);

struct Machine {
    Header header;
    std::uint32_t index;
    std::uint32_t handle;
    Name name;
};
struct MachineByName {
    Header header;
    Name name; ///< of its table
    std::uint32_t handle;
};
static_assert(offsetof(Machine, name) == 20 && offsetof(MachineByName, handle) == 44);

struct StartCounters {
    Header header;
    std::uint32_t events[most_counters]; ///< 0: this counter rests
};
struct StopCounters {
    static constexpr std::uint32_t cycles_overflowed = 1u << 31;
    static constexpr std::uint32_t cycles_a_count = 64;

    Header header;
    std::uint32_t counters;
    std::uint32_t cycles;
    std::uint32_t overflows; ///< as the processor numbers its counters
    std::uint32_t values[most_counters];
};
static_assert(sizeof(StartCounters) == 44 && offsetof(StopCounters, values) == 24);

struct UnitTests {
    Header header;
    std::uint32_t complete;
    std::uint32_t passes;
    std::uint32_t fails;
    std::uint32_t milliseconds;
};
static_assert(offsetof(UnitTests, milliseconds) == 24);

struct SpecialFunction {
    Header header;
    std::uint32_t handle;
    std::uint64_t arguments[4];
};
static_assert(offsetof(SpecialFunction, arguments) == 16 && sizeof(SpecialFunction) == 48);

} // namespace pellum::debug
