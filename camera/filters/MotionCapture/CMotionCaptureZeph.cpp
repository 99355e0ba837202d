/*
 * Serves the links to the always-on processor and hands motion on to the history and the output
 * pipes. A link's signal wakes SignalProcessor, which reads that link; Output gives a record to
 * CMotionService first, and to the pipes while at least one capture is counted. Replayed records
 * come in through BufferProcessor. Commands arrive in CmdProcessor by opcode and change the
 * filter's state on its own task, while properties that need an answer run on the caller's. A
 * timer watches the motion link and has to be started again after it expires.
 */
#include "camera/filters/MotionCapture/CMotionCaptureZeph.h"

#include "camera/bases/post.h"
#include "camera/common/SysUtil.h"
#include "camera/common/TaskSignals.h"
#include "camera/common/services/CMotionService.h"
#include "camera/common/services/MotionGaps.h"
#include "pellum/buffers/CBuffer.h"
#include "pellum/buffers/CBufferPool.h"
#include "pellum/objects/CLogger.h"
#include "pellum/tasks/CTimerPool.h"

namespace hub = zeph::link;

namespace {

constexpr std::size_t stack_size = 4096;
constexpr std::uint32_t patience = 3000; ///< ms without motion
enum : std::uint32_t { log_posts = 8 };

} // namespace

// --- life ----------------------------------------------------------------------------------------

CMotionCaptureZeph::CMotionCaptureZeph(const char* name, CObject* parent, int priority,
                                       std::size_t outputs, bool writerInit)
    : CMotionCaptureBase(name, parent, priority, outputs),
      serialPortSignal_{acquire_task_signal("serialPortSignal[i] != (SEMA)0"),
                        acquire_task_signal("serialPortSignal[i] != (SEMA)0"),
                        acquire_task_signal("serialPortSignal[i] != (SEMA)0")},
      serialPortPoolTimeOut_(acquire_task_signal("serialPortPoolTimeOut != (SEMA)0")),
      serialPollTimer_(CTimerPool::Instance()->Acquire()),
      links_{{{this, serialPortSignal_[0], writerInit},
              {this, serialPortSignal_[1], writerInit},
              {this, serialPortSignal_[2], writerInit}}},
      failedSendReport_(outputs, "failedSendReport != 0") {
    PELLUM_CHECK_TEXT(ASSERT, "serialPollTimer != NULL", serialPollTimer_ != nullptr);
    const SEMA signals[] = {serialPortSignal_[0], serialPortSignal_[1], serialPortSignal_[2],
                            serialPortPoolTimeOut_};
    MotionGaps::instance.captures = &startReceiving_;
    Spawn(stack_size, std::size(signals), signals, true);
    Setup();
    PELLUM_MESSAGE(debugLevel_, "%s: Created! (%p)", NameGet(), static_cast<void*>(this));
}

CMotionCaptureZeph::~CMotionCaptureZeph() {
    // Cleared first, so that nobody reads the count of captures through a pointer into an object
    // that is going away.
    MotionGaps::instance.captures = nullptr;
    // The command stops the timer and resets the links. It has to come before the timer's return,
    // or the pool could hand out a timer that is still running.
    ZephRingBufferReset();
    CTimerPool::Instance()->Return(serialPollTimer_);
}

int CMotionCaptureZeph::Info() const {
    const PellumPrinter print = Outputter();
    CFilter::Info();
    print("  Receiving = %u, frames = %u, skipped = %u, errors = %u\n", startReceiving_,
          receivedFrames_, frameSkipped_, packetErrStat_);
    print("  Interval = %u to %u us, %u in a heap\n", minInterval_, maxInterval_,
          detectContinousFrame_);
    const auto& [missed, notStarted, withoutFilter, _] = MotionGaps::instance;
    print("  Missed by a lens: %u times, before a start %u, without a filter %u\n", missed,
          notStarted, withoutFilter);
    for (const auto& link : links_)
        link.Info();
    return 0;
}

// --- commands ------------------------------------------------------------------------------------

