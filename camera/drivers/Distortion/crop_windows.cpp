// The part of the wide camera's picture that shows what the tele camera sees.

#include "arch/saturate.h"
#include "camera/drivers/Distortion/CDistDrv.h"
#include "pellum/objects/CLogger.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr float plane = 1000; ///< mm to the subject

// 640 in 4000 starts at 1680. The subtraction is signed, so an inner size larger than the outer
// one gives a negative start and doesn't wrap.
sBTRect centred(sRectSize inner, sRectSize outer) {
    const auto start = [](std::uint32_t in, std::uint32_t out) {
        return (static_cast<std::int32_t>(out) - static_cast<std::int32_t>(in)) / 2;
    };
    return {start(inner.width, outer.width), start(inner.height, outer.height), inner.width,
            inner.height};
}

// From the first pixel to the last there is one step fewer than there are pixels.
float steps(std::uint32_t size) { return static_cast<float>(size) - 1; }

/// From one row of radii to another. Both rise.
float radius_moved(float r, std::span<const float> from, std::span<const float> to) {
    // The search leaves out both ends, so k - 1 and k are always valid and a radius beyond the row
    // follows its last segment. From {0, 10, 22} to {0, 16, 32}, 16 lies halfway in the second
    // segment and gives 24.
    const auto above = std::lower_bound(from.begin() + 1, from.end() - 1, r);
    const auto k = static_cast<std::size_t>(above - from.begin());
    const float width = from[k] - from[k - 1];
    return width > 0 ? to[k - 1] + (to[k] - to[k - 1]) * (r - from[k - 1]) / width : to[k - 1];
}

} // namespace

void CDistDrv::GetCropWindow(sBTRect* dstCrop, sBTRect* srcCrop, int apsDst, int apsSrc,
                             sBTRect* srcFOVInRaw, float focalOverride) {
    // The debugging window goes before everything else; srcCrop isn't written then.
    if (debugCrop.width != 0 && debugCrop.height != 0) {
        *dstCrop = params_[DST].crop = debugCrop;
        return;
    }
    const bool zooms = srcFOVInRaw != nullptr && srcFOVInRaw->width > 1 && srcFOVInRaw->height > 1;
    // The zoomed field's shape chooses the windows, so this must come before they are used.
    if (zooms)
        UpdateOutputSize(static_cast<float>(srcFOVInRaw->width) /
                         static_cast<float>(srcFOVInRaw->height));
    PELLUM_MESSAGE(debugLevel_, "0x%x, Dst{%d, %d}, 0x%x, Src{%d, %d}\n", apsDst, windows.dst.width,
                   windows.dst.height, apsSrc, windows.src.width, windows.src.height);
    // Without calibration dst's window sits in the middle of its sensor, and srcCrop isn't
    // written.
    if (!IsReady()) {
        *dstCrop = params_[DST].crop = centred(windows.dst, lenses_[DST].sensor);
        return;
    }
    const int aps[] = {apsSrc, apsDst};
    for (unsigned lens = 0; lens < LENSES; ++lens) {
        sDistortion& it = params_[lens];
        const int distance = aps[lens] > 0 ? aps[lens] : lenses_[lens].apsPFL;
        it.apsPFL = arch::saturate<std::int32_t>(it.pflScale * static_cast<float>(distance));
        // From µm with 8 fraction bits to pixels: 1075200 / 256000 is 4.2 mm, and at 0.0014 mm a
        // pixel that is 3000.
        it.imageDistance = static_cast<float>(it.apsPFL) / it.pixSizeMM / 256000;
    }

    sBTRect own = {};
    if (lensPair == LENS_PAIR_PROJECTED) {
        const sRectSize& sensor = lenses_[SRC].sensor;
        const PixelPoint middle = {steps(sensor.width) / 2, steps(sensor.height) / 2};
        const sBTRect all = centred(sensor, sensor);
        own = zooms ? *srcFOVInRaw : all;
        *dstCrop = AdjustCropForZoom(ApplyHomgraphyBetweenCams(middle, plane, focalOverride), own);
    } else {
        CalcDstROINew2(*dstCrop, own);
        // Zoom keeps only the middle of the window just found and works out its size again from
        // the zoomed field.
        if (zooms) {
            own = *srcFOVInRaw;
            *dstCrop = AdjustCropForZoom(
                {static_cast<float>(dstCrop->x) + static_cast<float>(dstCrop->width) / 2,
                 static_cast<float>(dstCrop->y) + static_cast<float>(dstCrop->height) / 2},
                own);
        }
    }
    if (srcCrop != nullptr) *srcCrop = own;
    params_[SRC].crop = own;
    params_[DST].crop = *dstCrop;
    for (const sDistortion& it : params_)
        PELLUM_MESSAGE(debugLevel_, "%s crop win: xmin = %d ymin = %d width = %d height = %d\n",
                       it.name, it.crop.x, it.crop.y, it.crop.width, it.crop.height);
}

