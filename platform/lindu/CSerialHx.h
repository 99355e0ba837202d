#pragma once
// A UART of the wrapper, with or without interrupts. The console of a firmware that has no host.

#include "pellum/objects/CObject.h"

#include <array>

class CSerialHx final : public CObject {
  public:
    static constexpr int no_interrupt = -1;
    CSerialHx(const char* name, CObject* parent, std::uintptr_t base, int txInterrupt,
              int rxInterrupt, int errInterrupt);
    ~CSerialHx() override;

    void Init(std::uint32_t clock, std::uint32_t baud, bool loop = false);
    int PutChar(char character);
    int GetChar();
    int GetAvailableChar(); ///< 0 when none comes soon

    // Both answer how many characters they have moved.
    std::size_t Read(char* buffer, std::size_t size);
    std::size_t Write(const char* buffer, std::size_t size);

    using CObject::Info;
    int Info() const override;

    /// Signalled by the interrupts, unless it is 0.
    SEMA semaphore = 0;

  private:
    struct Interrupt {
        int line;
        std::uint32_t handle;
        bool IsUsed() const { return line != no_interrupt; }
    };
    Interrupt Attach(int line, int (*callback)(void*));
    void Enable(const Interrupt& interrupt);
    std::uint32_t Register(std::uintptr_t offset) const;
    void Set(std::uintptr_t offset, std::uint32_t value);
    std::size_t Received() const; ///< characters in the hardware's buffer
    bool HasChar() const;
    void Acknowledge(std::uint32_t bits);
    int Notify() const; ///< whoever waits for the port

    static int ISRRxCallback(void* serial);
    static int ISRTxCallback(void* serial);
    static int ISRErrCallback(void* serial);

    const std::uintptr_t base_;
    std::array<char, 2048>* buffer_ = nullptr; ///< what has come, with the receive interrupt
    std::size_t read_ = 0, write_ = 0;
    std::uint32_t error_ = 0;
    const Interrupt rx_, tx_, err_;
};

// The same console before there are any objects.
void BSP_serial_init(std::uint32_t clock, std::uint32_t baud);
void BSP_putchar(char character);
