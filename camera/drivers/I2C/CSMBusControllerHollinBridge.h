#pragma once
// An I2C bus behind the bridge chip on SPMI. A transfer becomes a command with a small ID in one of
// two FIFOs, by its priority; the chip interrupts with the last ID that it has finished. Where an
// operation's last argument is a priority, any value but 0 and 1 means the low one.

#include "camera/common/PooledMutex.h"
#include "camera/common/PooledSemaphore.h"
#include "camera/drivers/I2C/CSMBusController.h"
#include "camera/drivers/I2C/hollin_registers.h"

#include <optional>

class CSpmiController;

class CSMBusControllerHollinBridge : public CSMBusController {
  public:
    /// It works once SetSMBRegisters() has been called.
    CSMBusControllerHollinBridge(const char* name, CObject* parent, unsigned char channel,
                                 unsigned char spmiIndex, unsigned int taskPriority)
        : CSMBusControllerHollinBridge(name, parent, channel, spmiIndex, taskPriority,
                                       hollin::first_revision, false) {}
    ~CSMBusControllerHollinBridge() override;

    std::uint64_t IDGet() const override { return id_; }
    std::uint64_t SpecialFn(std::uint64_t a, std::uint64_t b, std::uint64_t c,
                            std::uint64_t d) override;
    using CObject::Info;
    int Info() const override;
    /// Drops all requests and lets go of the chip's interrupts, until SetSMBRegisters().
    int Reset() override;

    // SMB_FAILED: the device refused. A transfer that isn't done in time has five tries.
    int Read(unsigned short dev, const unsigned char* reg, unsigned long regLen,
             unsigned char* data, unsigned long dataLen, unsigned int timeout) override {
        return ReadWithPriority(dev, reg, regLen, data, dataLen, HOLLIN_SIB_LP, timeout);
    }
    using CSMBusController::Write;
    int Write(unsigned short dev, const unsigned char* reg, unsigned long regLen,
              const unsigned char* data, unsigned long dataLen, unsigned int timeout) override {
        return WriteWithPriority(dev, reg, regLen, data, dataLen, HOLLIN_SIB_LP, timeout);
    }
    int ReadWithPriority(unsigned short dev, const unsigned char* reg, unsigned long regLen,
                         unsigned char* data, unsigned long dataLen, int priority,
                         unsigned int timeout) override;
    int WriteWithPriority(unsigned short dev, const unsigned char* reg, unsigned long regLen,
                          const unsigned char* data, unsigned long dataLen, int priority,
                          unsigned int timeout) override;
    /// The semaphore is also signalled when the device refuses.
    int ReadAsync(unsigned short dev, const unsigned char* reg, unsigned long regLen,
                  unsigned char* data, unsigned long dataLen, SEMA notiSema,
                  unsigned int priority) override;
    int EnqueueWrite(unsigned short dev, const unsigned char* reg, unsigned long regLen,
                     const unsigned char* data, unsigned long dataLen,
                     unsigned int priority) override;
    int EnqueueQuickWrite(unsigned short dev, unsigned short reg, unsigned long regLen,
                          unsigned int value, unsigned long dataLen,
                          unsigned int priority) override;
    /// SMB_FAILED: the burst is larger than a FIFO, or a command couldn't be sent; those behind it
    /// are dropped.
    int Trigger(bool checkTime, eDeviceI2CUpdateType type, SEMA semaphore) override;
    int Wait(int maxTries, unsigned int priority) override;

    /// `channel` names the board's record of speeds.
    void SetSMBRegisters(unsigned long channel, bool keepInterrupts) override;
    void SetOutputClockFrequency(unsigned int hz) override;

    /// Requests that are queued or whose end hasn't been seen.
    std::size_t PendingRequests() const;

  protected:
    CSMBusControllerHollinBridge(const char* name, CObject* parent, unsigned char channel,
                                 unsigned char spmiIndex, unsigned int taskPriority,
                                 const hollin::Revision& revision, bool lowPriorityOnly);

