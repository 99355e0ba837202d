#include "camera/common/services/CHostMetaDataService.h"

CHostMetaDataService::CHostMetaDataService(const char* name, CObject* parent)
    : CObject(name, parent) {
    Publish(this);
}

sDMAConfigInfo* CHostMetaDataService::DMAConfigOneSectionGet(std::size_t ch,
                                                             const HostBlock& block) {
    PELLUM_CHECK_TEXT(PRE, "pHostMetaData != 0", block.header() != nullptr);
    PELLUM_CHECK(PRE, ch < ISP_CAMERA_CHANNEL_TOT);
    sDMAConfigSection* const section = block.section<sDMAConfigSection>();
    if (section == nullptr) return nullptr;

    const CScopedLock guard(dmaConfigInfoMutex[ch]);
    // The host can write there too: the count is read once.
    const std::uint32_t count = static_cast<volatile std::uint32_t&>(section->count);
    if (count >= std::size(section->entries)) return nullptr;
    section->count = count + 1;
    return &section->entries[count];
}
