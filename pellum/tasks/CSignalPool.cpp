#include "pellum/tasks/CSignalPool.h"

#include "arch/processor.h"
#include "pellum/check.h"

#include <algorithm>

CSignalPool* CSignalPool::instance = nullptr;

CSignalPool::CSignalPool(const char* name, CObject* parent, std::size_t maxsig)
    : CObject(name, parent), tot_(maxsig), available_(maxsig) {
    PELLUM_CHECK(PRE, maxsig > 0);
    instance = this;
}

CSignalPool::~CSignalPool() {
    PELLUM_CHECK(PRE, available_ == tot_, (void)0);
    instance = nullptr;
}

bool CSignalPool::Acquire() {
    const arch::IrqMask mask;
    if (available_ == 0) return false;
    --available_;
    ++exchanged_;
    watermark_ = std::max(watermark_, tot_ - available_);
    return true;
}

void CSignalPool::Return() {
    const arch::IrqMask mask;
    const bool ok = available_ < tot_;
    if (ok) ++available_;
    PELLUM_CHECK(POST, ok == true, (void)0);
}

int CSignalPool::Info() const {
    const PellumPrinter print = Outputter();
    CObject::Info();
    print("  pool = %d\n", static_cast<int>(tot_));
    print("  in-use = %zu, watermark = %zu\n", tot_ - available_, watermark_);
    print("  free = %zu\n", available_);
    return print("  exchanged = %zu\n", exchanged_);
}
