// What the driver knows of the lenses: their calibration, and the sizes of sensors and images.

#include "arch/saturate.h"
#include "camera/drivers/Distortion/CDistDrv.h"
#include "camera/system/traits/board_traits.h"
#include "pellum/link/CEnvironment.h"
#include "pellum/objects/CLogger.h"

#include <algorithm>
#include <cmath>
#include <cstring>

// Gives the driver usable numbers before a calibration comes: default pixel sizes, scales of 1,
// and extrinsic matrices that neither turn nor shift. IsReady is still false then, so no table is
// made from them.
CDistDrv::CDistDrv(const char* name, CObject* parent, eLensPair pair)
    : CObject(name, parent), lensPair(pair) {
    // In mm and in the order of the lenses: 1.0 µm for src, 1.4 µm for dst. DistortionTake
    // replaces them when the module states a pixel size.
    constexpr float pixels[] = {0.001f, 0.0014f};
    for (unsigned lens = 0; lens < LENSES; ++lens) {
        sDistortion& it = params_[lens];
        it.tag = sDistortion::currentTag;
        std::strcpy(it.name, lens == SRC ? "src" : "dst");
        it.scale = it.pflScale = 1;
        it.pixSizeMM = static_[lens].pixSizeMM = lenses_[lens].pixSizeMM = pixels[lens];
        for (std::size_t axis = 0; axis < 3; ++axis)
            static_[lens].extrinsicMatrix[axis][axis] = 1;
    }
    windows = BoardWindows(false);
}

// Takes back what UpdatePrincipalOffsetAndPFLScale set. Calibration, sizes, tables and windows
// stay.
void CDistDrv::Reset() {
    for (unsigned lens = 0; lens < LENSES; ++lens) {
        sDistortion& it = params_[lens];
        it.principalOffset[0] = it.principalOffset[1] = 0;
        it.pflScale = 1;
        it.cfgID = 0;
        it.focalLength = static_[lens].focalLength;
    }
}

bool CDistDrv::IsLens(unsigned lens, const char* operation) const {
    if (lens < LENSES) return true;
    PELLUM_ERROR(debugLevel_, "%s: ERROR - unsupported lens type!\n", operation);
    return false;
}

// A table or a matched window needs the pose, both models and both sensor sizes. They may come in
// any order, so the methods that depend on them ask here each time.
bool CDistDrv::IsReady() const {
    const auto known = [](const Lens& it) { return it.model && it.sensor.width != 0; };
    return extrinsicVersion != 0 && known(lenses_[SRC]) && known(lenses_[DST]);
}

// --- the modules' memories -----------------------------------------------------------------------

void CDistDrv::SetCalibrationData(unsigned lens, const sDistortionCalData* cal,
                                  const sExtBaseCalData* ext) {
    // Comes before the checks of `cal` and `lens`, so a call without distortion data, or for lens
    // 2, can still deliver the pose. Once a pose is taken, later ones are passed over.
    if (ext == nullptr)
        PELLUM_MESSAGE(debugLevel_, "%s: %s: Invalid NULL extrinsic calibration param", NameGet(),
                       __func__);
    else if (extrinsicVersion == 0)
        ExtrinsicsTake(lens, *ext);
    if (cal == nullptr) {
        PELLUM_ERROR(debugLevel_, "%s: %s: Invalid NULL distorition calibration param", NameGet(),
                     __func__);
        return;
    }
    if (!IsLens(lens, __func__)) return;
    DistortionTake(lens, *cal);
    // The pose may come with either module, so it counts as missing only when both lenses are
    // known.
    if (lenses_[SRC].model && lenses_[DST].model && extrinsicVersion == 0)
        PELLUM_ERROR(debugLevel_, "%s: %s: Extrinsic calibration not set!", NameGet(), __func__);
    // SetSensorSize does this too, so calibration and sensor size may come in either order.
    CentresFind(lens);
    UpdateOutputSize(0);
}

