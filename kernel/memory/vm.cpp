#include "kernel/memory/vm.h"

#include "arch/processor.h"
#include "arch/translation.h"
#include "kernel/abort.h"
#include "kernel/containers/list.h"
#include "kernel/memory/malloc.h"
#include "kernel/memory/memory_map.h"
#include "kernel/sync/lock.h"

#include <algorithm>
#include <array>
#include <cstdlib>

namespace {

struct Block {
    kor_link<Block> link;
    std::uintptr_t first_page;
    std::uint32_t page_count;
    std::uint32_t uses; ///< 0: free

    std::uintptr_t end_page() const { return first_page + page_count; }
};

/// Its blocks cover it without gaps, in address order.
struct Region {
    std::uintptr_t first_page = 0;
    std::size_t page_count = 0;
    kor_list<Block, &Block::link> blocks;

    bool contains(std::uintptr_t page, std::size_t count) const {
        return page >= first_page && page - first_page < page_count &&
               count <= page_count - (page - first_page);
    }
    bool overlaps(std::uintptr_t page, std::size_t count) const {
        return page < first_page + page_count && first_page < page + count;
    }
};

std::array<Region, kor_vm::regions> vm_regions;
kor_lock vm_lock;

/// Records of blocks. The first ones serve until there is a heap, which may itself want a mapping.
class Records {
  public:
    Block* take() {
        if (used_ < first_.size()) return &first_[used_++];
        if (Block* const spare = spares_.first()) {
            spares_.remove(spare);
            return spare;
        }
        return static_cast<Block*>(_kor_malloc(sizeof(Block)));
    }
    void give_back(Block* block) { spares_.push_back(block); }

  private:
    std::array<Block, 32> first_{};
    std::size_t used_ = 0;
    kor_list<Block, &Block::link> spares_;
};
Records records;

/// Cuts the block so that a new one starts at `page`. Null when memory is short.
Block* split(Region& region, Block* block, std::uintptr_t page) {
    if (page == block->first_page) return block;
    Block* const rest = records.take();
    if (!rest) return nullptr;
    const auto front = static_cast<std::uint32_t>(page - block->first_page);
    rest->first_page = page;
    rest->page_count = block->page_count - front;
    rest->uses = block->uses;
    block->page_count = front;
    if (Block* const next = region.blocks.next(block))
        region.blocks.insert_before(rest, next);
    else
        region.blocks.push_back(rest);
    return rest;
}

void join_free_neighbours(Region& region) {
    for (Block* keep = region.blocks.first(); keep;) {
        Block* const merge = region.blocks.next(keep);
        if (!merge || keep->uses || merge->uses) {
            keep = merge;
            continue;
        }
        KOR_ASSERT_VALUES("vm", keep->end_page() == merge->first_page, keep->end_page(),
                          merge->first_page);
        keep->page_count += merge->page_count;
        region.blocks.remove(merge);
        records.give_back(merge);
    }
}

/// The smallest free block that is large enough, cut to size.
Block* allocate(Region& region, std::size_t count) {
    Block* best = nullptr;
    for (Block* block = region.blocks.first(); block; block = region.blocks.next(block))
        if (!block->uses && block->page_count >= count &&
            (!best || block->page_count < best->page_count))
            best = block;
    if (!best) return nullptr;
    if (best->page_count > count && !split(region, best, best->first_page + count)) return nullptr;
    best->uses = 1;
    return best;
}

/// What the descriptors of two mappings must share for one to serve as the other.
constexpr std::uint32_t kind_of_mapping = kor_map::rights | kor_map::type | kor_map::software;

std::uintptr_t find_mapping(const Region& region, std::uint64_t physical_page, std::size_t count,
                            std::uint32_t flags) {
    for (const Block* block = region.blocks.first(); block; block = region.blocks.next(block)) {
        if (!block->uses) continue;
        std::uint64_t physical = 0;
        const std::uint32_t mapped = _kor_mmu_lookup(block->first_page, &physical);
        const std::uint64_t first = physical >> KOR_image.layout.page_shift;
        if (((mapped ^ flags) & kind_of_mapping) == 0 && physical_page >= first &&
            physical_page + count <= first + block->page_count) {
            ++const_cast<Block*>(block)->uses;
            return block->first_page + (physical_page - first);
        }
    }
    return 0;
}

} // namespace

kor_status _kor_vm_region_set(unsigned kind, std::uintptr_t first_page, std::size_t page_count) {
    const unsigned shift = KOR_image.layout.page_shift;
    if (kind >= vm_regions.size() || page_count == 0 ||
        !_kor_mmu_tables().covers(first_page << shift, page_count << shift))
        return KOR_ST_INVALID_ARGUMENT;
    Region& region = vm_regions[kind];
    if (region.page_count) return KOR_ST_ALREADY_BUILT;
    for (const Region& other : vm_regions)
        if (other.page_count && other.overlaps(first_page, page_count)) return KOR_ST_OVERLAP;
    Block* const block = records.take();
    if (!block) return KOR_ST_NO_MEMORY;
    region.first_page = first_page;
    region.page_count = page_count;
    // The image's own regions are in use for good.
    const bool holds_image = kind == kor_vm::text || kind == kor_vm::data;
    *block = {{}, first_page, static_cast<std::uint32_t>(page_count), holds_image ? 1u : 0u};
    region.blocks.push_back(block);
    return KOR_ST_OK;
}

