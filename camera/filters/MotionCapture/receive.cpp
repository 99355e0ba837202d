// What the always-on processor says. All that it says may be wrong: then it is logged and dropped.

#include "camera/common/SysUtil.h"
#include "camera/common/services/CMotionService.h"
#include "camera/filters/MotionCapture/CMotionCaptureZeph.h"
#include "pellum/link/CEnvironment.h"
#include "pellum/objects/CLogger.h"

namespace hub = zeph::link;

namespace {

// Counts as "already subscribed" just for the two subscribing commands; for the others it is a
// failure like any other.
constexpr std::uint32_t already_subscribed = OSPRY_ERR_GENERAL;
constexpr std::uint16_t in_pocket = 0x10;
// A bit of logFlag_: 2 and 3 print samples, 1 does not.
enum : std::uint32_t { log_samples = 2 };

} // namespace

// Empties the ring, since one signal may stand for several messages. Each packet views `room`, so
// its handler must be done with it before the next turn of the loop.
void CMotionCaptureZeph::Read(Index index) {
    using namespace camera::always_on;
    std::byte room[longest_packet];
    // Taken once for the whole round. Further samples of a heap therefore have an interval of 0 to
    // the one before, which SampleTimeCheck counts as slipping.
    const std::uint64_t now = IspTimeCodeGet();
    bool umbel = false, isFirst = true;
    while (const auto bytes = links_[index].Read(room, umbel)) {
        if (index == hub::motion) {
            if (++receivedFrames_ % 16 == 0)
                PELLUM_MESSAGE(debugLevel_, "%s : Received %u frames\n", NameGet(),
                               receivedFrames_);
            if (!std::exchange(isFirst, false)) ++detectContinousFrame_;
            if (detectContinousFrame_ != 0)
                PELLUM_MESSAGE(
                    debugLevel_,
                    "%s : Received more than one frame in one interrupt occured %d times\n",
                    NameGet(), detectContinousFrame_);
            // Goes back before it is unpacked, so damaged messages return too. The result is
            // ignored: if the ring is full, the echo is lost.
            if (loopBackTest_) links_[index].Write([&] { return *bytes; });
        }
        // The older format is recognised on the motion link alone; elsewhere the ring's version
        // makes no difference.
        const bool old = umbel && index == hub::motion;
        const auto packet = old ? unpack_umbel(*bytes) : unpack(*bytes);
        // Pings are picked out before the links part, because the handlers would report them as
        // unknown. They take no part in the checks of sequences.
        if (!packet)
            Damaged("packet");
        else if (packet->type == hub::ping)
            Echo(index, *bytes);
        else if (index == hub::motion)
            MotionPacket(*packet, now);
        else if (index == hub::control)
            ControlPacket(*packet);
        else
            ProjectorPacket(*packet);
    }
}

void CMotionCaptureZeph::Damaged(const char* what) {
    ++packetErrStat_;
    PELLUM_ERROR(debugLevel_, "Got a bad %s here\n", what);
}

// `ping` is the whole message with its headers. It comes from a room of longest_packet bytes, so
// it fits into `answer`.
void CMotionCaptureZeph::Echo(Index index, Bytes ping) {
    using namespace camera::always_on;
    PELLUM_WARNING(debugLevel_, "Zeph Ping Cmd for Loopback, Expected only for Zeph Testing");
    // unpack has checked this already, but unpack_umbel does so for rate answers alone.
    if (ping.size() < headers_size) return;
    std::byte answer[longest_packet];
    std::ranges::copy(ping, answer);
    auto header = camera::load<ZephSubPacketHeader>(answer + sizeof(ZephTlPacketHeader));
    header.type = hub::ping_answer;
    // Of the old subtype the low four bits stay; the rest is cleared first, so that the bits of
    // the ping's kind don't mix with those of a response.
    header.subtype = static_cast<std::uint8_t>(
        (header.subtype & 0xF) | OSPRYReportHeader::subtype_of(ZephPacketKind::response));
    header.timestamp = IspCounterMicrosecondsGet();
    std::memcpy(answer + sizeof(ZephTlPacketHeader), &header, sizeof(header));
    // Length, payload and number stay those of the ping, so the sender can match the two.
    links_[index].Write([&] { return Bytes(answer, ping.size()); });
}

