#pragma once
// Which device answers for an address. Looked up at every register access, so it remembers the last
// answer: firmware mostly stays with one device for a while.

#include "chip/device.h"

#include <algorithm>
#include <vector>

namespace chip {

struct Window {
    std::uint64_t begin = 0;
    std::uint64_t end = 0;
    Device* device = nullptr;
    bool contains(std::uint64_t address) const { return address >= begin && address < end; }
    bool operator==(const Window&) const = default;
};

class Windows {
  public:
    /// False when another device has some of these addresses.
    bool add(const Window& window) {
        const auto next = std::ranges::upper_bound(windows_, window.begin, {}, &Window::end);
        if (next != windows_.end() && next->begin < window.end) return false;
        windows_.insert(next, window);
        last_ = 0;
        return true;
    }

    bool has(const Window& window) {
        const Window* const there = find(window.begin);
        return there != nullptr && *there == window;
    }
    const Window* find(std::uint64_t address) {
        if (last_ < windows_.size() && windows_[last_].contains(address)) return &windows_[last_];
        const auto it = std::ranges::upper_bound(windows_, address, {}, &Window::end);
        if (it == windows_.end() || !it->contains(address)) return nullptr;
        last_ = static_cast<std::size_t>(it - windows_.begin());
        return &*it;
    }

  private:
    std::vector<Window> windows_;
    std::size_t last_ = 0;
};

} // namespace chip