void _kor_vm_init() {
    const auto set = [](unsigned kind, std::uintptr_t start, std::uintptr_t end) {
        const std::uintptr_t first = KOR_mmu_page_for_address(start);
        const std::size_t count =
            KOR_mmu_pages_for_size(end - (first << KOR_image.layout.page_shift));
        if (_kor_vm_region_set(kind, first, count) == KOR_ST_OVERLAP) KOR_abort("bd vm");
    };
    for (const kor_vm_range& range : _kor_port_memory_map())
        set(range.kind, range.start, range.end);
}

std::uintptr_t _kor_vm_map(unsigned region_kind, std::uint64_t physical, std::size_t size,
                           std::uint32_t flags) {
    if (region_kind >= vm_regions.size()) return 0;
    Region& region = vm_regions[region_kind];
    const unsigned shift = KOR_image.layout.page_shift;
    const std::uintptr_t offset = physical & (KOR_mmu_get_page_size() - 1);
    const std::uint64_t physical_page = physical >> shift;
    const std::size_t count = KOR_mmu_pages_for_size(offset + std::max<std::size_t>(size, 1));

    const kor_lock_guard guard(vm_lock);
    std::uintptr_t page = find_mapping(region, physical_page, count, flags);
    if (page == 0) {
        const Block* const block = allocate(region, count);
        if (!block) return 0;
        page = block->first_page;
        if (KOR_ST_IS_ERROR(KOR_mmu_map(physical_page, page, count, flags))) {
            _kor_vm_unmap(page, count);
            return 0;
        }
    }
    return (page << shift) + offset;
}

kor_status _kor_vm_unmap(std::uintptr_t first_page, std::size_t page_count) {
    const auto region = std::ranges::find_if(
        vm_regions, [&](const Region& r) { return r.contains(first_page, page_count); });
    if (region == vm_regions.end() || page_count == 0) return KOR_ST_INVALID_ARGUMENT;

    const kor_lock_guard guard(vm_lock);
    Block* block = region->blocks.first();
    while (block && block->end_page() <= first_page)
        block = region->blocks.next(block);
    if (!block || !block->uses || block->end_page() < first_page + page_count)
        return KOR_ST_NOT_ACTIVE;
    if (block->uses > 1) {
        --block->uses;
        return KOR_ST_OK;
    }
    block = split(*region, block, first_page);
    if (!block) return KOR_ST_NO_MEMORY;
    if (block->page_count > page_count && !split(*region, block, first_page + page_count))
        return KOR_ST_NO_MEMORY;
    block->uses = 0;
    KOR_mmu_unmap(first_page, page_count);
    join_free_neighbours(*region);
    return KOR_ST_OK;
}

std::uintptr_t KOR_vm_map_memory(std::uint64_t physical, std::size_t size) {
    return _kor_vm_map(kor_vm::general, physical, size, kor_vm::memory_flags);
}

std::uintptr_t KOR_vm_map_device(std::uint64_t physical, std::size_t size) {
    const std::uintptr_t address =
        _kor_vm_map(kor_vm::general, physical, size, kor_vm::device_flags);
    return address ? address : _kor_vm_map(kor_vm::devices, physical, size, kor_vm::device_flags);
}

std::uintptr_t KOR_vm_allocate_virtual_space(unsigned region, std::size_t size) {
    if (region < kor_vm::space_2 || region > kor_vm::space_4 || size == 0) return 0;
    if (!arch::in_thread_context()) return 0;
    const kor_lock_guard guard(vm_lock);
    const Block* const block = allocate(vm_regions[region], KOR_mmu_pages_for_size(size));
    return block ? block->first_page << KOR_image.layout.page_shift : 0;
}

void _kor_vm_visit_mappings(kor_vm_visitor visitor, void* argument) {
    if (KOR_lock_try(&vm_lock) != KOR_ST_OK) return;
    const unsigned shift = KOR_image.layout.page_shift;
    for (unsigned kind = 0; kind < vm_regions.size(); ++kind) {
        if (kind == kor_vm::devices || kind == kor_vm::text || kind == kor_vm::data) continue;
        const auto& blocks = vm_regions[kind].blocks;
        for (const Block* block = blocks.first(); block; block = blocks.next(block)) {
            std::uint64_t physical = 0;
            if (block->uses) _kor_mmu_lookup(block->first_page, &physical);
            if (physical)
                visitor(argument, block->first_page << shift, physical,
                        std::size_t{block->page_count} << shift);
        }
    }
    KOR_lock_unlock(&vm_lock);
}

kor_status KOR_vm_virt_to_phys(std::uintptr_t address, std::uint64_t* physical) {
    const std::uint64_t found = arch::translate(address);
    if (found == arch::not_mapped) return KOR_ST_NOT_PRESENT;
    *physical = found;
    return KOR_ST_OK;
}
