// Has no task yet: who sends a burst waits for each of its transfers. Knows neither traces nor the
// recovery of a jammed bus.

#include "camera/drivers/I2C/CSMBusController.h"

#include "arch/mmio.h"
#include "camera/system/CSystemConfigurator.h"
#include "pellum/check.h"
#include "pellum/hardware/CISRManager.h"
#include "pellum/objects/CLogger.h"
#include "pellum/tasks/CResourcePool.h"
#include "pellum/tasks/CScopedLock.h"
#include "pellum/tasks/CSemaphorePool.h"

#include <algorithm>
#include <span>
#include <utility>

namespace port = pellum::port;

namespace {

enum : std::uintptr_t {
    transmit = 0x00,
    receive = 0x04,
    fifo_status = 0x08,
    smsta = 0x14,
    interrupt_mask = 0x18,
    control = 0x1c,
    timing2 = 0x2c,
    timing1 = 0x30,
};

// These flags lie above the low eight bits of a transmit word, so they can be combined with the
// byte that they go with.
constexpr std::uint32_t start = 0x100, stop = 0x200, read = 0x400; // with a byte to transmit
constexpr std::size_t transmit_capacity = 120;
constexpr std::uint32_t scl_high = 1 << 4, errors = 0x00A20000, transfer_end = 1 << 27;
constexpr std::uint32_t divider_field = 0xff, flush = 0x700, enable = 0x800;

constexpr std::uint32_t reference_clock = 24'000'000;
constexpr std::uint32_t fastest_divider = 2;
constexpr int default_ticks = 100;
constexpr int write_attempts = 5;

} // namespace

CSMBusController::CSMBusController(const char* name, CObject* parent, void* registerBase,
                                   unsigned int line, unsigned int)
    : CIOController(name, parent, registerBase), line_(line) {
    // Without registers nothing is acquired; the destructor makes the same test, so it returns
    // only what was taken here.
    if (registerBase == nullptr) return;
    mutex_ = CResourcePool::Instance()->ObjectAcquire();
    PELLUM_CHECK(ASSERT, mutex_ != (PELLUMMUTEX)0);
    waitSema_ = CSemaphorePool::Instance()->ObjectAcquire();
    PELLUM_CHECK(ASSERT, waitSema_ != 0);
    // Needs the mutex from above, and has to come before the line is unmasked, so that old status
    // bits are gone by then.
    CSMBusController::Reset();
    smbIsrHandle_ = CISRManager::Instance()->Register(line_, SmbISR, this);
    PELLUM_CHECK(ASSERT, smbIsrHandle_ != 0);
    CISRManager::Instance()->Unmask(line_);
}

CSMBusController::~CSMBusController() {
    if (baseAddr_ == nullptr) return;
    CISRManager::Instance()->Mask(line_);
    CISRManager::Instance()->Unregister(smbIsrHandle_);
    // The semaphore goes back to a pool; a signal left in it would wake its next user too early.
    port::clear(waitSema_);
    CSemaphorePool::Instance()->Return(waitSema_);
    CResourcePool::Instance()->ObjectReturn(mutex_);
}

std::uintptr_t CSMBusController::At(std::uintptr_t offset) const {
    return reinterpret_cast<std::uintptr_t>(baseAddr_) + offset;
}

int CSMBusController::Info() const {
    CDeviceDriver::Info();
    Outputter()("  line = %d\n", line_);
    return Outputter()("  errDetected = %d\n", errDetected_);
}

// --- set-up -------------------------------------------------------------------------------------

int CSMBusController::Reset() {
    const CScopedLock lock(mutex_);
    arch::write32(At(interrupt_mask), 0);
    arch::write32(At(control), divider_ | enable | flush);
    // One reading serves twice: written back, it acknowledges what was pending, and it tells below
    // whether the clock line is high, without which the bus counts as unusable.
    const std::uint32_t status = arch::read32(At(smsta));
    arch::write32(At(smsta), status);
    arch::write32(At(interrupt_mask), transfer_end | errors);
    queued_ = 0;
    errDetected_ = 0;
    hwOK_ = (status & scl_high) != 0;
    return hwOK_ ? SMB_OK : SMB_FAILED;
}

// The value is also kept in `divider_`, because Reset(), a timeout and the interrupt handler each
// write the whole control register anew and would otherwise lose the clock setting.
void CSMBusController::DividerSet(std::uint32_t divider) {
    divider_ = divider;
    arch::write32(At(control), (arch::read32(At(control)) & ~divider_field) | divider | enable);
}

