#pragma once
// A master of the power-management bus, SPMI. It turns register accesses into requests, matches the
// responses to them on a task of its own, hands the slaves' interrupts to semaphores, and reports
// faults. A generation's subclass has the registers. Any task may call.

#include "camera/common/PooledMutex.h"
#include "camera/common/PooledSemaphore.h"
#include "camera/devices/CIOController.h"
#include "camera/drivers/SPMI/CSpmiResponse.h"

enum : int { SPMI_OK = 0, SPMI_FAILED = 1, SPMI_TIMED_OUT = 2 };

class CSpmiController : public CIOController {
  public:
    static constexpr std::size_t maxRequests = 64; ///< without a response yet

    ~CSpmiController() override { Halt(); }

    std::uint64_t SpecialFn(std::uint64_t, std::uint64_t, std::uint64_t, std::uint64_t) override;
    using CObject::Info;
    int Info() const override;
    int Standby(bool enter) override;
    virtual int Suspend() { return 0; }

    // `slave` is the slave's id; an address has one byte or two. These wait for the response.
    int Read(unsigned short slave, const unsigned char* addr, unsigned long addrLen,
             unsigned char* data, unsigned long dataLen, unsigned int timeout) override;
    int Write(unsigned short slave, const unsigned char* addr, unsigned long addrLen,
              const unsigned char* data, unsigned long dataLen, unsigned int timeout) override;
    int Write(unsigned short slave, unsigned short reg, unsigned char value, unsigned int) override;
    int Write(unsigned short slave, unsigned short reg, unsigned short value,
              unsigned int) override;
    int Write(unsigned short slave, unsigned short reg, unsigned int value, unsigned int) override;

    /// With SyncSemaphore() they wait; another is signalled at the end; a write without one is
    /// posted. Without `increment` all bytes go to one address, as for a FIFO.
    int ReadInternal(bool requestFlag, SEMA semaphore, unsigned int timeoutMs, unsigned short slave,
                     const unsigned char* addr, std::size_t addrLen, unsigned char* data,
                     std::size_t dataLen, bool increment);
    int WriteInternal(bool requestFlag, SEMA semaphore, unsigned int timeoutMs,
                      unsigned short slave, const unsigned char* addr, std::size_t addrLen,
                      const unsigned char* data, std::size_t dataLen, bool increment);
    /// Only the last request may have its interrupt enabled.
    int RequestProcess(std::span<const CSpmiRequest> requests, unsigned int timeoutMs);
    SEMA SyncSemaphore() const { return m_syncReqWaitSema; }
    std::size_t PendingRequests() const { return pending_; }

    virtual bool SpmiHwOK() { return hwOK_; }
    std::uint64_t IRQTimeGet() const { return irqTime_; } ///< of the last, in microseconds

    // --- a generation's part ---
    /// The host may have moved them while the firmware slept. 1 for a null address.
    virtual int ConfigAndBaseAddressSet(void* configurationBase, void* controllerBase) = 0;
    /// Completes one response without the interrupt, and reports the faults.
    virtual int PollWait(int maxTries) = 0;
    virtual void ExternalInterruptEnable(std::uint8_t line, bool single) = 0;
    virtual void ExternalInterruptDisable(std::uint8_t line, bool single) = 0;
    virtual void SetClockPause(std::uint8_t index, std::uint8_t value) = 0;
    virtual void ShowQueueStatus() = 0;

    /// An interrupt has room for four semaphores. Indices from 192 on mean the vectors from 224 on.
    int ExternalInterruptSemaRegister(std::uint8_t owner, std::uint8_t index, SEMA semaphore);
    int ExternalInterruptSemaUnregister(std::uint8_t index, SEMA semaphore);

  protected:
    enum : std::uint32_t {
        responseVector = 192,
        firstFaultVector = 196,
        upperVectors = 224,
        noVector = 288,
    };

    CSpmiController(const char* name, CObject* parent, void* controllerBase, unsigned int line,
                    unsigned int taskPriority);
    /// Ends interrupts and task. A subclass's destructor starts with it.
    void Halt();

    virtual std::uint32_t IRQGetVector() = 0; ///< the lowest that is pending and enabled
    virtual void IRQEnableVector(std::uint32_t vector, bool enable) = 0;
    virtual void IRQClearVector(std::uint32_t vector) = 0;
    // These and what follows need m_requestListMutex.
    virtual int RequestEnqueue(const CSpmiRequest& request) = 0;
    virtual bool ResponseWaiting() = 0;
    virtual int ResponseDequeue(CSpmiResponse& response) = 0;
    virtual int FaultDequeue(CSpmiFault& fault) = 0;
    virtual void QueuesClear() = 0;

    int ResponseProcess(CSpmiResponse& response);
    void FaultProcess(const CSpmiFault& fault) const;
    void RequestsDrop();
    void InterruptTableClear();

    const unsigned int line_;
    bool mapped_ = false;
    bool hwOK_ = true;
    std::uint32_t m_faultCount = 0;
    /// Lock order: this, which a caller holds while it waits, then the list's.
    PooledMutex m_mutex{"m_mutex != (PELLUMMUTEX)0"};
    PooledMutex m_requestListMutex{"m_requestListMutex != (PELLUMMUTEX)0"};

  private:
    struct Access;
    struct Interrupt {
        std::uint8_t owner;
        std::array<SEMA, 4> semaphores; ///< zeros follow
    };

    static void SpmiTask();
    static int SpmiISR(void* controller);
    int Transfer(const Access& access);
    int WriteValue(unsigned short slave, unsigned short reg, std::span<const unsigned char> value);
    bool MakeRoom(std::size_t count);
    int Send(const CSpmiRequest& request);
    void ResponsesProcess();

    PooledSemaphore m_syncReqWaitSema{"m_syncReqWaitSema != 0"};
    PooledSignal m_respSema{"m_respSema != 0"}, m_faultSema{"m_faultSema != 0"};
    std::uint32_t m_spmiIsrHandle = 0;
    TASK m_spmiTaskId = 0;
    std::uint64_t irqTime_ = 0;

    std::array<Interrupt, 256> interrupts_ = {};
    std::array<CSpmiRequest, maxRequests> batch_;        ///< of the caller with m_mutex
    std::array<CSpmiRequest, maxRequests> m_requestList; ///< sent, oldest first
    std::size_t pending_ = 0;
};
