/*
 * Decodes the blocks for colour ratios, focus limits, lens sag and shading into the units that the
 * parsers hand out. The functions keep no state: each takes a view of a block, or a record already
 * decoded from one, and the caller chooses offsets and layout. Shading is judged by section_crc(),
 * and the printer decodes through read_colour_recal().
 */
#include "camera/drivers/NVMParser/blocks/colour.h"

#include "camera/devices/CImageSensor.h"

namespace nvm {

void read_ratios(Bytes block, std::uint16_t* aBG, std::uint16_t* d50BG, std::uint16_t* aRG,
                 std::uint16_t* d50RG) {
    // Stored in units of 1/2048, delivered in 1/16384: 2048, a ratio of 1, becomes 16384. Words
    // from 0x2000 up lose their top bits in the cast. The block has red before blue, the
    // parameters blue before red.
    const auto at = [block](std::size_t offset) {
        return static_cast<std::uint16_t>(block.word(offset) << 3);
    };
    *aRG = at(2);
    *aBG = at(4);
    *d50RG = at(6);
    *d50BG = at(8);
}

void read_focus_codes(Bytes block, std::size_t at, bool centred,
                      std::initializer_list<std::uint16_t*> codes) {
    for (std::uint16_t* const code : codes) {
        if (code != nullptr)
            *code = static_cast<std::uint16_t>(block.word(at) + (centred ? focus_code_middle : 0));
        // Advances for a null output too, so that the later codes keep their places.
        at += 2;
    }
}

std::uint32_t read_peak_limits(Bytes block, int project, bool centred, std::uint16_t* first,
                               std::uint16_t* second, std::uint16_t* third) {
    const bool has_them = centred || project == 26;
    // An empty block reads as zeros, and `centred` is false whenever the limits are missing, so
    // the middle isn't added to them.
    read_focus_codes(has_them ? block : Bytes(), 16, centred, {first, second});
    if (third != nullptr) *third = 0;
    return !has_them;
}

float fit_sag(const sApsCalData& aps, int zero) {
    float sx = 0, sy = 0, sxx = 0, sxy = 0;
    bool varies = false;
    for (const unsigned slot : {0, 1, 2, 4}) { // slot 3 repeats a chart
        const auto x = static_cast<float>(aps.AFCalDAC[slot] - zero);
        const float y = aps.AFCalZPos[slot];
        sx += x;
        sy += y;
        sxx += x * x;
        sxy += x * y;
        varies |= aps.AFCalDAC[slot] != aps.AFCalDAC[0];
    }
    // Least squares over four points; the quotient below is the line's height at code 0. Codes 0,
    // 100, 200, 300 at heights 300, 310, 320, 330 give 300, and with the reference at 250 the
    // result is 100.
    const float denominator = 4 * sxx - sx * sx;
    // Equal codes are detected on the integers, because rounding in the float sums could leave a
    // tiny denominator other than 0.
    if (!varies || denominator == 0) return 0;
    return 2 * ((sy * sxx - sx * sxy) / denominator - aps.pAps_B_zPos);
}

bool charts_tell_sag(const sApsCalData& aps) {
    return aps.pAps_B_zPos != 0 && !(aps.ApsSectionFlags & sApsCalData::noSagFit);
}

std::uint8_t section_crc(Bytes covered) {
    constexpr std::uint8_t polynomial = 0xEA; // 0xD5 in Koopman's notation
    return covered ? CImageSensor::ComputeCRC8(covered.data(), covered.size(), polynomial) : 0;
}

std::uint32_t read_shading(Bytes block, std::size_t grid, std::size_t trailer,
                           std::span<std::uint8_t> destination) {
    // Starts behind the flags and the checksum itself. A 660-byte grid without trailer covers
    // bytes 2 to 663.
    const Bytes covered = block.part(2, 2 + grid + trailer);
    // The sizes must agree before the copy, which would otherwise overrun the destination or leave
    // part of it stale.
    if (!covered || grid != destination.size()) return 0;
    std::ranges::copy(block.part(shading_head, grid).span(), destination.begin());
    // A block whose two low flag bits are 0 has no checksum: its grid is copied, but the answer is
    // 0.
    const bool has_checksum = (block[0] & 3) != 0;
    return has_checksum && section_crc(covered) == block[1];
}

sDualColorReCalData read_colour_recal(Layout layout, Bytes block, std::uint32_t lamps) {
    sDualColorReCalData record = {};
    record.Mode = lamps;
    decode(layout, block, record);
    return record;
}

void print_colour_recal(PellumPrinter print, Layout layout, Bytes block) {
    print("\n");
    print("    Dual Color ReCal Data\n");
    print("        Revision      %d\n", block[0]);
    print("        Mode          %d\n", 1);
    // Bytes 2 and 4 are fixed here and suit only layouts whose D50 ratios begin at byte 2;
    // `layout` decides just where the AE ratio is read.
    print("        D50_R_G       %f\n", block.word(2) / 2048.0);
    print("        D50_B_G       %f\n", block.word(4) / 2048.0);
    print("        D50_AE_ratio  %f\n", double{read_colour_recal(layout, block, 1).D50AERatio});
}

} // namespace nvm
