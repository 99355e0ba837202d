#include "camera/IspEngine/Fiske/CIspHWStateFiske.h"

#include "camera/IspEngine/registers/map.h"
#include "camera/IspEngine/registers/routes.h"
#include "camera/common/SysUtil.h"
#include "camera/common/services/CPowerControlService.h"

CIspHWStateFiske::~CIspHWStateFiske() {
    if (!IsBackEndOn()) SwitchBackEnd(true);
}

bool CIspHWStateFiske::IsBackEndOn() const {
    const bool isPowerDomainPowerOn = IsSectionPowerOn(isp::back_end_sections.front());
    for (const std::uint32_t sectionId : isp::back_end_sections)
        PELLUM_CHECK(ASSERT, isPowerDomainPowerOn == IsSectionPowerOn(sectionId));
    return isPowerDomainPowerOn;
}

void CIspHWStateFiske::SwitchBackEnd(bool on) {
    if (CPowerControlService* const service = CPowerControlService::instance)
        service->PowerControl(PowerDomain_Id_Fiske_BACK_END, on);
    (on ? poweredOnAt_ : poweredOffAt_) = IspTimeCodeGet();
    for (const std::uint32_t sectionId : isp::back_end_sections)
        Section(sectionId).poweredOff = !on;
}

void CIspHWStateFiske::PowerOnSection(std::uint8_t sectionIdIn) {
    PELLUM_CHECK(ASSERT, sectionIdIn < ISPHWFISKESectionId_MaxNbr);
    if (!isp::is_back_end(sectionIdIn) || IsBackEndOn()) return;
    for (const std::uint32_t sectionId : isp::back_end_sections)
        PELLUM_CHECK(ASSERT, IsSectionReadyToPowerOn(sectionId));
    SwitchBackEnd(true);
}

const std::uint32_t* CIspHWStateFiske::PowerOffOneDomain(std::uint8_t domain,
                                                         std::uint32_t& count) {
    if (domain != backEndDomain) return nullptr;
    count = 0;
    const auto unused = [this](std::uint32_t id) { return IsSectionReadyToPowerOn(id); };
    if (!IsBackEndOn() || !std::ranges::all_of(isp::back_end_sections, unused)) return nullptr;
    SwitchBackEnd(false);
    count = isp::back_end_sections.size();
    return isp::back_end_sections.data();
}
