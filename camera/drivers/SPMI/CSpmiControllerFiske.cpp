/*
 * Drives one generation's SPMI master through its registers, supplying the hardware steps that
 * CSpmiController's handling of requests, responses and interrupts rests on. Register access works
 * only once ConfigAndBaseAddressSet() has stored a base; until then writes are skipped and reads
 * give 0, so the queues look empty. Requests go out through one FIFO as a header word and payload
 * words, and responses and faults come in through two others, with status registers that count the
 * waiting words. The words of an entry must stay together, so whoever moves one has to hold
 * m_requestListMutex.
 */
#include "camera/drivers/SPMI/CSpmiControllerFiske.h"

#include "camera/drivers/RegisterBlock.h"
#include "camera/drivers/SPMI/spmi_registers.h"
#include "pellum/hardware/CISRManager.h"
#include "pellum/objects/CLogger.h"

#include <algorithm>
#include <bit>
#include <cstring>

namespace {
namespace spmi {

using namespace spmi_registers;

constexpr std::uint32_t external_group = 0x000F0000;

constexpr unsigned first_line = 25, lines = 3;

constexpr std::uint32_t responses_in(std::uint32_t status) { return status >> 16 & 0x7F; }
constexpr std::uint32_t faults_in(std::uint32_t status) { return status >> 16 & 7; }

} // namespace spmi
} // namespace

// The class is final, so the virtual call in the body reaches this class's own version. A null
// address leaves the controller unmapped until a later call brings valid ones.
CSpmiControllerFiske::CSpmiControllerFiske(const char* name, CObject* parent,
                                           void* configurationBase, void* controllerBase,
                                           unsigned int line, unsigned int taskPriority)
    : CSpmiController(name, parent, controllerBase, line, taskPriority) {
    // Unsigned subtraction checks both ends at once: 25 to 27 give 0 to 2, while 24 wraps to a
    // huge number and fails.
    PELLUM_CHECK(PRE, line - spmi::first_line < spmi::lines);
    ConfigAndBaseAddressSet(configurationBase, controllerBase);
}

// --- registers -----------------------------------------------------------------------------------

bool CSpmiControllerFiske::IsMapped(const char* operation, std::size_t offset,
                                    std::uint32_t value) const {
    if (!mapped_)
        PELLUM_ERROR(debugLevel_, "%s: %s SPMI unmapped, skip! %p %#zx %#08x", NameGet(), operation,
                     baseAddr_, offset, value);
    return mapped_;
}

void CSpmiControllerFiske::RegWrite(std::size_t offset, std::uint32_t value) const {
    if (IsMapped(__func__, offset, value)) RegisterBlock(baseAddr_).write(offset, value);
}

std::uint32_t CSpmiControllerFiske::RegRead(std::size_t offset) const {
    return IsMapped(__func__, offset, 0) ? RegisterBlock(baseAddr_).read(offset) : 0;
}

// Reads, changes and writes back in separate steps, so tasks that change the same register need a
// common lock, here m_requestListMutex.
void CSpmiControllerFiske::RegSet(std::size_t offset, std::uint32_t bits, bool on) const {
    RegWrite(offset, (RegRead(offset) & ~bits) | (on ? bits : 0));
}

// --- start and reset -----------------------------------------------------------------------------

int CSpmiControllerFiske::ConfigAndBaseAddressSet(void* configurationBase, void* controllerBase) {
    if (configurationBase == nullptr || controllerBase == nullptr) {
        PELLUM_ERROR(debugLevel_, "%s:%s Invalid nullptr address param", NameGet(), __func__);
        return 1;
    }
    // Waits for a caller in the middle of a transfer, so that the base doesn't move under it.
    // Reset() takes the same mutex again, so it has to be recursive.
    const CScopedLock lock(m_mutex);
    baseAddr_ = controllerBase;
    mapped_ = true;
    PELLUM_MESSAGE(debugLevel_, "%s: %s Fiske conf %p base %p\n", NameGet(), __func__,
                   configurationBase, controllerBase);
    const unsigned route = line_ - spmi::first_line;
    RegisterBlock(configurationBase).write(spmi::interrupt_routes + 4 * route, 1u << 4 * route);
    RegWrite(spmi::master_ids, 0);
    RegWrite(spmi::master_select, 1);
    RegWrite(spmi::bus_enable, 1);
    hwOK_ = Reset() == 0;
    // Comes last, when Reset() has cleared what was pending and left only the fault vectors
    // enabled.
    CISRManager::Instance()->Unmask(line_);
    return 0;
}

