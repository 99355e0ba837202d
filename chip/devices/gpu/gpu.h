#pragma once
// The GPU and the blocks that its firmware needs besides, attached in one line.

#include "chip/devices/core/wrapper.h"
#include "chip/devices/gpu/data_masters.h"
#include "chip/devices/gpu/power_manager.h"

namespace chip {

class Gpu final : public Device {
  public:
    Gpu(Coprocessor& coprocessor, Wrapper& wrapper);

    std::uint64_t read(std::uint64_t offset, unsigned bytes) override;
    void write(std::uint64_t offset, unsigned bytes, std::uint64_t value) override;

    GpuPowerManager& power_manager() { return power_manager_; }
    /// What the host does after a failure, and what a loss of power does: work and registers are
    /// gone.
    void reset();

    // --- for whoever watches ---
    struct Listeners {
        std::function<void(const GpuActivity&)> activity = [](auto) {};
        std::function<void(std::uint32_t state)> performance = [](auto) {};
        std::function<void(std::uint64_t offset, std::uint64_t value)> write = [](auto, auto) {};
    } listeners;
    /// To a GPU without power: a real one would not have answered.
    unsigned accesses_while_off() const { return accesses_while_off_; }

    // --- trouble that jobs can't make by themselves ---
    void page_fault(std::uint32_t requestor, std::uint32_t context);
    void fault(std::uint32_t code);
    /// The interrupt controller's, with the number of its source.
    void alarm(std::uint32_t source);
    /// The handshake in this register hangs until the firmware forces it.
    void jam(std::uint64_t offset) { jammed_ = offset; }

  private:
    /// Takes every command at once.
    struct PowerBlock final : Device {
        std::uint64_t read(std::uint64_t, unsigned) override { return 0; }
        void write(std::uint64_t, unsigned, std::uint64_t) override {}
    };

    std::uint64_t value_of(std::uint64_t offset, unsigned bytes);
    std::uint64_t read_selected();
    std::uint64_t read_counter(std::uint64_t offset);
    void act(std::uint64_t offset, std::uint64_t value);
    /// Calls back with the slots that the register belongs to; false for those of the whole GPU.
    bool with_slots(std::uint64_t offset, std::uint64_t vertex, std::uint64_t pixel,
                    const std::function<void(GpuSlot&)>& action);
    std::uint64_t stored(std::uint64_t offset) { return registers_.read(offset, 8); }

    void set_interrupts(std::uint32_t status);
    void change_power(std::uint32_t state);
    std::uint64_t cycles();
    void count_energy();

    Clock& clock_;
    Line &interrupt_line_, &alarm_line_;
    RegisterMemory registers_, temperature_, initialisation_, alarms_;
    PowerBlock power_block_;
    GpuPowerManager power_manager_;
    GpuMmu mmu_;
    GpuParameterManager parameters_{mmu_};
    GpuParts parts_;
    std::array<GpuVertexSlot, 2> vertex_{{{parts_, 0}, {parts_, 1}}};
    std::array<GpuPixelSlot, 3> pixel_{{{parts_, 0}, {parts_, 1}, {parts_, 2}}};
    GpuComputeSlot compute_{parts_};

    std::uint32_t interrupts_ = 0;
    std::optional<std::uint64_t> jammed_;
    unsigned accesses_while_off_ = 0;
    struct {
        std::uint64_t amount = 0;
        std::uint64_t until = 0; ///< the time that it is counted for
        std::uint32_t state = 0;
    } energy_;
};

} // namespace chip
