#pragma once
// The callbacks of the ISP's interrupt sources. One task at a time may register and unregister,
// also while a source's callbacks are being called from an interrupt.

#include "camera/drivers/FE/routing.h"
#include "pellum/check.h"

#include <array>
#include <atomic>
#include <numeric>

inline constexpr std::size_t ISR_CALLBACK_MAX_ENTRIES = 16; ///< of each source

/// The two parts of what InterruptRegister() answers. Indices count from 1.
constexpr std::uint32_t ID_GET_SOURCE(int id) { return id >> 8 & 0xFF; }
constexpr std::uint32_t ID_GET_REGISTERED_INDEX(int id) { return id & 0xFF; }

template <typename Callback>
class InterruptCallbacks {
  public:
    /// Answers an id, or 0 when the source has no room for another callback.
    int Register(eQispInterruptSource source, Callback callback, void* context) {
        PELLUM_CHECK(PRE, (size_t)source < INTERRUPT_SRC_TOTAL, return 0);
        Source& lists = sources_[source];
        const Index index = lists.free;
        if (index == none) return 0;
        lists.free = lists.next[index - 1];
        lists.entries[index - 1] = {callback, context};
        lists.next[index - 1] = lists.registered;
        // The interrupt may walk the list at any time: the entry is whole before it is linked.
        std::atomic_signal_fence(std::memory_order_release);
        lists.registered = index;
        return static_cast<int>(source << 8 | index);
    }

    /// Ignores an id that isn't registered.
    void Unregister(int id) {
        PELLUM_CHECK(PRE, ID_GET_SOURCE(id) < INTERRUPT_SRC_TOTAL, return );
        PELLUM_CHECK_TEXT(PRE, "ID_GET_REGISTERED_INDEX(id) < ISR_CALLBACK_MAX_ENTRIES",
                          ID_GET_REGISTERED_INDEX(id) <= ISR_CALLBACK_MAX_ENTRIES, return );
        Source& lists = sources_[ID_GET_SOURCE(id)];
        Index* link = &lists.registered;
        while (*link != none && *link != ID_GET_REGISTERED_INDEX(id))
            link = &lists.next[*link - 1];
        const Index index = *link;
        if (index == none) return;
        *link = lists.next[index - 1];
        std::atomic_signal_fence(std::memory_order_release);
        lists.next[index - 1] = lists.free;
        lists.free = index;
    }

    bool Any(eQispInterruptSource source) const { return sources_[source].registered != none; }

    /// The most recently registered first.
    void Call(eQispInterruptSource source, std::uint32_t status, auto... more) const {
        const Source& lists = sources_[source];
        for (Index index = lists.registered; index != none; index = lists.next[index - 1]) {
            const Entry& entry = lists.entries[index - 1];
            entry.callback(entry.context, status, source, more...);
        }
    }

  private:
    using Index = std::uint8_t; ///< of an entry, from 1
    static constexpr Index none = 0;

    struct Entry {
        Callback callback = nullptr;
        void* context = nullptr;
    };
    /// Each entry is in one of two lists.
    struct Source {
        Source() { std::iota(next.begin(), next.end(), none); }
        std::array<Entry, ISR_CALLBACK_MAX_ENTRIES> entries;
        std::array<Index, ISR_CALLBACK_MAX_ENTRIES> next;
        Index free = ISR_CALLBACK_MAX_ENTRIES;
        Index registered = none;
    };

    std::array<Source, INTERRUPT_SRC_TOTAL> sources_;
};
