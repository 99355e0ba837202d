// The small machine that streams program: two registers and a condition, for all data masters.

#include "graphics/core/reports.h"
#include "graphics/work/execution.h"
#include "kernel/memory/vm.h"

#include <algorithm>
#include <span>
#include <type_traits>

namespace graphics {

namespace {

using namespace wire;
using std::uint32_t, std::uint64_t, std::uint8_t;

std::array<uint64_t, 2> registers;
bool condition;

constexpr std::size_t word = 4, with_address = 12; // lengths of commands
uint64_t& reg(uint32_t selector) { return registers[selector & 1]; }

/// A register's value, or the one that follows the command; moves on to the next command.
template <typename T>
T source(Execution& run, uint32_t selector, std::size_t length) {
    constexpr uint32_t immediate = 2;
    run.skip(length);
    if (selector != immediate) return static_cast<T>(reg(selector));
    const T value = run.at<Field<T>>();
    run.skip(std::max(sizeof value, word));
    return value;
}

// --- the GPU's registers ------------------------------------------------------------------------

template <typename T>
Register<T> named_register(const Execution& run) {
    return {run.bits(12, 31)};
}

template <typename T>
Flow write_register(Execution& run) {
    write(named_register<T>(run), source<T>(run, run.bits(8, 11), word));
    return Flow::goes_on;
}

template <typename T>
Flow write_list(Execution& run) {
    for (const auto& [offset, value] : std::span(run.pointer<RegisterValue<T>>(), run.bits(24, 31)))
        write(Register<T>{offset}, value);
    return run.skip(with_address);
}

template <typename T>
Flow read_register(Execution& run) {
    reg(run.bit(11)) = read(named_register<T>(run));
    return run.skip(word);
}

template <typename T>
Flow poll_register(Execution& run) {
    const T mask = run.at<Field<T>>(word), value = run.at<Field<T>>(word + sizeof(T));
    wait_for_gpu([&] { return (read(named_register<T>(run)) & mask) == value; });
    return run.skip(word + 2 * sizeof(T));
}

Flow copy_registers(Execution& run) {
    const std::span copies(&run.at<RegisterCopy>(word), run.bits(7, 31));
    for (const RegisterCopy& copy : copies) {
        const Register64 place{copy.offset};
        if (run.bit(6))
            *copy.memory = read(place);
        else
            write(place, *copy.memory);
    }
    return run.skip(word + copies.size_bytes());
}

// --- memory -------------------------------------------------------------------------------------

template <typename T>
Flow store(Execution& run) {
    Field<T>& place = *run.pointer<Field<T>>();
    place = source<T>(run, run.bits(28, 31), with_address);
    return Flow::goes_on;
}

template <typename T>
Flow load(Execution& run) {
    reg(run.bit(31)) = *run.pointer<Field<T>>();
    return run.skip(with_address);
}

template <typename T>
Field<T>& indexed(const Execution& run) {
    return *reinterpret_cast<Field<T>*>(reg(run.bits(28, 30)) + run.at<u32>(word));
}

template <typename T>
Flow store_indexed(Execution& run) {
    Field<T>& place = indexed<T>(run);
    place = source<T>(run, run.bits(24, 27), 2 * word);
    return Flow::goes_on;
}

template <typename T>
Flow load_indexed(Execution& run) {
    reg(run.bit(27)) = indexed<T>(run);
    return run.skip(2 * word);
}

Flow map_region(Execution& run) {
    const uint64_t address = run.at<u64>(word);
    const uint32_t pages = run.bits(6, 13);
    const bool maps = run.bit(28);
    uint64_t& result = reg(run.bits(29, 31));
    result = maps ? _kor_vm_map(kor_vm::general, address, pages * host_page, run.bits(14, 27)) : 0;
    if (maps ? result == 0 : _kor_vm_unmap(KOR_mmu_page_for_address(address), pages) != KOR_ST_OK)
        kqoLogPrintf("ERROR: a stream can't %s %u pages at %llx", maps ? "map" : "unmap", pages,
                     static_cast<unsigned long long>(address));
    return run.skip(with_address);
}

// --- arithmetic and jumps -----------------------------------------------------------------------

Flow calculate(Execution& run) {
    const uint64_t a = reg(run.bits(23, 26)), b = source<uint64_t>(run, run.bits(27, 30), word);
    const uint64_t results[] = {a & b, a | b, a ^ b, a >> (b & 63), a << (b & 63)};
    const uint32_t operation = run.bits(19, 22);
    if (operation < std::size(results)) reg(run.bit(31)) = results[operation];
    return Flow::goes_on;
}

bool is_taken(bool is_conditional) { return !is_conditional || condition; }

Flow call(Execution& run) {
    if (!is_taken(run.bit(30))) return run.skip(with_address);
    run.queue.return_position = run.position + with_address;
    return run.jump(run.at<u64>(word));
}

Flow jump_if(Execution& run, bool is_conditional, uint64_t target) {
    return is_taken(is_conditional) ? run.jump(target) : run.skip(word);
}

} // namespace

Flow run_machine_command(Execution& run) {
    // clang-format off
    switch (run.header & stream_command_mask) {
    case KQO_CMD_WRITE_REG8:  return write_register<uint8_t>(run);
    case KQO_CMD_WRITE_REG32: return write_register<uint32_t>(run);
    case KQO_CMD_WRITE_REG64: return write_register<uint64_t>(run);
    case KQO_CMD_READ_REG8:   return read_register<uint8_t>(run);
    case KQO_CMD_READ_REG32:  return read_register<uint32_t>(run);
    case KQO_CMD_READ_REG64:  return read_register<uint64_t>(run);
    case KQO_CMD_POLL_REG32:  return poll_register<uint32_t>(run);
    case KQO_CMD_POLL_REG64:  return poll_register<uint64_t>(run);
    case KQO_CMD_COPY_REGS:   return copy_registers(run);
    case KQO_CMD_STORE_MEM32: return store<uint32_t>(run);
    case KQO_CMD_STORE_MEM64: return store<uint64_t>(run);
    case KQO_CMD_LOAD_MEM32:  return load<uint32_t>(run);
    case KQO_CMD_LOAD_MEM64:  return load<uint64_t>(run);
    case KQO_CMD_MAP_REGION:  return map_region(run);
    case KQO_CMD_ALU:         return calculate(run);
    case KQO_CMD_CALL:        return call(run);
    // clang-format on
    case KQO_CMD_WRITE_REG_LIST:
        return run.bits(22, 23) == 2 ? write_list<uint64_t>(run) : write_list<uint32_t>(run);
    case KQO_CMD_STORE_INDEXED:
        return run.bit(31) ? store_indexed<uint64_t>(run) : store_indexed<uint32_t>(run);
    case KQO_CMD_LOAD_INDEXED:
        return run.bit(31) ? load_indexed<uint64_t>(run) : load_indexed<uint32_t>(run);
    case KQO_CMD_RETURN:
        return jump_if(run, run.bit(31), run.queue.return_position);
    case KQO_CMD_JUMP_ABSOLUTE:
        return jump_if(run, run.bit(7), run.queue.start + run.bits(8, 31));
    case KQO_CMD_JUMP_RELATIVE:
        return jump_if(run, run.bit(7),
                       run.position + (static_cast<std::int32_t>(run.header) >> 8));
    case KQO_CMD_TEST:
        condition = (reg(run.bits(27, 30)) != 0) == run.bit(31);
        return run.skip(word);
    case KQO_CMD_ADD_IMMEDIATE:
        reg(run.bit(31)) = reg(run.bits(27, 30)) + run.bits(11, 26);
        return run.skip(word);
    default:
        return run.skip(word);
    }
}

} // namespace graphics
