#include "camera/filters/PDE/Workspace.h"

#include "arch/tag.h"
#include "pellum/board.h"
#include "pellum/link/CSharedMemory.h"

Workspace::~Workspace() { CSharedMemory::Free(block_); }

bool Workspace::Allocate() {
    if (block_ != nullptr) return true;
    block_ = CSharedMemory::Malloc(size, arch::tag("MISC"));
    if (block_ == nullptr) return false;
    memory_ = static_cast<std::byte*>(block_);
    if (pellum::board.cached_alias != nullptr)
        memory_ = reinterpret_cast<std::byte*>(
            pellum::board.cached_alias(reinterpret_cast<std::uintptr_t>(block_)));
    return true;
}
