#include "graphics/core/translation_cache.h"

#include "graphics/core/gpu.h"
#include "graphics/core/reports.h"
#include "graphics/core/shared.h"
#include "graphics/core/threads.h"

namespace graphics {

SlotContexts kqoSlotContexts;

namespace {

void invalidate(std::uint32_t bits) {
    write(gpu::translation_invalidate, bits);
    wait_until_clear(gpu::translation_invalidate, bits);
}

} // namespace

void kqoFlushGPUCaches() {
    write(gpu::flush_request, gpu::flush::everything);
    wait_until_set(gpu::flush_done, 1);
    trace(TraceCode::translation_invalidated, 0, 1, 1);
    copy_translation_words();
    invalidate(gpu::translation::everything);
}

void copy_translation_words() {
    for (std::size_t i = 0; i < wire::context_id_count; ++i) {
        const std::uint32_t word = (*kqoFirmwareArea->translation_words)[i];
        wire::u32& copy = (*kqoInitRecord->translation_words)[i];
        if (copy != word) copy = word;
    }
}

void invalidate_context(std::uint32_t context) {
    trace(TraceCode::translation_invalidated, context, 0, 1);
    invalidate(context << gpu::translation::context_shift | gpu::translation::context);
}

void kqoInvalidateContextTLB(bool skip, std::uint32_t slot) {
    if (skip || !kqoHostConfig.invalidate_by_slot) return;
    invalidate_context(static_cast<std::uint32_t>(kqoSlotContexts[slot][0]));
}

void refresh_context(std::uint32_t context) {
    if (context >= wire::context_id_count) {
        kqoLogPrintf("ERROR: no GPU context %u", context);
        return;
    }
    const std::uint32_t word = (*kqoFirmwareArea->translation_words)[context];
    wire::u32& copy = (*kqoInitRecord->translation_words)[context];
    const std::uint32_t changed = word ^ copy;
    if (changed == 0) return;
    // A counter for each level of the tables; the first covers the others.
    constexpr std::uint32_t first_level = 0xffc00000, second_level = 0x003ff000;
    const std::uint32_t kind = changed & first_level ? 1 : changed & second_level ? 2 : 3;
    constexpr std::uint32_t bits[] = {gpu::translation::context, gpu::translation::level_2,
                                      gpu::translation::level_3};
    const kor_lock_guard guard(kqoInterruptLock);
    trace(TraceCode::translation_invalidated, context, kind);
    invalidate(bits[kind - 1] | context << gpu::translation::context_shift);
    copy = word;
}

void load_context(std::uint32_t context) {
    constexpr unsigned unit = 12;
    write(gpu::context_number, context);
    const std::uint64_t tables = (*kqoFirmwareArea->page_tables)[context];
    write(gpu::context_tables, static_cast<std::uint32_t>(tables >> unit));
}

} // namespace graphics
