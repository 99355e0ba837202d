// The server serves nobody, and images hold no registers yet: only their sections' versions.

#include "camera/IspEngine/CIspEngineServerFiske.h"
#include "camera/IspEngine/CIspFDRegConfigFiske.h"
#include "camera/IspEngine/CIspHWRegConfigFiske.h"
#include "pellum/check.h"

#include <new>
#include <utility>

CIspEngineServerFiske::CIspEngineServerFiske(const char* name, CObject* parent, int, unsigned int,
                                             unsigned int, unsigned int, unsigned int)
    : CIspEngineServer(name, parent) {}

void CIspFDRegConfigFiske::Init(unsigned int depthRegPool) {
    PELLUM_CHECK(ASSERT, depthRegPool >= 20);
}
void CIspFDRegConfigFiske::Destroy() {}

void CIspHWRegConfigFiske::Init(unsigned int, unsigned int) {
    pHWBank = {new (std::nothrow) CIspHWRegConfigFiske("DefaultFiskeHWBank0", nullptr, 0, true),
               new (std::nothrow) CIspHWRegConfigFiske("DefaultFiskeHWBank1", nullptr, 1, true)};
    PELLUM_CHECK(ASSERT, NULL != pHWBank[0]);
    PELLUM_CHECK(ASSERT, NULL != pHWBank[1]);
}

void CIspHWRegConfigFiske::Destroy() {
    for (CIspHWRegConfig*& bank : pHWBank)
        delete std::exchange(bank, nullptr);
}

void CIspHWRegConfigFiske::CopySectionFrom(CIspHWRegConfig* source, unsigned int sectionId, bool,
                                           bool, bool) {
    PELLUM_CHECK(ASSERT, sectionId < ISPHWFISKESectionId_MaxNbr);
    PELLUM_CHECK_TEXT(ASSERT, "NULL!=Src", source != nullptr);
    version_[sectionId] = static_cast<CIspHWRegConfigFiske*>(source)->version_[sectionId];
}
