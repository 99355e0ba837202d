// The bus's life, its set-up, and the way to the chip's registers.

#include "camera/drivers/I2C/CSMBusControllerHollinBridge.h"

#include "camera/devices/CBoardServices.h"
#include "camera/drivers/SPMI/CSpmiController.h"
#include "pellum/objects/CLogger.h"
#include "pellum/tasks/CTaskPool.h"

namespace {
constexpr unsigned int bridge_register_timeout = 10;
} // namespace

CSMBusControllerHollinBridge::CSMBusControllerHollinBridge(
    const char* name, CObject* parent, unsigned char channel, unsigned char spmiIndex,
    unsigned int taskPriority, const hollin::Revision& revision, bool lowPriorityOnly)
    : CSMBusController(name, parent), revision_(revision), lowPriorityOnly_(lowPriorityOnly) {
    if (channel >= hollin::channels || spmiIndex > 1) {
        PELLUM_ERROR(debugLevel_, "%s:%s SMB %u invalid for Hollin on SPMI controller %u",
                     NameGet(), __func__, channel, spmiIndex);
        hwOK_ = false;
        return;
    }
    id_ = channel;
    m_spmi = CBoardServices::Instance()->SpmiInstanceGet(spmiIndex);
    PELLUM_CHECK(ASSERT, m_spmi);
    CTaskPool::Instance()->Spawn(NameGet(), static_cast<int>(taskPriority), 2048, SmbTask, this,
                                 true, &smbTaskId);
    PELLUM_CHECK(ASSERT, smbTaskId != 0);
    // Until the task holds the lock, so that its reset can't undo the set-up.
    pellum::port::wait(waitSema, PELLUM_FOR_EVER);
    PELLUM_MESSAGE(debugLevel_, "%s: created %p, id = %zu", NameGet(), this, id_);
}

CSMBusControllerHollinBridge::~CSMBusControllerHollinBridge() {
    if (smbTaskId == 0) return;
    const CScopedLock lock(mutex), queueLock(queueMutex);
    Disconnect();
    CTaskPool::Instance()->Terminate(smbTaskId);
}

// --- registers -----------------------------------------------------------------------------------

std::uint16_t CSMBusControllerHollinBridge::At(unsigned offset) const {
    return static_cast<std::uint16_t>(hollin::first_page + hollin::page_size * id_ + offset);
}

bool CSMBusControllerHollinBridge::Get(std::uint16_t address, std::span<unsigned char> bytes,
                                       bool increment) const {
    const auto addr = HighByteFirst(address);
    return m_spmi != nullptr &&
           m_spmi->ReadInternal(true, m_spmi->SyncSemaphore(), bridge_register_timeout,
                                hollin::slave, addr.data(), addr.size(), bytes.data(), bytes.size(),
                                increment) == SPMI_OK;
}

bool CSMBusControllerHollinBridge::Put(std::uint16_t address, Bytes bytes) const {
    const auto addr = HighByteFirst(address);
    return m_spmi != nullptr && m_spmi->Write(hollin::slave, addr.data(), addr.size(), bytes.data(),
                                              bytes.size(), bridge_register_timeout) == SPMI_OK;
}

std::optional<std::uint8_t> CSMBusControllerHollinBridge::Get(std::uint16_t address,
                                                              const char* failure,
                                                              const char* operation) const {
    unsigned char value = 0;
    if (Get(address, std::span(&value, 1))) return value;
    if (failure != nullptr) PELLUM_ERROR(debugLevel_, failure, NameGet(), operation);
    return std::nullopt;
}

bool CSMBusControllerHollinBridge::Put(std::uint16_t address, std::uint8_t value,
                                       const char* failure, const char* operation) const {
    if (Put(address, {&value, 1})) return true;
    if (failure != nullptr) PELLUM_ERROR(debugLevel_, failure, NameGet(), operation, value);
    return false;
}

