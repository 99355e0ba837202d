/*
 * Builds the one shared AlgoMisc; mpInstance must be null before the call.
 */
#include "camera/IspEngine/AlgoMisc/AlgoMisc.h"

#include "pellum/check.h"
#include "pellum/make.h"

void AlgoMisc::CreateInstance() {
    PELLUM_CHECK(ASSERT, mpInstance == __null);
    mpInstance = pellum::create<AlgoMisc>("mpInstance");
}
