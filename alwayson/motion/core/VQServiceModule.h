#pragma once

#include "alwayson/OSPRY/core/OSPRYService.h"
#include "alwayson/motion/core/channels.h"
#include "alwayson/motion/core/log.h"

#include <utility>

/// A command of the host's, whose length has been checked.
struct VQCommand {
    std::array<std::uint8_t, 248> bytes;

    vq::Opcode opcode() const { return static_cast<vq::Opcode>(bytes[0]); }
    template <typename Command>
    Command as() const {
        Command command;
        std::memcpy(static_cast<void*>(&command), bytes.data(), sizeof command);
        return command;
    }
};

/// What the motion service does for its modules, on any thread.
class VQModuleHost {
  public:
    enum class WakeReason : std::uint8_t { alarm = 1, elevation = 6 };

    virtual bool isHostAwake() const = 0;
    /// Does nothing unless the host sleeps and nobody has asked before.
    virtual void wakeAP(WakeReason reason) = 0;
    /// Publishes a report, which is kept for a host that sleeps.
    virtual void sendEvent(OSPRYBytes report) = 0;
    template <typename Report>
    void send(const Report& report) {
        sendEvent(OSPRY_bytes_of(report));
    }

    /// On the motion thread only.
    vq::Configure fConfiguration{};
    std::array<std::uint64_t, vq::trigger_count> fAlarmDurations{}; ///< vq::no_time: not armed

  protected:
    ~VQModuleHost() = default;
};

/// A part of the motion service. Its object is static, and enters the service's list by itself.
class VQServiceModule {
  public:
    /// The one that was constructed last.
    static inline constinit VQServiceModule* first = nullptr;
    VQServiceModule* const next = std::exchange(first, this);

    /// During the hub's start, while the motion thread is kept waiting. That thread runs `loop`.
    virtual void start(RunLoop* loop, VQModuleHost& service) = 0;
    /// On the motion thread, for every command.
    virtual void processCommand(const VQCommand&) {}

  protected:
    ~VQServiceModule() = default;
};