void CDistDrv::ExtrinsicsTake(unsigned lens, const sExtBaseCalData& ext) {
    // Lens 2 asks for pose 1 whatever the pair; otherwise the kind of pair decides.
    const unsigned pair = lens == 2 ? 1 : lensPair == LENS_PAIR_PROJECTED;
    const auto pose = pair_pose_of(ext, pair);
    // extrinsicVersion stays 0 here, so a later record can still supply the pose.
    if (!pose) {
        PELLUM_ERROR(debugLevel_, "%s: %s: Extrinsic missing from lens %u calibration", NameGet(),
                     __func__, lens);
        return;
    }
    pose_ = *pose;
    const auto [tx, ty, tz, rx, ry, rz] = pose_;
    PELLUM_MESSAGE(debugLevel_, "%s: %s: trans x %f y %f %f rot %f %f %f\n", NameGet(), __func__,
                   tx, ty, tz, rx, ry, rz);
    extrinsic_matrix_make(pose_, static_[DST].extrinsicMatrix);
    extrinsicVersion = ext.version;
    // Either this record or src's distortion data can set the flag, and neither clears it.
    calibratedAlongAxis |= calibrated_along_axis(ext);
}

void CDistDrv::DistortionTake(unsigned lens, const sDistortionCalData& cal) {
    Lens& it = lenses_[lens];
    const auto model = lens_model_of(cal);
    // The lens is left without a model, so IsReady stays false and a later record can still be
    // taken.
    if (!model) {
        PELLUM_WARNING(debugLevel_,
                       "NVM Distortion data version unsupported - %x please fix it!!!\n",
                       cal.version);
        return;
    }
    // A lens that has its model drops the new record whole: pixel size, model and image distance
    // stay as first set.
    if (it.model) {
        PELLUM_WARNING(debugLevel_,
                       "No Calibration data, use default values, please fix it!!!!!!!!");
        return;
    }
    // Refused before anything is stored, so the lens stays as if no record had come.
    const bool has_two = cal.version == DISTORTION_H2 || cal.version == DISTORTION_SENSOR_C4;
    if (has_two && !model->has_one_centre()) {
        PELLUM_ERROR(debugLevel_, "%s: the module of lens %u has two centres", NameGet(), lens);
        return;
    }
    const auto pixel = static_cast<float>(model->pixelMicrons / 1000);
    // The record is in µm: 1.4 became 0.0014 mm. Zero, a negative size and NaN all fail this test
    // and leave the constructor's default.
    if (pixel > 0)
        it.pixSizeMM = pixel;
    else
        CLogger::Print("BAD NVM data for pixSize_um field, USING DEFAULTS\n");
    it.model = model;
    it.apsPFL = model->image_distance();
    // Kept whole, because UpdateOutputSize reads the calibrated output windows from it.
    static_[lens].calibration = cal;
    params_[lens].maxRadius = static_cast<float>(model->radius);
    params_[lens].scale = 1;
    if (cal.version >= DISTORTION_V1 && lens == SRC)
        calibratedAlongAxis |= cal.dual_info_CalibrationPosture == 1;
}

/// As calibrated, in pixels of the sensor's picture. So is the focal length.
void CDistDrv::CentresFind(unsigned lens) {
    const Lens& it = lenses_[lens];
    sDistortion& now = params_[lens];
    // Binning doubles the pixel, so every length counted in pixels halves: 4.2 mm is 3000 pixels
    // of 0.0014 mm but 1500 of 0.0028 mm. This is set even when there is no model yet.
    now.pixSizeMM = static_[lens].pixSizeMM = it.pixSizeMM * it.binning;
    if (!it.model) return;
    static_[lens].focalLength = static_cast<float>(it.model->focalLength) / now.pixSizeMM;
    // Keeps a scale that was set earlier, so a new sensor size doesn't undo it.
    now.focalLength = static_[lens].focalLength * now.pflScale;
    if (it.sensor.width == 0) return;
    // Pixels count from 1 here, as they do for the corners in GetGDCMemTable: 4000 gives 2000 and
    // 4001 gives 2001.
    const auto middle = [](std::uint32_t size) { return static_cast<float>((size + 1) >> 1); };
    const float middles[] = {middle(it.sensor.width), middle(it.sensor.height)};
    for (std::size_t axis = 0; axis < 2; ++axis) {
        // The model has the centres in mm from the middle of the sensor: 0.028 mm at 0.0014 mm a
        // pixel is 20 pixels, so 2020 on a sensor 4000 wide.
        now.opticalCentre[axis] = it.model->opticalCentre[axis] / now.pixSizeMM + middles[axis];
        now.distortionCentre[axis] =
            it.model->distortionCentre[axis] / now.pixSizeMM + middles[axis];
    }
}

