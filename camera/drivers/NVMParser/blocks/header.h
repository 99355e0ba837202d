#pragma once
// Where the headers keep the offsets of their blocks. Offsets count from the image's start.

#include "camera/drivers/NVMParser/layout/bytes.h"
#include "pellum/types.h"

namespace nvm {

inline constexpr std::size_t header_revision = 2; ///< the byte that has it

/// Older modules have fixed layouts, and other values in their first two bytes.
constexpr bool has_header(Bytes image) { return image[0] >= 0xFE && image[1] == 0; }

namespace header1 {
enum : std::uint8_t {
    BUILD_INFO = 6,
    COLOR_AF_CAL = 8,
    COLOR_CAL_SPEC = 10,
    COLOR_SHADING = 12,
    DEFECT_MAP = 16,
    FPC_GAIN_TABLE = 18,
    FPC_XTALK_MAP = 20,
    GALDRIN_CAL = 22,
    APS_CAL = 24,
    DUAL_HEADER = 26,
    FPDC = 28,
};
} // namespace header1

/// What was measured of a pair of cameras has a header of its own under header revision 1.
namespace dual_header {
enum : std::uint8_t {
    DualBuildInfo = 2,
    ColorReCal = 6,
    OverrideCal = 8,
    GaldrinReCal = 10,
    Extrinsic = 12,
    Distortion = 14,
    length = 16,
};
} // namespace dual_header

/// And revision 3, which adds the last two.
namespace header2 {
enum : std::uint8_t {
    BUILD_INFO = 6,
    COLOR_AF_CAL = 8,
    COLOR_SHADING = 10,
    GALDRIN_CAL = 14,
    GALDRIN_RECAL = 16,
    COLOR_RECAL = 18,
    MULTI_BUILD_INFO = 20,
    MULTI_EXTRINSIC_CAL = 22,
    APS_CAL = 24,
    DISTORTION = 26,
    FPC_GAIN_TABLE = 30,
    FPC_XTALK_MAP = 32,
    MULTI_DPC_TAGGING = 34,
    OVERRIDE_CAL = 38,
    SENSOR_CAL = 40,
    FPDC = 44,
};
} // namespace header2

/// A line of a listing; -1 without the header.
void print_offset(PellumPrinter print, const char* label, Bytes header, std::size_t field);
/// Those of header revision 1, up to the dual header's.
void print_header1_offsets(PellumPrinter print, Bytes image, const char* override_label);
/// A block's address, and with it the revision in its first byte, from bit `shift` on.
void print_block(PellumPrinter print, const char* label, Bytes block);
void print_block(PellumPrinter print, const char* label, Bytes block, unsigned shift);

} // namespace nvm
