#pragma once
// One of the chip's I2C masters. A driver reads and writes at once, or collects writes and sends
// them in one burst, perhaps only if there is time for it before the sensor's next frame. Any task
// may call; a task of the controller's own completes the transfers in their order.

#include "camera/devices/CIOController.h"
#include "camera/drivers/I2C/smb_request.h"
#include "camera/drivers/I2C/smb_setup.h"
#include "camera/drivers/RegisterBlock.h"

/// What a burst changes in a sensor; each has a deadline of its own within the frame.
enum eDeviceI2CUpdateType : std::uint32_t {
    I2C_UPDATE_UNTIMED,
    I2C_UPDATE_EXPOSURE,
    I2C_UPDATE_FRAME_LENGTH,
    I2C_UPDATE_ANALOG_GAIN,
    I2C_UPDATE_EXPOSURE_AND_FRAME_LENGTH,
    I2C_UPDATE_DIGITAL_GAIN,
};

/// What the bus's operations answer.
enum : int { SMB_OK = 0, SMB_FAILED = 1, SMB_TIMED_OUT = 2, SMB_FIFO_FULL = 3, SMB_NO_TIME = 4 };

inline constexpr std::size_t SMB_RECEIVE_FIFO_MAX_SIZE = 128; ///< a read is shorter

class CSMBusController : public CIOController {
  public:
    /// The microseconds that are left for an update.
    using Margin = std::uint32_t (*)(void* context, eDeviceI2CUpdateType type);

    /// Without registers it takes nothing from the kernel: the subclass is the bus.
    CSMBusController(const char* name, CObject* parent, void* registerBase, unsigned int line,
                     unsigned int taskPriority);
    CSMBusController(const char* name, CObject* parent)
        : CSMBusController(name, parent, nullptr, 0, 0) {}
    ~CSMBusController() override;

    /// The trace filter. With `show` 0 it becomes up to eight `addresses`, with 0x80 added for a
    /// device's reads; `key` 0xCA1B also raises the debug level so that traces appear.
    std::uint64_t SpecialFn(std::uint64_t show, std::uint64_t addresses, std::uint64_t,
                            std::uint64_t key) override;
    using CObject::Info;
    int Info() const override;
    /// Frees a jammed bus if it can, and drops all requests. SMB_FAILED: the bus is of no use.
    int Reset() override;
    int Standby(bool enter) override;

    // These send what is queued, too, and come back when the bus is done. A write has five tries.
    int Read(unsigned short dev, const unsigned char* reg, unsigned long regLen,
             unsigned char* data, unsigned long dataLen, unsigned int timeout) override;
    int Write(unsigned short dev, const unsigned char* reg, unsigned long regLen,
              const unsigned char* data, unsigned long dataLen, unsigned int timeout) override;
    int Write(unsigned short dev, unsigned short reg, unsigned char value, unsigned int) override;
    int Write(unsigned short dev, unsigned short reg, unsigned short value, unsigned int) override;
    int Write(unsigned short dev, unsigned short reg, unsigned int value, unsigned int) override;

    /// The bytes are in `data` when the semaphore is signalled.
    virtual int ReadAsync(unsigned short dev, const unsigned char* reg, unsigned long regLen,
                          unsigned char* data, unsigned long dataLen, SEMA semaphore, unsigned int);
    virtual int ReadWithPriority(unsigned short dev, const unsigned char* reg, unsigned long regLen,
                                 unsigned char* data, unsigned long dataLen, int /*priority*/,
                                 unsigned int timeout) {
        return Read(dev, reg, regLen, data, dataLen, timeout);
    }
    virtual int WriteWithPriority(unsigned short dev, const unsigned char* reg,
                                  unsigned long regLen, const unsigned char* data,
                                  unsigned long dataLen, int /*priority*/, unsigned int timeout) {
        return Write(dev, reg, regLen, data, dataLen, timeout);
    }
    virtual int WriteNoAck(unsigned char, unsigned char, unsigned char, unsigned int) { return 0; }

    /// Both buffers must stay as they are until the burst is over.
    virtual int EnqueueWrite(unsigned short dev, const unsigned char* reg, unsigned long regLen,
                             const unsigned char* data, unsigned long dataLen, unsigned int);
    /// Keeps its own copy of up to two bytes of register and four of value, high bytes first.
    virtual int EnqueueQuickWrite(unsigned short dev, unsigned short reg, unsigned long regLen,
                                  unsigned int value, unsigned long dataLen, unsigned int);
    /// Sends what is queued, or drops it: SMB_FIFO_FULL, SMB_NO_TIME. The semaphore, if any, tells
    /// that all of it has arrived; a device that doesn't answer is only logged.
    virtual int Trigger(bool checkTime, eDeviceI2CUpdateType type, SEMA semaphore);
    /// Until the hardware has nothing pending, for so many ticks at most.
    virtual int Wait(int maxTries, unsigned int);

    virtual void RegisterVBlankMargin(Margin margin, void* context);
    virtual bool SmbHwOK() { return hwOK_; }
    /// Takes over the board's speed and timing for the channel.
    virtual void SetSMBRegisters(unsigned long channel, bool);
    virtual void SetOutputClockFrequency(unsigned int hz);
    virtual bool IsDummy() { return false; }

  protected:
    static constexpr int traceLevel = 25; ///< the debug level from which transfers are logged
    static constexpr int attempts = 5;
    enum class Result : std::uint8_t { pending, completed, failed };

    /// Whether so many bytes, with half as much time again, fit into what is left of the blanking.
    bool FitsBlanking(std::uint32_t bytes, eDeviceI2CUpdateType type) const;
    bool Traces(const sSMBRequest& request, int level) const;
    void TraceRead(const sSMBRequest& request, std::size_t received) const;
    /// Takes the board's record for the channel.
    void SetupLoad(unsigned long channel);
    void DividerDerive(unsigned int hz);
    /// To a register with a 16-bit address; `option` is the last argument of Write().
    virtual int WriteValue(unsigned short dev, sSMBRequest::Bytes reg, sSMBRequest::Bytes value,
                           unsigned int option);

    sSMBSetupRegs setup_ = {};
    std::uint32_t divider_;
    std::uint32_t speed_ = 400'000;
    std::uint16_t errDetected_ = 0; ///< reads whose end was found only by their data
    bool hwOK_ = true;
    Result result_ = Result::pending; ///< of the transfer that a caller waits for

  private:
    struct Master;

    RegisterBlock Registers() const { return RegisterBlock(baseAddr_); }
    void EnqueueOps(const sSMBRequest& request);
    void Send(const sSMBRequest& request) const;
    void TraceWrite(const sSMBRequest& request) const;
    bool AwaitResult(unsigned int timeout);
    void Abandon(const char* label);
    void Discard(const char* label);
    void Flush();

    static void SmbTask();
    static int SmbISR(void* controller);
    void Service();
    void XenProcess();
    void LeftoverProcess();
    void OneReqProcess(const sSMBRequest& request);
    void ErrProcess();

    std::uint32_t LinesSample() const;
    bool BusRecover();
    void TimingAdjust() const;
    void DividerWrite() const;

    Master* master_ = nullptr; ///< only with registers
    std::uint64_t i2cDumpAddrs_ = 0;
    Margin margin_ = nullptr;
    void* marginContext_ = nullptr;
};