void CSMBusController::SetSMBRegisters(unsigned long channel, bool) {
    sSMBSetupRegs setup;
    CSystemConfigurator::GetDeviceSMBRegisterMap(channel, &setup);
    // Only a figure for the time estimate in Admit(); the clock itself follows from the divider
    // set below.
    speed_ = setup.speed;
    arch::write32(At(timing1), setup.timing1);
    arch::write32(At(timing2), setup.timing2);
    DividerSet(fastest_divider);
}

void CSMBusController::SetOutputClockFrequency(unsigned int hz) {
    const std::uint64_t clocks = std::uint64_t{16} * std::max(hz, 1u); // a bit takes 16
    // Rounded up, so that the clock is no faster than asked for as long as the divider lies from 4
    // to 255: 400,000 Hz give 3.75, hence 4, which makes 375,000 Hz.
    const std::uint64_t divider = (reference_clock + clocks - 1) / clocks;
    // Quotients below 4 all become 2. Those above 255 are capped, as they would spill over into
    // the control bits next to the field.
    DividerSet(divider < 4 ? fastest_divider : std::min<std::uint64_t>(divider, divider_field));
}

void CSMBusController::RegisterVBlankMargin(Margin margin, void* context) {
    // Admit() runs under the same lock, so it can't see a new function with an old context.
    const CScopedLock lock(mutex_);
    margin_ = margin;
    marginContext_ = context;
}

// --- the queue ----------------------------------------------------------------------------------

void CSMBusController::Enqueue(const sSMBRequest& request) {
    PELLUM_CHECK_TEXT(ASSERT, "pData != 0",
                      request.Data() != nullptr || request.destination != nullptr);
    PELLUM_CHECK_TEXT(ASSERT, "dataLen > 0", request.dataLen > 0);
    const CScopedLock lock(mutex_);
    PELLUM_CHECK_TEXT(ASSERT, "pElem != 0", queued_ < triggerQueue_.size());
    triggerQueue_[queued_++] = request;
}

void CSMBusController::EnqueueRead(unsigned short dev, const unsigned char* reg,
                                   unsigned long regLen, unsigned char* data,
                                   unsigned long dataLen) {
    // The received bytes stay in the FIFO until Transfer() fetches them after the end of the
    // transfer, so a read has to fit in there as a whole.
    PELLUM_CHECK(ASSERT, dataLen < SMB_RECEIVE_FIFO_MAX_SIZE);
    Enqueue({.isRead = true,
             .dev = dev,
             .subAddr = reg,
             .subAddrLen = regLen,
             .destination = data,
             .dataLen = dataLen});
}

int CSMBusController::EnqueueWrite(unsigned short dev, const unsigned char* reg,
                                   unsigned long regLen, const unsigned char* data,
                                   unsigned long dataLen, unsigned int) {
    Enqueue({.dev = dev, .subAddr = reg, .subAddrLen = regLen, .source = data, .dataLen = dataLen});
    return SMB_OK;
}

int CSMBusController::EnqueueQuickWrite(unsigned short dev, unsigned short reg,
                                        unsigned long regLen, unsigned int data,
                                        unsigned long dataLen, unsigned int) {
    PELLUM_CHECK(ASSERT, (dataLen > 0) && (dataLen <= sizeof(data)));
    PELLUM_CHECK(ASSERT, regLen <= sizeof(reg));
    sSMBRequest request = {.isQuick = true, .dev = dev, .subAddrLen = regLen, .dataLen = dataLen};
    // Address and data are stored in the request itself, so the caller has nothing to keep alive,
    // unlike with EnqueueWrite().
    unsigned char* next = request.quick.data();
    // Highest byte first. The length is already one less in the body: register 0x3012 with length
    // 2 is shifted by 8 and then by 0, giving 0x30, 0x12.
    while (regLen-- > 0)
        *next++ = static_cast<unsigned char>(reg >> 8 * regLen);
    // Continues right behind the address. Only the low `dataLen` bytes count: 0x0102 with length 1
    // sends 0x02.
    while (dataLen-- > 0)
        *next++ = static_cast<unsigned char>(data >> 8 * dataLen);
    Enqueue(request);
    return SMB_OK;
}

