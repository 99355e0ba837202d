/*
 * Cleans the data cache on request and, through a hook, on every kind of exception.
 */
#include "graphics/core/exceptions.h"

#include "arch/processor.h"
#include "kernel/interrupts/exception.h"
#include "kernel/memory/cache.h"

namespace graphics {

void clean_whole_cache() {
    arm_do_whole_dcache(true, true);
    arch::barrier();
}

namespace {

std::uint32_t kqoFlushDataCache(kor_frame*, kor_crash_type) {
    clean_whole_cache();
    // Declining leaves the exception to whatever handles it next.
    return KOR_EXCEPTION_DECLINED;
}

} // namespace

void kqoRegisterCacheFlushHooks() {
    // Static, because the hook must outlive this call.
    static kor_exception_hook hook{.callback = kqoFlushDataCache,
                                   .kinds = kor_exception_kinds::all};
    _kor_exception_hook_add(&hook);
}

} // namespace graphics
