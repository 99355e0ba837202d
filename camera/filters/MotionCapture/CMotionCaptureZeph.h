/*
 * Keeps one endpoint for each link to the hub and one slot for each kind of request, and sorts
 * what comes in between the two. Read drains a link and hands its packets to the handler of that
 * link. Answers leave the handlers through Answered under the Kind of their request, so a slot is
 * found by kind and not by link. The receiving methods change the counters and the sequence state
 * without a lock, so they must stay on one task; the answer fields of an Exchange need answers_.
 */
#pragma once
// The camera's end of the links to the always-on processor. Its task reads them: motion goes to the
// motion service and, while anybody captures, to the outputs; answers go to those who wait for one.

#include "camera/common/HeapArray.h"
#include "camera/common/PooledSemaphore.h"
#include "camera/filters/MotionCapture/CMotionCaptureBase.h"
#include "camera/filters/MotionCapture/LinkEndpoint.h"
#include "camera/filters/MotionCapture/packets.h"

#include <array>
#include <atomic>

class CMotionCaptureZeph final : public CMotionCaptureBase {
  public:
    /// With `writerInit` the camera prepares the rings that it writes.
    CMotionCaptureZeph(const char* name, CObject* parent, int priority, std::size_t outputs,
                       bool writerInit);
    ~CMotionCaptureZeph() override;

    int PropertyWrite(std::uint32_t id, std::uint32_t value) override;

    int SendI2CReadMsgToZeph(std::uint32_t selector, std::uint8_t secondSelector,
                             std::uint8_t device, std::uint16_t reg, std::uint8_t count,
                             std::uint8_t* data) override;
    int SendI2CWriteMsgToZeph(std::uint32_t selector, std::uint8_t secondSelector,
                              std::uint8_t device, std::uint16_t reg, std::uint8_t count,
                              const std::uint8_t* data) override;
    // The even numbers subscribe and the odd ones unsubscribe; 0 and 1 concern the report, 2 and 3
    // the detection mode.
    int QuentiReportSubscribe() override { return SendTarsaCmdToZeph(0); }
    int QuentiReportUnsubscribe() override { return SendTarsaCmdToZeph(1); }
    int QuentiDetectionModeSubscribe() override { return SendTarsaCmdToZeph(2); }
    int QuentiDetectionModeUnsubscribe() override { return SendTarsaCmdToZeph(3); }
    int SetMotionDataRate(std::uint32_t* rate) override;
    int GetMotionDataRate(std::uint32_t* rate) override;
    int SendTarsaSignalToQuenti(std::uint32_t id, std::uint32_t signal,
                                std::uint32_t value) override;

    using CObject::Info;
    int Info() const override;

  private:
    using Index = zeph::link::Index;
    using Packet = camera::always_on::Packet;
    using Message = camera::always_on::Message;
    using Bytes = std::span<const std::byte>;

    /// A kind of request, of which one at a time is under way.
    struct Exchange {
        // One for each kind, so that a slow request holds up its own kind and not the others.
        PooledMutex turn;
        PooledSignal answered;
        // Under answers_.
        bool awaited = false;
        std::uint16_t sequence = 0;
        std::uint32_t status = 0;
        std::size_t length = 0;
        // Needs a copy of the answer, because a Packet merely views the buffer in Read, which the
        // next message overwrites.
        std::array<std::byte, 128> data{};
    };
    // KIND_TOT must stay last: it sizes both requests and exchanges_, so a new kind needs an entry
    // in requests too. The answers to all four subscription commands share the kind projector.
    enum Kind : std::size_t { set_rate, get_rate, i2c_read, i2c_write, projector, KIND_TOT };
    struct Request;
    static const Request requests[KIND_TOT];

    int CmdProcessor(std::size_t opcode, std::size_t size, std::size_t replyCapacity,
                     void* arguments) override;
    int SignalProcessor(SEMA semaphore) override;
    void BufferProcessor(std::size_t pin, std::size_t count, CBuffer** buffers, std::size_t size,
                         void* extra) override;