/// What can't be sent as a whole is dropped.
int CSMBusController::Admit(bool checkTime, eDeviceI2CUpdateType type) {
    std::uint32_t words = 0;
    // The limit applies to the sum over the queue. Each request counts for at most 121 words,
    // which is enough to be refused on its own and keeps a huge length from wrapping the sum.
    for (const sSMBRequest& request : std::span(triggerQueue_).first(queued_))
        words += static_cast<std::uint32_t>(std::min(request.Words(), transmit_capacity + 1));
    if (words > transmit_capacity) {
        queued_ = 0;
        PELLUM_ERROR(debugLevel_, "%s: (Trigger) FIFO full.", NameGet());
        return SMB_FIFO_FULL;
    }
    if (!checkTime || margin_ == nullptr) return SMB_OK;
    // Microseconds, at eight bits a word: 10 words at 400,000 bits per second take 200. With at
    // most 120 words the product stays below 2^32.
    const std::uint32_t txTimeUs = words * 8'000'000 / speed_;
    // Half as much again is added as a reserve, so those 200 need a margin of 300. The message
    // below reports this larger figure.
    const std::uint32_t needed = txTimeUs + txTimeUs / 2;
    const std::uint32_t limit = margin_(marginContext_, type);
    if (needed <= limit) return SMB_OK;
    queued_ = 0;
    PELLUM_ERROR(debugLevel_, "%s: (Trigger) Not enough time:", NameGet());
    PELLUM_ERROR(debugLevel_, "\t\t timeLimit %u < txTimeUs %u\n", limit, needed);
    return SMB_NO_TIME;
}

/// A transfer that fails takes those behind it along.
int CSMBusController::SendQueued(unsigned int timeout) {
    // Ticks for each transfer, not for the burst. `defaultTimeout` and anything above it mean 100;
    // 0 is raised to 1 below.
    const int ticks = timeout >= defaultTimeout ? default_ticks : static_cast<int>(timeout);
    // The queue counts as empty before the first transfer starts, so nothing is left over after a
    // failure. The entries themselves stay readable because the caller holds the mutex.
    for (const sSMBRequest& request : std::span(triggerQueue_).first(std::exchange(queued_, 0)))
        if (!Transfer(request, std::max(ticks, 1))) return SMB_FAILED;
    return SMB_OK;
}

int CSMBusController::Trigger(bool checkTime, eDeviceI2CUpdateType type, SEMA semaphore) {
    const CScopedLock lock(mutex_);
    if (queued_ == 0) return SMB_OK;
    if (const int refusal = Admit(checkTime, type)) return refusal;
    // The result tells only whether the burst was admitted. A failure on the bus shows in the log
    // and in the semaphore, which is signalled only after the last transfer has succeeded.
    if (SendQueued(defaultTimeout) != SMB_OK)
        PELLUM_ERROR(debugLevel_, "%s: Async transaction failed!", NameGet());
    else if (semaphore != 0)
        port::signal(semaphore);
    return SMB_OK;
}

int CSMBusController::Wait(int maxTries, unsigned int) {
    const CScopedLock lock(mutex_); // a burst is over when its sender lets go
    // Looks once, however large `maxTries` is; 0 fails without looking.
    return maxTries != 0 && (arch::read32(At(fifo_status)) & 0xff) == 0 ? SMB_OK : SMB_FAILED;
}

// --- reads and writes ---------------------------------------------------------------------------

int CSMBusController::Read(unsigned short dev, const unsigned char* reg, unsigned long regLen,
                           unsigned char* data, unsigned long dataLen, unsigned int timeout) {
    // Held from queueing to the last byte, so that no other task's request gets in between. What
    // was queued before goes out ahead of this read, or is dropped with it if the burst is
    // refused.
    const CScopedLock lock(mutex_);
    EnqueueRead(dev, reg, regLen, data, dataLen);
    const int refusal = Admit(false, I2C_UPDATE_UNTIMED);
    return refusal != SMB_OK ? refusal : SendQueued(timeout);
}

int CSMBusController::ReadAsync(unsigned short dev, const unsigned char* reg, unsigned long regLen,
                                unsigned char* data, unsigned long dataLen, SEMA semaphore,
                                unsigned int) {
    const CScopedLock lock(mutex_);
    EnqueueRead(dev, reg, regLen, data, dataLen);
    return Trigger(false, I2C_UPDATE_UNTIMED, semaphore);
}