std::optional<std::uint8_t>
CSMBusControllerHollinBridge::CmdFifoOccupancyGet(Priority priority) const {
    return Get(At(hollin::LPW + priority), nullptr, nullptr);
}

bool CSMBusControllerHollinBridge::AwaitIdle(const char* operation) const {
    std::optional<std::uint8_t> busy;
    for (int poll = 0; poll < revision_.busyPolls; ++poll) {
        busy = Get(At(hollin::BUSY), nullptr, nullptr);
        if (busy == 0) return true;
        pellum::port::sleep(1);
    }
    PELLUM_ERROR(debugLevel_, "%s: %s bridge busy %#02x after %u try, can't recover", NameGet(),
                 operation, busy.value_or(0xFF), revision_.busyPolls);
    return false;
}

// --- set-up --------------------------------------------------------------------------------------

auto CSMBusControllerHollinBridge::Connections() const -> std::array<Connection, 4> {
    using namespace hollin;
    const auto own = [this](std::uint8_t first) { return static_cast<std::uint8_t>(first + id_); };
    return {{
        {lpXenSema, own(done_vectors[HOLLIN_SIB_LP]), "%s: %s: Spmi IRQ_LP_CMD register failed"},
        {hpXenSema, own(done_vectors[HOLLIN_SIB_HP]), "%s: %s: Spmi IRQ_HP_CMD register failed"},
        {errSema, own(error_vectors), "%s: %s: Spmi IRQ_SIB_ERR register failed"},
        {nackSema, nack_vector, "%s: %s: Spmi IRQ_SIB_NACK register failed"},
    }};
}

bool CSMBusControllerHollinBridge::Connect() {
    connected_ = true;
    for (const auto& [semaphore, vector, failure] : Connections()) {
        if (m_spmi->ExternalInterruptSemaRegister(hollin::slave, vector, semaphore) == 0) continue;
        PELLUM_ERROR(debugLevel_, failure, NameGet(), "SetSMBRegisters");
        return false;
    }
    return true;
}

void CSMBusControllerHollinBridge::Disconnect() {
    if (!connected_) return;
    connected_ = false;
    for (const Connection& connection : Connections())
        m_spmi->ExternalInterruptSemaUnregister(connection.vector, connection.semaphore);
}

int CSMBusControllerHollinBridge::Reset() {
    const CScopedLock lock(mutex);
    Disconnect();
    QueueFlush(HOLLIN_SIB_LP);
    QueueFlush(HOLLIN_SIB_HP);
    DeviceStateSet(DeviceState::reset);
    PELLUM_MESSAGE(debugLevel_, "%s: Reset", NameGet());
    hwOK_ = m_spmi != nullptr;
    return SMB_OK;
}

void CSMBusControllerHollinBridge::SetSMBRegisters(unsigned long channel, bool keepInterrupts) {
    using namespace hollin;
    const CScopedLock lock(mutex);
    const auto watermarksSet = [&, operation = __func__] {
        constexpr unsigned char watermarks[] = {0xBD, 0x3D, 0x7D, 0x7D};
        if (Put(At(FIFO_WATERMARK), watermarks)) return true;
        PELLUM_ERROR(debugLevel_, "%s: %s: FIFO_WATERMARK set failed", NameGet(), operation);
        return false;
    };
    LaneForget(HOLLIN_SIB_LP);
    LaneForget(HOLLIN_SIB_HP);
    if (!Put(At(MAN_FIFO_CTRL), flush_all, "%s: %s: SIB fifo flush failed", __func__) ||
        !Put(At(CMD_ID_CHECK), id_check_off, "%s: %s: SIB CMD ID check disable failed", __func__) ||
        (!keepInterrupts && !Connect()) || !watermarksSet() ||
        !Put(At(SIB_CONTROL), run, "%s: %s: SIB enable failed", __func__)) {
        Disconnect();
        return;
    }
    for (Lane& lane : lanes_)
        lane.outOfStep = false;
    SetupLoad(channel);
}