CameraView CDistDrv::ViewOf(unsigned lens) const {
    const sDistortion& it = params_[lens];
    // At least 1, because CalcDstROINew2 divides by src's focal length. The centre is the one
    // CentreCorrect left, so CenterXYAdjust has to run before the windows are asked for.
    return {std::max(arch::saturate<int>(it.focalLength), 1),
            {it.optical_cxy[0], it.optical_cxy[1]}};
}

void CDistDrv::CalcDstROINew2(sBTRect& dstCrop, sBTRect& srcCrop) {
    const CameraView src = ViewOf(SRC), dst = ViewOf(DST);
    const sRectSize& sensor = lenses_[SRC].sensor;
    // The middle counted from 1: 4000 columns give 2000.5.
    const PixelPoint middle =
        seen_by_dst(src, dst, static_[DST].extrinsicMatrix, plane,
                    {(steps(sensor.width) + 2) * 0.5f, (steps(sensor.height) + 2) * 0.5f});
    const sRectSize shaped = cut_to_shape(lenses_[DST].sensor, windows.src);
    // In pixels of the arrays: the size is a part of dst's own, whichever of the two is binned.
    const float larger = static_cast<float>(dst.focalLength) * lenses_[DST].binning /
                         (static_cast<float>(src.focalLength) * lenses_[SRC].binning);
    // Widens src's view by the margin that dst's window has over src's, then brings it to dst's
    // focal length. With 4000 columns and windows of 672 and 640, 3999 * 671 / 639 is about 4199;
    // at half the focal length that is 2099.
    const auto size = [larger](std::uint32_t all, std::uint32_t out, std::uint32_t reference) {
        return std::floor(larger *
                          static_cast<float>(nearest(steps(all) * steps(out) / steps(reference))));
    };
    const float width = size(shaped.width, windows.dst.width, windows.src.width);
    const float height = size(shaped.height, windows.dst.height, windows.src.height);

    const auto whole = [](float value) { return arch::saturate<int>(std::floor(value)); };
    // Both ends belong to the window, hence the 1: a middle of 2000.5 and a size of 2099 run from
    // 951 to 3050, which is 2100 pixels. In 64 bits the difference of two saturated ends can't
    // overflow.
    const auto length = [&](float at, float all) {
        return static_cast<std::uint32_t>(
            std::max<std::int64_t>(std::int64_t{whole(at + all / 2)} - whole(at - all / 2) + 1, 0));
    };
    float top = std::floor(middle.y - height / 2);
    // 0 stands for no earlier window, so the first one is taken as it is.
    if (bCropWinDeNoise && lastCropY != 0) {
        constexpr float noise = 2;
        const float moved = top - lastCropY;
        // The window trails by up to two rows, which swallows jitter. From 100, a new top of 101
        // stays at 100, 105 gives 103, and 96 gives 98.
        top = moved > noise    ? lastCropY + moved - noise
              : moved < -noise ? lastCropY + moved + noise
                               : lastCropY;
    }
    if (bCropWinDeNoise) lastCropY = top;
    dstCrop = {whole(middle.x - width / 2), whole(top), length(middle.x, width),
               length(middle.y, height)};
    srcCrop = centred(cut_to_shape(sensor, windows.src), sensor);
    PELLUM_MESSAGE(debugLevel_, "Src crop win [ %d, %d, %d x %d ]", srcCrop.x, srcCrop.y,
                   srcCrop.width, srcCrop.height);
}

