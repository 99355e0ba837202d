#pragma once
// The service "zeph-audio". It owns the nodes, takes them through the start, tells them of the
// host's sleep and of wake hints, and brings the host's commands to them. On the main run loop, but
// for wake hints, which come on their publisher's thread.

#include "alwayson/OSPRY/core/ospry.h"
#include "alwayson/audio/graph/VemraZEPHAudioNodeBase.h"

namespace audio {

class VemraZEPHAudioController final : public AudioProvider {
  public:
    OSPRYResult init(RunLoop* loop) override;
    OSPRYResult setUp(RunLoop*) override;
    void start(RunLoop*) override { systemReady(); }
    OSPRYResult getProperty(std::uint32_t id, OSPRYRequest& request) override;
    OSPRYResult setProperty(std::uint32_t id, OSPRYRequest& request) override;
    OSPRYResult processCommand(std::uint32_t code, OSPRYRequest& request) override;
    void endpointNotificationCallback(SharedMemoryEndpoint* from, EndpointEvent event,
                                      std::uint64_t argument) override;
    OSPRYResult registerForWakeHint() override;

    // What the host may do to a node.
    OSPRYResult getDeviceProperty(Code node, std::uint32_t id, Answer& out);
    OSPRYResult setDeviceProperty(Code node, std::uint32_t id, OSPRYBytes data);
    OSPRYResult readRegister(Code node, OSPRYBytes address, std::span<std::byte> data);
    OSPRYResult writeRegister(Code node, OSPRYBytes address, OSPRYBytes data);

  private:
    using Self = VemraZEPHAudioController;
    using Node = VemraZEPHAudioNodeBase;

    void systemReady();
    void defineProperties();
    bool isZombieMode() const { return debug_ >> 31; }
    /// A node's failure is logged with the format, and stops nothing. Zombies are left out.
    template <typename Visit>
    void walk(const char* format, Visit visit) const;
    static void sWakeHint(void* controller, const OSPRYReport&);
    void _wakeHint() const;
    OSPRYResult getOwnProperty(std::uint32_t id, Answer& out);
    OSPRYResult registerDataCallback(const OSPRYRequest& request) const;

    /// Runs the action on the node, if it exists and is no zombie.
    template <typename Action>
    OSPRYResult onNode(Code identifier, Action action) const;
    OSPRYResult _processOSPRYCommand(OSPRYRequest& request);
    OSPRYResult _processCommandSignalTolsa(OSPRYRequest& request);
    OSPRYResult _processCommandClientPowerRequest(OSPRYRequest& request);
    OSPRYResult _processCommandClientPlayHapticRequest(OSPRYRequest& request);
    // Their requests' data are the payloads.
    OSPRYResult _commandPing(OSPRYRequest&) { return OSPRY_OK; }
    OSPRYResult _commandGetDeviceId(OSPRYRequest& request);
    OSPRYResult _commandDeviceAttach(OSPRYRequest& request);
    OSPRYResult _commandDeviceDetach(OSPRYRequest& request);
    OSPRYResult _commandDeviceGetProperty(OSPRYRequest& request);
    OSPRYResult _commandDeviceSetProperty(OSPRYRequest& request);
    OSPRYResult _commandRegisterAccess(OSPRYRequest& request);
    OSPRYResult _commandDebug(OSPRYRequest& request);

    RunLoop* mWorkLoop = nullptr;
    std::uint32_t debug_ = 0;
    bool hearsWakeHints_ = false;
    StaticPropertyTable<16> mPropertyTable;
    char version_[5] = "13.2";
    char build_[59] = {};
    char chip_[16] = "k4471";
};

} // namespace audio