int CSMBusController::Write(unsigned short dev, const unsigned char* reg, unsigned long regLen,
                            const unsigned char* data, unsigned long dataLen,
                            unsigned int timeout) {
    const CScopedLock lock(mutex_);
    int result = SMB_FAILED;
    for (int attempt = 1; attempt <= write_attempts && result != SMB_OK; ++attempt) {
        // Queued anew for each attempt, since a refused burst and a failed one both leave the
        // queue empty.
        CSMBusController::EnqueueWrite(dev, reg, regLen, data, dataLen, 0);
        result = Admit(false, I2C_UPDATE_UNTIMED);
        if (result == SMB_OK) result = SendQueued(timeout);
        if (result != SMB_OK)
            PELLUM_ERROR(debugLevel_, "%s: I2C write (%#04x) failed, retry %d.", NameGet(), dev,
                         attempt);
    }
    return result;
}

// `size` is 1 to 4. The arrays on the stack are good enough because Write() returns only when it
// is done with them.
int CSMBusController::WriteValue(unsigned short dev, unsigned short reg, unsigned int value,
                                 std::size_t size) {
    const auto byte = [](unsigned int word, int n) {
        return static_cast<unsigned char>(word >> 8 * n);
    };
    const unsigned char address[] = {byte(reg, 1), byte(reg, 0)};
    const unsigned char bytes[] = {byte(value, 3), byte(value, 2), byte(value, 1), byte(value, 0)};
    // Takes the last `size` bytes, the low end of the value: 0x1234 with size 2 sends 0x12, 0x34.
    return Write(dev, address, sizeof(address), std::end(bytes) - size, size, defaultTimeout);
}
// In these three overloads the type of the value sets the width on the bus, one, two or four
// bytes, so a cast at the call changes what is written.
int CSMBusController::Write(unsigned short dev, unsigned short reg, unsigned char value,
                            unsigned int) {
    return WriteValue(dev, reg, value, sizeof(value));
}
int CSMBusController::Write(unsigned short dev, unsigned short reg, unsigned short value,
                            unsigned int) {
    return WriteValue(dev, reg, value, sizeof(value));
}
int CSMBusController::Write(unsigned short dev, unsigned short reg, unsigned int value,
                            unsigned int) {
    return WriteValue(dev, reg, value, sizeof(value));
}

// --- the hardware -------------------------------------------------------------------------------

bool CSMBusController::Transfer(const sSMBRequest& request, int ticks) {
    const auto put = [this](std::size_t word) {
        arch::write32(At(transmit), static_cast<std::uint32_t>(word));
    };
    // The lowest bit is left for the direction: device 0x36 is addressed as 0x6C to write and as
    // 0x6D to read.
    const std::uint32_t address = (request.dev << 1) & 0xff;
    // Has to happen before the first word is sent, as the interrupt may follow at once. A late
    // signal from a transfer that timed out would otherwise end this wait too early.
    status_ = 0;
    port::clear(waitSema_);
    put(start | address);
    for (const unsigned char byte : std::span(request.Register(), request.subAddrLen))
        put(byte);
    if (request.isRead) {
        // The register address went out as a write without a stop; a second start turns the
        // direction round while the bus stays taken.
        put(start | address | 1);
        // Here the low bits hold the number of bytes to fetch, not a byte to send.
        put(read | stop | request.dataLen);
    } else {
        for (std::size_t i = 0; i < request.dataLen; ++i)
            put(request.Data()[i] | (i + 1 == request.dataLen ? stop : 0));
    }

    if (port::wait(waitSema_, ticks) != PELLUM_OK) {
        // Throws away what is still in the FIFOs, so that the next transfer doesn't begin with the
        // remains of this one.
        arch::write32(At(control), divider_ | enable | flush);
        ++errDetected_;
        return false;
    }
    // The handler has flushed the FIFOs by now, so there is nothing to fetch, and the destination
    // stays as it was.
    if (status_ & errors) return false;
    for (std::size_t i = 0; request.isRead && i < request.dataLen; ++i)
        request.destination[i] = static_cast<unsigned char>(arch::read32(At(receive)));
    return true;
}

int CSMBusController::SmbISR(void* controller) {
    auto& self = *static_cast<CSMBusController*>(controller);
    const std::uint32_t status = arch::read32(self.At(smsta));
    if (status & errors) {
        arch::write32(self.At(control), self.divider_ | enable | flush);
        self.CounterAdd(1);
    }
    arch::write32(self.At(smsta), status);
    // Collected over all interrupts of a transfer, so that an error reported before the end is
    // still there when Transfer() wakes up. Only the end wakes it; this has to be stored first.
    self.status_ = self.status_ | status;
    if (status & transfer_end) port::signal(self.waitSema_);
    return 1;
}