int CMotionCaptureZeph::CmdProcessor(std::size_t opcode, std::size_t size, std::size_t,
                                     void* arguments) {
    using It = CMotionCaptureZeph;
    static constexpr camera::Handlers<7> handlers{
        motion_command::StartCapture.on<&It::CmdStartCapture>(),
        motion_command::StopCapture.on<&It::CmdStopCapture>(),
        motion_command::PropertyWrite.on<&It::CmdPropertyWrite>(),
        motion_command::PropertyRead.on<&It::CmdPropertyRead>(),
        motion_command::AccelerateSet.on<&It::CmdAccelerateSet>(),
        motion_command::ZephRingBufferSet.on<&It::CmdZephRingBufferSet>(),
        motion_command::ZephRingBufferReset.on<&It::CmdZephRingBufferReset>()};
    // An unknown opcode finds no handler and is refused through CmdRefuse; the return value is 0
    // either way.
    if (const auto handler = handlers[opcode])
        handler(static_cast<CIOObject*>(this), opcode, size, arguments);
    else
        CLogger::Print("Got an unknown Command\n"), CmdRefuse();
    return 0;
}

void CMotionCaptureZeph::CmdStartCapture(const camera::NowHead&) {
    // A start clears the figures even when another capture is running, so they tell of the time
    // since the latest start.
    packetErrStat_ = frameSkipped_ = detectContinousFrame_ = maxInterval_ = 0;
    minInterval_ = noInterval;
    std::fill_n(failedSendReport_.get(), outputPipe_.size(), 0);
    // A count and not a flag: two starts need two stops.
    ++startReceiving_;
    PELLUM_MESSAGE(debugLevel_, "Motion Capture Start Receiving %d\n", startReceiving_);
}

void CMotionCaptureZeph::CmdStopCapture(const camera::NowHead&) {
    // A stop without a start must not take the count below 0, where an unsigned number would wrap
    // and look like a running capture. The reset of the links comes here too, whether or not
    // anything was started.
    if (startReceiving_ != 0)
        --startReceiving_;
    else
        PELLUM_MESSAGE(debugLevel_, "Stop Receiving %d @ %llu\n", startReceiving_,
                       0ull + IspCounterMicrosecondsGet());
}

void CMotionCaptureZeph::CmdAccelerateSet(const camera::NowHead&, std::uint64_t time,
                                          std::int32_t x, std::int32_t y, std::int32_t z) {
    // Values come in 16.16 fixed point: 65536 is 1.0 and -32768 is -0.5.
    const auto real = [](std::int32_t value) { return static_cast<float>(value) / 65536; };
    acceleration_ = {real(x), real(y), real(z)};
    CLogger::Print("ts %f x %f y %f z %f\n", static_cast<double>(time), acceleration_.x,
                   acceleration_.y, acceleration_.z);
}

void CMotionCaptureZeph::CmdZephRingBufferSet(const camera::NowHead&, sZephRings rings,
                                              std::uint32_t endPointId) {
    PELLUM_MESSAGE(debugLevel_, "Configure endPointId %d @ %llu\n", endPointId,
                   0ull + IspCounterMicrosecondsGet());
    // The range is checked first because the index is used right after it.
    if (endPointId >= links_.size() || links_[endPointId].Set(rings) != 0) {
        PELLUM_ERROR(debugLevel_, "%s: endpoint %u can't be, or isn't prepared", NameGet(),
                     endPointId);
        return CmdRefuse();
    }
    endpointsReady_ = true;
    if (endPointId != hub::motion) return;
    // A number from the old rings says nothing about the new ones, so the sequence begins afresh.
    hasSequence_ = false;
    WatchdogStart();
}

/// The locks of the links keep other tasks' messages whole.
void CMotionCaptureZeph::CmdZephRingBufferReset(const camera::NowHead& head) {
    // Takes back one capture, not all: after two starts the count is still 1.
    CmdStopCapture(head);
    // The watchdog goes before the links. An expiry that is already signalled then finds the
    // motion link closed and does nothing.
    pellum::port::stop_timer(serialPollTimer_);
    for (auto& link : links_)
        link.Reset();
    PELLUM_MESSAGE(debugLevel_, "All endpoints deleted @ %llu\n",
                   0ull + IspCounterMicrosecondsGet());
}

void CMotionCaptureZeph::WatchdogStart() {
    // Stopping first gives the full 3000 ms from now, whatever was left of the earlier wait.
    pellum::port::stop_timer(serialPollTimer_);
    pellum::port::start_timer(serialPollTimer_, patience, 0, serialPortPoolTimeOut_);
}

// --- properties ----------------------------------------------------------------------------------

namespace {

enum : std::uint32_t {
    // The ids run on from here, up to 0x090B for rate_get, so an entry put in between would shift
    // the ones after it.
    log_flag = 0x0901,
    pack_type,
    loop_back,
    notify_projector,
    read_companion, ///< from here on they need an answer, so the caller's task does them
    write_companion,
    subscribe_report,
    subscribe_detection,
    try_companion,
    rate_set,
    rate_get,
};
constexpr std::uint8_t companion = 0x33;
// Writes go to this register; a read takes the register from the property's value instead.
constexpr std::uint16_t companion_control = 136;

} // namespace

