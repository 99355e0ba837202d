#pragma once
// For tests of graphics/work/ that run inside the firmware and take the place of its threads.

#include "arch/round_up.h"
#include "graphics/core/gpu.h"
#include "graphics/test/host.h"
#include "graphics/work/priority.h"
#include "graphics/work/stamps.h"
#include "graphics/work/work_handlers.h"

#include <algorithm>

namespace graphics_test {

struct Work : Inside {
    void run(std::function<void()> body) {
        Inside::run([&] {
            kqoInitDataMasters();
            reset_stamps();
            for (const DataMaster kind : all_data_masters)
                kqoPriorityTableInit(priorities(kind));
            kqoGPUEvents = 0;
            kqoOptions.stop_mask = 7; // there is no thread that would carry a stop out
            body();
        });
    }

    /// Zeroed, and with an address that the firmware can use.
    template <typename T>
    T& make() {
        std::byte* const data = arena + used_;
        used_ += arch::round_up(sizeof(T), 64);
        if (used_ > sizeof arena) std::abort();
        std::fill_n(data, sizeof(T), std::byte{0});
        return *reinterpret_cast<T*>(data);
    }
    template <typename T>
    T& make_for(wire::Pointer<T>& pointer) {
        pointer.address = address(&make<T>());
        return *pointer;
    }
    static std::uint64_t address(const void* data) {
        return reinterpret_cast<std::uintptr_t>(data);
    }

    /// Since the last call.
    std::size_t errors() {
        return static_cast<std::size_t>(std::ranges::count_if(
            graphics->log(), [](const std::string& line) { return line.starts_with("ERROR: "); }));
    }

  private:
    alignas(64) static inline std::byte arena[1 << 20];
    std::size_t used_ = 0;
};

} // namespace graphics_test
