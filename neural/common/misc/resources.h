#pragma once
// What an object takes from the heap and from the framework's pools when it is built. Without these
// it can't exist, so a failure stops the firmware, with the text that the caller names.

#include "pellum/check.h"
#include "pellum/filters/CPipe.h"
#include "pellum/make.h"
#include "pellum/port/port.h"
#include "pellum/tasks/CResourcePool.h"
#include "pellum/tasks/CSemaphorePool.h"
#include "pellum/tasks/CSignalPool.h"

#include <cstring>

namespace neural {

using pellum::make, pellum::make_array;

/// A lock of the resource pool, for CScopedLock.
class Mutex {
  public:
    explicit Mutex(const char* check = "mutex != (PELLUMMUTEX) 0")
        : number_(CResourcePool::Instance()->ObjectAcquire()) {
        PELLUM_CHECK_TEXT(ASSERT, check, number_ != 0);
    }
    ~Mutex() { CResourcePool::Instance()->ObjectReturn(number_); }
    Mutex(const Mutex&) = delete;
    Mutex& operator=(const Mutex&) = delete;
    operator PELLUMMUTEX() const { return number_; }

  private:
    const PELLUMMUTEX number_;
};

/// A semaphore with its unit of the signal pool, for CIOObject::Spawn(), which takes both over.
inline SEMA signal_semaphore(const char* check) {
    const bool signalAvail = CSignalPool::Instance()->Acquire();
    PELLUM_CHECK(ASSERT, signalAvail == true);
    const SEMA semaphore = CSemaphorePool::Instance()->ObjectAcquire();
    PELLUM_CHECK_TEXT(ASSERT, check, semaphore != 0);
    return semaphore;
}

/// One that stays with its owner.
class Semaphore {
  public:
    explicit Semaphore(const char* check) : number_(signal_semaphore(check)) {}
    ~Semaphore() {
        pellum::port::clear(number_);
        CSemaphorePool::Instance()->Return(number_);
        CSignalPool::Instance()->Return();
    }
    Semaphore(const Semaphore&) = delete;
    Semaphore& operator=(const Semaphore&) = delete;

    void signal() const { pellum::port::signal(number_); }
    void wait() const { pellum::port::wait(number_, PELLUM_FOR_EVER); }
    operator SEMA() const { return number_; }

  private:
    const SEMA number_;
};

/// Posts a data message, and waits for room in the pipe.
template <typename Body>
void post(CPipe& pipe, std::size_t sequence, const Body& body) {
    static_assert(sizeof(body) <= PELLUMMSG_PAYLOAD_MAX);
    pellumMsg message = {};
    message.header = pellumMsgHeader(pellumMsgKind::data, sequence, sizeof(body));
    std::memcpy(&message.data, &body, sizeof(body));
    const int rc = pipe.Post(&message, PELLUM_FOR_EVER);
    PELLUM_CHECK(ASSERT, rc == 0);
}

/// The body of such a message, in DataProcessor().
template <typename Body>
Body posted(std::size_t size, const void* pCmd) {
    PELLUM_CHECK_TEXT(ASSERT, "size == sizeof(*pCmd)", size == sizeof(Body));
    PELLUM_CHECK(ASSERT, pCmd);
    Body body;
    std::memcpy(&body, pCmd, sizeof(body));
    return body;
}

} // namespace neural
