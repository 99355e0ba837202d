#include "camera/controller/Cresk/zoom_mapping.h"

#include "camera/controller/helpers.h"
#include "camera/controller/rectangles.h"

namespace camera {

namespace {

constexpr sRectSize least_read_out = {1088, 832};

struct Zoom2D {
    std::uint32_t x, y;
};

std::uint32_t zoom_ratio(std::uint32_t dividend, std::uint32_t divisor) {
    return quotient(dividend * zoom_1x, divisor);
}

/// The middle of `full`, but no smaller than what it feeds, if that fits.
sBTRect zoomed(const sBTRect& full, sRectSize from, Zoom2D zoom, sRectSize feeds,
               std::uint32_t widthStep = 2) {
    const sRectSize size = {floor_to(zoom_ratio(from.width, zoom.x), widthStep),
                            floor_to(zoom_ratio(from.height, zoom.y), 2)};
    return centred_in(full, smaller_of(larger_of(size, feeds), size_of(full)));
}

class Mapping {
  public:
    Mapping(const sDSCChannelInfo& chDescr, const ZoomLimits& limits, ZoomFactors zoom,
            bool force1x, bool perOutput)
        : ch(chDescr), limits_(limits), force1x_(force1x), perOutput_(perOutput) {
        if (force1x && ch.cropOption.keepReadOutCrop) zoom.fill(zoom_1x);
        FactorsShare(zoom);
        if (zoom == ZoomFactors{zoom_1x, zoom_1x, zoom_1x}) {
            stills_[0] = {ch.fes.bUnionOut2Crop, ch.croppedRectScaler[IMAGE_BE_OUTPUT_STILL]};
            stills_[1] = {ch.fes.bUnionAuxCrop, ch.auxCrop};
        }
        if (ch.fes.bFESCropFirst)
            FrontEndFirst();
        else
            ScalersFirst();

        const sBTRect scaled = whole(result.fesOutput.width, result.fesOutput.height);
        for (sBTRect& crop : result.croppedRectScaler)
            crop = moved_into(scaled, crop);
        result.yccCrop = moved_into(scaled, result.yccCrop);
        if (ch.YccIsCompressed()) result.yccCrop = on_compression_grid(result.yccCrop);
        for (std::size_t k = 0; k < zoom.size(); ++k)
            result.residual[k] = Residual(zoom[k], k < 2 ? scaler_[k] : Zoom2D{zoom_1x, zoom_1x});
    }

    ZoomGeometry result = {};

  private:
    /// The front end does as much as all outputs that it follows can share; each scaler the rest.
    void FactorsShare(const ZoomFactors& zoom) {
        const sMaxZoomFactor& most = limits_.factors;
        const std::uint32_t own[] = {std::min({zoom[0], most.totalMax, most.output0Max}),
                                     std::min({zoom[1], most.totalMax, most.output1Max}),
                                     std::min({zoom[2], most.totalMax, most.yccMax})};
        const bool follows[] = {ch.fes.bFESZoomOut0, ch.fes.bFESZoomOut1,
                                ch.fes.bFESZoomYcc && perOutput_};
        std::uint32_t shared = std::min(std::ranges::max(zoom), most.totalMax);
        for (std::size_t k = 0; k < std::size(own); ++k)
            if (follows[k]) shared = std::min(shared, own[k]);

        const auto rest = [](std::uint32_t all, std::uint32_t done, std::uint32_t limit) {
            return std::min(zoom_ratio(all, done), limit);
        };
        fes_ = {std::min<std::uint32_t>(shared, most.fesMaxX),
                std::min<std::uint32_t>(shared, most.fesMaxY)};
        scaler_[0] = {rest(own[0], fes_.x, most.scaler0MaxX),
                      rest(own[0], fes_.y, most.scaler0MaxY)};
        scaler_[1] = {rest(own[1], fes_.x, most.scaler1MaxX),
                      rest(own[1], fes_.y, most.scaler1MaxY)};
    }

    void FrontEndFirst() {
        result.fesOutput = {ch.fesOutputWidth, ch.fesOutputHeight};
        const sBTRect crop =
            moved_into(ch.FrontEndFrame(),
                       zoomed(ch.zoom1xFesCrop, size_of(ch.zoom1xFesCrop), fes_, result.fesOutput));
        const sBTRect source = SourceCrop(crop);
        result.fesCrop = moved_into(whole(source.width, source.height), relative_to(source, crop));
        result.fesOutput = smaller_of(result.fesOutput, size_of(result.fesCrop));
        ComputeBESZoomParam(result.fesOutput);
        result.yccCrop = ch.yccCrop;
    }

    /// The front end doesn't scale; only what no output shows is left out before it.
    void ScalersFirst() {
        const sBTRect frame = ch.FrontEndFrame();
        ComputeBESZoomParam(size_of(frame));
        const std::pair<bool, sBTRect> shown[] = {
            {ch.fes.bFESZoomOut0, result.croppedRectScaler[0]},
            {ch.fes.bFESZoomOut1, result.croppedRectScaler[1]},
            {ch.fes.bFESZoomYcc, ch.yccCrop},
            stills_[0],
            stills_[1],
        };
        sBTRect all = union_of(shown).value_or(frame);
        all = centred_in(all, larger_of(size_of(all), least_read_out));

        const sBTRect source = SourceCrop(moved_into(frame, all));
        result.fesCrop = whole(source.width, source.height);
        result.fesOutput = size_of(source);
        for (sBTRect& crop : result.croppedRectScaler)
            crop = relative_to(source, crop);
        result.yccCrop = relative_to(source, ch.yccCrop);
    }

