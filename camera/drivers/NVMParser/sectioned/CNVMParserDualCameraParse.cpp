// How the sectioned parser walks a header, and what it corrects on the way.

#include "camera/drivers/NVMParser/blocks/header.h"
#include "camera/drivers/NVMParser/sectioned/CNVMParserDualCamera.h"
#include "camera/drivers/NVMParser/sectioned/sections.h"
#include "camera/system/traits/board_traits.h"
#include "pellum/make.h"
#include "pellum/objects/CLogger.h"

#include <cstdio>
#include <cstring>

using Parser = CNVMParserDualCamera;

struct CNVMParserDualCamera::Walk {
    nvm::Bytes image;
    unsigned header; ///< its revision
};

namespace nvm::walk {

namespace {

constexpr const Kind* kinds[Parser::sectionSlots] = {&build_info::kind,
                                                     &colour_af::kind,
                                                     &shading::kind,
                                                     &aps::kind,
                                                     &galdrin::kind,
                                                     &group_build_info::dual_kind,
                                                     &galdrin::recal_kind,
                                                     &distortion::kind,
                                                     &extrinsic::kind,
                                                     &colour_override::kind,
                                                     &fpdc::kind,
                                                     &colour_recal::kind,
                                                     &group_build_info::multi_kind,
                                                     &defect_tagging::kind};
constexpr const char* table_names[] = {"pDefectMap", "pFPCGainTable", "pFPCXTalkMap",
                                       "pDualHeader"};

/// The order matters: all rules need the build information, and distortion needs the extrinsic
/// section's coordinate model.
struct Step {
    Parser::Slot slot;
    std::uint8_t field;
    const char* logged = nullptr;
};
constexpr Step header1_steps[] = {
    {Parser::BuildInfo, header1::BUILD_INFO},
    {Parser::ColorAFCal, header1::COLOR_AF_CAL},
    {Parser::ColorShading, header1::COLOR_SHADING},
    {Parser::DefectMap, header1::DEFECT_MAP},
    {Parser::FPDC, header1::FPDC},
    {Parser::APSComCal, header1::APS_CAL},
    {Parser::GaldrinCal, header1::GALDRIN_CAL},
    {Parser::FPCGainTable, header1::FPC_GAIN_TABLE},
    {Parser::FPCXTalkMap, header1::FPC_XTALK_MAP},
    {Parser::DualHeader, header1::DUAL_HEADER},
};
constexpr Step dual_header_steps[] = {
    {Parser::DualBuildInfo, dual_header::DualBuildInfo},
    {Parser::ColorReCal, dual_header::ColorReCal, "ColorReCal"},
    {Parser::OverrideCal, dual_header::OverrideCal, "OverrideCal"},
    {Parser::GaldrinReCal, dual_header::GaldrinReCal, "GaldrinReCal"},
    {Parser::ExtCal, dual_header::Extrinsic},
    {Parser::DistCal, dual_header::Distortion},
};
constexpr Step header2_steps[] = {
    {Parser::BuildInfo, header2::BUILD_INFO},
    {Parser::ColorAFCal, header2::COLOR_AF_CAL},
    {Parser::OverrideCal, header2::OVERRIDE_CAL},
    {Parser::ColorShading, header2::COLOR_SHADING},
    {Parser::APSComCal, header2::APS_CAL},
    {Parser::GaldrinCal, header2::GALDRIN_CAL},
    {Parser::ExtCal, header2::MULTI_EXTRINSIC_CAL},
    {Parser::DistCal, header2::DISTORTION},
    {Parser::GaldrinReCal, header2::GALDRIN_RECAL},
    {Parser::ColorReCal, header2::COLOR_RECAL},
    {Parser::FPCGainTable, header2::FPC_GAIN_TABLE},
    {Parser::FPCXTalkMap, header2::FPC_XTALK_MAP},
    {Parser::FPDC, header2::FPDC}, // from header revision 3 on
    {Parser::MultiBuildInfo, header2::MULTI_BUILD_INFO},
    {Parser::MultiDPCTagging, header2::MULTI_DPC_TAGGING},
};

bool is_known(unsigned header) { return header >= 1 && header <= 3; }

bool rewrite(std::span<std::uint8_t> image, std::size_t field, std::uint16_t from,
             std::uint16_t to) {
    if (!Bytes(image).part(field, sizeof to) || Bytes(image).word(field) != from) return false;
    std::memcpy(&image[field], &to, sizeof to);
    return true;
}

/// One plant left the offset out for one series of builds.
void restore_distortion_offset(std::span<std::uint8_t> image, const Module& module) {
    constexpr std::uint16_t place = 0x826;
    if (module.is({.project = 40, .version = 16, .plant = 2}) && (module.build & 0xF0) == 0x40 &&
        rewrite(image, header2::DISTORTION, 0, place))
        CLogger::Print("Overriding header_Address_DISTORTION to 0x%04x\n", place);
}

/// The sensor's driver reads this offset later.
void correct_sensor_offset(std::span<std::uint8_t> image, const Module& module) {
    if (module.is({.project = 44, .version = 16, .build = 48, .plant = 11}) &&
        (module.config == 97 || module.config == 114) &&
        rewrite(image, header2::SENSOR_CAL, 0x0C10, 0x0CC0))
        CLogger::Print("Overwrite SENSOR CAL address from 0x0C10 to 0x0CC0\n");
}

void log_second(Parser::Slot slot, unsigned header) {
    const char* const words = slot == Parser::MultiDPCTagging                 ? "class is lready"
                              : header == 2 && slot != Parser::MultiBuildInfo ? "calss already"
                                                                              : "class already";
    CLogger::Print("%s %s created\n", kinds[slot]->member, words);
}

bool uses_sections(std::uint32_t sensor) {
    const auto is_among = [](std::uint32_t value, std::initializer_list<std::uint32_t> values) {
        return std::ranges::find(values, value) != values.end();
    };
    return is_among(sensor, {0x337, 0x403, 0x503, 0x505}) ||
           (is_among(sensor, {0x353, 0x356, 0x372}) &&
            camera::board_traits().modules_have_sections);
}

} // namespace

} // namespace nvm::walk

