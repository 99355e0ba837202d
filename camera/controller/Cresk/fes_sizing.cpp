#include "camera/controller/Cresk/fes_sizing.h"

#include "arch/saturate.h"
#include "camera/controller/rectangles.h"

namespace camera {

namespace {

struct Scale {
    float x, y;
};

Scale scale_of(const sScaledWindow& it) {
    return {static_cast<float>(it.rect.width) / static_cast<float>(it.size.width),
            static_cast<float>(it.rect.height) / static_cast<float>(it.size.height)};
}

std::uint32_t nearest(double value) { return arch::saturate<std::uint16_t>(value + 0.5); }

sRectSize least_fes_output(const sDSCChannelInfo& chDescr) {
    return {544u << chDescr.bSBSEnabled, 416u << chDescr.bSBSEnabled};
}

sRectSize in_whole_cells(const sDSCChannelInfo& chDescr, sRectSize size) {
    const std::uint32_t cell = 2u << chDescr.bSBSEnabled;
    return {floor_to(size.width + cell - 1, cell), floor_to(size.height + cell - 1, cell)};
}

/// In its own shape, until both sides reach the least.
sRectSize grown_to(sRectSize least, sRectSize size) {
    const float shape = static_cast<float>(size.width) / static_cast<float>(size.height);
    if (least.width * size.height <= least.height * size.width)
        return {nearest(shape * static_cast<float>(least.height)), least.height};
    return {least.width, nearest(static_cast<float>(least.width) / shape)};
}

} // namespace

sRectSize largest_fes_output(const sDSCChannelInfo& chDescr, sRectSize limit) {
    const auto [sx, sy] = scale_of(chDescr.fesRef);
    const sBTRect frame = chDescr.FrontEndFrame();
    const sRectSize size = {nearest(static_cast<float>(frame.width) / sx * 1.05),
                            nearest(static_cast<float>(frame.height) / sy * 1.05)};
    return smaller_of(in_whole_cells(chDescr, larger_of(size, least_fes_output(chDescr))), limit);
}

std::optional<sScaledWindow> optimal_fes(const sDSCChannelInfo& chDescr) {
    const auto asked = [&](std::size_t k) {
        const std::optional<sBTRect>& crop = chDescr.fes.cropReq[k];
        return std::pair(crop.has_value(), crop.value_or(sBTRect{}));
    };
    const std::optional<sBTRect> wanted = union_of({{asked(0), asked(1), asked(2)}});
    if (!wanted) return std::nullopt;

    const sBTRect &origin = chDescr.fesRef.rect, frame = chDescr.FrontEndFrame();
    const auto [sx, sy] = scale_of(chDescr.fesRef);
    const auto scaled = [](float by, std::uint32_t length) {
        return nearest(by * static_cast<float>(length));
    };
    const auto start = [](std::int32_t from, std::uint32_t offset) {
        return std::max((from + static_cast<std::int32_t>(offset)) & ~1, from);
    };
    const sBTRect shown = {start(origin.x, scaled(sx, wanted->x)),
                           start(origin.y, scaled(sy, wanted->y)), scaled(sx, wanted->width) & ~1u,
                           scaled(sy, wanted->height) & ~1u};
    // Stills have all of the sensor's columns, of which the front end may see every other one.
    const auto seen = [&](sBTRect still) {
        const std::uint32_t end = (still.x + still.width) >> chDescr.sbsShift;
        still.x = (still.x >> chDescr.sbsShift) & ~1;
        still.width = floor_to(end + 1, 2) - still.x;
        return still;
    };
    sBTRect crop = *union_of(
        {{{true, shown},
          {chDescr.fes.bUnionOut2Crop, seen(chDescr.croppedRectScaler[IMAGE_BE_OUTPUT_STILL])},
          {chDescr.fes.bUnionAuxCrop, seen(chDescr.auxCrop)}}});

    const sRectSize covering = {nearest(static_cast<float>(crop.width) / sx),
                                nearest(static_cast<float>(crop.height) / sy)};
    sRectSize size = in_whole_cells(chDescr, larger_of(size_of(*wanted), covering));
    if (const sRectSize least = least_fes_output(chDescr);
        size.width < least.width || size.height < least.height) {
        // The frame may have less at that scale, and another one would stretch the picture.
        const sRectSize most = {nearest(static_cast<float>(frame.width) / sx),
                                nearest(static_cast<float>(frame.height) / sy)};
        size = in_whole_cells(chDescr, smaller_of(grown_to(least, size), most));
        crop = centred_in(crop, {scaled(sx, size.width) & ~1u, scaled(sy, size.height) & ~1u});
    }
    return sScaledWindow{moved_into(frame, crop), size};
}

bool is_fes_output(const sDSCChannelInfo& chDescr, sRectSize size) {
    const std::uint32_t width = size.width >> chDescr.bSBSEnabled;
    return width >= 128 && width <= 4096 && size.width % (2u << chDescr.bSBSEnabled) == 0 &&
           size.height >> chDescr.bSBSEnabled >= 64;
}

sBTRect crop_in_fes(const sDSCChannelInfo& chDescr, const sScaledWindow& fes, const sBTRect& crop) {
    const sBTRect& origin = chDescr.fesRef.rect;
    const Scale was = scale_of(chDescr.fesRef), is = scale_of(fes);
    const auto place = [](std::int32_t shift, float offset, float by) {
        return arch::saturate<std::uint16_t>((static_cast<float>(shift) + offset) / by) & ~1;
    };
    return moved_into(whole(fes.size.width, fes.size.height),
                      {place(origin.x - fes.rect.x, was.x * static_cast<float>(crop.x), is.x),
                       place(origin.y - fes.rect.y, was.y * static_cast<float>(crop.y), is.y),
                       crop.width, crop.height});
}

} // namespace camera
