// Objects on the kernel's heap, for images. Code without exceptions takes for granted that new
// succeeds; who can go on without the object asks with std::nothrow.

#include "kernel/abort.h"
#include "kernel/memory/malloc.h"

#include <new>

namespace {

void* required(void* block, std::size_t size) {
    if (!block) KOR_abort("CXXnew:%zu", size);
    return block;
}

} // namespace

void* operator new(std::size_t size) { return required(_kor_malloc(size), size); }
void* operator new[](std::size_t size) { return required(_kor_malloc(size), size); }
void* operator new(std::size_t size, std::align_val_t alignment) {
    return required(_kor_aligned_alloc(static_cast<std::size_t>(alignment), size), size);
}
void* operator new[](std::size_t size, std::align_val_t alignment) {
    return operator new(size, alignment);
}

void* operator new(std::size_t size, const std::nothrow_t&) noexcept { return _kor_malloc(size); }
void* operator new[](std::size_t size, const std::nothrow_t&) noexcept { return _kor_malloc(size); }
void* operator new(std::size_t size, std::align_val_t alignment, const std::nothrow_t&) noexcept {
    return _kor_aligned_alloc(static_cast<std::size_t>(alignment), size);
}

void operator delete(void* block) noexcept { _kor_free(block); }
void operator delete[](void* block) noexcept { _kor_free(block); }
void operator delete(void* block, std::size_t) noexcept { _kor_free(block); }
void operator delete[](void* block, std::size_t) noexcept { _kor_free(block); }
void operator delete(void* block, std::align_val_t) noexcept { _kor_free(block); }
void operator delete[](void* block, std::align_val_t) noexcept { _kor_free(block); }
void operator delete(void* block, std::size_t, std::align_val_t) noexcept { _kor_free(block); }
void operator delete[](void* block, std::size_t, std::align_val_t) noexcept { _kor_free(block); }