// --- motion --------------------------------------------------------------------------------------

void CMotionCaptureZeph::MotionPacket(const Packet& packet, std::uint64_t now) {
    using namespace camera::always_on;
    // Answers about the rate come on the motion link, between the samples, and must not reach the
    // sequence check.
    if (packet.type == rate_was_set || packet.type == rate_is) {
        if (packet.payload.size() < sizeof(std::uint32_t)) return Damaged("answer");
        // A status other than 0 ends here, so for rates Answered sees successes alone; the other
        // two links pass failures on as well.
        if (packet.word(0) == 0) Answered(packet.type == rate_is ? get_rate : set_rate, packet);
        return;
    }
    if (packet.type != hub::motion_sample) {
        ++packetErrStat_;
        PELLUM_ERROR(debugLevel_, "Got an unknown Motion packet here type: %d\n", packet.type);
        return;
    }
    // Read once, so that the record and the steps below agree on its form.
    const bool raw = mcOutPackType_ == MOTION_DATA_RAW;
    auto record = motion_record(packet.payload, raw);
    if (!record) return Damaged("motion sample");
    record->ispTimeStamp = now;
    // Done before SampleTimeCheck, so when a loss is printed, "Current" is the sample after the
    // gap and "Previous" the one before it. Raw samples leave both as they are.
    if (!raw) previousAttitude_ = std::exchange(attitude_, record->attitude);
    if (logFlag_ & log_samples && !raw) SamplePrint(*record);
    SampleTimeCheck(packet, now);
    // While only pictures from the host are processed, the history is theirs.
    if (startReceiving_ != 0 || (!raw && !CEnvironment::instance->reprocessMode)) Output(*record);
    // Reached by usable samples alone: answers, unknown packets and damaged samples don't get
    // here.
    WatchdogStart();
    // Must follow SampleTimeCheck, which needs the time of the sample before.
    lastTsOfInputMotion_ = now;
}