int CSpmiControllerFiske::Reset() {
    const CScopedLock lock(m_mutex), listLock(m_requestListMutex);
    PELLUM_MESSAGE(debugLevel_, "%s: Queue reset and clear IRQ", NameGet());
    DrainFaultQueue();
    m_faultCount = 0;
    RequestsDrop();
    for (std::size_t word = 0; word < noVector / 32; ++word) {
        const bool hasFaults = word == firstFaultVector / 32;
        // Vector 196 is bit 4 of word 6, so that word gets 0xFFFFFFF0 and vectors 196 to 223 are
        // on. The response vector, 192, stays off until Send() needs it.
        RegWrite(spmi::vector_enables + 4 * word, hasFaults ? ~0u << firstFaultVector % 32 : 0);
        RegWrite(spmi::vector_status + 4 * word, ~0u);
    }
    RegWrite(spmi::external_enables, 0);
    groupUsers_ = 0;
    InterruptTableClear();
    DeviceStateSet(DeviceState::reset);
    PELLUM_MESSAGE(debugLevel_, "%s:%s", NameGet(), __func__);
    return 0;
}

int CSpmiControllerFiske::Suspend() {
    Reset();
    PELLUM_MESSAGE(debugLevel_, "%s:%s", NameGet(), __func__);
    return 0;
}

void CSpmiControllerFiske::SetClockPause(std::uint8_t index, std::uint8_t value) {
    RegWrite(spmi::clock_pauses + 4 * std::size_t{index}, value);
}

// --- interrupts ----------------------------------------------------------------------------------

std::uint32_t CSpmiControllerFiske::IRQGetVector() {
    // Bit 4 pending in word 6 gives 32 * 6 + 4 = 196. The lowest bit wins, so the response vector
    // comes before the faults.
    for (std::uint32_t word = 0; word < noVector / 32; ++word)
        if (const std::uint32_t pending =
                RegRead(spmi::vector_status + 4 * word) & RegRead(spmi::vector_enables + 4 * word))
            return 32 * word + static_cast<std::uint32_t>(std::countr_zero(pending));
    return noVector;
}

void CSpmiControllerFiske::IRQEnableVector(std::uint32_t vector, bool enable) {
    if (vector < noVector)
        RegSet(spmi::vector_enables + vector / 32 * 4, 1u << vector % 32, enable);
}

void CSpmiControllerFiske::IRQClearVector(std::uint32_t vector) {
    // Writes just the one bit. RegSet() would write the other pending bits back as well, and so
    // clear them.
    RegWrite(spmi::vector_status + vector / 32 * 4, 1u << vector % 32);
}

void CSpmiControllerFiske::ExternalInterruptEnable(std::uint8_t line, bool single) {
    const CScopedLock lock(m_requestListMutex);
    if (!single) ++groupUsers_;
    RegSet(spmi::external_enables, single ? 1u << line % 32 : spmi::external_group, true);
}

void CSpmiControllerFiske::ExternalInterruptDisable(std::uint8_t line, bool single) {
    const CScopedLock lock(m_requestListMutex);
    // With two users the first call goes from 2 to 1 and returns; the second reaches 0 and clears
    // the bits. A call without users doesn't take the count below 0.
    if (!single && groupUsers_ > 0 && --groupUsers_ > 0) return;
    RegSet(spmi::external_enables, single ? 1u << line % 32 : spmi::external_group, false);
}

// --- queues: bytes travel four to a word, the first in its low bits ------------------------------

void CSpmiControllerFiske::QueuesClear() { RegWrite(spmi::queue_reset, 1); }

void CSpmiControllerFiske::ShowQueueStatus() {
    const CScopedLock lock(m_mutex);
    RegRead(spmi::queue_status);
    RegRead(spmi::fault_status);
}

