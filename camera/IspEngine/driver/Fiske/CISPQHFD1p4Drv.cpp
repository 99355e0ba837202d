#include "camera/IspEngine/driver/Fiske/CISPQHFD1p4Drv.h"

#include "arch/round_up.h"
#include "camera/IspEngine/registers/face_detector.h"
#include "pellum/check.h"

#include <algorithm>
#include <cstring>

namespace pre = isp::face_detector::pre;

namespace {

constexpr std::uint32_t least_face_crop = 64, fifth_map_bytes = 3072;
constexpr std::uint32_t align64(std::uint32_t bytes) { return arch::round_up(bytes, 64); }
constexpr std::uint32_t face_crop_width(std::uint32_t width) {
    return std::max(width & ~1u, least_face_crop);
}
constexpr std::uint32_t face_quotient(std::uint32_t dividend, std::uint32_t divisor) {
    return divisor != 0 ? dividend / divisor : 0;
}

} // namespace

CISPQHFD1p4Drv::Window CISPQHFD1p4Drv::Window::Of(CIspFDRegConfigFiske* cfg) {
    PELLUM_CHECK_TEXT(ASSERT, "NULL != baseAddr", cfg != nullptr);
    PELLUM_CHECK_TEXT(ASSERT, "!isHwMapped", !cfg->isHwMapped);
    return {&cfg->Word(pre::window)};
}

void CISPQHFD1p4Drv::SetReadRegConfig(CIspFDRegConfig* rd) {
    readReg = Window::Of(static_cast<CIspFDRegConfigFiske*>(rd));
}

std::uint32_t CISPQHFD1p4Drv::GetFVAR() {
    PELLUM_CHECK_TEXT(ASSERT, "readReg != 0", readReg.words != nullptr);
    return get(readReg, pre::variance);
}

void CISPQHFD1p4Drv::ConfigPREAXIGenCache(u8 c) { set(regs_, pre::cache_attributes(c)); }

// --- the input -----------------------------------------------------------------------------------

void CISPQHFD1p4Drv::SetInputStreamingMode(eFDInputStreamingMode mode) {
    set(regs_, pre::streaming(mode != 0));
}

void CISPQHFD1p4Drv::SetInputPictureFormat(eFDInputFormat fmt) {
    constexpr u8 kept = 0xFF;
    static constexpr struct {
        u8 code, planes;
    } formats[] = {{1, kept}, {0, kept}, {2, kept}, {1, 1}, {1, 3}, {1, 0}, {0, 3}, {0, 0}, {2, 0}};
    PELLUM_CHECK_TEXT(ASSERT, "0", fmt < std::size(formats));
    set(regs_, pre::format(formats[fmt].code));
    if (formats[fmt].planes != kept) set(regs_, pre::plane_options(formats[fmt].planes));
}

void CISPQHFD1p4Drv::SetInputPictureStride(u16 a, u16 b, u16 c) {
    set(regs_, pre::strides[0](0, a), pre::strides[1](b, c));
}

void CISPQHFD1p4Drv::SetInputPictureSize(u16 srcWidth, u16 srcHeight, const sBTRect* pCrop) {
    source_ = {srcWidth, srcHeight};
    inputCrop = {pCrop->x & ~1, pCrop->y, face_crop_width(pCrop->width),
                 std::max(pCrop->height, least_face_crop)};
    PELLUM_CHECK(ASSERT, srcWidth >= (inputCrop.x + inputCrop.width));
    PELLUM_CHECK(ASSERT, srcHeight >= (inputCrop.y + inputCrop.height));
    PELLUM_CHECK(ASSERT, (inputCrop.x + inputCrop.width) <= 8160);
    PELLUM_CHECK(ASSERT, (inputCrop.y + inputCrop.height) <= 8160);
    ConfigInputPictureSize();
}

void CISPQHFD1p4Drv::ConfigInputPictureSize() {
    const u32 x = static_cast<u32>(inputCrop.x), y = static_cast<u32>(inputCrop.y);
    set(regs_, whole(pre::source_size(source_.width, source_.height)));
    for (const pre::Level& it : pre::levels)
        set(regs_, whole(it.columns(x, x + inputCrop.width - 1)),
            whole(it.rows(y, y + inputCrop.height - 1)), it.phase(0));
}

void CISPQHFD1p4Drv::SetUVAlignment(u8 a, u8 b, u16 c) {
    set(regs_, whole(pre::chroma_alignment((a & 1) | (b & 1) << 1 | (c & 1) << 2)));
}