// The filter's own task can't wait for an answer, so requests that have one are made right here.
// Other ids are sent to that task and come out in CmdPropertyWrite.
int CMotionCaptureZeph::PropertyWrite(std::uint32_t id, std::uint32_t value) {
    const auto read = [&] {
        std::uint8_t byte = 0;
        const int rc =
            SendI2CReadMsgToZeph(0, 0, companion, static_cast<std::uint16_t>(value), 1, &byte);
        CLogger::Print("SendI2CReadMsgToZeph() return = %d, readData = %d\n", rc, byte);
        return rc;
    };
    const auto write = [&] {
        // Just the low eight bits go out: 0x1FF is written as 0xFF.
        const auto byte = static_cast<std::uint8_t>(value);
        const int rc = SendI2CWriteMsgToZeph(0, 0, companion, companion_control, 1, &byte);
        CLogger::Print("SendI2CWriteMsgToZeph() return = %d, writeData = %d\n", rc, byte);
        return rc;
    };
    // 1 subscribes and any other value ends the subscription, with codes 0 and 1 for reports and 2
    // and 3 for the detection mode.
    const auto subscribe = [&](const char* what, int on, int off) {
        const int rc = SendTarsaCmdToZeph(static_cast<std::uint16_t>(value == 1 ? on : off));
        CLogger::Print("Zeph %s quenti %s. ret %x\n", value == 1 ? "sub." : "unsub.", what, rc);
        return rc;
    };
    int rc;
    switch (id) {
    case read_companion:
        return read();
    case write_companion:
        return write();
    case subscribe_report:
        return subscribe("report", 0, 1);
    case subscribe_detection:
        return subscribe("detection mode", 2, 3);
    case try_companion:
        // Both run, with the same value first as the register and then as the byte. The read's
        // status is just printed, and the write's is the answer.
        return read(), write();
    case rate_set:
        rc = SetMotionDataRate(&value);
        CLogger::Print("SetMotionDataRate() return = %d, writeData = %d\n", rc, value);
        return rc;
    case rate_get:
        // The rate lands in this function's copy of the value, so it shows in the log and not in a
        // variable of the caller.
        rc = GetMotionDataRate(&value);
        CLogger::Print("GetMotionDataRate() return = %d, readData = %d\n", rc, value);
        return rc;
    default:
        return CMotionCaptureBase::PropertyWrite(id, value);
    }
}

void CMotionCaptureZeph::CmdPropertyWrite(const camera::NowHead&, std::uint32_t id,
                                          std::uint32_t value) {
    if (id == log_flag) logFlag_ = value;
    if (id == pack_type) mcOutPackType_ = value;
    if (id == loop_back) loopBackTest_ = value != 0;
    if (id != notify_projector) return;
    // The low byte is the id and the next one the signal: 0x0203 gives id 3 and signal 2. No
    // answer is waited for, so the filter's own task may do this.
    const int rc = SendTarsaSignalToQuenti(value & 0xFF, value >> 8 & 0xFF, 0);
    CLogger::Print("SendTarsaMsgToZeph(%d) return = %d\n", value, rc);
}

void CMotionCaptureZeph::CmdPropertyRead(const camera::NowHead&, std::uint32_t id,
                                         std::uint32_t& value) {
    // An id that isn't among these leaves the value as it came.
    if (id == log_flag) value = logFlag_;
    if (id == pack_type) value = mcOutPackType_;
    if (id == loop_back) value = loopBackTest_;
}

// --- what comes in beside the links --------------------------------------------------------------

int CMotionCaptureZeph::SignalProcessor(SEMA semaphore) {
    if (semaphore == serialPortPoolTimeOut_) {
        // Without an open link the timer isn't started again, so the watchdog rests until new
        // rings are set.
        if (!links_[hub::motion].IsOpen()) return 0;
        // Silence counts as a packet error, and Output puts that count into the records it posts.
        ++packetErrStat_;
        PELLUM_WARNING(debugLevel_, "MC: No Motion for 3 seconds : (%d %d)\n", receivedFrames_,
                       startReceiving_);
        WatchdogStart();
        // Looks at the link although it hasn't signalled.
        Read(hub::motion);
        return 0;
    }
    // The signals stand in the same order as the links that were given them, so one index serves
    // both.
    for (const Index index : {hub::motion, hub::control, hub::tarsa})
        if (semaphore == serialPortSignal_[index]) Read(index);
    return 0;
}

