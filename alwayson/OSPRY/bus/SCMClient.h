#pragma once
// A chip on a script controller's bus. It has a channel for transfers that its driver waits for,
// and may have a second one for a script that runs by itself.

#include "alwayson/OSPRY/bus/SCMController.h"

class SCMClient : public BusDevice {
  public:
    static constexpr std::uint16_t no_channel = 255;
    enum Record : std::size_t { immediate, script };

    SCMClient(SCMController* controller, const IOSMBDevice& device, std::uint16_t immediateChannel,
              std::uint16_t scriptChannel = no_channel, OSPRYPin pin = OSPRY_no_pin);
    virtual ~SCMClient() = default;

    /// Configures a channel. `spi` is for that kind of bus.
    void submit(Record record, const kor_spi_configuration* spi = nullptr);
    /// Gives the channels back.
    void close();

    Kind kind() const override { return controller_->busKind(); }
    OSPRYResult open() override { return OSPRY_OK; }
    OSPRYResult readRegister(std::uint32_t address, Buffer data) override;
    OSPRYResult writeRegister(std::uint32_t address, OSPRYBytes data) override;
    OSPRYResult execute(const I2CCommandList& commands, Buffer received) override;
    using BusDevice::transfer;
    OSPRYResult transfer(BusOperations steps, Buffer received);

    // --- the script's channel; SCMController tells what these do ---
    void armPinTrigger(bool whileHigh) { controller_->armPinTrigger(records_[script], whileHigh); }
    void setBuffers(Buffer commands, Buffer results) {
        controller_->setBuffers(records_[script], commands, results);
    }
    /// The steps stay where they are while the script runs.
    void startScript(const SCMScript& wanted);
    void startPeriodic(const SCMScript& wanted, std::uint32_t microseconds, bool atOnce = false);
    bool readResult(Buffer received, std::uint64_t* time = nullptr) {
        return controller_->readResult(records_[script], running_, received, time);
    }
    void trigger() { controller_->trigger(records_[script]); }
    void kick() { controller_->kick(records_[script]); }
    void setEnabled(bool on) { controller_->setEnabled(records_[script], on); }
    void stop() { controller_->stop(records_[script]); }

    const SCMChannel& channel(Record record) const { return records_[record]; }
    IOSMBDevice settings;

  protected:
    bool hasScript() const { return records_[script].index < no_channel; }

    SCMController* const controller_;
    SCMChannel records_[2];

  private:
    BusOperations running_{};
};

/// One on I2C, with a list in which its driver gathers steps.
class SCMI2CDevice : public SCMClient {
  public:
    static constexpr std::size_t most_steps = 32;

    /// The address byte is the 7-bit address, shifted left.
    SCMI2CDevice(I2CSCMController* bus, std::uint16_t addressByte, std::uint16_t immediateChannel,
                 std::uint16_t scriptChannel = no_channel, OSPRYPin pin = OSPRY_no_pin)
        : SCMClient(bus, {.address = static_cast<std::uint16_t>(addressByte >> 1)},
                    immediateChannel, scriptChannel, pin) {}

    Kind kind() const override { return Kind::i2c_script; }
    OSPRYResult open() override;

    /// All of them, or none and OSPRY_ERR_NO_SPACE.
    OSPRYResult queue(BusOperations steps);
    OSPRYResult queueRegisterRead(std::uint32_t address, std::uint16_t length);
    OSPRYResult queueWrite(std::uint32_t address, std::uint8_t value);
    /// Runs the steps now, and empties the list.
    OSPRYResult runStepList(Buffer received) override;
    /// Makes them the script, and empties the list. The steps of `wanted` don't count.
    void commitScript(SCMScript wanted);

    void enableScript() { setEnabled(true); }
    void disableScript() { setEnabled(false); }
    void kickScript() { kick(); }
    bool runScriptRead(Buffer received, std::uint64_t* time = nullptr) {
        return readResult(received.first(std::min<std::size_t>(received.size(), 256)), time);
    }

  private:
    std::array<BusOperation, most_steps> queued_{}, committed_{};
    std::size_t count_ = 0;
};
