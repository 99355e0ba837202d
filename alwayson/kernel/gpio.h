#pragma once
// The driver of a GPIO controller. Its operations are safe everywhere, except for configuring.

#include "alwayson/kernel/device.h"
#include "alwayson/kernel/gpio_registers.h"
#include "kernel/sync/semaphore.h"
#include "kernel/time/timer.h"

#include <array>

/// The word that configures a pin: one mode, and any of the rest.
namespace kor_gpio {
enum Mode : std::uint32_t {
    input,
    output,
    level_high,
    level_low,
    rising_edge,
    falling_edge,
    both_edges,
    function_1,
    function_2,
    function_3,
    off,
    output_read_back,
};
inline constexpr std::uint32_t mode = 0xff;
inline constexpr std::uint32_t start_high = 1 << 8;
inline constexpr std::uint32_t pull = 7 << 9, keep_pull = 4 << 9;
} // namespace kor_gpio

/// Who hears of a pin's interrupts, in interrupt context.
struct kor_gpio_listener {
    std::uint8_t only_changes = 0; ///< not when the level is the one seen last
    _kor_semaphore* semaphore = nullptr;
    void (*callback)(void* argument) = nullptr;
    void* argument = nullptr;
    std::uint32_t debounce = 0; ///< microseconds
};

class dev_gpio : public kor_hub_device<dev_gpio> {
  public:
    constexpr dev_gpio(std::uint64_t address, std::size_t bytes, std::uint32_t first_interrupt,
                       std::uint32_t group_count, std::uint32_t power_key)
        : kor_hub_device(address, bytes), first_interrupt_(first_interrupt),
          group_count_(group_count), power_key_(power_key) {}

    kor_status dispatch(std::uint32_t operation, std::uint64_t argument, void* out);

    /// The modes with an interrupt need a listener, and take one of ten slots (KOR_ST_FULL).
    kor_status configure(std::uint32_t pin, std::uint32_t request,
                         const kor_gpio_listener* listener = nullptr);
    kor_status set_output(std::uint32_t pin, bool high);
    kor_status read_level(std::uint32_t pin, bool* high) const;
    /// Holds a pin's interrupt off, or arms it again in the mode that it was configured for.
    kor_status mask_interrupt(std::uint32_t pin, bool masked);

    /// Stands in for the pull of requests that name none.
    std::uint32_t configuration = 0;

  private:
    struct Slot {
        dev_gpio* owner = nullptr; ///< null: free
        std::uint32_t pin = 0, mode = 0, group = 0;
        kor_gpio_listener listener{};
        bool last_level = false;
        bool bouncing = false;
        kor_timer debounce_timer{};

        bool note_level();
        void notify() const;
        void serve();
    };
    struct Group {
        dev_gpio* owner = nullptr;
        std::uint32_t banks = 0; ///< a bit for each that it serves
    };

    kor_status start();
    Slot* slot_of(std::uint32_t pin);
    std::uint32_t choose_group(std::uint32_t bank) const;
    void join_group(std::uint32_t group, std::uint32_t bank);
    void write_pin(std::uint32_t pin, std::uint32_t request, std::uint32_t group);
    void serve_group(std::uint32_t group);

    const std::uint32_t first_interrupt_, group_count_, power_key_;
    std::array<Group, gpio_registers::groups> groups_{};
    std::array<Slot, 10> slots_{};
};