/// Takes a point from one sensor to the other through both lenses. The plane faces the first.
PixelPoint CDistDrv::ApplyHomgraphyBetweenCams(PixelPoint at, float distance,
                                               float focalOverride) const {
    const sDistortion &src = params_[SRC], &dst = params_[DST];
    std::array<float, gdc_entries> straight, distorted;
    // Builds the straight radii and where the lens puts them, in mm. The table holds offsets in
    // 1/256 pixel: -512 at radius 160 gives 158. A table of zeros leaves the point where it is.
    for (std::size_t i = 0; i < gdc_entries; ++i) {
        const float r = static_cast<float>(i) * gdcStep;
        straight[i] = r * src.pixSizeMM;
        distorted[i] = src.pixSizeMM * (r + static_cast<float>(lenses_[SRC].table[i]) / 256);
    }
    float x = src.pixSizeMM * (at.x - src.cxyW[0]), y = src.pixSizeMM * (at.y - src.cxyW[1]);
    // Beyond the table the ratio of its last radius is used. At the centre there is no direction
    // to scale, and the division would be by zero.
    if (const float r = std::min(std::hypot(x, y), std::ranges::max(distorted)); r > 0) {
        // Read from distorted to straight, which undoes src's distortion.
        const float further = radius_moved(r, distorted, straight) / r;
        x *= further, y *= further;
    }

    // The factory's axes again, with the depth turned round.
    constexpr float sign[] = {1, 1, -1};
    const auto& matrix = static_[DST].extrinsicMatrix;
    const float focal = focalOverride > 0 ? focalOverride : src.focalLength * src.pixSizeMM;
    const float ray[] = {x / focal, y / focal, -1};
    float turned[3], move[3];
    for (int row = 0; row < 3; ++row) {
        const auto value = [&](int column) { return static_cast<float>(matrix[row][column]); };
        turned[row] = sign[row] * (value(0) * ray[0] + value(1) * ray[1] + value(2) * ray[2]);
        move[row] = -sign[row] * value(3);
    }
    // Chosen so that the depth after turning and moving, seen(2), equals `distance`. With a matrix
    // that does neither and x / focal of 0.1, reach is 1000 and the point is at 100, 1000; a dst
    // focal length of 3000 puts it 300 pixels from the centre.
    const float reach = (distance - move[2]) / turned[2];
    const auto seen = [&](int row) { return reach * turned[row] + move[row]; };
    // The second lens's distortion isn't applied.
    const auto pixel = [&](int row) {
        return dst.focalLength * seen(row) / seen(2) + dst.cxyW[row];
    };
    return {pixel(0), pixel(1)};
}

// The field's sizes are divided by, so they mustn't be 0; GetCropWindow takes a zoomed field only
// if both are above 1.
sBTRect CDistDrv::AdjustCropForZoom(PixelPoint centre, const sBTRect& srcFOVInRaw) const {
    const float sx = static_cast<float>(windows.src.width) / static_cast<float>(srcFOVInRaw.width);
    const float sy =
        static_cast<float>(windows.src.height) / static_cast<float>(srcFOVInRaw.height);
    // Output pixels for each pixel of dst, from the harmonic mean of the two directions. A field
    // of 2000 x 1500 shown in 640 x 480 gives 0.32, and a src focal length twice dst's makes it
    // 0.64.
    const float scale =
        2 * sx * sy / (sx + sy) * params_[SRC].focalLength / params_[DST].focalLength;
    // 672 at a scale of 0.64 covers 1050 pixels, so each side is 524.5; around 2000.5 the window
    // runs from 1476 to 2525.
    const auto half = [scale](std::uint32_t size) {
        return (static_cast<float>(size) / scale - 1) * 0.5f;
    };
    const float width = half(windows.dst.width), height = half(windows.dst.height);
    const int x0 = nearest(centre.x - width), x1 = nearest(centre.x + width);
    const int y0 = nearest(centre.y - height), y1 = nearest(centre.y + height);
    const auto size = [](int from, int to) {
        return static_cast<std::uint32_t>(std::max<std::int64_t>(std::int64_t{to} - from, 0));
    };
    return {x0, y0, size(x0, x1), size(y0, y1)};
}