// A full queue is refused before anything is written, so the same request can be tried again.
int CSpmiControllerFiske::RequestEnqueue(const CSpmiRequest& request) {
    if (const std::uint32_t status = RegRead(spmi::queue_status);
        (status & spmi::request_queue_full) != 0) {
        PELLUM_ERROR(debugLevel_, "%s:%s RO_QUEUE full! queue status %#08x", NameGet(), __func__,
                     status);
        return SPMI_FAILED;
    }
    RegWrite(spmi::request_fifo, request.Header());
    PELLUM_MESSAGE(debugLevel_, "%s: Req header %#08x", NameGet(), request.Header());
    const auto payload = request.Payload();
    for (std::size_t at = 0; at < payload.size(); at += 4) {
        // Starts at 0 so that the unused bytes of a partial last word are zeros: five bytes go as
        // two words, the second with one byte.
        std::uint32_t word = 0;
        std::memcpy(&word, &payload[at], std::min(sizeof(word), payload.size() - at));
        RegWrite(spmi::request_fifo, word);
        PELLUM_MESSAGE(debugLevel_, "%s: Req pay_ld %#08x", NameGet(), word);
    }
    return SPMI_OK;
}

bool CSpmiControllerFiske::ResponseWaiting() {
    return spmi::responses_in(RegRead(spmi::queue_status)) != 0;
}

int CSpmiControllerFiske::ResponseDequeue(CSpmiResponse& response) {
    const std::uint32_t entries = spmi::responses_in(RegRead(spmi::queue_status));
    if (entries == 0) {
        PELLUM_ERROR(debugLevel_, "%s:%s Response queue empty", NameGet(), __func__);
        return SPMI_FAILED;
    }
    const std::uint32_t header = RegRead(spmi::response_fifo);
    PELLUM_MESSAGE(debugLevel_, "%s: Resp header %#08x", NameGet(), header);
    if (!response.Initialize(header)) {
        PELLUM_ERROR(debugLevel_, "%s: Unsupported cmdId %#02x", NameGet(), header & 0xFF);
        return SPMI_FAILED;
    }
    const auto data = response.Data();
    // The status counts words, not responses: a read of five bytes needs 1 + (5 + 3) / 4 = 3, the
    // answer to a write just 1.
    const auto expected = static_cast<std::uint32_t>(1 + (data.size() + 3) / 4);
    if (entries < expected) {
        PELLUM_ERROR(debugLevel_, "%s: %s ext word missing! header %#08x rsp_ent %u expected %u",
                     NameGet(), __func__, header, entries, expected);
        return SPMI_FAILED;
    }
    for (std::size_t at = 0; at < data.size(); at += 4) {
        const std::uint32_t word = RegRead(spmi::response_fifo);
        PELLUM_MESSAGE(debugLevel_, "%s: Resp pay_ld %#08x", NameGet(), word);
        std::memcpy(&data[at], &word, std::min(sizeof(word), data.size() - at));
    }
    return SPMI_OK;
}

int CSpmiControllerFiske::FaultDequeue(CSpmiFault& fault) {
    constexpr std::uint32_t entries_with_extension = 3;
    const std::uint32_t entries = spmi::faults_in(RegRead(spmi::fault_status));
    if (entries == 0) return SPMI_FAILED;
    // Also sets the extension back to 0, as DrainFaultQueue() uses one object for all its faults.
    fault = {RegRead(spmi::fault_fifo)};
    if (fault.TypeGet() != CSpmiFault::extended) return SPMI_OK;
    if (entries >= entries_with_extension)
        fault.extension = RegRead(spmi::fault_fifo);
    else
        PELLUM_ERROR(debugLevel_, "%s: %s ext word missing! header %#08x fault_ent %u", NameGet(),
                     __func__, fault.word, entries);
    return SPMI_OK;
}

void CSpmiControllerFiske::DrainFaultQueue() {
    for (CSpmiFault fault; FaultDequeue(fault) == SPMI_OK; ++m_faultCount)
        FaultProcess(fault);
}

int CSpmiControllerFiske::PollWait(int maxTries) {
    // With maxTries 3 it looks three times and sleeps twice. With 0 or less it doesn't wait, and
    // an empty queue then fails in ResponseDequeue().
    for (int tries = 1; maxTries > 0 && !ResponseWaiting(); ++tries) {
        if (tries == maxTries) {
            PELLUM_ERROR(debugLevel_, "%s:%s Exceeds maximum tries while waiting!", NameGet(),
                         __func__);
            return SPMI_TIMED_OUT;
        }
        pellum::port::sleep(1);
    }
    // Taken only after the sleeps, so that others can use the queues meanwhile. Somebody may
    // therefore take the response first, and the dequeue then fails.
    const CScopedLock lock(m_requestListMutex);
    CSpmiResponse response;
    if (ResponseDequeue(response) != 0 || ResponseProcess(response) != 0) return SPMI_FAILED;
    DrainFaultQueue();
    return SPMI_OK;
}
