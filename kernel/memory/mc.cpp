#include "kernel/memory/mc.h"

#include "arch/processor.h"
#include "arch/translation.h"
#include "kernel/abort.h"
#include "kernel/boot/patchbay.h"
#include "kernel/memory/cache.h"
#include "kernel/memory/vm.h"
#include "kernel/power/power.h"

#include <algorithm>
#include <array>

namespace {

struct Mapping {
    std::uintptr_t vaddr = 0; ///< 0: a free record
    std::size_t page_count = 0;
    std::size_t size = 0;
    std::uint32_t flags = 0;
    std::uint32_t attributes = 0;

    std::uint32_t type() const { return flags & 0xff; }
    const void* data() const { return reinterpret_cast<const void*>(vaddr); }
};

constexpr std::uint32_t assumed = 1u << 30;
constexpr std::uint32_t mapped_by_kernel = 1u << 31;
constexpr std::uint32_t wanted_flags = 0x3ff;

std::array<Mapping, 128> mappings;
std::uint32_t transients = 0;

constexpr bool is_exclusive(std::uint32_t type) {
    return type == kor_mc::exclusive || type == kor_mc::direct || type == kor_mc::code;
}

std::uint32_t attributes_for(std::uint32_t flags) {
    using namespace kor_map;
    switch (flags) {
    case kor_mc::exclusive:
    case kor_mc::shared:
        return read_write_all | write_back;
    case kor_mc::direct:
        return read_write_all | outer_write_back;
    case kor_mc::code:
        return execute_all | write_back;
    case kor_mc::exclusive | kor_mc::read_only:
    case kor_mc::shared | kor_mc::read_only:
        return read_all | write_back;
    case kor_mc::direct | kor_mc::read_only:
        return read_all | outer_write_back;
    case kor_mc::exclusive | kor_mc::transient:
    case kor_mc::shared | kor_mc::transient:
        return read_write_all | write_back_2;
    case kor_mc::exclusive | kor_mc::transient | kor_mc::read_only:
    case kor_mc::shared | kor_mc::transient | kor_mc::read_only:
        return read_all | write_back_2;
    default:
        return 0;
    }
}

/// Claims a free record for the address. Null when all are taken.
Mapping* take(std::uintptr_t address) {
    const arch::IrqMask masked;
    const auto free = std::ranges::find(mappings, std::uintptr_t{0}, &Mapping::vaddr);
    if (free == mappings.end()) return nullptr;
    free->vaddr = address;
    return free;
}

kor_mc_cookie cookie_of(const Mapping* mapping) {
    return static_cast<kor_mc_cookie>(mapping - mappings.data());
}

Mapping* find(kor_mc_cookie cookie) {
    KOR_ASSERT("mc", KOR_MC_INVALID_COOKIE != cookie);
    static Mapping unknown;
    const auto index = static_cast<std::size_t>(cookie);
    Mapping* const mapping = index < mappings.size() ? &mappings[index] : &unknown;
    KOR_ASSERT("mc", mapping->vaddr != 0x00);
    return mapping;
}

kor_status set_access(const Mapping& mapping, std::uint32_t attributes) {
    return KOR_mmu_map(KOR_MMU_KEEP_PHYSICAL, KOR_mmu_page_for_address(mapping.vaddr),
                       mapping.page_count, attributes);
}

kor_status maintain(const Mapping& mapping, std::size_t offset, std::size_t length,
                    void (*operation)(const void*, std::size_t)) {
    const std::size_t line = std::max<std::size_t>(KOR_cache_get_line_size(), 1);
    if (offset % line || length % line || offset > mapping.size || length > mapping.size - offset)
        return KOR_ST_INVALID_ARGUMENT;
    if (is_exclusive(mapping.type()) && !(mapping.flags & assumed)) return KOR_ST_NOT_SUPPORTED;
    operation(reinterpret_cast<const void*>(mapping.vaddr + offset), length);
    return KOR_ST_OK;
}

/// Memory attributes of the last index, which transient buffers have.
void set_transient_attribute(bool transient) {
    constexpr std::uint64_t index_5 = 0xffull << 40;
    constexpr std::uint64_t write_back = 0xffull << 40, write_back_transient = 0x77ull << 40;
    arch::set_memory_attributes((arch::memory_attributes() & ~index_5) |
                                (transient ? write_back_transient : write_back));
    arch::translation_invalidate_all();
}

/// Transient buffers are used while the coprocessor is on.
void follow_power(void*, std::uint32_t previous, std::uint32_t next) {
    if (next == KOR_POWER_ON)
        _kor_mc_transient_enter();
    else if (previous == KOR_POWER_ON)
        _kor_mc_transient_leave();
}

void enter_with_power() {
    static bool follows = false;
    if (follows) return;
    follows = true;
    KOR_power_register_callback(follow_power, nullptr);
    // On the way up the callback comes by itself.
    if (_kor_power.state == KOR_POWER_ON) _kor_mc_transient_enter();
}

} // namespace

