// What an engineer may ask of a running driver, and set.

#include "camera/drivers/Distortion/CDistDrv.h"
#include "camera/records/motion.h"
#include "pellum/objects/CLogger.h"

namespace {

constexpr auto print = CLogger::Print;

/// The first values of a calibration, whose layout doesn't matter here.
void print_model(const char* name, const LensModel& it) {
    // Index 1 holds the coefficient of the squared radius. Index 0 would tell less, since it stays
    // 0 for calibrations that come with seven terms.
    print("%s:    %f, %f, %f, %f, %f, %f, %f, %f\n\n", name, it.focalLength, it.radius,
          it.opticalCentre[0], it.opticalCentre[1], it.distortionCentre[0], it.distortionCentre[1],
          it.base[1], it.slope[1]);
}

void print_matrix(const double (&matrix)[3][4]) {
    for (const auto& row : matrix)
        print("rMat:    %f, %f, %f\n", row[0], row[1], row[2]);
    print("tVec:    %f, %f, %f\n", matrix[0][3], matrix[1][3], matrix[2][3]);
}

} // namespace

void CDistDrv::DbgFixedCropWindow(unsigned xy, unsigned wh) {
    constexpr unsigned unchanged = ~0u, low = 0xFFFF;
    // All ones keep this half as it is, so position and size can be set apart. Otherwise the first
    // number sits in the upper 16 bits: 7 << 16 | 9 gives x 7 and y 9.
    if (xy != unchanged)
        debugCrop.x = static_cast<std::int32_t>(xy >> 16),
        debugCrop.y = static_cast<std::int32_t>(xy & low);
    if (wh != unchanged) debugCrop.width = wh >> 16, debugCrop.height = wh & low;
}

/// (0, on): whether the window ignores small moves. (1, 0 to 2): the matrices, the centres, the
/// pose and the calibrations. (12, 0, 1 or 10): windows and tables for two usual sensors; `p3` and
/// `p4` are the image distances of src and dst.
std::uint64_t CDistDrv::SpecialFn(std::uint64_t p1, std::uint64_t p2, std::uint64_t p3,
                                  std::uint64_t p4) {
    if (p1 == 0) {
        bCropWinDeNoise = p2 != 0;
        print("bCropWinDeNoise : %d\n", bCropWinDeNoise);
    }
    // The request is tested in the loop's condition, so other requests pass through without
    // printing a line.
    for (unsigned part = 0; p1 == 1 && p2 == 2 && part < pose_.size(); part += 3)
        print("ext:    %f, %f, %f\n", pose_[part], pose_[part + 1], pose_[part + 2]);
    for (unsigned lens = 0; p1 == 1 && lens < LENSES; ++lens) {
        const sDistortion& it = params_[lens];
        if (p2 == 0) print_matrix(static_[lens].extrinsicMatrix);
        if (p2 == 1) {
            print("%s:    %d, %d, %f\n", it.name, it.sensorWidth, it.sensorHeight,
                  it.imageDistance);
            print("%s:    %f, %f, %f\n\n", it.name, it.pixSizeMM, it.optical_cxy[0],
                  it.optical_cxy[1]);
            print("%s:    %f, %f, %f\n\n", it.name, it.pixSizeMM, it.cxyW[0], it.cxyW[1]);
        }
        // A lens whose calibration gave no model is passed over, as there is nothing to
        // dereference.
        if (p2 == 2 && lenses_[lens].model) print_model(it.name, *lenses_[lens].model);
    }
    // Requests 0 and 1 end here too, once they have printed. What follows changes the driver's
    // sizes, so it is kept to the three known values of p2.
    if (p1 != 12 || (p2 != 0 && p2 != 1 && p2 != 10)) return 0;

    for (unsigned lens = 0; lens < LENSES; ++lens) {
        // These sizes stay in force after the call; nothing below puts the earlier ones back.
        SetSensorSize(lens, 4032, 3024);
        if (p2 == 0)
            SetImageSize(lens, 4032, 3024);
        else
            SetImageSize(lens, 1440, 1080);
    }
    const int distances[] = {static_cast<int>(p3), static_cast<int>(p4)};
    if (p2 != 10) {
        constexpr _sVector3d none = {};
        sBTRect window = {};
        // Sizes, centres, window: the tests ask in the same order. The gravity handed over is a
        // zero vector, not a null pointer.
        CenterXYAdjust(nullptr, nullptr, &none);
        GetCropWindow(&window, nullptr, distances[DST], distances[SRC], nullptr, 0);
        print("GetCropWindow: {%d, %d, %d, %d}\n", window.x, window.y, window.width, window.height);
        return 0;
    }
    for (unsigned lens = 0; lens < LENSES; ++lens) {
        std::int16_t t[gdc_entries];
        if (GetGDCMemTable(t, lens, distances[lens], nullptr, true) != 0) continue;
        print(lens == SRC ? "SRC GDM Mem Table:\n" : "DST GDM Mem Table:\n");
        // Eight entries to a line make 32 lines, #000 to #248. The number of entries must stay a
        // multiple of 8, or the last line would read past the array.
        for (std::size_t i = 0; i < gdc_entries; i += 8)
            print("#%03d:    %04d, %04d, %04d, %04d, %04d, %04d, %04d, %04d\n", static_cast<int>(i),
                  t[i], t[i + 1], t[i + 2], t[i + 3], t[i + 4], t[i + 5], t[i + 6], t[i + 7]);
    }
    return 0;
}
