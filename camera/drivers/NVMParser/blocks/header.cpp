/*
 * Prints where the blocks of an image lie, as offsets from its header or as addresses in memory.
 * Every line pads its label by label_width, so the listing keeps its columns.
 */
#include "camera/drivers/NVMParser/blocks/header.h"

#include <cstring>

namespace nvm {

namespace {

/// The stabiliser's lines are one column wider than the others, in every listing.
int label_width(const char* label) { return std::strstr(label, "Galdrin") != nullptr ? 21 : 20; }

} // namespace

// The -1 shows as ffffffff in this format, which can't be mistaken for a four-digit offset.
void print_offset(PellumPrinter print, const char* label, Bytes header, std::size_t field) {
    print("  %-*s%04x\n", label_width(label), label, header ? header.word(field) : -1);
}

// The wide and tele sensor lines read the same field and so show the same offset.
void print_header1_offsets(PellumPrinter print, Bytes image, const char* override_label) {
    using namespace header1;
    const struct {
        const char* label;
        std::uint8_t field;
    } lines[] = {
        {"BuildInfo", BUILD_INFO},        {"ColorAFCal", COLOR_AF_CAL},
        {override_label, COLOR_CAL_SPEC}, {"ColorShading", COLOR_SHADING},
        {"DefectMap", DEFECT_MAP},        {"FPCGainTable", FPC_GAIN_TABLE},
        {"FPCXTalkMap", FPC_XTALK_MAP},   {"GaldrinCal", GALDRIN_CAL},
        {"APSWideCal", APS_CAL},          {"APSTeleCal", APS_CAL},
    };
    print("  NVM offsets\n");
    for (const auto& line : lines)
        print_offset(print, line.label, image, line.field);
}

void print_block(PellumPrinter print, const char* label, Bytes block) {
    print("  %-*s%p\n", label_width(label), label, block.data());
}

// With a shift of 4, a first byte of 0x25 prints as 2. An empty block prints -1 and isn't read.
void print_block(PellumPrinter print, const char* label, Bytes block, unsigned shift) {
    print("  %-*s%p / %3d\n", label_width(label), label, block.data(),
          block ? block[0] >> shift : -1);
}

} // namespace nvm
