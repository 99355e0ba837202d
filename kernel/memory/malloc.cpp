// malloc and its relatives: one lock, and blocks that are aligned to more than 8 bytes.

#include "kernel/memory/malloc.h"

#include "kernel/image.h"
#include "kernel/interrupts/masking.h"
#include "kernel/memory/heap.h"
#include "kernel/memory/heap_address.h"
#include "kernel/sync/lock_fast.h"

#include <bit>
#include <cstring>

/// Null until the first allocation.
constinit KORHeap* gMemoryAllocator = nullptr;

namespace {

struct Memory {
    kor_lock lock;
    KORHeap heap;
};
constinit Memory memory;

/// Held for one call. Code that holds it already may allocate.
class HeapLock {
  public:
    HeapLock() : own_word_(take()) {}
    ~HeapLock() {
        if (!_kor_lock_give_free(&memory.lock, own_word_)) give(own_word_);
    }
    HeapLock(const HeapLock&) = delete;
    HeapLock& operator=(const HeapLock&) = delete;

  private:
    static std::uintptr_t take() {
        KOR_ASSERT("thread", KOR_arch_in_thread_context());
        const std::uintptr_t own_word = _kor_lock_own_word();
        return _kor_lock_take_free(&memory.lock, own_word) ? own_word : wait(own_word);
    }
    [[gnu::noinline]] static std::uintptr_t wait(std::uintptr_t own_word) {
        const kor_status lock_status = KOR_lock_lock(&memory.lock);
        KOR_ASSERT("heap", !KOR_ST_IS_ERROR(lock_status));
        return lock_status == KOR_ST_OK ? own_word : 0;
    }
    [[gnu::noinline]] static void give(std::uintptr_t own_word) {
        if (own_word) KOR_lock_unlock(&memory.lock);
    }

    const std::uintptr_t own_word_; ///< 0: held before, and by whoever took it then
};

void _kor_malloc_init() {
    // A pool that is refused may be none: what counts is that there is memory in the end.
    (void)memory.heap.addToPool(_kor_heap_address(), KOR_image.layout.heap_size);
    gMemoryAllocator = &memory.heap;
    KOR_ASSERT_VALUES("heap", KOR_heap_size() >= KORHeap::kMinPoolBlockSize, KOR_heap_size(),
                      KOR_image.layout.heap_size);
}

/// Nothing was free: if that is because there is no heap yet, makes it and tries again.
[[gnu::noinline]] void* allocate_first(std::size_t size) {
    if (gMemoryAllocator) return nullptr;
    _kor_malloc_init();
    return memory.heap.allocateBlock(size);
}

/// Stands before a block that was aligned by hand, where other blocks have their header: the block
/// that it lies in, and a mark that is no header, since no block is 2.7 GB long.
struct Aligned {
    static constexpr std::uint64_t mark = 0xab5c155a;

    [[gnu::no_sanitize_address]] static bool is(const void* block) {
        return static_cast<const std::uint64_t*>(block)[-1] == mark;
    }
    [[gnu::no_sanitize_address]] static void* inner(const void* block) {
        return reinterpret_cast<void*>(static_cast<const std::uint64_t*>(block)[-2]);
    }
    [[gnu::no_sanitize_address]] static void write(void* block, void* inner) {
        static_cast<std::uint64_t*>(block)[-2] = reinterpret_cast<std::uintptr_t>(inner);
        static_cast<std::uint64_t*>(block)[-1] = mark;
    }
};

std::size_t room_of(const void* inner, const void* block) {
    const KORHeapBlock* const header = KORHeapBlock::of(const_cast<void*>(inner));
    return header->address() + header->size() - reinterpret_cast<std::uintptr_t>(block);
}

/// Stays where it is if it can: then it keeps its alignment. A new block needn't have it.
void* reallocate_aligned(void* block, std::size_t size) {
    void* const inner = Aligned::inner(block);
    const std::size_t room = room_of(inner, block);
    if (size <= room) {
        arch::poison(block, room);
        arch::unpoison(block, size);
        return block;
    }
    void* const moved = memory.heap.allocateBlock(size);
    if (!moved) return nullptr;
    arch::unpoison(block, room);
    std::memcpy(moved, block, room);
    memory.heap.releaseBlock(inner);
    return moved;
}

[[gnu::noinline]] void release_aligned(void* block) {
    memory.heap.releaseBlock(Aligned::inner(block));
}

} // namespace

std::size_t KOR_heap_size() { return gMemoryAllocator ? gMemoryAllocator->size() : 0; }

std::size_t KOR_heap_free() {
    if (!gMemoryAllocator) return 0;
    const HeapLock lock;
    return gMemoryAllocator->free();
}

kor_status KOR_heap_add_pool(void* base, std::size_t size) {
    const HeapLock lock;
    if (!gMemoryAllocator) _kor_malloc_init();
    return base ? memory.heap.addToPool(base, size) : KOR_ST_INVALID_ARGUMENT;
}

[[gnu::flatten]] void* _kor_malloc(std::size_t size) {
    const HeapLock lock;
    void* const block = memory.heap.allocateBlock(size);
    return block ? block : allocate_first(size);
}

void* _kor_calloc(std::size_t count, std::size_t size) {
    std::size_t bytes;
    if (__builtin_mul_overflow(count, size, &bytes)) return nullptr;
    void* const block = _kor_malloc(bytes);
    return block ? std::memset(block, 0, bytes) : nullptr;
}

void* _kor_realloc(void* block, std::size_t size) {
    if (!block) return _kor_malloc(size);
    const HeapLock lock;
    return Aligned::is(block) ? reallocate_aligned(block, size)
                              : memory.heap.reallocateBlock(block, size);
}

void* _kor_aligned_alloc(std::size_t alignment, std::size_t size) {
    if (!std::has_single_bit(alignment)) return nullptr;
    if (alignment <= 8) return _kor_malloc(size);
    if (size > SIZE_MAX - alignment - 15) return nullptr;
    void* const inner = _kor_malloc(size + alignment + 15);
    if (!inner) return nullptr;
    const std::uintptr_t end = reinterpret_cast<std::uintptr_t>(inner) + alignment + 15;
    void* const block = reinterpret_cast<void*>(end & ~(alignment - 1));
    Aligned::write(block, inner);
    arch::poison(inner, room_of(inner, inner));
    arch::unpoison(block, size);
    return block;
}

[[gnu::flatten]] void _kor_free(void* block) {
    if (!block) return;
    const HeapLock lock;
    if (Aligned::is(block))
        release_aligned(block);
    else
        memory.heap.releaseBlock(block);
}

#ifdef FW_IMAGE
// Natively these names belong to the tests, which this process also runs.
extern "C" {
[[gnu::alias("_kor_malloc")]] void* malloc(std::size_t);
[[gnu::alias("_kor_calloc")]] void* calloc(std::size_t, std::size_t);
[[gnu::alias("_kor_realloc")]] void* realloc(void*, std::size_t);
[[gnu::alias("_kor_aligned_alloc")]] void* aligned_alloc(std::size_t, std::size_t);
[[gnu::alias("_kor_free")]] void free(void*);
}
#endif