/// Somebody replays motion: a processed record goes the way of the always-on processor's, a raw one
/// goes there.
void CMotionCaptureZeph::BufferProcessor(std::size_t, std::size_t count, CBuffer** buffers,
                                         std::size_t, void*) {
    PELLUM_CHECK_TEXT(ASSERT, "buffers == 1", count == 1);
    CBuffer* const buffer = buffers[0];
    if (buffer == nullptr) return;
    // A buffer too short for a record is released unread, since loading from it would run past its
    // end.
    if (buffer->Size() >= sizeof(sMotionDataMeta)) {
        auto record = camera::load<sMotionDataMeta>(buffer->DataPointer());
        if (record.kind != MOTION_DATA_PROCESSED)
            links_[hub::motion].Write([&] { return Bytes(record.RawSample()); });
        else
            Replay(record);
    }
    buffer->Release();
}

/// The history takes later records only. One that it has already comes from a picture that the host
/// processes again; one from before it begins an older recording. Beside a stream the history and
/// the stabilisers are the stream's, and the picture does without.
void CMotionCaptureZeph::Replay(const sMotionDataMeta& record) {
    if (startReceiving_ != 0) return;
    CMotionService* const service = CMotionService::instance;
    // With 5000 forwarded last, a record of 6000 goes straight to Output. One of 3000 is looked
    // up: success with lower equal to upper means that the history has that very time, and the
    // record is dropped. Otherwise the history is reset and this record begins it.
    if (record.ispTimeStamp <= lastForwarded_ && service != nullptr) {
        std::uint64_t lower, upper;
        bool predict = false;
        if (service->GetIndexByTs(record.ispTimeStamp, lower, upper, predict) == 0 &&
            lower == upper)
            return;
        service->Reset();
    }
    Output(record);
}

void CMotionCaptureZeph::Output(const sMotionDataMeta& record) {
    // Set also when nobody captures, because Replay compares against it.
    lastForwarded_ = record.ispTimeStamp;
    // The history comes before the check for captures, so it gets records without any, and before
    // the buffer is fetched, so a lack of buffers leaves no gap in it.
    if (CMotionService* const service = CMotionService::instance) service->AddMotionData(&record);
    if (startReceiving_ == 0) return;
    CBufferPool* const pool = buffPool_[CMOTIONCAPTURE_POOL_FRAME];
    CBuffer* const buffer = pool != nullptr ? pool->Get(0) : nullptr;
    // A missing pool and a pool without a free buffer are treated alike: the record counts as
    // failed on each pin.
    bool failed = buffer == nullptr;
    if (failed) {
        PELLUM_ERROR(debugLevel_, "outBuffer is NULL %p", static_cast<void*>(pool));
        for (std::size_t pin = 0; pin < outputPipe_.size(); ++pin)
            ++failedSendReport_[pin];
    } else {
        auto& copy = *static_cast<sMotionDataMeta*>(buffer->DataPointer());
        copy = record;
        copy.packetErrors = packetErrStat_;
        buffer->PayloadSet(buffer->Size());
        // Has to follow the last write to the copy and precede the posts, so that a reader that
        // goes past the processor's cache finds the whole record.
        buffer->WriteBack();
        if (logFlag_ & log_posts && lastSequence_ % 16 == 0)
            CLogger::Print("%s: %s Sending out the pool %i type %u\n", NameGet(), "Output", 0,
                           record.kind);
        for (std::size_t pin = 0; pin < outputPipe_.size(); ++pin) {
            // A pipe that can't take the buffer doesn't keep it from the ones after it.
            if (camera::post_buffers(outputPipe_[pin], deliveredMessages_, {buffer})) continue;
            PELLUM_WARNING(debugLevel_, "%s: %s Failed to send packet to pipe %zu", NameGet(),
                           "Output", pin);
            ++failedSendReport_[pin];
            failed = true;
        }
        // Gives up the reference from Get, on failure too; without this the pool would run empty.
        buffer->Release();
    }
    if (!failed) return;
    // One failure prints the counts of all pins, also of those that took the buffer.
    for (std::size_t pin = 0; pin < outputPipe_.size(); ++pin)
        PELLUM_WARNING(debugLevel_, "%s: %s failedSend[%zu]: %u", NameGet(), "Output", pin,
                       failedSendReport_[pin]);
}