Parser* Parser::IsSupported(const char* name, CObject* parent, std::span<std::uint8_t> nvmData,
                            std::uint32_t sensorID) {
    PELLUM_CHECK_TEXT(ASSERT, "nvmData", nvmData.data() != nullptr);
    CLogger::Print("\n");
    CLogger::Print("CNVMParserDualCamera::IsSupported()\n");
    CLogger::Print("IsSupported() sensorID = %04x\n", sensorID);
    const bool supported = nvm::walk::uses_sections(sensorID);
    Parser* parser = nullptr;
    if (supported) {
        char shorter[nameSize];
        const char* const sensor = std::strstr(name, "SensorNVM");
        if (sensor != nullptr)
            std::snprintf(shorter, sizeof shorter, "%.*sNVM", static_cast<int>(sensor - name),
                          name);
        parser = new (std::nothrow) Parser(sensor != nullptr ? shorter : name, parent, nvmData);
    }
    CLogger::Print("supported = %d pNVMParserV2 = %p\n", supported, parser);
    CLogger::Print("\n");
    return parser;
}

Parser::CNVMParserDualCamera(const char* name, CObject* parent, std::span<std::uint8_t> nvmData)
    : CNVMParserBase(name, parent, nvmData) {
    if (ParseData(nvmData) != 0) CLogger::Print("NVM header revision invalid\n");
}

Parser::Status Parser::ParseSyscfgData(std::span<const std::uint8_t> syscfg) {
    Copy& copy = *std::ranges::find(copies_, 0u, &Copy::size);
    copy.bytes = {syscfg.size(), std::nothrow};
    if (!copy.bytes) return 1;
    copy.size = syscfg.size();
    std::ranges::copy(syscfg, copy.bytes.get());

    const std::span image(copy.bytes.get(), copy.size);
    const unsigned own = Image()[nvm::header_revision],
                   other = nvm::Bytes(image)[nvm::header_revision];
    if (nvm::walk::is_known(own) && nvm::walk::is_known(other) && own != other)
        CLogger::Print("NVM header and syscfg header V%u miss match\n", other);
    const Status status = nvm::walk::is_known(own) ? ParseData(image) : 1;
    if (status != 0) CLogger::Print("syscfg header revision invalid\n");

    for (Copy& each : copies_)
        if (!RefersTo(each.bytes.get(), each.size)) each = {};
    return status;
}

bool Parser::RefersTo(const std::uint8_t* image, std::size_t size) const {
    // Every view reaches to the end of its image.
    const auto is_inside = [&](nvm::Bytes view) {
        return view && view.data() + view.size() == image + size;
    };
    return std::ranges::any_of(tables_, is_inside) ||
           std::ranges::any_of(sections_, [&](const CNVMSectionParser* section) {
               return section != nullptr && is_inside(section->data);
           });
}

Parser::Status Parser::ParseData(std::span<std::uint8_t> image) {
    using namespace nvm::walk;
    const Walk walk = {image, nvm::Bytes(image)[nvm::header_revision]};
    if (!is_known(walk.header)) return 1;
    for (const Step& step :
         walk.header == 1 ? std::span<const Step>(header1_steps) : header2_steps) {
        if (walk.header == 2 && step.slot == FPDC) continue;
        if (walk.header == 2 && step.slot == DistCal) restore_distortion_offset(image, Module());
        Visit(walk, step.slot, walk.image.word(step.field));
    }
    if (walk.header == 3) correct_sensor_offset(image, Module());
    return 0;
}

void Parser::VisitDualHeader(const Walk& walk) {
    const nvm::Bytes header = Table(DualHeader);
    CLogger::Print("pDualHeader->Revision 0x%02x\n", header[0]);
    for (const nvm::walk::Step& step : nvm::walk::dual_header_steps) {
        const std::uint16_t offset = header.word(step.field);
        if (step.logged != nullptr)
            CLogger::Print("pDualHeader->dual_header_Address_%s %04x\n", step.logged, offset);
        Visit(walk, step.slot, offset);
    }
}