void CSMBusControllerHollinBridge::SetOutputClockFrequency(unsigned int hz) {
    CLogger::Print("%s:%s: speed: 0x%x\n", NameGet(), __func__, hz);
    DividerDerive(hz);
}

/// Drops what has been sent. The lane is out of step until the chip has been flushed, too.
void CSMBusControllerHollinBridge::LaneForget(Priority priority) {
    const CScopedLock lock(queueMutex);
    Lane& lane = lanes_[priority];
    while (!lane.requestQueue.empty()) {
        const sSMBRequest request = lane.requestQueue.pop();
        PELLUM_WARNING(debugLevel_, "%s: %s %s %s ID %2u (%#02x, %#04x, %2zu B) %s\n", NameGet(),
                       "QueueFlush", NameOf(priority), request.IsRead() ? "READ " : "WRITE",
                       request.cmdId, request.dev, request.Register(~0u), request.dataLen,
                       request.synchronous ? "SYNC" : "ASYNC");
    }
    lane.lastId = lane.processedId = 0;
    lane.outOfStep = true;
}

void CSMBusControllerHollinBridge::QueueFlush(Priority priority) {
    using namespace hollin;
    const CScopedLock lock(mutex);
    LaneForget(priority);
    if (!Put(At(SIB_CONTROL), hollin::pause, "%s: %s: SIB pause failed", __func__)) return;
    AwaitIdle(__func__);
    const bool flushed = Put(At(MAN_FIFO_CTRL), flush_commands[priority],
                             "%s: MAN_FIFO_CTRL write failed", __func__);
    if (Put(At(SIB_CONTROL), run, "%s: %s: SIB unpause failed", __func__) && flushed)
        lanes_[priority].outOfStep = false;
}

// --- for the debug agent -------------------------------------------------------------------------

void CSMBusControllerHollinBridge::Help(PellumPrinter print) const {
    print("%s: %s Help [param] [arg1] [arg2] [arg3]\n", NameGet(), "SpecialFn");
    print("    [0] [0] [0] [0]: Print help\n");
    print("    [0] [0] [-] [-]: Clear I2C dump addresses\n");
    print("    [0] [-] [-] [0xCA1B]: Set dbgLevel to WRN + 10\n");
    print("    [0] [addrs] [-] [-]: Set I2C dump addresses in 8 bits, upto 8 addrs\n");
    print("                         addrs MSB set dump reads MSB unset dumps writes\n");
    print("    [1] [0xdeadbeef] [-] [-]: Dump I2C traffic\n");
}

std::uint64_t CSMBusControllerHollinBridge::SpecialFn(std::uint64_t a, std::uint64_t b,
                                                      std::uint64_t c, std::uint64_t d) {
    if ((a | b | c | d) == 0) Help(CLogger::Print);
    return CSMBusController::SpecialFn(a, b, c, d);
}

std::size_t CSMBusControllerHollinBridge::PendingRequests() const {
    return triggerQueue.size() + lanes_[0].requestQueue.size() + lanes_[1].requestQueue.size();
}

int CSMBusControllerHollinBridge::Info() const {
    const PellumPrinter print = Outputter();
    const auto number = [](std::size_t count) { return static_cast<int>(count); };
    CDeviceDriver::Info();
    Help(print);
    print("  errDetected = %d\n", errDetected_);
    print("  Default priority = %s\n", NameOf(HOLLIN_SIB_LP));
    print("  LP requeust queue size = %d\n", number(lanes_[HOLLIN_SIB_LP].requestQueue.size()));
    print("  HP requeust queue size = %d\n", number(lanes_[HOLLIN_SIB_HP].requestQueue.size()));
    print("  Trigger queue size = %d\n", number(triggerQueue.size()));
    return print("  Request pool avalibility = %d\n", number(poolSize) - number(PendingRequests()));
}
