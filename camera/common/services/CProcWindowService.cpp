#include "camera/common/services/CProcWindowService.h"

#include "camera/common/SysUtil.h"
#include "camera/common/services/window_mapping.h"

#include <atomic>

namespace {

using FrameGeometry = sProcWindowRectDatabase;

void take_settings(FrameGeometry& target, const FrameGeometry& settings) {
    target.sbsStillEnable = settings.sbsStillEnable;
    target.fsclEnable[0] = settings.fsclEnable[0];
    target.fsclEnable[1] = settings.fsclEnable[1];
    target.ispInputCrop = settings.ispInputCrop;
    target.auxSclCascadeEnable = settings.auxSclCascadeEnable;
}

void take_crop(FrameGeometry& target, std::uint32_t which, sProcWindowRect crop) {
    if (which == PROC_WINDOW_CROP_BASE) {
        crop.x = static_cast<std::int32_t>(std::int64_t{crop.x} + target.ispInputCrop.x);
        crop.y = static_cast<std::int32_t>(std::int64_t{crop.y} + target.ispInputCrop.y);
    }
    if (which == PROC_WINDOW_CROP_YCC)
        target.sizes[PROC_WINDOW_SIZE_YCC] = {crop.width, crop.height};
    if (which == PROC_WINDOW_CROP_UNSCALED)
        target.sizes[PROC_WINDOW_SIZE_UNSCALED] = {crop.width, crop.height};
    target.crops[which] = crop;
}

} // namespace

CProcWindowService::CProcWindowService(const char* name, CObject* parent, std::size_t pipes,
                                       std::uint16_t entries)
    : CObject(name, parent), entryCount(entries), chData(pipes, "chData != 0") {
    for (std::uint8_t pipe = 0; pipe < pipes; ++pipe) {
        chData[pipe].database = {entries, "chData[i].database != 0"};
        FlushData(pipe);
    }
    Publish(this);
}

// --- writing -------------------------------------------------------------------------------------

void CProcWindowService::FlushData(std::uint8_t pipe) {
    Pipe& it = chData[pipe];
    it.useDatabase = false;
    it.nextEntry = 0;
    FrameGeometry none = {};
    take_settings(none, it.current);
    it.current = none;
    for (std::size_t entry = 0; entry < entryCount; ++entry)
        it.database[entry].frameNo = FrameGeometry::noFrame;
}

/// The slot that a new frame takes, as a copy of the geometry before it.
FrameGeometry& CProcWindowService::NewEntry(Pipe& pipe, std::uint32_t frame) const {
    const bool first = !pipe.useDatabase || frame == 0;
    return pipe.database[pipe.nextEntry] =
               first ? pipe.current : pipe.database[Before(pipe.nextEntry)];
}

void CProcWindowService::ProcWindowSet(std::uint8_t pipe, std::uint32_t frame,
                                       const sProcWindowRect* crops, const sProcWindowSize* sizes,
                                       bool perFrame, std::uint32_t cropMask,
                                       std::uint32_t sizeMask, eVisionPipe0Config visionConfig,
                                       ePDEPipelineConfig pdeConfig, bool sbsEnable, bool fhsEnable,
                                       bool updateVisionConfig, bool updatePdeConfig) {
    Pipe& it = chData[pipe];
    if (it.useDatabase && !perFrame) return;
    FrameGeometry* const existing = perFrame ? Stored(it, frame) : &it.current;
    FrameGeometry& target = existing != nullptr ? *existing : NewEntry(it, frame);

    target.frameNo = frame;
    if (updateVisionConfig) target.visionPipe0Config = visionConfig;
    if (updatePdeConfig) target.pdeConfig = pdeConfig;
    target.sbsEnable = sbsEnable;
    target.fhsEnable = fhsEnable;
    target.chipIdNot9 = ChipIDGet() != 9;
    take_settings(target, it.current);
    for (std::uint32_t k = 0; crops != nullptr && k < PROC_WINDOW_CROP_TOT; ++k)
        if ((cropMask >> k & 1) != 0) take_crop(target, k, crops[k]);
    for (std::uint32_t j = 0; sizes != nullptr && j < PROC_WINDOW_SIZE_TOT; ++j)
        if ((sizeMask >> j & 1) != 0) target.sizes[j] = sizes[j];
    UpdateNormailizedCropDatabase(&target, cropMask);
    if (existing != nullptr) return;

    // A task that interrupts this one takes the entry for the newest only when it is whole.
    std::atomic_signal_fence(std::memory_order_release);
    it.nextEntry = static_cast<std::uint16_t>((it.nextEntry + 1) % entryCount);
    std::atomic_signal_fence(std::memory_order_release);
    it.useDatabase = true;
}

void CProcWindowService::UpdateNormailizedCropDatabase(FrameGeometry* record,
                                                       std::uint32_t cropMask) {
    window_mapping::normalise_crops(*record, cropMask);
}