    void CmdStartCapture(const camera::NowHead&);
    void CmdStopCapture(const camera::NowHead&);
    void CmdPropertyWrite(const camera::NowHead&, std::uint32_t id, std::uint32_t value);
    void CmdPropertyRead(const camera::NowHead&, std::uint32_t id, std::uint32_t& value);
    void CmdAccelerateSet(const camera::NowHead&, std::uint64_t time, std::int32_t x,
                          std::int32_t y, std::int32_t z);
    void CmdZephRingBufferSet(const camera::NowHead&, sZephRings rings, std::uint32_t endPointId);
    void CmdZephRingBufferReset(const camera::NowHead&);

    // --- requests, on other tasks ---
    int Ask(Kind kind, Message& message, std::span<std::byte> answer = {});
    void LateAnswerPrint(const Request& request) const;
    int SendTarsaCmdToZeph(std::uint16_t command);
    Message I2CMessage(std::uint16_t type, std::uint32_t selector, std::uint8_t secondSelector,
                       std::uint8_t device, std::uint16_t reg, std::uint8_t count) const;

    // --- what comes in ---
    void Read(Index link);
    void Damaged(const char* what);
    // The caller has made sure that the payload holds the status word; without it Packet::data()
    // would cut behind the end.
    void Answered(Kind kind, const Packet& packet);
    void Echo(Index link, Bytes ping);
    void MotionPacket(const Packet& packet, std::uint64_t now);
    void SampleTimeCheck(const Packet& packet, std::uint64_t now);
    void LossPrint(const Packet& packet) const;
    void SamplePrint(const sMotionDataMeta& record) const;
    void ControlPacket(const Packet& packet);
    void ProjectorPacket(const Packet& packet);
    // With `answersSubscription` the payload must be exactly one state and its type is replaced; a
    // report may be longer and brings its own type.
    void QuentiStateTake(Bytes payload, bool answersSubscription);
    void Replay(const sMotionDataMeta& record);
    void Output(const sMotionDataMeta& record);
    void WatchdogStart();

    // Declared before links_, whose endpoints each take a semaphore when they are constructed;
    // members are constructed in the order of declaration.
    SEMA serialPortSignal_[zeph::link::count];
    const SEMA serialPortPoolTimeOut_;
    pellum::port::Timer* const serialPollTimer_;
    std::array<camera::always_on::LinkEndpoint, zeph::link::count> links_;
    PooledMutex answers_;
    Exchange exchanges_[KIND_TOT];
    /// Numbers requests, and messages that nobody answers, on each link; under the link's lock.
    std::uint16_t sequences_[zeph::link::count] = {};
    std::uint16_t notificationSequence_ = 0;

    // --- motion ---
    std::atomic<bool> endpointsReady_ = false; ///< there has been a link
    // A count and not a flag. At 0 processed records still go to Output unless the environment is
    // reprocessing, while raw ones are dropped.
    std::uint32_t startReceiving_ = 0;         ///< captures under way
    // The first message of each round of Read is left out, so three messages in one round add 2.
    std::uint32_t detectContinousFrame_ = 0;   ///< packets that came in a heap
    // packetErrStat_ mixes damaged packets of all links with unknown, lost and badly timed motion
    // packets, and restarts at the first sample; frameSkipped_ has the gaps in the sequence alone.
    std::uint32_t receivedFrames_ = 0, packetErrStat_ = 0, frameSkipped_ = 0;
    std::uint64_t lastTsOfInputMotion_ = 0;
    // The minimum starts at 1048576 µs, about a second, so that the first ordinary interval
    // replaces it.
    std::uint32_t maxInterval_ = 0, minInterval_ = noInterval; ///< µs
    std::uint16_t lastSequence_ = 0;
    // False until the first sample, which has no predecessor to be compared with.
    bool hasSequence_ = false;
    _sQuaternion attitude_ = {}, previousAttitude_ = {};
    std::uint64_t lastForwarded_ = 0;
    HeapArray<std::uint32_t> failedSendReport_; ///< by output
    static constexpr std::uint32_t noInterval = 1 << 20;

    // --- the proximity service ---
    bool reportSubscribed_ = false, detectionModeSubscribed_ = false;
    bool hasProjectorSequence_ = false;
    std::uint16_t projectorSequence_ = 0;

    // --- what hosts set ---
    std::uint32_t logFlag_ = 0;
    // Looked up for every sample, so a change holds from the next one on.
    std::uint32_t mcOutPackType_ = MOTION_DATA_PROCESSED; ///< 0: raw records
    bool loopBackTest_ = false;
    _sVector3d acceleration_ = {}; ///< g
};
