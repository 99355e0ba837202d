// The part of the start code that needs no assembler. It runs where the loader has put the image,
// with translation off: memory behaves like a device, so the compiler must keep every access
// aligned (see CMakeLists.txt). The address of a symbol is taken relative to this code: right for
// the text, which moved as a whole, while data have an offset of their own.

#include "kernel/aarch64/start.h"

#include "arch/translation.h"
#include "kernel/aarch64/symbols.h"
#include "kernel/boot/patchbay.h"
#include "kernel/memory/mmu.h"
#include "kernel/power/power_context.h"

#include <new>

namespace {

std::uintptr_t here(const void* symbol) { return reinterpret_cast<std::uintptr_t>(symbol); }

/// A null pointer must fault, unless the kernel's space starts where nobody looks for one.
constexpr std::uintptr_t null_guard = 16 << 20;

class Start {
  public:
    Start(kor_start_record& record, std::uint64_t data_physical)
        : record_(record), text_offset_(here(__image_start) - KOR_image.layout.image_base),
          data_offset_(data_physical - linked(_kor_data_segment)) {}

    void run(std::uint64_t argument) {
        if (data(arm_resume_flag) == KOR_RESUME_PENDING) {
            record_.resume_address = data(arm_resume_address);
        } else {
            record_.resume_address = 0;
            record_.loader_argument = argument;
            record_.text_offset = text_offset_;
            record_.data_offset = data_offset_;
            build_tables();
        }
        _kor_mmu_configure(KOR_image.layout);
        arch::set_translation_table(arch::Half::lower, boot_table(0));
        arch::set_translation_table(arch::Half::upper, boot_table(1));
        arch::translation_invalidate_all();

        using namespace arch::system_control_bits;
        record_.vectors = linked(_kor_arrival_vectors);
        record_.system_control = (arch::system_control() & ~alignment_check) | translation |
                                 data_cache | instruction_cache | write_implies_execute_never |
                                 keep_privileged_access;
    }

  private:
    std::uintptr_t linked(const void* symbol) const { return here(symbol) - text_offset_; }
    /// Something of the data segment, where it is now.
    template <typename T>
    T& data(T& symbol) const {
        return *reinterpret_cast<T*>(linked(&symbol) + data_offset_);
    }

    /// Tables of the boot pages start with the top-level tables, as all do.
    std::uint64_t boot_table(unsigned half) const {
        const bool both = KOR_image.layout.lower_bits && KOR_image.layout.upper_bits;
        const std::uint64_t first = linked(_kor_boot) + data_offset_;
        return both && half == 1 ? first + KOR_image.layout.page_size() : first;
    }

    static void map(kor_translation_tables& tables, std::uint64_t offset, std::uintptr_t from,
                    std::uintptr_t to, kor_mapping mapping) {
        if (from < to) tables.map(from + offset, from, to - from, mapping);
    }

    void build_tables() {
        constexpr auto text = *kor_descriptor::from_flags(kor_map::execute | kor_map::write_back);
        constexpr auto memory =
            *kor_descriptor::from_flags(kor_map::read_write | kor_map::write_back);
        const kor_layout& layout = KOR_image.layout;
        const std::uintptr_t base = layout.image_base, page = layout.page_size();

        // Two pages to switch translation on with, and nothing else that could be executed.
        const std::uint64_t boot = linked(_kor_boot) + data_offset_;
        kor_translation_tables first(layout, {boot, boot, kor_boot_tables, 0});
        map(first, text_offset_, base, base + 2 * page, text);

        // The loader may have brought a pool of its own.
        const std::uint64_t own_pool = data(_kor_patch__page_table_base).get();
        const std::uint64_t pool = own_pool ? own_pool : linked(_kor_page_tables) + data_offset_;
        const std::size_t pool_size =
            own_pool ? data(_kor_patch__page_table_size).get() : layout.page_tables * page;
        auto& tables = *new (&record_.tables) kor_translation_tables(
            layout, {pool, pool, pool_size >> layout.page_shift, 0});
        map(tables, text_offset_, base < null_guard ? base + page : base, linked(_kor_text_end),
            text);
        map(tables, data_offset_, linked(_kor_data_segment), linked(__image_end), memory);
        std::uintptr_t pool_address = pool - data_offset_;
        if (own_pool) {
            pool_address = data(_kor_patch_page_table_virt_base).get();
            map(tables, pool - pool_address, pool_address, pool_address + pool_size, memory);
        }
        tables.move_pool(pool_address);
        record_.top_tables[0] = tables.top_table(0);
        record_.top_tables[1] = tables.top_table(1);
    }

    kor_start_record& record_;
    std::uint64_t text_offset_; ///< physical minus linked address
    std::uint64_t data_offset_;
};

} // namespace

extern "C" void _kor_start_translation(kor_start_record* record, std::uint64_t data_physical,
                                       std::uint64_t argument) {
    Start(*record, data_physical).run(argument);
}
