#include "camera/IspEngine/AlgoMisc/AlgoMisc.h"

#include "pellum/check.h"

#include <new>

void AlgoMisc::CreateInstance() {
    PELLUM_CHECK(ASSERT, mpInstance == __null);
    mpInstance = new (std::nothrow) AlgoMisc;
    PELLUM_CHECK(ASSERT, mpInstance);
}
