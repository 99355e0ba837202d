#include "camera/drivers/FE/CConfigDrv.h"

#include "pellum/check.h"
#include "pellum/objects/CRoot.h"

CConfigDrv::CConfigDrv(const char* name, CObject* parent, void* base)
    : CDeviceDriver(name, parent, base) {
    instance = this;
}

CConfigDrv::~CConfigDrv() {
    for (std::size_t i = 0; i < maskCount.size(); ++i)
        PELLUM_CHECK(ASSERT, maskCount[i] == 0);
    if (instance == this) instance = nullptr;
}

CConfigDrv* CConfigDrv::Instance(CObject* parent) {
    if (instance == nullptr)
        instance = CConfigDrvHxInit(parent != nullptr ? parent : CRoot::Instance());
    PELLUM_CHECK(ASSERT, instance);
    return instance;
}

int CConfigDrv::ISRCallbackWithSource(void* driver, unsigned int line) {
    static_cast<CConfigDrv*>(driver)->ServiceRoutine(static_cast<int>(line));
    return 1;
}

int CConfigDrv::InterruptRegister(eQispInterruptSource source, Callback callback, void* context) {
    return callbacks_.Register(source, callback, context);
}

void CConfigDrv::InterruptUnregister(int id) { callbacks_.Unregister(id); }

void CConfigDrv::Dispatch(eQispInterruptSource source, std::uint32_t status) const {
    callbacks_.Call(source, status);
}