kor_status KOR_mc_register_remote(std::uint64_t physical, std::size_t size, std::uintptr_t* address,
                                  kor_mc_cookie* cookie, std::uint32_t flags) {
    if (!address || !cookie) return KOR_ST_INVALID_ARGUMENT;
    const std::size_t in_page = KOR_mmu_get_page_size() - 1;
    if (physical == 0 || size == 0 || (physical & in_page) || (size & in_page))
        return KOR_ST_MISALIGNED;
    flags &= wanted_flags;
    if ((flags & 0xff) == 0) flags |= kor_mc::exclusive;

    const std::uintptr_t space = KOR_vm_allocate_virtual_space(kor_vm::remote, size);
    if (space == 0) return KOR_ST_NO_MEMORY;
    const std::uintptr_t first_page = KOR_mmu_page_for_address(space);
    const std::size_t page_count = KOR_mmu_pages_for_size(size);
    Mapping* const mapping = take(space);
    if (!mapping) {
        _kor_vm_unmap(first_page, page_count);
        return KOR_ST_NO_MEMORY;
    }
    *mapping = {space, page_count, size, flags | mapped_by_kernel, attributes_for(flags)};
    const std::uint32_t access = mapping->type() == kor_mc::shared ? mapping->attributes : 0;
    const kor_status status =
        KOR_mmu_map(KOR_mmu_page_for_address(physical), first_page, page_count, access);
    KOR_ASSERT("mc_vmsa", KOR_ST_OK == status);
    if (flags & kor_mc::transient) enter_with_power();
    *address = space;
    *cookie = cookie_of(mapping);
    return KOR_ST_OK;
}

kor_status _kor_mc_register_local(std::uintptr_t address, std::size_t size, kor_mc_cookie* cookie,
                                  std::uint32_t flags) {
    if (!cookie || address == 0 || size == 0) return KOR_ST_INVALID_ARGUMENT;
    flags &= wanted_flags;
    if ((flags & 0xff) == 0) flags |= kor_mc::shared;
    // Access is given and taken by the page, and must not touch anybody else's data.
    const std::size_t in_page = KOR_mmu_get_page_size() - 1;
    if (is_exclusive(flags & 0xff) && ((address & in_page) || (size & in_page)))
        return KOR_ST_MISALIGNED;

    Mapping* const mapping = take(address);
    if (!mapping) return KOR_ST_NO_MEMORY;
    *mapping = {address, KOR_mmu_pages_for_size(size), size, flags | assumed,
                attributes_for(flags)};
    if (mapping->type() == kor_mc::direct || mapping->type() == kor_mc::code)
        KOR_cache_clean_invalidate(mapping->data(), size);
    *cookie = cookie_of(mapping);
    return KOR_ST_OK;
}

kor_status KOR_mc_assume(kor_mc_cookie cookie) {
    Mapping* const mapping = find(cookie);
    if (is_exclusive(mapping->type()))
        set_access(*mapping, mapping->attributes);
    else if (mapping->type() == kor_mc::shared)
        KOR_dcache_invalidate(mapping->data(), mapping->size);
    else
        return KOR_ST_NOT_SUPPORTED;
    mapping->flags |= assumed;
    return KOR_ST_OK;
}

kor_status KOR_mc_release(kor_mc_cookie cookie) {
    Mapping* const mapping = find(cookie);
    const std::uint32_t type = mapping->type();
    if (is_exclusive(type) && !(mapping->flags & assumed)) return KOR_ST_OK; // the host has it
    if (type == kor_mc::code)
        _kor_cache_publish_code(mapping->data(), mapping->size);
    else if (type != kor_mc::direct && (mapping->flags & kor_mc::read_only))
        KOR_dcache_invalidate(mapping->data(), mapping->size);
    else if (type != kor_mc::direct)
        KOR_cache_clean_invalidate(mapping->data(), mapping->size);
    if (is_exclusive(type)) set_access(*mapping, kor_map::no_access);
    mapping->flags &= ~assumed;
    return KOR_ST_OK;
}

void _kor_mc_unregister(kor_mc_cookie cookie) {
    Mapping* const mapping = find(cookie);
    if (mapping->flags & mapped_by_kernel) {
        _kor_vm_unmap(KOR_mmu_page_for_address(mapping->vaddr), mapping->page_count);
    } else if (is_exclusive(mapping->type())) {
        set_access(*mapping, kor_vm::memory_flags); // it goes back to where it came from
        KOR_cache_clean_invalidate(mapping->data(), mapping->size);
    }
    *mapping = {};
}

kor_status _kor_region_invalidate(kor_mc_cookie cookie, std::size_t offset, std::size_t length) {
    return maintain(*find(cookie), offset, length, KOR_dcache_invalidate);
}

kor_status _kor_region_clean(kor_mc_cookie cookie, std::size_t offset, std::size_t length) {
    const Mapping& mapping = *find(cookie);
    if (mapping.flags & kor_mc::read_only) return KOR_ST_NOT_SUPPORTED;
    return maintain(mapping, offset, length, KOR_cache_clean);
}

void _kor_mc_transient_enter() {
    const arch::IrqMask masked;
    if (transients++ == 0) set_transient_attribute(true);
}

void _kor_mc_transient_leave() {
    const arch::IrqMask masked;
    if (transients == 0) KOR_abort("Unbalanced transients");
    if (--transients == 0) set_transient_attribute(false);
}

std::size_t _kor_mc_remote_alignment() {
    return std::max<std::size_t>(_kor_patch_KOR_mc_remote_alignment.get(), KOR_mmu_get_page_size());
}
