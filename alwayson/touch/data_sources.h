#pragma once
// What other services have to tell the touch controller. A source keeps that until the link is
// free.

#include "alwayson/OSPRY/core/RelayedMessage.h"
#include "alwayson/OSPRY/core/ospry.h"
#include "alwayson/touch/TouchLink.h"

#include <atomic>

/// What a source is offered, it answers with OSPRY_ERR_UNSUPPORTED unless that is its own.
class TouchSource {
  public:
    virtual void start() {}
    virtual void findPeer(OSPRYServiceRecord* own) = 0;

    // From any thread.
    virtual OSPRYResult peerMessage(OSPRYBytes data, const void* sender) = 0;
    virtual OSPRYResult property(const zeph::touch::SelectedValue&) {
        return OSPRY_ERR_UNSUPPORTED;
    }

    // On the link's run loop.
    virtual OSPRYResult controllerMessage(OSPRYBytes) { return OSPRY_ERR_UNSUPPORTED; }
    virtual OSPRYResult controllerValue(std::uint8_t) { return OSPRY_ERR_UNSUPPORTED; }
    /// The link is ready. True when the source has sent something.
    virtual bool relayStep(TouchLink& link) = 0;
    virtual void requestFailed(TouchLink::Kind) {}
    /// The controller listens again.
    virtual void wake() {}

  protected:
    ~TouchSource() = default;
};

/// Tells the controller how the device lies, so that it can ignore taps from the table.
class TouchOrientationRelay final : public TouchSource {
  public:
    void findPeer(OSPRYServiceRecord* own) override;
    OSPRYResult peerMessage(OSPRYBytes data, const void* sender) override;
    OSPRYResult property(const zeph::touch::SelectedValue& wanted) override;
    OSPRYResult controllerValue(std::uint8_t value) override;
    bool relayStep(TouchLink& link) override;
    void requestFailed(TouchLink::Kind kind) override;
    void wake() override;

  private:
    enum Orientation : std::uint8_t { face_down, face_up, other, unknown = 0xff };

    OSPRYServiceRecord* motion_ = nullptr;
    std::atomic<std::uint8_t> value_ = unknown;
    std::uint8_t sent_ = unknown;
    bool has_failed_ = false;
};

/// Carries messages between the charger and the controller.
class ZephTouchDataSource final : public TouchSource {
  public:
    void start() override;
    void findPeer(OSPRYServiceRecord* own) override;
    OSPRYResult peerMessage(OSPRYBytes data, const void* sender) override;
    OSPRYResult controllerMessage(OSPRYBytes data) override;
    bool relayStep(TouchLink& link) override;

  private:
    OSPRYServiceRecord *own_ = nullptr, *charger_ = nullptr;
    kor_queue waiting_{};
};