  private:
    using Priority = eHollinSibPriority;
    using Bytes = sSMBRequest::Bytes;
    using ByPriority = std::array<std::uint32_t, 2>;
    static constexpr std::size_t poolSize = 128;

    struct Lane {
        SmbQueue<64> requestQueue; ///< in the chip
        std::uint8_t lastId = 0, processedId = 0;
        /// The chip's IDs or bytes can't be trusted: nothing completes until the lane is flushed.
        bool outOfStep = false;
    };
    struct Connection {
        SEMA semaphore;
        std::uint8_t vector;
        const char* failure;
    };

    static const char* NameOf(Priority priority) { return priority == HOLLIN_SIB_HP ? "HP" : "LP"; }
    static std::uint32_t FifoByteSize(const sSMBRequest& request);
    Priority Allowed(unsigned int priority) const;
    std::uint8_t IdMask() const { return static_cast<std::uint8_t>((1 << revision_.idBits) - 1); }

    // --- the chip's registers; `failure` is a format for the names of bus and operation ---
    std::uint16_t At(unsigned offset) const;
    bool Get(std::uint16_t address, std::span<unsigned char> bytes, bool increment = true) const;
    bool Put(std::uint16_t address, Bytes bytes) const;
    std::optional<std::uint8_t> Get(std::uint16_t address, const char* failure,
                                    const char* operation) const;
    bool Put(std::uint16_t address, std::uint8_t value, const char* failure,
             const char* operation) const;
    std::optional<std::uint8_t> CmdFifoOccupancyGet(Priority priority) const;
    bool AwaitIdle(const char* operation) const;
    std::array<Connection, 4> Connections() const;
    bool Connect();
    void Disconnect();
    void Help(PellumPrinter print) const;

    // --- the callers' side ---
    int WriteValue(unsigned short dev, Bytes reg, Bytes value, unsigned int priority) override;
    void EnqueueOps(sSMBRequest request, Priority priority);
    int Transfer(sSMBRequest request, Priority priority, unsigned int timeout);
    void ReadFifoFlush(Priority priority);
    int Admit(bool checkTime, eDeviceI2CUpdateType type);
    bool FindRoom(ByPriority need);
    std::uint32_t BytesFrom(Priority priority, std::size_t n);
    bool Dispatch(sSMBRequest request);
    bool CmdFifoFill(const sSMBRequest& request);
    bool LpCmdFifoReady();
    void TraceCommand(const sSMBRequest& request) const;
    void LaneForget(Priority priority);
    void QueueFlush(Priority priority);

    // --- the task's side, with queueMutex ---
    static void SmbTask();
    void XenProcess(Priority priority);
    bool AllIdsAreDone(Priority priority);
    void OneReqProcess(const sSMBRequest& request);
    void NackProcess();
    void ErrNackSignal(std::uint8_t cmdId, Priority priority);
    void ErrProcess();
    void FifosRecover(std::uint8_t errors);
    void WarnProcess();

    const hollin::Revision& revision_;
    const bool lowPriorityOnly_;
    CSpmiController* m_spmi = nullptr;
    TASK smbTaskId = 0;
    bool connected_ = false;

    /// Lock order: this, which a caller holds for its whole call, then the lanes'.
    PooledMutex mutex{"mutex != (PELLUMMUTEX)0"};
    PooledMutex queueMutex{"queueMutex != (PELLUMMUTEX)0"};
    PooledSemaphore waitSema{"waitSema != 0"};
    PooledSignal lpXenSema{"lpXenSema != 0"}, hpXenSema{"hpXenSema != 0"};
    PooledSignal errSema{"errSema != 0"}, warnSema{"warnSema != 0"}, nackSema{"nackSema != 0"};

    SmbQueue<poolSize> triggerQueue;
    std::array<Lane, 2> lanes_;
    Priority lastLane_ = HOLLIN_SIB_LP; ///< of the newest command, which may have been redirected
};
