// What the camera asks of the always-on processor. An answer belongs to the request that has its
// sequence: one that comes too late is nobody's.

#include "camera/common/SysUtil.h"
#include "camera/filters/MotionCapture/CMotionCaptureZeph.h"
#include "pellum/objects/CLogger.h"
#include "pellum/port/port.h"

namespace hub = zeph::link;

namespace {

constexpr int soon = 5, later = 1000; ///< milliseconds for an answer

} // namespace

// One row per Kind, found by requests[kind]. The rows must therefore stand in the order of the
// Kind enumerators, or a request goes out on another kind's link with another kind's patience.
struct CMotionCaptureZeph::Request {
    Index link;
    int patience;
    // Used as a format with NameGet() as its single argument, so it may hold one %s or none.
    const char* unlinked; ///< is said when the link can't be written
};

// A kind added without its row would still compile: its row would be all zeros, with link 0, no
// patience and a null text.
constinit const CMotionCaptureZeph::Request CMotionCaptureZeph::requests[KIND_TOT] = {
    {hub::motion, later,
     "%s : pZephRingBufferWriterLoop[CISP_CMD_ZEPHISP_ENDPOINT_TYPE_MOTIONDATA] is NULL"},
    {hub::motion, later,
     "%s : pZephRingBufferWriterLoop[CISP_CMD_ZEPHISP_ENDPOINT_TYPE_MOTIONDATA] is NULL"},
    {hub::control, soon, "%s : ENDPOINT_TYPE_CONTROL is NULL"},
    {hub::control, later,
     "%s : pZephRingBufferWriterLoop[CISP_CMD_ZEPHISP_ENDPOINT_TYPE_CONTROL] is NULL"},
    {hub::tarsa, soon, "Zeph TARSA pZephRingBufferWriterLoop[ENDPOINT_TARSA] NULL"},
};

/// On the caller's task. The answer is the status; what follows it fills the room.
int CMotionCaptureZeph::Ask(Kind kind, Message& message, std::span<std::byte> answer) {
    Exchange& it = exchanges_[kind];
    const Request& request = requests[kind];
    // Held until the return, the wait included. Requests of one kind thus take turns with their
    // Exchange, while other kinds can be under way at the same time.
    const CScopedLock turn(it.turn);
    if (!links_[request.link].CanWrite()) {
        const char* const why = endpointsReady_ ? request.unlinked : "Zeph: Endpoint not setup";
        PELLUM_MESSAGE(debugLevel_, why, NameGet());
        return -1;
    }
    // An answer can arrive just after the last wait gave up and before awaited was cleared. Its
    // signal would end this wait at once.
    pellum::port::clear(it.answered);
    // The exchange is marked as awaited before the finished message is handed over, so even an
    // answer that comes before Write returns finds its request.
    const int rc = links_[request.link].Write([&] {
        const CScopedLock guard(answers_);
        it.awaited = true;
        // Counted per link, not per kind: if one kind takes 7 on a link, the next request there
        // gets 8, whichever kind it is.
        it.sequence = sequences_[request.link]++;
        return message.finish(it.sequence);
    });
    const bool answered = rc == 0 && pellum::port::wait(it.answered, request.patience) == PELLUM_OK;
    if (rc == 0 && !answered) LateAnswerPrint(request);
    // Answered writes the same fields under this lock, so the status, length and data are read as
    // one answer.
    const CScopedLock guard(answers_);
    // Done after a timeout or a failed write as well. From here on Answered drops whatever still
    // comes for this sequence.
    it.awaited = false;
    if (!answered) return -1;
    if (it.status == 0) {
        // An answer with 1 byte of data to a read of 2 fails, and the caller's memory stays as it
        // was. A longer answer is cut to what was asked for.
        if (it.length < answer.size()) return -1; // it lacks what was asked for
        std::copy_n(it.data.begin(), answer.size(), answer.begin());
    }
    return static_cast<int>(it.status);
}

// Ask calls this before it takes answers_, so the printing doesn't hold up Answered.
void CMotionCaptureZeph::LateAnswerPrint(const Request& request) const {
    if (request.link == hub::tarsa) {
        PELLUM_WARNING(debugLevel_, "Zeph Response time out after %d ms", request.patience);
        return;
    }
    PELLUM_WARNING(debugLevel_, "Dump ISP Output Buffer");
    links_[request.link].Info();
    PELLUM_WARNING(debugLevel_, "%s : Timeout waiting for Zeph response", NameGet());
}

void CMotionCaptureZeph::Answered(Kind kind, const Packet& packet) {
    Exchange& it = exchanges_[kind];
    const CScopedLock guard(answers_);
    // If request 7 timed out and 8 is waiting, the answer to 7 is dropped here and 8 goes on
    // waiting.
    if (!it.awaited || packet.sequence != it.sequence) return;
    // A second packet with the same sequence now finds nobody waiting and can't overwrite the
    // data.
    it.awaited = false;
    it.status = packet.word(0);
    const Bytes data = packet.data();
    // Data beyond the exchange's own storage is cut off. Ask compares this length with the room it
    // has to fill.
    it.length = std::min(data.size(), it.data.size());
    std::copy_n(data.begin(), it.length, it.data.begin());
    pellum::port::signal(it.answered);
}

// --- the companion chip's bus --------------------------------------------------------------------

