#pragma once
// One bus on a script controller: turns steps into a channel's command words, starts them once, by
// a pin or by the clock, and unpacks the results. It has no lock: a channel keeps to one thread.

#include "alwayson/OSPRY/bus/BusDevice.h"
#include "alwayson/OSPRY/bus/bus_operation.h"
#include "alwayson/OSPRY/core/GpioRunLoopEventSource.h"

/// A client's record of one channel.
struct SCMChannel {
    /// Memory that the block reads or writes, in whole cache lines.
    struct Area {
        std::span<std::byte> lent{}; ///< empty: the controller allocates what it needs
        std::uint32_t* words = nullptr;
    };
    struct Errors {
        static constexpr kor_status kinds[] = {0x80000001, 0x80000002, 0x80000006, 0x80000007,
                                               0x8000000a, 0x8000000b, 0x8000000c, 0x8000000e,
                                               0x8000000f, 0x80000011};
        struct Snapshot {
            std::uint64_t time;
            std::byte data[16];
        };
        // Counts stop at 255.
        std::uint8_t total = 0;
        std::uint8_t by_kind[std::size(kinds) + 1] = {}; ///< the last: any other
        Snapshot latest[2] = {};
        bool next = false;

        void record(kor_status status, OSPRYBytes data);
    };
    struct Times {
        std::uint64_t interrupt, acknowledged;
    };

    std::uint16_t index = 0;
    OSPRYPin pin = OSPRY_no_pin; ///< that triggers it
    std::uint32_t pinConfiguration = kor_gpio::function_1;
    bool pinIsActiveHigh = true;

    const IOSMBDevice* owner = nullptr; ///< null until it is configured
    std::uint8_t wordWidth = 1;         ///< bytes of data in a word of the bus
    Area commands{}, results{};
    bool enabled = false;
    volatile bool pending = false; ///< has interrupted, and not been kicked since
    dev_scm::Handler completion{};

    // For whoever examines a stopped firmware.
    Times times[2] = {};
    bool nextTimes = false;
    std::uint32_t runs = 0;
    std::byte lastEntry[64] = {};
    Errors errors{};
};

/// What to start on a channel.
struct SCMScript {
    BusOperations steps{};
    /// Runs in interrupt context, once until the next kick: for results, and for a failed run.
    dev_scm::Handler completion{};
    std::uint32_t threshold = 1; ///< entries that make it interrupt
    std::uint32_t entries = 1;   ///< of its ring
    bool onPin = false;
};

class SCMController {
  public:
    static constexpr std::uint64_t transfer_time_limit = 50'000; ///< microseconds
    /// A transfer that the bus has refused.
    static constexpr kor_status failed = 0x80000011;

    struct Notification {
        std::uint64_t time;
        kor_scm_fault fault;
    };

    explicit constexpr SCMController(dev_scm& block) : block_(block) {}

    virtual BusDevice::Kind busKind() const = 0;
    /// `spi` is for that kind of bus. Failures of the block stop the firmware, here and below.
    virtual void configureChannel(SCMChannel& channel, const kor_spi_configuration* spi) = 0;
    kor_status releaseChannel(SCMChannel& channel);
    /// Gives the channel's pin to the block.
    void armPinTrigger(SCMChannel& channel, bool whileHigh);
    /// Lends memory for every script that the channel will run.
    void setBuffers(SCMChannel& channel, std::span<std::byte> commands,
                    std::span<std::byte> results);

    /// Runs the steps once and waits for their end. A failure zeroes what was to be received.
    kor_status transfer(SCMChannel& channel, BusOperations steps, BusDevice::Buffer received);

    // These load a script and enable it. It runs when it is triggered, or as they say.
    void startOnce(SCMChannel& channel, BusOperations steps) {
        startWithCompletion(channel, steps, {});
    }
    void startWithCompletion(SCMChannel& channel, BusOperations steps,
                             const dev_scm::Handler& completion);
    void startScript(SCMChannel& channel, const SCMScript& script);
    void startPeriodic(SCMChannel& channel, const SCMScript& script, std::uint32_t microseconds,
                       bool atOnce = false);
    void startPeriodicNow(SCMChannel& channel, const SCMScript& script,
                          std::uint32_t microseconds) {
        startPeriodic(channel, script, microseconds, true);
    }

    /// One run, now.
    void trigger(SCMChannel& channel);
    /// A channel that is pending is enabled by its next kick.
    void setEnabled(SCMChannel& channel, bool on);
    void setMode(SCMChannel& channel, bool onPin, bool whileHigh);
    /// Takes the oldest result of the script with these steps, as far as the buffer holds it, and
    /// its time in ticks. False when there is none.
    bool readResult(SCMChannel& channel, BusOperations steps, BusDevice::Buffer received,
                    std::uint64_t* time = nullptr);
    /// After the results have been taken: the next one may interrupt, and a failed script goes on.
    void kick(SCMChannel& channel);
    /// Drops the results.
    void deviceRestart(SCMChannel& channel);
    void stop(SCMChannel& channel);

    virtual std::size_t resultWordCount(const SCMChannel& channel, BusOperations steps) const = 0;
    std::size_t entryBytes(const SCMChannel& channel, BusOperations steps, std::size_t entries,
                           bool withHeaders) const;

    /// Whether the block is reset after a transfer that has timed out.
    bool recovers = false;
    /// The latest faults of the block, in a ring, and how many there have been.
    std::array<Notification, 10> notifications{};
    std::uint32_t notificationCount = 0;

  protected:
    ~SCMController() = default;

    kor_status configureBlock(SCMChannel& channel, const kor_spi_configuration* spi);
    virtual void buildCommands(const SCMChannel& channel, BusOperations steps,
                               CommandWriter& out) const = 0;
    virtual void unpackResult(const SCMChannel& channel, BusOperations steps,
                              const std::uint32_t* words, BusDevice::Buffer received) const = 0;

  private:
    void endRun(const SCMChannel& channel);
    void loadScript(SCMChannel& channel, const SCMScript& script);
    void loadCommands(SCMChannel& channel, BusOperations steps);
    void releaseBuffers(SCMChannel& channel);

    dev_scm& block_;
};

class I2CSCMController final : public SCMController {
  public:
    using SCMController::SCMController;
    BusDevice::Kind busKind() const override { return BusDevice::Kind::i2c_script; }
    void configureChannel(SCMChannel& channel, const kor_spi_configuration* spi) override;
    std::size_t resultWordCount(const SCMChannel& channel, BusOperations steps) const override;

  private:
    void buildCommands(const SCMChannel& channel, BusOperations steps,
                       CommandWriter& out) const override;
    void unpackResult(const SCMChannel& channel, BusOperations steps, const std::uint32_t* words,
                      BusDevice::Buffer received) const override;
};

class SPISCMController final : public SCMController {
  public:
    using SCMController::SCMController;
    BusDevice::Kind busKind() const override { return BusDevice::Kind::spi_script; }
    void configureChannel(SCMChannel& channel, const kor_spi_configuration* spi) override;
    std::size_t resultWordCount(const SCMChannel& channel, BusOperations steps) const override;

  private:
    void buildCommands(const SCMChannel& channel, BusOperations steps,
                       CommandWriter& out) const override;
    void unpackResult(const SCMChannel& channel, BusOperations steps, const std::uint32_t* words,
                      BusDevice::Buffer received) const override;
};
