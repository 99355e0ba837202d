#pragma once
// One link to the camera. The host gives it rings, a doorbell and an interrupt, then enables it.

#include "alwayson/OSPRY/core/forwarding.h"
#include "alwayson/OSPRY/endpoints/InterruptSharedMemoryEndpoint.h"
#include "alwayson/camera_link_wire.h"

class GaldrinService : public OSPRYService {
  public:
    /// The notification, with the value 0, that a link has been disabled.
    static constexpr std::uint32_t link_disabled = 9;

    OSPRYResult setUp(RunLoop* loop) override;
    void start(RunLoop* loop) override;
    OSPRYResult getProperty(std::uint32_t id, OSPRYRequest& request) override;
    OSPRYResult setProperty(std::uint32_t id, OSPRYRequest& request) override;
    OSPRYResult processCommand(std::uint32_t code, OSPRYRequest& request) override;
    OSPRYResult handleMessage(std::uint32_t kind, OSPRYBytes data, const void* sender,
                              const OSPRYReplyHandler* reply) override;
    void endpointNotificationCallback(SharedMemoryEndpoint* from, EndpointEvent event,
                                      std::uint64_t argument) override;

  protected:
    ~GaldrinService() = default;

    /// One that is neither request nor answer.
    virtual void packetReceived(const OSPRYReportHeader& header, OSPRYBytes payload);
    /// To the service's data callbacks.
    void publishPayload(std::uint16_t type, OSPRYBytes payload);

    // On any thread.
    OSPRYResult sendMessage(std::uint16_t type, OSPRYBytes data, const OSPRYReplyHandler* reply);
    OSPRYResult sendWithStatus(std::uint16_t type, ZephPacketKind kind, std::uint16_t value,
                               OSPRYBytes data);

    bool suspended = false;

  private:
    OSPRYResult send(std::uint16_t type, ZephPacketKind kind, std::uint16_t value,
                     OSPRYBytes status, OSPRYBytes data);
    static void ringDoorbell(void* service, std::uint32_t value);
    OSPRYResult configure(OSPRYRequest& request);
    OSPRYResult mapRings(const zeph::link::Configuration& wanted);
    OSPRYResult enable(OSPRYRequest& request);
    OSPRYResult suspend(OSPRYRequest& request);
    void setRunning(bool on);
    OSPRYResult takePingAnswer(OSPRYBytes data, std::uint64_t cameraTime);
    OSPRYResult readPing(OSPRYRequest& request);

    InterruptSharedMemoryEndpoint* link_ = nullptr;
    RunLoop* loop_ = nullptr;
    kor_host_buffer from_camera_{}, to_camera_{};
    std::uintptr_t doorbell_page_ = 0, doorbell_ = 0;
    bool started_ = false;

    kor_lock lock_{}; ///< for all below
    volatile bool enabled_ = false;
    std::uint32_t packet_sequence_ = 0;
    std::uint16_t message_sequence_ = 0, ping_sequence_ = 0;
    zeph::link::Statistics statistics_{};
    zeph::link::PingRecord ping_{};
};
