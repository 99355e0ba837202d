#pragma once
// A piece of the host's memory into which others write what shall be looked at later.

#include "pellum/objects/CObject.h"

#include <span>

class CMemoryDump final : public CObject {
  public:
    /// Whole cache lines, zero-filled. When the host refuses them there is no instance.
    CMemoryDump(const char* name, CObject* parent, std::uint64_t memSize);
    ~CMemoryDump() override;

    std::span<std::uint32_t> Words() const { return words_; }

    using CObject::Info;
    int Info() const override; ///< prints them

    static inline CMemoryDump* instance = nullptr;

  private:
    std::span<std::uint32_t> words_;
};
