// What the factory found of single pixels: the correction of focus pixels, and lone defects.

#include "camera/drivers/NVMParser/blocks/colour.h"
#include "camera/drivers/NVMParser/sectioned/sections.h"

#include <cstring>

namespace nvm::fpdc {

namespace {

// Two bytes come before the coefficients, and the second of them is their checksum.
constexpr Body coefficients = {2 + sizeof(uCIspFPDCCoeff)};
constexpr Revision revisions[] = {
    {"CNVMParserFPDCV1", 1, H1, coefficients, 0, nullptr},
    {"CNVMParserFPDC_H3V1", 1, H3, coefficients, 0, nullptr},
};

// The bytes under the checksum are the coefficients alone. The section's first byte isn't covered,
// so is_intact doesn't notice a change in it.
Bytes covered(const Section& section) { return section.data.part(2, sizeof(uCIspFPDCCoeff)); }

void info(const Section& section) {
    const PellumPrinter print = section.Printer();
    print("  %-20s%p / %3d\n", section.IsUnderHeader1() ? "pFPDCInfo" : "pFPDCInfo_H3V1",
          section.data.data(), section.data[0]);
    print("  crc                 read 0x%02x expected 0x%02x\n", section.data[1],
          section_crc(covered(section)));
    // Ten floats fill bytes 0 to 39 of the covered part, and the four residual errors follow from
    // 40.
    for (unsigned i = 0; i < 10; ++i)
        print("  coeff%02u             %10.6f\n", i + 1, f32.read(covered(section), 4 * i));
    for (unsigned i = 0; i < 4; ++i)
        print("  coeffResErr%02u       %10.6f\n", i + 1, f32.read(covered(section), 40 + 4 * i));
}

} // namespace

const Kind kind = {.tag = "FPDCInfo",
                   .member = "pNVMParserFPDC",
                   .pointer = "pFPDCInfo",
                   .listing = nullptr,
                   .revisions = revisions,
                   .info = info};

// Copies without a check, so ask is_intact first. The copy goes byte by byte because the section's
// data needn't be aligned for the type.
uCIspFPDCCoeff GetCoeffs(const Section& section) {
    uCIspFPDCCoeff all;
    std::memcpy(&all, covered(section).data(), sizeof all);
    return all;
}

bool is_intact(const Section& section) { return section_crc(covered(section)) == section.data[1]; }

} // namespace nvm::fpdc

namespace nvm::defect_tagging {

namespace {

// Each list follows its count.
constexpr Body lists = {dark + 1 + CNVMParserBase::hermitListSize};
constexpr Revision revisions[] = {{"CNVMParserMultiDPCTagging_H2V1", 1, H2_H3, lists}};

} // namespace

const Kind kind = {.tag = "MultiDPCTag",
                   .member = "pNVMParserMultiDPCTagging",
                   .pointer = "pMultiDPCTagging",
                   .listing = "  pMultiDPCTagging       %p / %3d\n",
                   .revisions = revisions};

// A List value is itself the place of the list's count byte, with the entries right behind it.
std::uint32_t count(const Section& section, List list) { return section.data[list]; }

// Fills the whole destination whatever the count says, so the caller must use count to tell the
// entries in use from the rest.
void copy(const Section& section, List list, CNVMParserBase::HermitList destination) {
    std::ranges::copy(section.data.part(list + 1, destination.size()).span(), destination.begin());
}

} // namespace nvm::defect_tagging
