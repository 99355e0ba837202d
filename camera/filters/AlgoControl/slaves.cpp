#include "camera/filters/AlgoControl/slaves.h"

#include "arch/saturate.h"
#include "camera/bases/command.h"
#include "camera/common/services/CProcWindowService.h"
#include "camera/common/services/CROIService.h"
#include "camera/records/channels.h"
#include "camera/records/host/sections.h"
#include "camera/records/host/sections_3a.h"
#include "camera/records/host/sections_for_depth.h"
#include "camera/records/host/sections_pipeline.h"
#include "camera/records/host/sections_slaves.h"

namespace algo {
namespace {

void InputCopy(const sCIspMetaDataSharedInput& from, sCIspMetaDataSlave& to) {
    const auto word_at = [&](std::size_t position) {
        return camera::load<u32>(reinterpret_cast<const std::byte*>(&from) + position);
    };
    to.blackLevelRangeGain = from.blackLevelRangeGain;
    std::copy_n(from.characterization + 1, std::size(to.noiseModel), to.noiseModel);
    to.iso = from.characterization[4];
    to.baseIso = from.characterization[5];
    to.size = from.size;
    to.strobeRequest = static_cast<u8>(from.strobeRequest);
    to.oisMode = from.oisMode;
    to.input420 = word_at(420);
    to.input520 = word_at(520);
    to.input524 = word_at(524);
    to.input528 = word_at(528);
    to.input592 = word_at(592);
    to.input612 = word_at(612);
    to.input616 = word_at(616);
}

void ExposureCopy(const sCIspMetaDataSharedAE& from, sCIspMetaDataSlave& to) {
    to.exposureTime = from.exposureTime;
    to.gainAnalog = from.gainAnalog;
    to.gainSensor = from.gainSensor;
    to.gainDigi32 = from.gainDigi32;
    to.gainDigi = static_cast<u16>(from.gainDigi32);
    to.oneShot = from.oneShot;
    to.exposureBias = from.exposureBias;
    to.sceneBrightness = from.sceneBrightness;
    to.gainCapped = from.gainCapped;
    to.luxLevel = from.luxLevel;
}

void FocusCopy(const sCIspMetaDataSharedAF& from, sCIspMetaDataSlave& to) {
    to.focusStatus = from.focusStatus;
    to.lensPosition = from.lensPosition;
    to.focusActivity = from.activity;
    to.previousFocusActivity = from.previousActivity;
    to.focusRegionType = from.regionType;
    std::memcpy(to.focusRegions, from.focusRegions, sizeof(to.focusRegions));
}

template <typename Section>
void with_both(const HostBlock& master, const HostBlock& slave, auto use) {
    Section *const first = master.section<Section>(), *const second = slave.section<Section>();
    if (first != nullptr && second != nullptr) use(*first, *second);
}

void FillSlaveMetaData(const HostBlock& master, const sAlgoControlChDescr& d, const Frame& frame,
                       u32 index) {
    const HostBlock& slave = frame.host;
    if (d.shared->masterCh != d.shared->statMasterCh) { // the slave has measured for both
        with_both<sCIspMetaDataSharedInput>(master, slave, [](auto& to, const auto& from) {
            to.strobeRequest = from.strobeRequest;
            to.strobeActive = from.strobeActive;
        });
        with_both<sCIspMetaDataSharedAE>(master, slave, [](auto& to, const auto& from) {
            to.aeStable = from.aeStable;
            to.targetBrightness = from.targetBrightness;
        });
    }
    with_both<sCIspMetaDataSharedRGBProc>(
        master, slave, [](const auto& from, auto& to) { to.ltmLocked = from.ltmLocked; });

    auto* const section = master.section<sCIspMetaDataSharedMultiSlave>();
    if (section == nullptr || index >= MAX_NUM_SLAVES) return;
    sCIspMetaDataSlave& entry = section->slaves[index] = {};
    const BESParams::Output& out =
        d.paramBES.output[frame.still() ? IMAGE_BE_OUTPUT_STILL : IMAGE_BE_OUTPUT_0];
    entry.valid = 1;
    entry.channel = static_cast<u16>(d.channel);
    entry.outputSize = {out.outWidth, out.outHeight};
    entry.fullyProcessed = d.syncGroupMode == CISP_CAM_PROCESSING_MODE_COLOR;
    if (const auto* const it = slave.section<sCIspMetaDataSharedInput>()) InputCopy(*it, entry);
    if (const auto* const it = slave.section<sCIspMetaDataSharedAE>()) ExposureCopy(*it, entry);
    if (const auto* const it = slave.section<sCIspMetaDataSharedAF>()) FocusCopy(*it, entry);
    if (const auto* const it = master.section<sCIspMetaDataSharedAE>())
        entry.aeStable = it->aeStable;
    section->numSlaves = index + 1;
}

/// A camera that doesn't meter tells the host what the one that does has found.
void MasterFactsShare(sAlgoControlChDescr& d, const Frame& frame) {
    const sAEMetaData& ae = frame.meta.ae;
    d.masterFacts = {ae.isStable, ae.sceneBrightness, ae.targetBrightness};
    auto* const to = frame.host.section<sCIspMetaDataSharedAE>();
    if (to == nullptr || frame.meta.masterCam) return;
    const auto& facts = d.shared->chDescr[d.shared->statMasterCh].masterFacts;
    to->aeStable = facts.aeStable;
    to->sceneBrightness = facts.sceneBrightness;
    to->targetBrightness = facts.targetBrightness;
}

void PairViewReport(const sAlgoControlChDescr& d, const Frame& frame) {
    auto* const to = frame.host.section<sCIspMetaDataSharedPairView>();
    if (to == nullptr) return;
    const float ratio = frame.meta.msFovRatio[WIDE_CAM_CH];
    float corners[4][2] = {};
    if (d.bInSync && d.channel == WIDE_CAM_CH && d.shared->chDescr.size() > TELE_CAM_CH &&
        ratio > 0 && CProcWindowService::instance != nullptr)
        CProcWindowService::instance->GetRelativeFOV(
            TELE_CAM_CH, WIDE_CAM_CH, PROC_WINDOW_CROP_FES,
            d.shared->chDescr[TELE_CAM_CH].paramNoiClr.ltm.previewFrame, frame.meta.frameCount,
            1 / ratio, corners);
    for (std::size_t i = 0; i < 8; ++i)
        to->relativeFOV[i / 2][i % 2] = arch::saturate<s16>(corners[i / 2][i % 2] * 1000);
}

/// From thousandths of the sensor's frame to pixels of the first output.
sCIspFDRect InOutput(std::size_t ch, u32 frame, const sCIspRectNormalized& it) {
    const CProcWindowService* const windows = CProcWindowService::instance;
    if (windows == nullptr) return {};
    const auto [width, height] =
        *windows->ProcWindowOutputSizeGet(u8(ch), PROC_WINDOW_SIZE_SENSOR, frame);
    const sBTRect pixels = {s32(u32{it.x} * width / 1000), s32(u32{it.y} * height / 1000),
                            u32{it.width} * width / 1000, u32{it.height} * height / 1000};
    sBTRect mapped = {};
    windows->MapAbsoluteRect(u8(ch), DOMAIN_SENSOR, DOMAIN_BES0, &pixels, &mapped, frame, false);
    return {mapped.x, mapped.y, mapped.width, mapped.height};
}

void RegionsPublish(std::size_t from, std::size_t to, const FaceResult& result) {
    constexpr _eColor of_present = 2, of_others = 13;
    if (CROIService::instance == nullptr) return;
    const sCIspFDProcDescr& descr = result.descr;
    _sROIInfoNode node = {};
    node.chId = u32(from);
    node.ch = u32(to);
    node.timeStamp = u64{descr.timeStamp[1]} << 32 | descr.timeStamp[0];
    node.frameNo = descr.frameNo;
    node.primaryWindow = u32(descr.focusFaceIndex);
    for (const sCIspFDProcFaceDescr& face : std::span(result.faces, descr.faceCount)) {
        const sCIspRectNormalized& it = face.normalized[0];
        sROIWindow& window = node.windows[node.numWindows++];
        window.id = face.id;
        window.rect = {it.x / 1000.0f, it.y / 1000.0f, it.width / 1000.0f, it.height / 1000.0f};
        window.producerFlags[0] = 1;
        window.producerFlags[1] = u8(face.present);
        window.gateValue = float(s32(face.confidence));
        window.color = face.present != 0 ? of_present : of_others;
    }
    CROIService::instance->AddROI(eROIIndex_Face, &node);
}

} // namespace

void LatePartnerForget(Shared& shared) {
    Shared::GroupBlock& still = shared.groupBlock[true];
    if (IspTimeCodeGet() - still.since > longest_wait_for_partner) still = {};
}

void GroupMetaDataUpdate(sAlgoControlChDescr& d, const Frame& frame) {
    PairViewReport(d, frame);
    if (!d.bInSync || frame.general()) return;
    MasterFactsShare(d, frame);
    const sSyncTag& sync = frame.meta.syncTag;
    Shared::GroupBlock& group = d.shared->groupBlock[frame.still()];
    if (d.bMaster) {
        LatePartnerForget(*d.shared);
        if (auto* const it = frame.host.section<sCIspMetaDataSharedMultiSlave>()) it->numSlaves = 0;
        CBuffer* const block = frame.buffer(CIC_BUFFER_HOST_METADATA);
        group = {HeldBuffer::Share(is_synchronised(frame.meta) ? block : nullptr), sync.tag,
                 1u << d.channel, IspTimeCodeGet()};
        return;
    }
    if (!group.pSyncMetaBuffer || group.tag != sync.tag || group.mask >> d.channel & 1) return;
    const auto before = u32(std::popcount(group.mask));
    if (frame.host) FillSlaveMetaData(HostBlock(group.pSyncMetaBuffer.get()), d, frame, before - 1);
    group.mask |= 1u << d.channel;
    if (before + 1 >= sync.chInSync) group = {};
}

std::optional<LtmGrid> carried_over(const LtmGrid& grid, const sFloatRect& view,
                                    const Region& picture) {
    const auto along = [](float start, float size, u32 from, u32 to, u16& interval, s32& offset) {
        const float cell = size / float(from) * interval;
        if (!(start < float(to) && start + size > 0 && cell >= 1 && cell <= 0xFFFF)) return false;
        interval = u16(cell);
        offset -= s32(start / cell * 65536);
        return true;
    };
    LtmGrid it = {picture, grid.offsetX, grid.offsetY, grid.intervalX, grid.intervalY};
    const sBTRect from = grid.region.rect(), to = picture.rect();
    if (!along(view.x, view.width, from.width, to.width, it.intervalX, it.offsetX) ||
        !along(view.y, view.height, from.height, to.height, it.intervalY, it.offsetY))
        return std::nullopt;
    it.borderReplication = it.offsetX <= 0 || it.offsetY <= 0;
    return it;
}

std::optional<LtmGrid> ComputeSlaveLTMSizeGridInfo(const sAlgoControlChDescr& d,
                                                   const sMetaData& meta, const LtmGrid& own,
                                                   const sBTRect& previewed) {
    const sAlgoControlChDescr& master = d.shared->master();
    if (!d.follows(meta) || !is_synchronised(meta) || d.channel + master.channel != 1 ||
        !(meta.msFovRatio[d.channel] > 0))
        return std::nullopt;
    // The master's view in the slave's, from corner to corner. A photograph's own tables are of a
    // whole frame.
    const bool whole = takes_masters_tones(d, meta);
    const float size = 1 / meta.msFovRatio[d.channel], first = (1 - size) / 2, last = first + size;
    float corners[4][2] = {{first, first}, {}, {}, {last, last}};
    const LtmState& theirs = master.paramNoiClr.ltm;
    if (CProcWindowService::instance != nullptr && !whole)
        CProcWindowService::instance->GetRelativeFOV(u8(master.channel), u8(d.channel),
                                                     PROC_WINDOW_CROP_FES, theirs.previewFrame,
                                                     meta.frameCount, size, corners);
    const float width = float(previewed.width), height = float(previewed.height);
    const sFloatRect view = {
        float(previewed.x) + corners[0][0] * width, float(previewed.y) + corners[0][1] * height,
        (corners[3][0] - corners[0][0]) * width, (corners[3][1] - corners[0][1]) * height};
    return carried_over(whole ? own : theirs.previewGrid, view, own.region);
}

bool GenerateSlaveFDResult(std::size_t from, const sAlgoControlChDescr& to,
                           std::span<const std::byte> found, FaceResult& result) {
    using Face = sCIspFDProcFaceDescr;
    sCIspFDProcDescr& descr = result.descr;
    if (found.size() < sizeof(descr)) return false;
    descr = camera::load<sCIspFDProcDescr>(found.data());
    const std::size_t count = std::min<std::size_t>(std::exchange(descr.faceCount, 0),
                                                    (found.size() - sizeof(descr)) / sizeof(Face));
    descr.focusFaceIndex = FD_NO_FACE;
    descr.faceMetric = 0; // the detector says there where its debug data is, which stays behind
    if (const CProcWindowService* const windows = CProcWindowService::instance) {
        const sProcWindowSize size =
            *windows->ProcWindowOutputSizeGet(u8(to.channel), PROC_WINDOW_SIZE_FES, descr.frameNo);
        descr.frameWidth = size.width;
        descr.frameHeight = size.height;
    }

    u32 largest = 0;
    for (std::size_t i = 0; i < count && descr.faceCount < result.most; ++i) {
        const auto seen = camera::load<Face>(found.data() + sizeof(descr) + i * sizeof(Face));
        Face& face = result.faces[descr.faceCount] = seen;
        for (std::size_t k = 0; k < std::size(face.normalized); ++k) {
            CProcWindowService::MapRawNormalizedRect(to.fovRatio, &seen.normalized[k],
                                                     &face.normalized[k]);
            (k == 0 ? face.rect : face.parts[k - 1]) =
                InOutput(to.channel, descr.frameNo, face.normalized[k]);
        }
        if (face.normalized[0].width == 0 || face.normalized[0].height == 0) continue;
        const u32 area = u32{seen.normalized[0].width} * seen.normalized[0].height;
        if (seen.present != 0 && area > largest) {
            largest = area;
            descr.focusFaceIndex = s32(descr.faceCount);
        }
        ++descr.faceCount;
    }
    RegionsPublish(from, to.channel, result);
    return true;
}

} // namespace algo
