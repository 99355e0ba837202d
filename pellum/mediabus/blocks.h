#pragma once
// The blocks of shared memory that an endpoint knows: those that it has lent, and those that it has
// borrowed.

#include <cstddef>
#include <cstdint>

struct sCDMediaBusManagerShareMemInfo {
    static constexpr std::size_t maxSharedMemInfo = 32;

    /// A block can be reached for as long as its item is used.
    struct Item {
        std::uint32_t handle = 0;
        bool used = false;
        bool refCount = false; ///< its lender hasn't taken it back
        std::size_t memSize = 0;
        std::byte* pBase = nullptr;
        std::uint64_t bufferRefCount = 0; ///< borrowed buffers that users haven't sent back

        bool Contains(std::uint64_t offset, std::uint64_t length) const {
            return offset <= memSize && length <= memSize - offset;
        }
    };

    class Table {
      public:
        Item* begin() { return items_; }
        Item* end() { return items_ + maxSharedMemInfo; }
        Item& operator[](std::size_t index) { return items_[index]; }
        std::uint32_t IndexOf(const Item& it) const {
            return static_cast<std::uint32_t>(&it - items_);
        }
        std::size_t Count() const { return count_; }

        /// In the first free place; there must be one.
        Item& Add(std::uint32_t handle, void* base, std::size_t size) {
            Item* it = items_;
            while (it->used)
                ++it;
            ++count_;
            return *it = {handle, true, true, size, static_cast<std::byte*>(base), 0};
        }
        void Clear(Item& it) {
            it = {};
            --count_;
        }
        /// The first block with this handle and at least this size; null: none.
        Item* Find(std::uint32_t handle, std::uint64_t size = 0) {
            std::size_t left = count_;
            for (Item* it = items_; left != 0; ++it) {
                if (!it->used) continue;
                if (it->handle == handle && it->memSize >= size) return it;
                --left;
            }
            return nullptr;
        }

      private:
        Item items_[maxSharedMemInfo];
        std::size_t count_ = 0;
    };

    std::size_t nbrOfItem() const { return item.Count(); }
    std::size_t nbrOfRemapItem() const { return remap.Count(); }

    Table item;  ///< lent to the peer
    Table remap; ///< borrowed from it
};
