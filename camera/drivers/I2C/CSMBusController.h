#pragma once
// One of the chip's I2C masters. A driver reads and writes at once, or collects writes and sends
// them in one burst, perhaps only if there is time for it before the sensor's next frame.

#include "camera/devices/CIOController.h"
#include "camera/drivers/I2C/smb_setup.h"

#include <array>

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
enum : int { SMB_OK = 0, SMB_FAILED = 1, SMB_FIFO_FULL = 3, SMB_NO_TIME = 4 };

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

    using CObject::Info;
    int Info() const override;
    int Reset() override;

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

  private:
    struct sSMBRequest {
        bool isRead = false;
        bool isQuick = false;
        std::uint16_t dev = 0;
        const unsigned char* subAddr = nullptr;
        std::size_t subAddrLen = 0;
        const unsigned char* source = nullptr;
        unsigned char* destination = nullptr;
        std::size_t dataLen = 0;
        std::array<unsigned char, 6> quick = {}; ///< register, then value

        const unsigned char* Register() const { return isQuick ? quick.data() : subAddr; }
        const unsigned char* Data() const { return isQuick ? &quick[subAddrLen] : source; }
        std::size_t Words() const { return subAddrLen + (isRead ? 3 : dataLen + 1); }
    };

    static int SmbISR(void* controller);
    std::uintptr_t At(std::uintptr_t offset) const;
    void DividerSet(std::uint32_t divider);
    int WriteValue(unsigned short dev, unsigned short reg, unsigned int value, std::size_t size);
    void Enqueue(const sSMBRequest& request);
    void EnqueueRead(unsigned short dev, const unsigned char* reg, unsigned long regLen,
                     unsigned char* data, unsigned long dataLen);
    int Admit(bool checkTime, eDeviceI2CUpdateType type);
    int SendQueued(unsigned int timeout);
    bool Transfer(const sSMBRequest& request, int ticks);

    const unsigned int line_;
    std::uint32_t smbIsrHandle_ = 0;
    PELLUMMUTEX mutex_ = 0;
    SEMA waitSema_ = 0;
    volatile std::uint32_t status_ = 0; ///< all that interrupts have seen of the transfer
    std::array<sSMBRequest, 32> triggerQueue_;
    std::size_t queued_ = 0;
    std::uint32_t divider_ = 4;
    std::uint32_t speed_ = 400'000;
    std::uint16_t errDetected_ = 0;
    bool hwOK_ = true;
    Margin margin_ = nullptr;
    void* marginContext_ = nullptr;
};
