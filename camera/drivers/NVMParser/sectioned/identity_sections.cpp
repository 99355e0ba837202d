// Build information: of the module, and of the group of cameras that it is part of.

#include "camera/drivers/NVMParser/sectioned/sections.h"

namespace nvm::build_info {

namespace {

struct Places : Body {
    // A reference, so the layout it names must outlive the body.
    const BuildLayout& layout;
    std::uint8_t project_bytes, listed_sensor; ///< Info shows more of the one, and another byte
};
// Both layouts start the project at byte 2. Bytes 0x2C 0x01 there would show as 0x2C with one
// project byte and as 0x12C with two.
constexpr Places first = {{header1_build_info.length()}, header1_build_info, 1, 24};
constexpr Places later = {{header2_build_info.length()}, header2_build_info, 2, 31};

constexpr Revision revisions[] = {
    {"CNVMParserBuildInfoV2", 2, H1, first},
    {"CNVMParserBuildInfo_H2V1", 1, H2_H3, later},
    {"CNVMParserBuildInfo_H2V2", 2, H2, later},
};

void info(const Section& section) {
    const auto& places = section.Body<Places>();
    const PellumPrinter print = section.Printer();
    print("    Camera Project                         0x%02X\n",
          static_cast<unsigned>(section.data.little(2, places.project_bytes)));
    print("    Camera Version                         0x%02X\n",
          GetBuildInfo(section, BuildItem::ProjectVersion));
    print("    Camera Build                           0x%02X\n",
          GetBuildInfo(section, BuildItem::CameraBuild));
    print("    Camera Config                          0x%02X\n",
          GetBuildInfo(section, BuildItem::ConfigNumber));
    // The sensor sits in the top three bits of its byte, so the shift gives 0 to 7: 0xA0 shows as
    // 5.
    print("    Galdrin Sensor                          0x%02X\n",
          section.data[places.listed_sensor] >> 5);
}

} // namespace

const Kind kind = {.tag = "BldInfo",
                   .member = "pNVMParserBuildInfo",
                   .pointer = "pBuildInfo",
                   .listing = "  pBuildInfo          %p / %3d\n",
                   .revisions = revisions,
                   .info = info};

// Goes through the layout in the section's own body, so a caller can ask for an item without
// knowing the header revision.
std::uint32_t GetBuildInfo(const Section& section, BuildItem item) {
    return section.Body<Places>().layout.read(section.data, item);
}

} // namespace nvm::build_info

namespace nvm::group_build_info {

namespace {

/// The posture is the last byte that anybody reads.
template <std::size_t posture>
constexpr Body up_to = {posture + 1};

// The number is the place of the posture, not a length: up_to<25> makes a body of 26 bytes, whose
// last one is the posture. ParseDistCalData depends on this.
constexpr Revision dual[] = {{"CNVMParserDualBuildInfoV1", 1, H1, up_to<25>}};
constexpr Revision multi[] = {
    {"CNVMParserMultiBuildInfo_H2V1", 1, H2_H3, up_to<37>},
    {"CNVMParserMultiBuildInfo_H2V2", 2, H2_H3, up_to<26>},
    {"CNVMParserMultiBuildInfo_H2V3", 3, H2_H3, up_to<48>},
    {"CNVMParserMultiBuildInfo_H2V4", 4, H2, up_to<15>},
};

void info(const Section& section) {
    const bool is_dual = section.IsUnderHeader1();
    // The config byte stands at 8 in the dual block and at 9 in the multi block, the same for its
    // four versions.
    section.Printer()("    %s Camera Config                          0x%02X\n",
                      is_dual ? "Dual" : "Multi", section.data[is_dual ? 8 : 9]);
}

} // namespace

const Kind dual_kind = {.tag = "DualBld",
                        .member = "pNVMParserDualBuildInfo",
                        .pointer = "pDualBuildInfo",
                        .listing = "  pDualBuildInfo      %p / %3d\n",
                        .revisions = dual,
                        .info = info};
const Kind multi_kind = {.tag = "MultiBld",
                         .member = "pNVMParserMultiBuildInfo",
                         .pointer = "pMultiBuildInfo",
                         .listing = "  pMultiBuildInfo      %p / %3d\n",
                         .revisions = multi,
                         .info = info};

void ParseDistCalData(const Section& section, sDistortionCalData& record) {
    // Finds the posture without asking for the revision, because it is the body's last byte: 48
    // for version 3 of the multi block, whose length is 49. A body lengthened for further bytes
    // would make this read the wrong one.
    record.dual_info_CalibrationPosture = section.data[section.revision.body.length - 1];
}

} // namespace nvm::group_build_info
