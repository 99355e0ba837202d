#pragma once
// The kernel's timers. Each signals an event; see port/port.h for what can be done with one.

#include "pellum/objects/CObject.h"
#include "pellum/port/port.h"

class CTimerPool final : public CObject {
  public:
    CTimerPool(const char* name, CObject* parent, std::size_t maxtimers);
    ~CTimerPool() override;

    pellum::port::Timer* Acquire(); ///< null: none left
    void Return(pellum::port::Timer* timer);

    using CObject::Info;
    int Info() const override;

    static CTimerPool* Instance() { return instance; }
    static CTimerPool* instance;

  private:
    PELLUMMUTEX mutex_ = 0;
    pellum::port::Timer** timerArray_ = nullptr; ///< the ones handed out; null in free places
    std::size_t tot_;
    std::size_t available_;
    std::size_t exchanged_ = 0;
    std::size_t watermark_ = 0;
};
