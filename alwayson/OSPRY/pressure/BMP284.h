#pragma once
// The barometer's driver. The chip measures by its own clock, or whenever it is triggered; then its
// pin sets off a script that reads the counts.

#include "alwayson/OSPRY/bus/SCMClient.h"
#include "alwayson/OSPRY/pressure/Pressure.h"
#include "alwayson/OSPRY/pressure/bmp284_registers.h"

class BMP284 final : public Pressure {
  public:
    static constexpr std::uint32_t chip_kind = 87; ///< a property

    BMP284();

    OSPRYResult probe(RunLoop* loop, std::uint32_t* rank) override;
    OSPRYResult setUp(RunLoop* loop) override;
    OSPRYResult getProperty(std::uint32_t id, OSPRYRequest& request) override;
    OSPRYResult setEnabled(bool on) override;
    OSPRYResult requestPeriodAndLatency(std::uint32_t period, std::uint32_t latency) override;
    std::span<const std::uint8_t> getRegisterDumpList() const override;
    void printState(std::uint32_t level, OSPRYTextStream& text) override;
    OSPRYResult readRegisters(std::uint32_t address, std::span<std::byte> data) override {
        return OSPRY_logged("BMP284_scm", 298, bus_.readRegister(address, data));
    }
    OSPRYResult writeRegisters(std::uint32_t address, OSPRYBytes data) override {
        return OSPRY_logged("BMP284_scm", 316, bus_.writeRegister(address, data));
    }

  private:
    enum class State { sleep, normal };

    template <typename T>
    OSPRYResult get(std::uint8_t address, T& value) {
        return readRegisters(address, std::as_writable_bytes(std::span(&value, 1)));
    }
    OSPRYResult put(std::uint8_t address, std::uint32_t value) {
        return writeRegisters(address, OSPRY_bytes_of(value).first(1));
    }
    const char* modelName() const { return board_.is_variant ? "Bosch-K2" : "BMP284"; }
    bool isActiveHigh() const { return !board_.is_variant || !board_.is_active_low; }
    OSPRYResult readCoefficients();
    OSPRYResult initRegisters();
    void takeResults();
    void armTimerFor(std::uint64_t time);

    // The periodic kind.
    void headFor(State target);
    void changeState();
    // The triggered kind.
    void loadTriggerScript(RunLoop* loop);
    void armTriggerScript();
    void trigger();
    void triggerWritten();
    void triggerAnswered();

    SCMClient bus_;
    SCMClient trigger_bus_; ///< only a script, so that the run loop doesn't wait for a trigger
    zeph::board::Barometer board_{};
    std::optional<bmp284_registers::LegacyCoefficients> legacy_;
    bmp284_registers::FloatingCoefficients floating_{};
    std::uint8_t version_ = 0, control_ = 0; ///< the latter without its mode
    std::uint32_t interval_ = 0;             ///< 0: switched off

    State state_ = State::sleep;
    std::optional<State> target_;
    std::optional<std::uint32_t> pending_code_;
    std::uint64_t changed_at_ = 0, triggered_at_ = 0;
    std::uint32_t unanswered_triggers_ = 0, failed_triggers_ = 0;

    /// When the triggers were last switched off, and at which interval they had come.
    struct Stop {
        std::uint32_t interval;
        std::uint64_t time;
    };
    std::array<Stop, 3> stops_{};
    std::size_t next_stop_ = 0;

    BusOperation read_steps_[2], trigger_steps_[2];
    std::uint8_t forced_control_ = 0;
    RunLoopEventSource results_, trigger_written_;
    TimerRunLoopEventSource timer_;
    std::uint64_t spurious_ = 0;
    kor_lasting_report spurious_report_;
};