// --- sizes ---------------------------------------------------------------------------------------

void CDistDrv::SetSensorSize(unsigned lens, unsigned short width, unsigned short height,
                             bool binned) {
    if (!IsLens(lens, __func__)) return;
    lenses_[lens].sensor = {width, height};
    lenses_[lens].binning = binned ? 2 : 1;
    // The table reaches to the sensor's farthest corner, so a new size makes it stale. 0 has it
    // made again when it is next needed.
    lenses_[lens].maxRadius = 0;
    params_[lens].sensorWidth = width;
    params_[lens].sensorHeight = height;
    // Until GetCropWindow finds a window, src's is as large as its sensor.
    if (lens == SRC) params_[SRC].crop.width = width, params_[SRC].crop.height = height;
    PELLUM_MESSAGE(debugLevel_, "%s dst input %dx%d, src input %dx%d\n", NameGet(),
                   lenses_[DST].sensor.width, lenses_[DST].sensor.height, lenses_[SRC].sensor.width,
                   lenses_[SRC].sensor.height);
    // Must follow the new size and binning, since it reads both.
    CentresFind(lens);
}

void CDistDrv::SetImageSize(unsigned lens, unsigned short width, unsigned short height,
                            sRectSize shown) {
    // A zero would be divided by below, as the width is for the scale and the height for the
    // aspect.
    if (!IsLens(lens, __func__) || width == 0 || height == 0) return;
    Lens& own = lenses_[lens];
    const bool resized = own.image.width != width || own.image.height != height;
    const bool changed =
        resized || own.shown.width != shown.width || own.shown.height != shown.height;
    if (changed) own.maxRadius = 0;
    own.image = {width, height};
    own.shown = shown;
    // The shape of src's view alone chooses between the normal and the wide windows.
    if (lens == SRC && changed) UpdateOutputSize(0);
    if (lens == DST && resized) {
        // Half the diagonal, the longest radius in the image: 4000 x 3000 gives 2500. A radius
        // without a step leaves the old step in use.
        const float half = std::hypot(static_cast<float>(width), static_cast<float>(height)) / 2;
        if (const float step = gdc_step(half); step != 0)
            gdcStep = step;
        else
            PELLUM_ERROR(debugLevel_, "Not supported size radius %f\n", half);
        lenses_[SRC].maxRadius = 0; // its table has the same steps
    }
    if (own.sensor.width == 0) return;
    const std::uint32_t columns = shown.width != 0 ? shown.width : own.sensor.width;
    // Sensor pixels for each pixel of the image: 4000 columns shown in 2000 give 2.
    params_[lens].scale = static_cast<float>(columns) / static_cast<float>(width);
    // A radius that isn't 0 means that the table still fits, so calling again with the same sizes
    // costs nothing and doesn't announce a new table.
    if (!IsReady() || own.maxRadius != 0) return;
    GetGDCMemTable(own.table.data(), lens, own.apsPFL, &own.maxRadius, false);
    // Set after the table is complete, so whoever sees the flag finds the finished numbers.
    own.tableIsNew = true;
}

