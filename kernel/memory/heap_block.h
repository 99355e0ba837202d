#pragma once
// A block of the heap as it lies in memory: a header word, then the payload. While it is free, the
// payload holds the links of the free list and ends with the block's size, where the next block
// finds it.

#include <cstddef>
#include <cstdint>

class KORHeapBlock {
  public:
    static constexpr std::size_t header_size = 8;

    static KORHeapBlock* at(std::uintptr_t address) {
        return reinterpret_cast<KORHeapBlock*>(address);
    }
    static KORHeapBlock* of(void* payload) {
        return reinterpret_cast<KORHeapBlock*>(static_cast<std::byte*>(payload) - header_size);
    }
    std::uintptr_t address() const { return reinterpret_cast<std::uintptr_t>(this); }
    void* payload() { return reinterpret_cast<std::byte*>(this) + header_size; }

    /// The block that begins so many bytes further on.
    KORHeapBlock* after(std::size_t bytes) { return at(address() + bytes); }
    std::size_t size() const { return load(0) & ~flags; }
    bool isFree() const { return (load(0) & free_flag) != 0; }
    bool isPreviousFree() const { return (load(0) & previous_free_flag) != 0; }
    KORHeapBlock* getNext() { return after(size()); }
    /// Only behind a free block.
    KORHeapBlock* getPrevious() { return after(-load(-footer_size)); }

    // Two free blocks are never adjacent: before a free block none is.
    void setFree(std::size_t size) {
        store(0, size | free_flag);
        store(size - footer_size, size);
    }
    void setUsed(std::size_t size, bool after_free) {
        store(0, size | (after_free ? previous_free_flag : 0));
    }
    void setPreviousFree() { store(0, load(0) | previous_free_flag); }
    void clearPreviousFree() { store(0, load(0) & ~previous_free_flag); }

    // Neighbours in the free list, null at its ends.
    KORHeapBlock* smaller() const { return at(load(smaller_link)); }
    KORHeapBlock* larger() const { return at(load(larger_link)); }
    void setSmaller(KORHeapBlock* block) { store(smaller_link, block); }
    void setLarger(KORHeapBlock* block) { store(larger_link, block); }

  private:
    static constexpr std::uint64_t free_flag = 1, previous_free_flag = 2, flags = 7;
    static constexpr std::size_t larger_link = 8, smaller_link = 16, footer_size = 8;

    // What isn't lent out is poisoned: only these two may touch it.
    [[gnu::no_sanitize_address]] std::uint64_t load(std::size_t offset) const {
        return *reinterpret_cast<const std::uint64_t*>(address() + offset);
    }
    [[gnu::no_sanitize_address]] void store(std::size_t offset, std::uint64_t value) {
        *reinterpret_cast<std::uint64_t*>(address() + offset) = value;
    }
    void store(std::size_t offset, const KORHeapBlock* block) {
        store(offset, reinterpret_cast<std::uintptr_t>(block));
    }
};
