#pragma once
// The neural accelerator beside its coprocessor: the engine with its task manager, its control
// block, its four power domains and the time code.
//
// The engine runs only while it has its tunables, and the register groups that the host fills when
// it powers the accelerator on. Switching any domain off loses both; the task manager keeps its
// registers.

#include "chip/devices/core/register_memory.h"
#include "chip/devices/neural/task_manager.h"

namespace chip {

class NeuralHardware {
  public:
    /// The power manager's registers of the four domains. A placeholder.
    static constexpr std::uint32_t pmu_base = 0xE0100000;
    static constexpr std::uint32_t identity = 0xB12EB;

    /// As after power_on(). The lines are the coprocessor's 4 and 6.
    NeuralHardware(Coprocessor& coprocessor, Line& events, Line& debug_events);
    NeuralHardware(const NeuralHardware&) = delete;
    NeuralHardware& operator=(const NeuralHardware&) = delete;

    // --- the host's part ---
    /// After everything has been off: switches it on, and fills the groups. Comes before a resume.
    void power_on();
    /// A cold start: also the task manager forgets everything.
    void reset();

    TaskManager& tasks() { return tasks_; }
    Device& engine() { return engine_; }
    unsigned domains_on() const;
    bool is_ready(); ///< to run a TD
    std::uint64_t core_resets() const { return core_resets_; }

  private:
    /// Registers of 32 bits that two of the hardware's methods answer for.
    class Block final : public Device {
      public:
        using Read = std::uint32_t (NeuralHardware::*)(std::uint32_t);
        using Write = void (NeuralHardware::*)(std::uint32_t, std::uint32_t);
        Block(NeuralHardware& hardware, const char* name, Read reader, Write writer)
            : hardware_(hardware), name_(name), read_(reader), write_(writer) {}
        std::uint64_t read(std::uint64_t offset, unsigned bytes) override;
        void write(std::uint64_t offset, unsigned bytes, std::uint64_t value) override;

      private:
        NeuralHardware& hardware_;
        const char* name_;
        const Read read_;
        const Write write_; ///< null: none can be written
    };
    struct Domain {
        bool wanted = true, on = true;
        unsigned reads_left = 0; ///< until it follows
    };

    std::uint32_t read_engine(std::uint32_t offset);
    void write_engine(std::uint32_t offset, std::uint32_t value);
    std::uint32_t read_control(std::uint32_t offset);
    void write_control(std::uint32_t offset, std::uint32_t value);
    std::uint32_t read_power(std::uint32_t offset);
    void write_power(std::uint32_t offset, std::uint32_t value);
    std::uint32_t read_time(std::uint32_t offset);
    void require_power(std::uint32_t offset) const;
    void lose_settings();

    Clock& clock_;
    RegisterMemory engine_memory_, control_memory_;
    std::array<Domain, neural::reg::power::domains> domains_;
    std::uint64_t latched_time_ = 0; ///< by a read of the low word
    std::uint64_t core_resets_ = 0;
    TaskManager tasks_;

    Block engine_{*this, "neural engine", &NeuralHardware::read_engine,
                  &NeuralHardware::write_engine};
    Block control_{*this, "neural control", &NeuralHardware::read_control,
                   &NeuralHardware::write_control};
    Block power_{*this, "neural power", &NeuralHardware::read_power, &NeuralHardware::write_power};
    Block time_{*this, "time code", &NeuralHardware::read_time, nullptr};
};

} // namespace chip
