/*
 * Supplies what the layouts' parsers have in common: it keeps the view of the image, turns single
 * build items into the records that callers want, and checks that a block fits before it is
 * decoded. The build records go through the virtual GetBuildInfo(), so a derived parser need only
 * override that one.
 */
#include "camera/drivers/NVMParser/CNVMParserBase.h"

#include "pellum/check.h"
#include "pellum/objects/CLogger.h"

CNVMParserBase::CNVMParserBase(const char* name, CObject* parent, std::span<std::uint8_t> image)
    : CObject(name, parent), pNVM(image) {
    PELLUM_CHECK_TEXT(ASSERT, "pNVM", image.data() != nullptr);
}

int CNVMParserBase::Info() const {
    Outputter()("\n");
    Outputter()("CNVMParserBase\n");
    CLogger::Print("  pNVM    %p\n", pNVM.data());
    return Outputter()("\n");
}

nvm::Module CNVMParserBase::Module() const {
    // Without build information each item is 0, not Module::any, so a pattern that names a nonzero
    // project doesn't match.
    const auto item = [this](Item which) { return static_cast<int>(GetBuildInfo(which)); };
    return {.project = item(Item::CameraProject),
            .version = item(Item::ProjectVersion),
            .build = item(Item::CameraBuild),
            .plant = item(Item::IntegratorPlantCode),
            .config = item(Item::ConfigNumber)};
}

CNVMParserBase::Status
CNVMParserBase::UpdateModuleBuildInfo(sCImageSensorModuleInfo* moduleInfo) const {
    PELLUM_CHECK(ASSERT, moduleInfo);
    // Items are cut to 16 bits here, as the record's fields are filled from words.
    const auto item = [this](Item which) { return static_cast<Word>(GetBuildInfo(which)); };
    moduleInfo->IntegratorId = item(Item::IntegratorPlantCode);
    moduleInfo->ActuatorId = item(Item::Actuator);
    moduleInfo->LensId = item(Item::Lens);
    moduleInfo->IRCFId = item(Item::IRCF);
    moduleInfo->DriverId = item(Item::Driver);
    moduleInfo->CameraBuild = item(Item::CameraBuild);
    return 0;
}

CNVMParserBase::Status CNVMParserBase::GetFPDCCoeffs(std::uint32_t* revision,
                                                     uCIspFPDCCoeff* coefficients,
                                                     std::uint32_t* crcOk) {
    if (revision != nullptr) *revision = 0;
    if (coefficients != nullptr) *coefficients = {};
    if (crcOk != nullptr) *crcOk = 0;
    // Complete outputs give status 0 even though there is no table; the cleared crcOk is what
    // tells the caller.
    return revision == nullptr || coefficients == nullptr || crcOk == nullptr;
}

nvm::Bytes CNVMParserBase::Locate(nvm::Bytes image, std::size_t offset, std::size_t length,
                                  const char* what) const {
    // `length` is only a minimum. In an image of 100 bytes, offset 90 with length 4 yields the
    // last 10 bytes, and with length 20 nothing.
    if (image.part(offset, length)) return image.from(offset);
    PELLUM_ERROR(debugLevel_, "%s: %s at %#zx doesn't fit the image", NameGet(), what, offset);
    return {};
}