void CProcWindowService::FsclEnableSet(std::uint8_t pipe, bool normalPath, bool stillPath) {
    chData[pipe].current.fsclEnable[0] = normalPath;
    chData[pipe].current.fsclEnable[1] = stillPath;
}

void CProcWindowService::SbsStillEnableSet(std::uint8_t pipe, bool enable) {
    chData[pipe].current.sbsStillEnable = enable;
}

void CProcWindowService::AuxSclCascadeEn(std::uint8_t pipe, bool enable) {
    chData[pipe].current.auxSclCascadeEnable = enable;
}

void CProcWindowService::ISPInputCropSet(std::uint8_t pipe, const sBTRect& crop) {
    chData[pipe].current.ispInputCrop = crop;
}

// --- reading -------------------------------------------------------------------------------------

FrameGeometry* CProcWindowService::Stored(const Pipe& pipe, std::uint32_t frame) const {
    if (frame == FrameGeometry::noFrame) return nullptr;
    std::size_t entry = pipe.nextEntry;
    for (std::size_t age = 0; age < entryCount; ++age) {
        entry = Before(entry);
        if (pipe.database[entry].frameNo == frame) return &pipe.database[entry];
    }
    return nullptr;
}

const FrameGeometry& CProcWindowService::Geometry(std::uint8_t pipe, std::uint32_t frame) const {
    const Pipe& it = chData[pipe];
    if (!it.useDatabase) return it.current;
    if (const FrameGeometry* const stored = Stored(it, frame)) return *stored;
    const FrameGeometry &newest = it.database[Before(it.nextEntry)],
                        &next = it.database[it.nextEntry];
    if (static_cast<std::int32_t>(frame) > static_cast<std::int32_t>(newest.frameNo - entryCount))
        return newest;
    return next.frameNo != FrameGeometry::noFrame ? next : it.database[0];
}

const sProcWindowSize* CProcWindowService::ProcWindowOutputSizeGet(std::uint8_t pipe,
                                                                   eProcWindowSize window,
                                                                   std::uint32_t frame) const {
    PELLUM_CHECK(ASSERT, window < PROC_WINDOW_SIZE_TOT);
    return &Geometry(pipe, frame).sizes[window];
}

const sProcWindowRect* CProcWindowService::ProcWindowAbsoluteCropGet(std::uint8_t pipe,
                                                                     eProcWindowCrop window,
                                                                     std::uint32_t frame) const {
    PELLUM_CHECK(ASSERT, window < PROC_WINDOW_CROP_TOT);
    return &Geometry(pipe, frame).crops[window];
}

// --- mapping -------------------------------------------------------------------------------------

void CProcWindowService::MapAbsoluteRect(std::uint8_t pipe, eProcWindowDomain fromDomain,
                                         eProcWindowDomain toDomain, const sBTRect* in,
                                         sBTRect* out, std::uint32_t frame, bool stillPath) const {
    PELLUM_CHECK(ASSERT, fromDomain < DOMAIN_TOT);
    PELLUM_CHECK(ASSERT, toDomain < DOMAIN_TOT);
    if (fromDomain == toDomain) {
        *out = *in;
        return;
    }
    PELLUM_CHECK_TEXT(ASSERT, "0", fromDomain != DOMAIN_INVALID && toDomain != DOMAIN_INVALID);
    *out = window_mapping::map(Geometry(pipe, frame), fromDomain, toDomain, *in, stillPath);
}

void CProcWindowService::NormalizeRawRect(std::uint8_t pipe, const sBTRect* in, sFloatRect* out,
                                          std::uint32_t frame) const {
    *out = window_mapping::normalised(Geometry(pipe, frame), *in);
}

void CProcWindowService::MapRawNormalizedRect(float fraction, const sCIspRectNormalized* in,
                                              sCIspRectNormalized* out) {
    *out = window_mapping::into_view(fraction, *in);
}

void CProcWindowService::GetRelativeFOV(std::uint8_t pipeA, std::uint8_t pipeB,
                                        eProcWindowCrop window, std::uint32_t frameA,
                                        std::uint32_t frameB, float fraction,
                                        float (*out)[2]) const {
    PELLUM_CHECK(ASSERT, window < PROC_WINDOW_CROP_TOT);
    const sFloatRect a = Geometry(pipeA, frameA).normCrops[window],
                     b = Geometry(pipeB, frameB).normCrops[window];
    const float border = (1 - fraction) * 0.5f;
    const float left = border + a.x * fraction, top = border + a.y * fraction;
    for (unsigned corner = 0; corner < 4; ++corner) {
        out[corner][0] = ((corner % 2 != 0 ? left + a.width * fraction : left) - b.x) / b.width;
        out[corner][1] = ((corner / 2 != 0 ? top + a.height * fraction : top) - b.y) / b.height;
    }
}
