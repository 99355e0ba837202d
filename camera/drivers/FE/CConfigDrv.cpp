#include "camera/drivers/FE/CConfigDrv.h"

#include "pellum/check.h"
#include "pellum/objects/CRoot.h"

CConfigDrv::CConfigDrv(const char* name, CObject* parent, void* base)
    : CDeviceDriver(name, parent, base) {}

CConfigDrv::~CConfigDrv() {
    if (instance == this) instance = nullptr;
}

CConfigDrv* CConfigDrv::Instance(CObject* parent) {
    if (instance == nullptr)
        instance = CConfigDrvHxInit(parent != nullptr ? parent : CRoot::Instance());
    PELLUM_CHECK(ASSERT, instance);
    return instance;
}