// The first window is dst's, the second src's. `wide` changes only the heights: 640 x 480 is 4:3
// and 640 x 360 is 16:9.
CDistDrv::Windows CDistDrv::BoardWindows(bool wide) const {
    const auto of = [wide](std::uint32_t width, std::uint32_t height, std::uint32_t heightWide) {
        return sRectSize{width, wide ? heightWide : height};
    };
    switch (camera::board_traits().depth_windows) {
    case camera::DepthWindows::small:
        return {of(640, 512, 400), of(640, 480, 360)};
    case camera::DepthWindows::large_for_projected:
        // A pair of the other kind on such a board gets the usual windows.
        if (lensPair == LENS_PAIR_PROJECTED) return {of(1224, 936, 720), of(1152, 864, 648)};
        break;
    case camera::DepthWindows::usual:
        break;
    case camera::DepthWindows::unknown:
        // Reported, but the usual windows are still used.
        PELLUM_ERROR(debugLevel_,
                     "Unsurpported platform %d! Please update the OUTPUT WINDOW CONFIG.\n",
                     CEnvironment::instance->PlatformIdGet());
    }
    return {of(672, 480, 360), of(640, 480, 360)};
}

/// By the calibration, if it says, and else by the board.
void CDistDrv::UpdateOutputSize(float aspect) {
    const Lens& src = lenses_[SRC];
    const sRectSize& view = src.shown.width != 0 ? src.shown : src.image;
    // An aspect of 0 means src's own view, or 4:3 while no view is known. Zoom passes the aspect
    // of its field instead.
    if (aspect <= 0)
        aspect = view.width != 0 ? static_cast<float>(view.width) / static_cast<float>(view.height)
                                 : 1.333f;
    // Lies between 4:3, which is 1.333, and 16:9, which is 1.778.
    const bool wide = aspect > 1.4f;
    const std::size_t set = lensPair == LENS_PAIR_PROJECTED;
    const auto calibrated = [&](unsigned lens) {
        const sDistortionCalData& it = static_[lens].calibration;
        return sRectSize{it.outputWindowWidth[set],
                         wide ? it.outputWindowHeightWide[set] : it.outputWindowHeight[set]};
    };
    const Windows own = {calibrated(DST), calibrated(SRC)};
    // A size of 0 or 1 means that the calibration names no window.
    const auto is_window = [](const sRectSize& it) { return it.width > 1 && it.height > 1; };
    // Both calibrated windows are taken or neither, so the two always come from one source.
    // Without them and without a view the old windows stay.
    if (lenses_[SRC].model && lenses_[DST].model && is_window(own.dst) && is_window(own.src))
        windows = own;
    else if (view.width != 0)
        windows = BoardWindows(wide);
}

void CDistDrv::UpdatePrincipalOffsetAndPFLScale(float offsetX, float offsetY, float pflScale,
                                                unsigned short cfgID) {
    // Written with "not greater" so that NaN is refused as well. The sum isn't finite if one of
    // its terms isn't.
    if (!(pflScale > 0) || cfgID == 0 || !std::isfinite(offsetX + offsetY + pflScale)) {
        PELLUM_ERROR(debugLevel_, "%s: a focal length can't be scaled by %f", NameGet(), pflScale);
        return;
    }
    // Only dst gets the offset and the scale; src takes just the id.
    params_[DST].principalOffset[0] = offsetX;
    params_[DST].principalOffset[1] = offsetY;
    params_[DST].pflScale = pflScale;
    for (unsigned lens = 0; lens < LENSES; ++lens) {
        // Starts from the calibrated length, so calls don't add up: 1.01 given twice is still
        // 1.01.
        params_[lens].focalLength = static_[lens].focalLength * params_[lens].pflScale;
        params_[lens].cfgID = cfgID;
    }
}

// --- tables and records --------------------------------------------------------------------------