// --- the maps ------------------------------------------------------------------------------------

CISPQHFD1p4Drv::Levels CISPQHFD1p4Drv::LevelsFor(u32 cropWidth, u32 width, u32 height, u32 width1) {
    constexpr u32 largest = 1280;
    const u32 w0 = std::min({cropWidth, width, largest}) & ~7u;
    const u32 h0 = std::min(face_quotient(w0 * height, width) & ~3u, largest);
    const u32 w1 = std::min({2 * w0, cropWidth, width1}) & ~63u;
    return {{{w0, h0}, {w1, face_quotient(h0 * w1, w0) & ~1u}}};
}

void CISPQHFD1p4Drv::Report(const Levels& levels, u16* w0, u16* h0, u16* w1, u16* h1) {
    *w0 = static_cast<u16>(levels[0].width);
    *h0 = static_cast<u16>(levels[0].height);
    *w1 = static_cast<u16>(levels[1].width);
    *h1 = static_cast<u16>(levels[1].height);
}

void CISPQHFD1p4Drv::SetPREOutputSize(u16 width, u16 height, u16 width1, u16, u16* w0, u16* h0,
                                      u16* w1, u16* h1) {
    levels_ = LevelsFor(inputCrop.width, width, height, width1);
    Report(levels_, w0, h0, w1, h1);
    ConfigPREOutputSize();
}

void CISPQHFD1p4Drv::GetActualMapSize(u16, u16, sBTRect* rect, u16 width, u16 height, u16 width1,
                                      u16, u16* w0, u16* h0, u16* w1, u16* h1) {
    Report(LevelsFor(face_crop_width(rect->width), width, height, width1), w0, h0, w1, h1);
}

void CISPQHFD1p4Drv::ConfigPREOutputSize() {
    const u32 cw = inputCrop.width, ch = inputCrop.height;
    for (std::size_t level = 0; level < levels_.size(); ++level) {
        const pre::Level& it = pre::levels[level];
        const auto [w, h] = levels_[level];
        set(regs_, whole(it.on(level == 1) | it.keeps_width(cw == w) | it.keeps_height(ch == h)),
            whole(it.step(face_quotient(cw << 6, w), face_quotient(ch << 6, h))),
            whole(it.inverse_step(face_quotient(w << 14, cw), face_quotient(h << 14, ch))),
            whole(it.size(w, h)), it.commit(1));
    }
}

std::uint32_t CISPQHFD1p4Drv::GetPREMapSize() {
    const auto [w, h] = levels_[0];
    return align64(w * h) + align64(w) * h + levels_[1].width * levels_[1].height +
           align64(w * h / 4) + arch::round_up(align64(w / 2) * h, 128) + fifth_map_bytes;
}

void CISPQHFD1p4Drv::ComputePREMapsInfo(u32* offsets, u32* sizes, u16* strides, bool* enables) {
    const auto [w, h] = levels_[0];
    const u32 chromaStride = align64(w / 2);
    const struct {
        u32 size, stride;
        bool enabled;
    } layout[maps] = {
        {align64(w) * h, align64(w), true},
        {chromaStride * h / 2, chromaStride, true},
        {chromaStride * h / 2, chromaStride, true},
        {w * h / 4, 1, get(regs_, pre::map_on[0])},
        {w * h, 1, get(regs_, pre::map_on[1])},
        {fifth_map_bytes, 1, get(regs_, pre::map_on[2])},
        {levels_[1].width * levels_[1].height, levels_[1].width, get(regs_, pre::levels[1].on)}};
    u32 offset = 192;
    for (const auto& it : layout) {
        *offsets++ = offset;
        *sizes++ = it.size;
        *strides++ = static_cast<u16>(it.stride);
        *enables++ = it.enabled;
        offset = align64(offset + it.size);
    }
}

void CISPQHFD1p4Drv::PREMapEnable(bool m3, bool m4, bool m5) {
    set(regs_, pre::map_on[0](m3), pre::map_on[1](m4), pre::map_on[2](m5));
}

void CISPQHFD1p4Drv::SetCoefK(u8 k) { set(regs_, pre::coefficient(k)); }

void CISPQHFD1p4Drv::PREInit(const void* params) {
    constexpr std::size_t parameter_at = 112;
    u32 parameter;
    std::memcpy(&parameter, static_cast<const std::byte*>(params) + parameter_at,
                sizeof(parameter));
    set(regs_, pre::options(16, 2), pre::parameter(parameter));
    PREMapEnable(true, true, true);
    ConfigPREOutputSize();
}