    /// Both scalers take the colour block's output.
    void ComputeBESZoomParam(sRectSize source) {
        for (std::size_t k = 0; k < 2; ++k) {
            const sBTRect& full = ch.zoom1xBesCrop[k];
            result.croppedRectScaler[k] = ch.fes.ownCrop[k].value_or(
                zoomed(full, smaller_of(size_of(full), source), scaler_[k],
                       size_of(ch.outputConfig[k]), perOutput_ ? 4 : 2));
        }
    }

    /// Sets the crops of the sensor and the DMA around what is wanted, and answers what they leave.
    /// Both are in the front end's pixels, of which a line may have half as many as the sensor's.
    sBTRect SourceCrop(sBTRect wanted) {
        wanted.x <<= ch.sbsShift;
        wanted.width <<= ch.sbsShift;
        const sBTRect readOut = result.sensorReadOutCrop = ReadOutCrop(wanted);
        wanted = moved_into(whole(readOut.width, readOut.height), relative_to(readOut, wanted));

        const sCropOption& option = ch.cropOption;
        sBTRect& dma = result.dmaSrcCrop = whole(readOut.width, readOut.height);
        const auto cut = [](std::int32_t& start, std::uint32_t& length, std::uint32_t from,
                            std::uint32_t size, std::uint32_t step) {
            if (step == 0 || from < step) return;
            start = static_cast<std::int32_t>(floor_to(from, step));
            length = std::min(floor_to(from - start + size + step - 1, step), length - start);
        };
        if (option.dmaCropEnable) cut(dma.x, dma.width, wanted.x, wanted.width, option.dmaAlignX);
        if (option.dmaCropEnable && !ch.sifrEnabled)
            cut(dma.y, dma.height, wanted.y, wanted.height, option.dmaAlignY);
        return {(readOut.x + dma.x) >> ch.sbsShift, readOut.y + dma.y, dma.width >> ch.sbsShift,
                dma.height};
    }

    /// The sensor leaves out as much on either side. A stream may have to keep what it began with,
    /// but an output that has come since can show more. Stills don't pass the front-end scaler, so
    /// they can show what its crop leaves out.
    /// Frames with a second exposure come whole: its rows follow those of the first, and the sensor
    /// interface would cut both as one picture.
    sBTRect ReadOutCrop(const sBTRect& scaled) const {
        const std::pair<bool, sBTRect> shown[] = {{true, scaled}, stills_[0], stills_[1]};
        const sBTRect wanted = union_of(shown).value_or(scaled);
        const sCropOption& option = ch.cropOption;
        const std::uint32_t width = ch.rawWidth, height = ch.rawHeight;
        if (option.enable && option.keepReadOutCrop && !force1x_)
            return lies_inside(wanted, ch.sensorReadOutCrop) ? ch.sensorReadOutCrop
                                                             : whole(width, height);
        if (!option.enable || ch.sifrEnabled || wanted.y < option.alignY)
            return whole(width, height);
        const auto margin = [](std::uint32_t before, std::uint32_t size, std::uint32_t all,
                               std::uint32_t limit, std::uint32_t step) {
            return floor_to(std::min({before, all - before - size, limit}), step);
        };
        const std::uint32_t x =
            margin(wanted.x, wanted.width, width, limits_.readOutX, option.alignX);
        const std::uint32_t y =
            margin(wanted.y, wanted.height, height, limits_.readOutY, option.alignY);
        return {static_cast<std::int32_t>(x), static_cast<std::int32_t>(y), width - 2 * x,
                std::min(floor_to(height - 2 * y + 3, 4), height - y)};
    }

    std::uint16_t Residual(std::uint64_t zoom, Zoom2D scaler) const {
        const std::uint64_t done = std::min(scaler.x * fes_.x, scaler.y * fes_.y);
        return static_cast<std::uint16_t>(
            std::min<std::uint64_t>(quotient(zoom << 20, done), 0xFFFF));
    }

    const sDSCChannelInfo& ch;
    const ZoomLimits& limits_;
    const bool force1x_, perOutput_;
    Zoom2D fes_ = {}, scaler_[2] = {};
    std::pair<bool, sBTRect> stills_[2] = {}; ///< whether they count, and their crops
};

} // namespace

ZoomGeometry MapZoomFactor(const sDSCChannelInfo& chDescr, const ZoomLimits& limits,
                           std::uint16_t zoom, bool force1x) {
    return Mapping(chDescr, limits, {zoom, zoom, zoom}, force1x, false).result;
}

ZoomGeometry MapPerOutputZoomFactor(const sDSCChannelInfo& chDescr, const ZoomLimits& limits,
                                    ZoomFactors zoom, bool force1x) {
    return Mapping(chDescr, limits, zoom, force1x, true).result;
}

sBTRect cropped_by_residual(const sBTRect& picture, std::uint16_t residual) {
    if (residual <= zoom_1x) return picture;
    const auto part = [&](std::uint32_t size) {
        const std::uint32_t exact = (size * zoom_1x + residual - 1) / residual;
        return std::min(std::max(floor_to(exact + 1, 2), 2u), size);
    };
    return centred_in(picture, {part(picture.width), part(picture.height)});
}

std::array<std::uint16_t, 2> zoom_of(const sDSCChannelInfo& chDescr, const sBTRect& fesCrop,
                                     const sBTRect& scalerCrop, std::size_t scaler) {
    const sBTRect& fesFull = chDescr.fes.bFESCropFirst ? chDescr.zoom1xFesCrop : fesCrop;
    const sBTRect& scalerFull = chDescr.zoom1xBesCrop[scaler];
    const auto along = [&](std::uint32_t sBTRect::*side) {
        return zoom_product(zoom_ratio(fesFull.*side, fesCrop.*side),
                            zoom_ratio(scalerFull.*side, scalerCrop.*side));
    };
    return {along(&sBTRect::width), along(&sBTRect::height)};
}

} // namespace camera
