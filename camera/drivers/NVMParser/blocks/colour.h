#pragma once
// The blocks that tell how a module sees colour, and where its focus ends.

#include "camera/drivers/NVMParser/layout/fields.h"
#include "camera/records/devices/sensor.h"
#include "pellum/types.h"

namespace nvm {

/// Colour and override blocks keep their four ratios at the same places.
inline constexpr std::size_t ratios_length = 10;
void read_ratios(Bytes block, std::uint16_t* aBG, std::uint16_t* d50BG, std::uint16_t* aRG,
                 std::uint16_t* d50RG);

/// Some projects store their actuator's codes around 0 and not around the middle of its range.
inline constexpr std::uint16_t focus_code_middle = 1024;
/// Consecutive words from `at` on. An output may be null.
void read_focus_codes(Bytes block, std::size_t at, bool centred,
                      std::initializer_list<std::uint16_t*> codes);
/// The peak limits of header revision 1, which only the centred projects and project 26 have.
/// Returns a status; without them they are 0.
std::uint32_t read_peak_limits(Bytes block, int project, bool centred, std::uint16_t* first,
                               std::uint16_t* second, std::uint16_t* third);

/// The focus actuator's resonance, counted from its first byte.
inline constexpr Row focus_resonance[] = {{0, f16, OIS(apsResFreq), 4}, {2, f16, OIS(apsResQ), 4}};

/// Twice the distance between the bottom reference and the position at which a straight line
/// through the charts' codes, less `zero`, has the code 0. Equal codes give 0.
float fit_sag(const sApsCalData& aps, int zero);
/// Older blocks have no bottom reference, and then the fit would give twice the lens's height.
bool charts_tell_sag(const sApsCalData& aps);

/// A shading block: flags, checksum, two bytes, the grid. The checksum covers all behind it, and
/// `trailer` more bytes. Answers as CNVMParserBase::GetLSC.
inline constexpr std::size_t shading_head = 4, shading_15x11 = 660, shading_17x13 = 884;
std::uint32_t read_shading(Bytes block, std::size_t grid, std::size_t trailer,
                           std::span<std::uint8_t> destination);
/// The checksum that a section should have in its byte 1.
std::uint8_t section_crc(Bytes covered);

// What the factory measured of the cameras together.
#define RECAL(member) NVM_FIELD(sDualColorReCalData, member)
inline constexpr Encoding ratio = u16.times(8);
inline constexpr Row colour_recal_two_lamps[] = {{2, ratio, RECAL(SecondRG).run(2)},
                                                 {6, f16, RECAL(SecondAERatio)},
                                                 {8, ratio, RECAL(D50RG).run(2)},
                                                 {12, f16, RECAL(D50AERatio)}};
inline constexpr Row colour_recal_daylight[] = {{2, ratio, RECAL(D50RG).run(2)},
                                                {6, f16, RECAL(D50AERatio)}};
inline constexpr Row colour_recal_header2[] = {{2, ratio, RECAL(D50RG).run(2)},
                                               {10, f16, RECAL(D50AERatio)}};
#undef RECAL
sDualColorReCalData read_colour_recal(Layout layout, Bytes block, std::uint32_t lamps);
/// For the layouts of daylight alone.
void print_colour_recal(PellumPrinter print, Layout layout, Bytes block);

} // namespace nvm