CMotionCaptureZeph::Message CMotionCaptureZeph::I2CMessage(std::uint16_t type,
                                                           std::uint32_t selector,
                                                           std::uint8_t secondSelector,
                                                           std::uint8_t device, std::uint16_t reg,
                                                           std::uint8_t count) const {
    Message message(ZephPacketKind::command, type);
    // The mask keeps bits 0, 1, 8 and 9 of the selector: 0x1234 becomes 0x200.
    message << std::uint32_t{0}
            << hub::I2CRequest{selector & 0x303, secondSelector, device, reg, count};
    return message;
}

int CMotionCaptureZeph::SendI2CReadMsgToZeph(std::uint32_t selector, std::uint8_t secondSelector,
                                             std::uint8_t device, std::uint16_t reg,
                                             std::uint8_t count, std::uint8_t* data) {
    // More than the exchange can store would never be answered in full, as Answered cuts the data
    // to that size.
    PELLUM_CHECK_TEXT(ASSERT, "count <= 128", count <= exchanges_[i2c_read].data.size());
    PELLUM_CHECK_TEXT(ASSERT, "data != NULL", data != nullptr);
    const std::uint64_t start = IspCounterMicrosecondsGet();
    Message message = I2CMessage(hub::i2c_read, selector, secondSelector, device, reg, count);
    const int status = Ask(i2c_read, message, std::as_writable_bytes(std::span(data, count)));
    // The time includes waiting for another request's turn, so a quick read behind a slow one may
    // be reported too.
    if (const std::uint64_t used = IspCounterMicrosecondsGet() - start; used > 2000)
        PELLUM_ERROR(debugLevel_, "%s I2CRead used %lld us!\n", NameGet(),
                     static_cast<long long>(used));
    return status;
}

int CMotionCaptureZeph::SendI2CWriteMsgToZeph(std::uint32_t selector, std::uint8_t secondSelector,
                                              std::uint8_t device, std::uint16_t reg,
                                              std::uint8_t count, const std::uint8_t* data) {
    constexpr std::size_t room = 128;
    PELLUM_CHECK_TEXT(ASSERT, "count <= 128", count <= room);
    PELLUM_CHECK_TEXT(ASSERT, "data != NULL", data != nullptr);
    const std::uint64_t start = IspCounterMicrosecondsGet();
    Message message = I2CMessage(hub::i2c_write, selector, secondSelector, device, reg, count);
    // The message grows by the whole room whatever the count is: writing 1 byte makes 53 + 128 =
    // 181 bytes.
    message.append(std::as_bytes(std::span(data, count)), room);
    const int status = Ask(i2c_write, message);
    if (const std::uint64_t used = IspCounterMicrosecondsGet() - start; used > 2000)
        PELLUM_ERROR(debugLevel_, "%s I2CWrite used %lld us!\n", NameGet(),
                     static_cast<long long>(used));
    return status;
}

// --- the rate of motion --------------------------------------------------------------------------

int CMotionCaptureZeph::SetMotionDataRate(std::uint32_t* rate) {
    Message message(ZephPacketKind::command, zeph::command::set_property);
    message << std::uint32_t{0} << hub::motion_rate << *rate;
    return Ask(set_rate, message) == 0 ? 0 : -1;
}

int CMotionCaptureZeph::GetMotionDataRate(std::uint32_t* rate) {
    Message message(ZephPacketKind::command, zeph::command::get_property);
    message << std::uint32_t{0} << hub::motion_rate;
    message.pad(sizeof(*rate));
    std::uint32_t answer = 0;
    // An answer with a status of 0 but no rate is shorter than these 4 bytes and counts as a
    // failure. *rate then keeps its old value.
    if (Ask(get_rate, message, std::as_writable_bytes(std::span(&answer, 1))) != 0) return -1;
    *rate = answer;
    return 0;
}

// --- the proximity service -----------------------------------------------------------------------

int CMotionCaptureZeph::SendTarsaCmdToZeph(std::uint16_t command) {
    PELLUM_MESSAGE(debugLevel_, "SendTarsaCmdToZeph %d", command);
    // The command is an offset: 0 gives subscribe_proximity itself, 1 the type after it.
    Message message(ZephPacketKind::command,
                    static_cast<std::uint16_t>(hub::subscribe_proximity + command));
    message << std::uint32_t{0};
    return Ask(projector, message);
}

int CMotionCaptureZeph::SendTarsaSignalToQuenti(std::uint32_t id, std::uint32_t signal,
                                                std::uint32_t value) {
    PELLUM_MESSAGE(debugLevel_, "SendTarsaSignalToQuenti %d %d %d @ %llu\n", id, signal, value,
                   0ull + IspCounterMicrosecondsGet());
    if (!endpointsReady_) return -1;
    // Without this link nothing is sent, yet that isn't an error, unlike endpoints that were never
    // set up.
    if (!links_[hub::tarsa].CanWrite()) return 0;
    Message message(ZephPacketKind::report, hub::projector_message);
    message << hub::ProjectorMessage{.time = IspCounterMicrosecondsGet(),
                                     .id = static_cast<std::uint8_t>(id),
                                     .state = static_cast<std::uint8_t>(signal),
                                     .value = value};
    // Nobody waits for an answer, so this takes no Exchange and counts with its own sequence
    // rather than the one of the link's requests.
    return links_[hub::tarsa].Write([&] { return message.finish(notificationSequence_++); });
}