void Parser::VisitTable(const Walk& walk, Slot slot, std::uint16_t offset) {
    const char* const name = nvm::walk::table_names[slot - sectionSlots];
    nvm::Bytes& table = tables_[slot - sectionSlots];
    if (table) {
        CLogger::Print("%s address already assigned\n", name);
        if (slot == DefectMap) table = {};
        return;
    }
    const std::size_t section_head = walk.header == 1 ? 0 : 2;
    table = Locate(walk.image, offset + section_head,
                   slot == DualHeader ? nvm::dual_header::length : 1, name);
    if (slot == DualHeader && table) VisitDualHeader(walk);
}

void Parser::Visit(const Walk& walk, Slot slot, std::uint16_t offset) {
    if (offset == 0) return;
    if (slot >= sectionSlots) return VisitTable(walk, slot, offset);
    if (sections_[slot] != nullptr)
        return slot == ExtCal && walk.header == 2 ? ReplaceExtrinsic(walk, offset)
                                                  : nvm::walk::log_second(slot, walk.header);

    const CNVMSectionParser* const section = sections_[slot] = Create(walk, slot, offset);
    if (slot == BuildInfo && walk.header == 2)
        CLogger::Print("received build info revision %d project id %d\n", walk.image[offset],
                       GetBuildInfoCameraProject());
    if (slot == DistCal) ParseDistortion(walk);
    if (section == nullptr) return;
    if (slot == MultiBuildInfo && distortionCalData.version != 0)
        nvm::group_build_info::ParseDistCalData(*section, distortionCalData);
    if (slot != ExtCal) return;
    nvm::extrinsic::ParseExtBaseCalData(*section, extBaseCalData);
    if (walk.header == 2)
        CLogger::Print("create header_Address_MULTI_EXTRINSIC_CAL for revision %d\n",
                       section->data[0]);
}

/// Null for an unknown revision, and for a section that doesn't fit the image.
CNVMSectionParser* Parser::Create(const Walk& walk, Slot slot, std::uint16_t offset) {
    const nvm::Kind& kind = *nvm::walk::kinds[slot];
    const nvm::Bytes data = Locate(walk.image, offset, 1, kind.pointer);
    if (!data) return nullptr;

    std::uint8_t number = kind.revision_of(data, walk.header);
    if (slot == ColorAFCal && walk.header == 1)
        number = nvm::colour_af::corrected_revision(*this, data);
    if (slot == GaldrinReCal && walk.header == 2) {
        number = nvm::galdrin::corrected_revision(*this, data);
        if (Module().project == 40) return nullptr; // it has no stabiliser
    }
    CLogger::Print("%s Revision 0x%02x\n", kind.tag, number);
    const nvm::Revision* const revision = kind.find(number, 1u << walk.header);
    if (revision == nullptr) return nullptr;
    const nvm::Body& body = revision->body;
    if (!Locate(walk.image, offset, body.length + (body.more ? body.more(data) : 0), kind.pointer))
        return nullptr;

    char suffix[nameSize], name[nameSize];
    std::snprintf(suffix, sizeof suffix, walk.header == 1 || slot == FPDC ? "%sV%u" : "%s_H2V%u",
                  kind.tag, number);
    auto* const parser = pellum::create<CNVMSectionParser>("parser", NameAppend(name, suffix),
                                                           *this, kind, *revision, data);
    return parser;
}

void Parser::ReplaceExtrinsic(const Walk& walk, std::uint16_t offset) {
    CNVMSectionParser* const newer = Create(walk, ExtCal, offset);
    if (newer == nullptr || !nvm::extrinsic::Valid(*newer)) {
        CLogger::Print("%s: pNVMParserExtCal override inval keep original\n", NameGet());
        delete newer;
        return;
    }
    CLogger::Print("%s: pNVMParserExtCal override existing instance\n", NameGet());
    nvm::extrinsic::PrintData(*sections_[ExtCal]);
    delete std::exchange(sections_[ExtCal], newer);
    nvm::extrinsic::ParseExtBaseCalData(*newer, extBaseCalData);
}

void Parser::ParseDistortion(const Walk& walk) {
    CNVMSectionParser* const section = sections_[DistCal];
    const CNVMSectionParser* const extrinsic = sections_[ExtCal];
    if (extrinsic == nullptr || (section == nullptr && walk.header == 2))
        PELLUM_ERROR(debugLevel_, "%s: %s: Unknown ExtCal model number", NameGet(), "ParseData");
    if (section == nullptr) return;
    if (extrinsic != nullptr) section->modelNumber = nvm::extrinsic::GetModelNumber(*extrinsic);
    distortionStatus_ = nvm::distortion::ParseDistCalData(*section, distortionCalData);
    if (const CNVMSectionParser* const group = sections_[DualBuildInfo])
        nvm::group_build_info::ParseDistCalData(*group, distortionCalData);
}
