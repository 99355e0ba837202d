#pragma once
// The patch bay: values that the host's loader may write into the image before it starts it.

#include "arch/tag.h"

#include <cstdint>

template <typename T>
struct [[gnu::packed]] kor_patch {
    std::uint32_t tag;
    std::uint32_t length;
    T value;

    /// The loader may have shortened the entry: only so many bytes count. Byte by byte, because
    /// the start code reads patches when memory allows nothing else.
    T get() const {
        const auto* const bytes = reinterpret_cast<const std::uint8_t*>(&value);
        T result{};
        for (std::uint32_t i = 0; i < length && i < sizeof result; ++i)
            result = static_cast<T>(result | static_cast<T>(T{bytes[i]} << 8 * i));
        return result;
    }
};

/// A patch of the image's own: KOR_PATCH(_kor_patch_variant, "Vrnt", std::uint32_t, 0);
#define KOR_PATCH(name, characters, type, initial)                                                 \
    [[gnu::used, gnu::aligned(1), gnu::section("._kor_patchbay.image")]] kor_patch<type> name {    \
        arch::tag(characters), sizeof(type), initial                                               \
    }

extern "C" {
extern kor_patch<std::uint64_t> _kor_patch__kor_stack_guard;
extern kor_patch<std::uint32_t> _kor_patch_KOR_soc;
extern kor_patch<std::uint32_t> _kor_patch_KOR_soc_revision;
extern kor_patch<std::uint64_t> _kor_patch_KOR_cpu_physical_address;
extern kor_patch<std::uint64_t> _kor_patch_KOR_cpu_wrapper_physical_address;
extern kor_patch<std::uint8_t> _kor_patch_armv8_ignorenthint;
extern kor_patch<std::uint8_t> _kor_patch__dseg_relocate;
extern kor_patch<std::uint64_t> _kor_patch__dseg_virt_source;
extern kor_patch<std::uint64_t> _kor_patch__dseg_copy_length;
extern kor_patch<std::uint32_t> _kor_patch__kor_runtime_size;
extern kor_patch<std::uint32_t> _kor_patch_armv8_timer_frequency;
extern kor_patch<std::uint64_t> _kor_patch__page_table_base;
extern kor_patch<std::uint64_t> _kor_patch__page_table_size;
extern kor_patch<std::uint64_t> _kor_patch_page_table_virt_base;
extern kor_patch<std::uint64_t> _kor_patch_mmu_ttbr1_private_space_size;
extern kor_patch<std::uint64_t> _kor_patch_uat_gptbat_base;
extern kor_patch<std::uint64_t> _kor_patch_uat_gptbat_size;
extern kor_patch<std::uint64_t> _kor_patch_uat_ppl_shared_base;
extern kor_patch<std::uint64_t> _kor_patch__zerofill_start;
extern kor_patch<std::uint64_t> _kor_patch__zerofill_length;
extern kor_patch<std::uint32_t> _kor_patch_KOR_mc_remote_alignment;
}