/// Counts samples that are lost, late or in a heap. They are used all the same.
void CMotionCaptureZeph::SampleTimeCheck(const Packet& packet, std::uint64_t now) {
    // In µs, both still allowed: 5000 passes, while 2000 and 10000 are reported.
    constexpr std::uint32_t shortest = 2001, longest = 9999;
    // Lets the number wrap at the width that the hub uses: after 255 an older hub is expected to
    // send 0, a newer one 256.
    const std::uint16_t mask = packet.umbel ? 0xFF : 0xFFFF;
    const auto expected = static_cast<std::uint16_t>((lastSequence_ + 1) & mask);
    if (!hasSequence_) {
        // Errors from before the first sample are forgotten, so the count describes the running
        // stream.
        packetErrStat_ = 0;
    } else if (packet.sequence != expected) {
        // One for each gap, however wide: 10 after 7 adds 1, and so does a repeated number. The
        // interval across a gap is not measured, so the extremes come from consecutive samples.
        ++packetErrStat_;
        ++frameSkipped_;
        LossPrint(packet);
    } else {
        // Time codes become µs. The limit keeps a very long pause from wrapping into a short
        // interval.
        const auto interval = static_cast<std::uint32_t>(std::min<std::uint64_t>(
            (now - lastTsOfInputMotion_) / (ISP_TIME_CODES_PER_MS / 1000), UINT32_MAX));
        maxInterval_ = std::max(maxInterval_, interval);
        minInterval_ = std::min(minInterval_, interval);
        if (interval < shortest || interval > longest) {
            ++packetErrStat_;
            PELLUM_WARNING(debugLevel_, "MC: Slipping (%d) int is (%f) ms\n", packetErrStat_,
                           interval / 1000.0);
        }
    }
    hasSequence_ = true;
    // Taken over after a gap too, so that counting goes on from the new number and a loss is
    // reported once.
    lastSequence_ = packet.sequence;
    // The summary below comes with every sixteenth number, and is left out if just that sample was
    // lost.
    if (lastSequence_ % 16 != 0) return;
    // The maximum doesn't fall here, so a single long interval shows up in the later summaries as
    // well.
    if (maxInterval_ > 10'000)
        PELLUM_MESSAGE(debugLevel_,
                       "%s : maxInterval (%f microsecond) is bigger than 10 *1000 microsecond\n",
                       NameGet(), 1.0 * maxInterval_);
    if (frameSkipped_ != 0)
        PELLUM_MESSAGE(debugLevel_, "%s : Accumulated frame skipped happened %u times\n", NameGet(),
                       frameSkipped_);
    if (startReceiving_ == 0)
        PELLUM_MESSAGE(debugLevel_, "%s : streaming not started yet\n", NameGet());
}

/// All that may tell where a sample has got lost.
void CMotionCaptureZeph::LossPrint(const Packet& packet) const {
    // lastSequence_ is still the number before the gap, so this must be called before the new one
    // is stored.
    PELLUM_ERROR(debugLevel_, "MC: Drop Frame : (%d  %d)\n", packet.sequence, lastSequence_);
    CLogger::Print("Lost one sample here\n");
    Info();
    const auto print = [](const char* line, const _sQuaternion& it) {
        CLogger::Print(line, it.x, it.y, it.z, it.w);
    };
    print("Current: Attitude   ( %8.8f %8.8f %8.8f %8.8f )\n", attitude_);
    print("Previous: Attitude   ( %8.8f %8.8f %8.8f %8.8f )\n", previousAttitude_);
    CLogger::Print("End of CMotionCaptureZeph debug! \n\n\n");
}

// For processed records: in a raw one these fields are zero.
void CMotionCaptureZeph::SamplePrint(const sMotionDataMeta& record) const {
    // The members are bound in the order of their declaration, w first, but printed with w last.
    const auto& [w, x, y, z] = record.attitude;
    CLogger::Print("Attitude   ( %8.8f %8.8f %8.8f %8.8f )\n", x, y, z, w);
    CLogger::Print("Gravity    ( %8.8f %8.8f %8.8f       )\n", record.gravity.x, record.gravity.y,
                   record.gravity.z);
    CLogger::Print("Rotaion is %f, %f, %f\n", record.rotation.x, record.rotation.y,
                   record.rotation.z);

    // The two readings of a pair belong to one moment: first the hub's clock in µs, then the
    // camera's in time codes.
    const std::optional pair = CEnvironment::instance->clockPairs.Latest();
    if (!pair) {
        CLogger::Print("No Clock Sync Info between ISP and Zeph yet\n");
        return;
    }
    const double frequency = IspTimestampFrequency();
    // The sample may be older than the pair.
    const auto since = static_cast<std::int64_t>(record.zephTime - pair->first);
    // Carries the sample's time over to the camera's clock: the pair's moment in seconds plus the
    // distance from it.
    const double taken = static_cast<double>(pair->second) / frequency + since / 1e6,
                 now = static_cast<double>(record.ispTimeStamp) / frequency;
    CLogger::Print("Sample Time in Zeph Clock %f sec, in ISP Clock %f sec, now %f, "
                   "Delay by ISP %f ms\n",
                   static_cast<double>(record.zephTime) / 1e6, taken, now, (now - taken) * 1000);
}

// --- answers and the proximity service -----------------------------------------------------------

void CMotionCaptureZeph::ControlPacket(const Packet& packet) {
    constexpr std::uint16_t was_read = hub::i2c_read | OSPRYReportHeader::response_bit,
                            was_written = hub::i2c_write | OSPRYReportHeader::response_bit;
    // An answer here must fill its message; anything behind the payload makes it damaged. The
    // answers on the other two links are not held to that.
    if (packet.type != was_read && packet.type != was_written)
        PELLUM_ERROR(debugLevel_, "Got an unknown Control packet here type: %d", packet.type);
    else if (packet.payload.size() < sizeof(std::uint32_t) || !packet.isWhole)
        Damaged("answer");
    else
        Answered(packet.type == was_read ? i2c_read : i2c_write, packet);
}

void CMotionCaptureZeph::ProjectorPacket(const Packet& packet) {
    constexpr std::uint16_t answer = OSPRYReportHeader::response_bit;
    const auto expected = static_cast<std::uint16_t>(projectorSequence_ + 1);
    // The check is left out right after an answer, because the flag tells whether the packet
    // before was a report. Report 9 after report 7 warns; after an answer any number passes.
    if (std::exchange(hasProjectorSequence_, (packet.type & answer) == 0) &&
        packet.sequence != expected)
        PELLUM_WARNING(debugLevel_, "Zeph Tarsa: discontinuous packet from Zeph");
    projectorSequence_ = packet.sequence;

    if (packet.type == kOspryPacketTypeQuentiStateReport)
        return packet.isWhole ? QuentiStateTake(packet.payload, false) : Damaged("proximity state");
    // Needs the four subscription commands to have consecutive numbers, those for detection last;
    // `detection` below relies on the same order.
    if (packet.type < (hub::subscribe_proximity | answer) ||
        packet.type > (hub::unsubscribe_detection | answer)) {
        PELLUM_ERROR(debugLevel_, "Zeph Rec an unknown Tarsa packet here type: %d", packet.type);
        return;
    }
    if (packet.payload.size() < sizeof(std::uint32_t)) return Damaged("answer");

    const std::uint32_t status = packet.word(0);
    const std::uint16_t command = packet.type & ~answer;
    const bool subscribes =
        command == hub::subscribe_proximity || command == hub::subscribe_detection;
    const bool detection = command >= hub::subscribe_detection;
    const char* const what = detection ? "Detection Mode" : "Proximity";
    // The flags follow successes alone; a failure, or a subscription that existed already, leaves
    // them alone.
    if (status == 0) {
        (detection ? detectionModeSubscribed_ : reportSubscribed_) = subscribes;
        // The first state comes with the answer, right behind the status word.
        if (command == hub::subscribe_detection) QuentiStateTake(packet.data(), true);
        PELLUM_MESSAGE(debugLevel_, "Zeph %s %s Success", subscribes ? "Sub." : "Unsub.", what);
    } else if (subscribes && status == already_subscribed) {
        PELLUM_MESSAGE(debugLevel_, "Zeph Already Sub. to %s", what);
    } else {
        PELLUM_ERROR(debugLevel_, "Zeph %s %s Fail %x", subscribes ? "Sub." : "Unsub.", what,
                     status);
    }
    // Comes last, so that whoever waits finds the flags and the state up to date. Failures are
    // passed on too.
    Answered(projector, packet);
}

void CMotionCaptureZeph::QuentiStateTake(Bytes payload, bool answersSubscription) {
    if (payload.size() < sizeof(sQuentiState) ||
        (answersSubscription && payload.size() != sizeof(sQuentiState)))
        return Damaged("proximity state");
    // A copy, so the type can be corrected without touching the message.
    auto state = camera::load<sQuentiState>(payload.data());
    if (answersSubscription) {
        state.type = sQuentiState::detection_mode;
    } else if (state.type >= QUENTI_MESSAGE_TYPE_TOT) {
        PELLUM_ERROR(debugLevel_, "Unrecognized Quenti message type");
        // A report of unknown type is kept as a plain proximity report, so the service gets a type
        // within range and the reading is not lost.
        state.type = sQuentiState::proximity_report;
    }
    CMotionService* const service = CMotionService::instance;
    // Without the service the state is dropped. The pocket message appears only if the service
    // returned 0 for it.
    if (service == nullptr)
        PELLUM_ERROR(debugLevel_, "Zeph ISP motion service not available");
    else if (service->AddQuentiState(&state) == 0 && state.proximity & in_pocket)
        PELLUM_MESSAGE(debugLevel_, "%s: pocket state detected %d\n", NameGet(), state.proximity);
}