int CDistDrv::GetGDCMemTable(short* table, unsigned lens, int apsPFL, unsigned* maxRadius,
                             bool useCorrectedCentre) {
    if (table == nullptr || !IsReady()) {
        PELLUM_ERROR(debugLevel_, "%s: ERROR - data not ready or null input.\n", __func__);
        return -1;
    }
    if (lens >= LENSES) {
        PELLUM_ERROR(debugLevel_, "%s: ERROR - invalid lens type %d.\n", __func__, lens);
        return -2;
    }
    const Lens& it = lenses_[lens];
    const sDistortion& now = params_[lens];
    // cxyW has gravity and the stabiliser in it and is filled by CentreCorrect; opticalCentre is
    // as calibrated and needs no such call.
    const float(&centre)[2] = useCorrectedCentre ? now.cxyW : now.opticalCentre;
    std::uint32_t largest = 0;
    // The farthest corner sets the radius. With the centre at 2000, 1500 on 4000 x 3000 it is the
    // last corner, 2000 and 1500 away, so 2500.
    for (const std::uint32_t x : {1u, it.sensor.width})
        for (const std::uint32_t y : {1u, it.sensor.height})
            largest = std::max(largest, arch::saturate<std::uint32_t>(
                                            std::hypot(static_cast<float>(x) - centre[0],
                                                       static_cast<float>(y) - centre[1])));
    if (maxRadius != nullptr) *maxRadius = largest;
    gdc_table(*it.model, {now.pixSizeMM, now.scale, static_cast<float>(largest), gdcStep}, apsPFL,
              std::span<std::int16_t, gdc_entries>(table, gdc_entries));
    return 0;
}

int CDistDrv::GetStaticGDCMemTable(short* table, unsigned lens, unsigned* maxRadius) {
    if (table == nullptr) {
        PELLUM_ERROR(debugLevel_, "%s: ERROR - data not ready or null input.\n", __func__);
        return -2;
    }
    if (lens >= LENSES) return 0;
    Lens& it = lenses_[lens];
    // Made on demand if a size has changed or SetImageSize came before everything was ready. This
    // way doesn't mark the table as new.
    if (it.maxRadius == 0 &&
        GetGDCMemTable(it.table.data(), lens, it.apsPFL, &it.maxRadius, false) != 0)
        return -1;
    std::ranges::copy(it.table, table);
    if (maxRadius != nullptr) *maxRadius = it.maxRadius;
    PELLUM_MESSAGE(debugLevel_,
                   "%s: Copy from Static %s GDC Mem Table: apsPFL 0x%x, max Radius %d\n", NameGet(),
                   lens == DST ? "DST" : "SRC", it.apsPFL, it.maxRadius);
    return 0;
}

bool CDistDrv::NewStaticGDCTable(unsigned lens) {
    // Anything but DST is taken for src, so no index can leave the array.
    return lenses_[lens == DST ? DST : SRC].tableIsNew;
}

void CDistDrv::StaticGDCTableDone(unsigned lens) {
    lenses_[lens == DST ? DST : SRC].tableIsNew = false;
}

int CDistDrv::GetDistortionStatic(unsigned lens, sDistStatic* out) {
    const auto refuse = [&](const char* why) {
        // The name is written out because __func__ inside a lambda names the lambda's own
        // operator.
        PELLUM_ERROR(debugLevel_, "%s: %s: %s", NameGet(), "GetDistortionStatic", why);
        return 1;
    };
    if (out == nullptr) return refuse("NULL input!");
    if (lens > 2) return refuse("Unsupported lens type!");
    // Lens 2 is accepted here and means dst, as 1 does.
    const unsigned which = lens == SRC ? SRC : DST;
    // One lens's model is enough if the pose is known: dst's record then still carries the
    // extrinsic matrix, though not a calibration.
    if ((!lenses_[SRC].model && !lenses_[DST].model) ||
        (!lenses_[which].model && extrinsicVersion == 0))
        return refuse("None of pair calibration data set!");
    *out = static_[which];
    return 0;
}

int CDistDrv::GetDistortionParams(unsigned lens, sDistortion* out) {
    if (out == nullptr || lens > 2) {
        PELLUM_ERROR(debugLevel_, "%s: %s: %s", NameGet(), __func__,
                     out == nullptr ? "NULL input!" : "Unsupported lens type!");
        return 1;
    }
    const unsigned which = lens == SRC ? SRC : DST;
    *out = params_[which];
    // The record has been copied by now, so even a result of 1 leaves the current values in `out`.
    if (lenses_[which].model || lenses_[which].sensor.width != 0) return 0;
    PELLUM_MESSAGE(debugLevel_, "%s: %s: Lens %u data not all ready!", NameGet(), __func__, lens);
    return 1;
}
