/*
 * Writes four planes of gains into a table and fills in the configuration that goes with it.
 * Profiles and the bare calibration take the same two steps, Interleave for the table and
 * ConfigurationOf for the rest, and differ in where a gain is looked up. A calibration must have
 * been stored before either, because the configuration takes its grid counts from there.
 */
#include "camera/drivers/Algorithm/LensShading/CLensShadingAbrin.h"

#include <algorithm>
#include <cstring>

void CLensShadingAbrin::Interleave(const sLensShadingLayout& layout, Table table, auto gain_of) {
    const std::size_t rows = layout.rows, columns = layout.columns, pitch = PitchOf(layout.columns);
    for (std::size_t row = 0; row < rows; ++row) {
        // A row of nodes fills two lines of `pitch` bytes. With 17 columns, 68 bytes round up to
        // 128, so row 3 begins at 2 * 3 * 128 = 768. Bytes behind a line's last pair aren't
        // written.
        std::byte* const upper = &table[2 * row * pitch];
        for (std::size_t column = 0; column < columns; ++column) {
            const auto put = [&](std::byte* line, eLSPlane left, eLSPlane right) {
                // The left gain is the low half, which comes first in memory on a little-endian
                // processor.
                const std::uint32_t pair =
                    gain_of(left, row, column) | std::uint32_t{gain_of(right, row, column)} << 16;
                std::memcpy(line + sizeof(pair) * column, &pair, sizeof(pair));
            };
            put(upper, LS_PLANE_R, LS_PLANE_GR);
            put(upper + pitch, LS_PLANE_GB, LS_PLANE_B);
        }
    }
}

uLensShadingConfiguration CLensShadingAbrin::ConfigurationOf(const sLensShadingLayout& layout,
                                                             Table table) const {
    // The intervals are stored less one: 31 and 31 mean 32 by 32 pixels, an area of 1024, whose
    // inverse with 32 fraction bits is 4194304.
    const std::uint64_t area = (layout.binnedIntervalX + 1ull) * (layout.binnedIntervalY + 1ull);
    uLensShadingConfiguration config = {};
    config.firstPixel = eFEFirstPixelType{COLOR_CHANNEL_R};
    config.intervalX = layout.binnedIntervalX;
    config.intervalY = layout.binnedIntervalY;
    config.offsetX = layout.binnedCropX;
    config.offsetY = layout.binnedCropY;
    config.inverseArea = static_cast<std::uint32_t>((1ull << 32) / area);
    config.gridCountX = calibration_.channelGR.gridCountX;
    config.gridCountY = calibration_.channelGR.gridCountY;
    // Only the address is kept, so the table must stay in place while the configuration is in use.
    config.tableAddress = reinterpret_cast<std::uintptr_t>(table.data());
    config.tableSize = PitchOf(layout.columns);
    return config;
}

uLensShadingConfiguration
CLensShadingAbrin::GetLSParamsFromProfile(const sLensShadingProfile& profile, Table table) const {
    Interleave(profile.layout, table,
               [&profile, columns = profile.layout.columns](eLSPlane plane, std::size_t row,
                                                            std::size_t column) {
                   return profile.gains[plane][row * columns + column];
               });
    return ConfigurationOf(profile.layout, table);
}

uLensShadingConfiguration CLensShadingAbrin::GetLSParamsCroppedImage(const sLSParamsCropped& crop,
                                                                     bool normalise,
                                                                     Table table) const {
    const auto [r, gr, gb, b] = GetOrderedCoeffs(eFEFirstPixelType{COLOR_CHANNEL_R}, calibration_);
    const sLSCChannel* const grids[LS_PLANE_TOT] = {gr, gb, r, b};
    // Just the fields that Interleave and ConfigurationOf read are filled in.
    sLensShadingLayout layout = {};
    layout.columns = gr->gridCountX;
    layout.rows = gr->gridCountY;
    // An interval of 64 at a binning of 1 is 32 binned pixels, stored as 31. The lower limit of 1
    // keeps the stored value from going below 0.
    layout.binnedIntervalX = std::uint16_t(std::max(gr->gridIntervalX >> crop.binningH, 1) - 1);
    layout.binnedIntervalY = std::uint16_t(std::max(gr->gridIntervalY >> crop.binningV, 1) - 1);
    layout.binnedCropX = std::uint16_t(crop.cropX >> crop.binningH);
    layout.binnedCropY = std::uint16_t(crop.cropY >> crop.binningV);
    Interleave(layout, table, [&](eLSPlane plane, std::size_t row, std::size_t column) {
        const sLSCChannel& grid = *grids[plane];
        const std::uint16_t gain =
            calibration_.gains[grid.dataOffset + row * (grid.rowPitch / 2) + column];
        return normalise ? Normalised(gain, calibration_) : gain;
    });
    return ConfigurationOf(layout, table);
}

void CLensShadingAbrin::GetLSConfigsFromProfiles(sLensShadingMeta& record) const {
    // Each profile has a table of its own, as both configurations point into the record at once.
    record.baseConfig = GetLSParamsFromProfile(record.baseProfile, record.table[0]);
    record.config = GetLSParamsFromProfile(record.profile, record.table[1]);
}
