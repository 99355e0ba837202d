/*
 * Builds the one root object at its first use; the constructor stores it in `instance`, and the
 * destructor clears that again.
 */
#include "pellum/objects/CRoot.h"

#include "pellum/check.h"

#include <new>

CRoot* CRoot::instance = nullptr;

CRoot::CRoot() : CObject("ROOT", nullptr) {
    PELLUM_CHECK(ASSERT, instance == 0);
    instance = this;
}

CRoot::~CRoot() { instance = nullptr; }

CRoot* CRoot::Instance() {
    if (instance == nullptr) new (std::nothrow) CRoot;
    PELLUM_CHECK(ASSERT, instance != 0);
    return instance;
}
