/*
 * Passes a token back and forth, either through a scratch register shared with the host or through
 * a semaphore between tasks. In the register, giving waits for the empty value and writes the
 * token, and getting waits for the token and writes the empty value, so the two have to alternate.
 * The variant without a host only signals when it gives and waits when it gets. The object made
 * last is the one that Instance() returns.
 */
#include "pellum/link/CIPSynchro.h"

#include "arch/processor.h"
#include "pellum/check.h"
#include "pellum/hardware/CGPIOManager.h"
#include "pellum/link/wire.h"
#include "pellum/port/port.h"
#include "pellum/tasks/CSemaphorePool.h"

namespace port = pellum::port;

CIPSynchro* CIPSynchro::instance = nullptr;

CIPSynchro::CIPSynchro(const char* name, CObject* parent, bool given)
    : CObject(name, parent), sema_(CSemaphorePool::Instance()->ObjectAcquire()) {
    PELLUM_CHECK(ASSERT, sema_ != 0);
    if (given) port::signal(sema_);
    instance = this;
}

CIPSynchro::~CIPSynchro() {
    instance = nullptr;
    port::wait(sema_, PELLUM_FOR_EVER); // whoever has the token gives it back first
    CSemaphorePool::Instance()->Return(sema_);
}

int CIPSynchro::Info() const {
    CObject::Info();
    return Outputter()("  semaphore = %#08x\n", static_cast<unsigned>(sema_));
}

// --- with the host ------------------------------------------------------------------------------

namespace {

constexpr std::uint32_t nobody = 0;

/// Takes what is in the register for something else once it is what somebody waits for.
void exchange(std::uint32_t expected, std::uint32_t value) {
    // Polls without a time limit: the caller stays here until the other side has changed the
    // register. Reading and writing are two separate steps, so two tasks that wait for the same
    // value could both see it and both go on. Only one at a time may do so.
    CGPIOManager& registers = *CGPIOManager::Instance();
    while (registers.Read(pellum::scratch::answer) != expected)
        arch::relax();
    registers.Write(pellum::scratch::answer, value);
}

} // namespace

CIPSynchroReal::CIPSynchroReal(const char* name, CObject* parent, bool given)
    : CIPSynchro(name, parent, given) {
    // A value left in the register from before would be taken for a token, or would keep
    // TokenGive() waiting for an empty register.
    CGPIOManager::Instance()->Write(pellum::scratch::answer, nobody);
}
void CIPSynchroReal::TokenGet() { exchange(pellum_token, nobody); }
void CIPSynchroReal::TokenGive() { exchange(nobody, pellum_token); }

// --- without ------------------------------------------------------------------------------------

CIPSynchroFake::CIPSynchroFake(const char* name, CObject* parent, bool given)
    : CIPSynchro(name, parent, given), token_(CSemaphorePool::Instance()->ObjectAcquire()) {
    PELLUM_CHECK_TEXT(ASSERT, "token != 0", token_ != 0);
}
CIPSynchroFake::~CIPSynchroFake() {
    // A token that nobody took would otherwise go back to the pool with the semaphore, and its
    // next owner's first wait would end too early.
    port::clear(token_);
    CSemaphorePool::Instance()->Return(token_);
}
// This wait sleeps in the kernel, unlike the polling of the register.
void CIPSynchroFake::TokenGet() { port::wait(token_, PELLUM_FOR_EVER); }
void CIPSynchroFake::TokenGive() { port::signal(token_); }

int CIPSynchroFake::Info() const {
    CIPSynchro::Info();
    return Outputter()("  token semaphore = %#08x\n", static_cast<unsigned>(token_));
}
