#pragma once
// What other tasks ask of the filter that has the links to the always-on processor: it brings the
// device's motion and the proximity service's state, and carries requests the other way.

#include "camera/bases/command.h"
#include "camera/drivers/CAPACITY/AlwaysOnBus.h"
#include "pellum/filters/CFilter.h"

enum eCMotionCaptureOutput : std::uint32_t {
    CMOTIONCAPTURE_OUTPUT_0,
    CMOTIONCAPTURE_OUTPUT_1,
    CMOTIONCAPTURE_OUTPUT_2,
    CMOTIONCAPTURE_OUTPUT_3,
    CMOTIONCAPTURE_OUTPUT_LC0,
    CMOTIONCAPTURE_OUTPUT_LC1,
    CMOTIONCAPTURE_OUTPUT_LC2,
    CMOTIONCAPTURE_OUTPUT_LC3,
};
enum eCMotionCapturePool : std::uint32_t {
    CMOTIONCAPTURE_POOL_FRAME,
};

/// A link's two rings, as the host gives them. Without a second one the camera can't answer.
struct sZephRings {
    std::uint64_t readAddress;
    std::uint32_t readLength;
    std::uint64_t writeAddress;
    std::uint32_t writeLength;
    std::uint64_t notifierAddress; ///< the other's doorbell
    std::uint32_t notifierValue;
};

namespace motion_command {

using camera::Answer;
template <typename... Arguments>
using Command = camera::Command<camera::NowHead, Arguments...>;

inline constexpr Command<> StartCapture{0};
inline constexpr Command<> StopCapture{1};
inline constexpr Command<std::uint32_t, std::uint32_t> PropertyWrite{2};
inline constexpr Command<std::uint32_t, Answer<std::uint32_t>> PropertyRead{3};
inline constexpr Command<std::uint64_t, std::int32_t, std::int32_t, std::int32_t> AccelerateSet{4};
inline constexpr Command<sZephRings, std::uint32_t> ZephRingBufferSet{5};
inline constexpr Command<> ZephRingBufferReset{6};

} // namespace motion_command

class CMotionCaptureBase : public CFilter, public AlwaysOnBus {
  public:
    static inline CMotionCaptureBase* pInstance = nullptr;

    int StartCapture() { return motion_command::StartCapture.send(*this, {true}); }
    int StopCapture() { return motion_command::StopCapture.send(*this, {true}); }
    virtual int PropertyWrite(std::uint32_t id, std::uint32_t value) {
        return motion_command::PropertyWrite.send(*this, {true}, id, value);
    }
    int PropertyRead(std::uint32_t id, std::uint32_t* value) {
        return motion_command::PropertyRead.send(*this, {true}, id, value);
    }
    int AccelerateSet(std::uint64_t time, std::int32_t x, std::int32_t y, std::int32_t z) {
        return motion_command::AccelerateSet.send(*this, {true}, time, x, y, z);
    }
    /// In place of the link's earlier rings. -1: they can't be, and there is no such link now.
    int ZephRingBufferSet(const sZephRings& rings, std::uint32_t endPointId) {
        return motion_command::ZephRingBufferSet.send(*this, {true}, rings, endPointId);
    }
    /// Ends all links, and one capture.
    int ZephRingBufferReset() { return motion_command::ZephRingBufferReset.send(*this, {true}); }
    /// The interrupt with which the always-on processor announces messages.
    std::uint32_t GetZephIspInt() const { return 103; }

    // --- requests. They wait for the answer on the caller's task, which can't be the filter's own,
    // and give the always-on processor's status, or -1. ---
    virtual int QuentiReportSubscribe() { return 0; }
    virtual int QuentiReportUnsubscribe() { return 0; }
    virtual int QuentiDetectionModeSubscribe() { return 0; }
    virtual int QuentiDetectionModeUnsubscribe() { return 0; }
    virtual int SetMotionDataRate(std::uint32_t* /*rate*/) { return 0; }
    virtual int GetMotionDataRate(std::uint32_t* /*rate*/) { return 0; }
    /// Passes on a projector's signal to the proximity service. Nobody answers.
    virtual int SendTarsaSignalToQuenti(std::uint32_t /*id*/, std::uint32_t /*signal*/,
                                        std::uint32_t /*value*/) {
        return 0;
    }

  protected:
    CMotionCaptureBase(const char* name, CObject* parent, int priority, std::size_t outputs)
        : CFilter(name, parent, priority, 1, outputs, 1) {
        PELLUM_CHECK(ASSERT, NULL == pInstance);
        pInstance = this;
    }
    ~CMotionCaptureBase() override { pInstance = nullptr; }
};
