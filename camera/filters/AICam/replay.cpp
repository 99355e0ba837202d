// Recorded frames that are run again, and what the filter writes to files on the host. What a file
// says is checked like any other word of the host's.

#include "arch/tag.h"
#include "camera/common/CDebugUtility.h"
#include "camera/filters/AICam/Resource.h"
#include "pellum/link/CSharedMemory.h"

#include <cstring>

namespace {

constexpr std::size_t metaPadSize = 65536;

/// A section of a recorded buffer; null unless it lies where such buffers have it.
template <typename Section>
Section* section_of(std::byte* file, eKestoDebugSection section) {
    const auto& debug = *reinterpret_cast<sCIspKestoDebugData*>(file + sizeof(sCIspKestoResults));
    const auto [size, offset] = kesto::debug_layout.sections[section];
    if (debug.sections[section].offset != offset || debug.sections[section].size != size)
        return nullptr;
    return reinterpret_cast<Section*>(file + sizeof(sCIspKestoResults) + offset);
}

bool level_load(AcV1FrameInput& to, std::byte* file, std::uint32_t l) {
    auto* const block = section_of<std::byte>(file, static_cast<eKestoDebugSection>(l));
    if (block == nullptr) return false;
    const sKestoPyramidRoom& room = kesto_pyramid_rooms[l];
    sCIspKestoPyramidHeader it;
    std::memcpy(&it, block + room.luma + room.chroma, sizeof(it));
    constexpr std::uint32_t widest = 4096;
    const std::uint32_t row = it.luma.width * (1 + to.pyr.format); // the camera's own format
    const std::uint64_t chromaHeight = (std::uint64_t{it.luma.height} + 1) / 2,
                        luma = std::uint64_t{it.luma.stride} * it.luma.height,
                        chroma = std::uint64_t{it.chroma.stride} * chromaHeight;
    const bool isPicture = it.luma.width >= 2 && it.luma.width <= widest && it.luma.height >= 2 &&
                           it.luma.height <= widest && it.luma.stride % 64 == 0 &&
                           it.chroma.stride % 64 == 0 && it.luma.stride >= row &&
                           it.chroma.stride >= row;
    if (!isPicture || luma > room.luma || chroma > room.chroma) return false;
    // The nodes want each level to be at most as large as the one before.
    if (l != 0 && (it.luma.width > to.pyr.widths[l - 1] || it.luma.height > to.pyr.heights[l - 1]))
        return false;
    to.pyr.widths[l] = it.luma.width;
    to.pyr.heights[l] = it.luma.height;
    to.pyr.strides[l][0] = it.luma.stride;
    to.pyr.strides[l][1] = it.chroma.stride;
    to.luma[l] = {reinterpret_cast<std::uintptr_t>(block), luma};
    to.chroma[l] = {reinterpret_cast<std::uintptr_t>(block + room.luma), chroma};
    return true;
}

} // namespace

/// Puts the recorded frame of the same number in the place of the camera's. -1: there is none.
int CAICamProcKesto1::ReplayLoad(std::size_t ch) {
    CDebugUtility* const files = CDebugUtility::instance;
    const std::uint32_t frame = pRes->meta.FrameNumber();
    const std::size_t size = kesto::size_with_debug_data;
    std::byte*& file = pRes->replayFile;
    if (files == nullptr || !pCBlks[ch].metaEnableReplay) {
        PELLUM_ERROR(debugLevel_, "Need to enable meta replay");
        return -1;
    }
    if (file == nullptr)
        file =
            static_cast<std::byte*>(CSharedMemory::Malloc(size + metaPadSize, arch::tag("MISC")));
    if (file == nullptr) return -1;
    CLogger::Debug("MSG: ", nullptr, 0, "Look for /Replay/ac-%zu.kstm, expect %zu bytes",
                   std::size_t{frame}, size);
    unsigned long sz = 0;
    if (files->fileInfo(sz, "/Replay/ac-%zu.kstm", std::size_t{frame}) != 0 || sz < size ||
        sz >= size + metaPadSize ||
        files->fileRead(file, sz, "/Replay/ac-%zu.kstm", std::size_t{frame}) != 0) {
        PELLUM_ERROR(debugLevel_, "load file failed");
        return -1;
    }
    const auto& results = *reinterpret_cast<const sCIspKestoResults*>(file);
    const auto& debug = *reinterpret_cast<const sCIspKestoDebugData*>(&results + 1);
    if (results.version != sCIspKestoResults::thisVersion) {
        PELLUM_ERROR(debugLevel_, "replay meta ver 0x%x vs. 0x%x", results.version,
                     sCIspKestoResults::thisVersion);
        return -1;
    }
    if (results.dbgDataOffset != sizeof(results) || debug.version != 1) return -1;
    AcV1FrameInput& input = pRes->input;
    for (std::uint32_t l = 0; l < AcV1FrameInput::numLevels; ++l)
        if (!level_load(input, file, l)) return -1;
    input.pyrInputFrameWidth = 2 * input.pyr.widths[0];
    input.pyrInputFrameHeight = 2 * input.pyr.heights[0];
    input.Complete();
    return 0;
}

int CAICamProcKesto1::ReplayRestoreTracker(const ControlBlock& cb, std::size_t ch) {
    if (cb.skipTrkRestoreExtState != 0) return 0;
    const NeuralLink::Use use(pRes->link);
    const auto* const state =
        section_of<sCIspKestoDebugTrkExtState>(pRes->replayFile, KESTO_DEBUG_TRK_EXT_STATE);
    if (use && state != nullptr && pRes->pCtn[ch]->TrkRestoreExtState(*state) == 0) return 0;
    PELLUM_ERROR(debugLevel_, "TrkRestoreExtState failed");
    return -1;
}

void CAICamProcKesto1::ReplaySave() const {
    const CBuffer& output = *pRes->meta.fdMeta.get();
    CDebugUtility::saveDebugFile(output.DataPointer(), output.Payload(), "replay-output-%d.kstm",
                                 static_cast<int>(pRes->meta.FrameNumber()));
}

// --- the networks' inputs and outputs ------------------------------------------------------------

void CAICamProcKesto1::LoadExternalInput() const {
    const int frame = static_cast<int>(pRes->meta.FrameNumber());
    CLogger::Debug("MSG: ", nullptr, 0, "AiCam try to load /Replay/ac-net-input-%d.argb", frame);
    CDebugUtility* const files = CDebugUtility::instance;
    unsigned long sz = 0;
    if (files == nullptr || files->fileInfo(sz, "Replay/ac-net-input-%d.argb", frame) != 0 ||
        sz > pRes->link.mInfo[0].inputBufSize ||
        files->fileRead(reinterpret_cast<void*>(pRes->buffers.detInput), sz,
                        "Replay/ac-net-input-%d.argb", frame) != 0)
        PELLUM_ERROR(debugLevel_, "load file failed");
}

/// The network's input, and the pictures that it was cut from. Frames that the detector doesn't
/// look at have none, and don't count.
void CAICamProcKesto1::DumpInput(ControlBlock& cb) {
    --cb.saveInputCount;
    Resource& it = *pRes;
    const bool isReplayed = cb.offlineEvalMode != 0;
    const std::uint32_t frame = isReplayed ? it.meta.FrameNumber() : cb.scheduleCounter;
    it.profile.startNode(PROFILE_FILES, "RPC filewrite");
    CDebugUtility::saveDebugFile(reinterpret_cast<const void*>(it.buffers.detInput),
                                 it.link.mInfo[0].inputBufSize, "kesto/fr%06d-det-input.argb",
                                 static_cast<int>(frame));
    DumpPyramid(isReplayed ? frame : it.framesSeen);
    it.profile.stopNode(PROFILE_FILES);
}

void CAICamProcKesto1::DumpPyramid(std::uint32_t frame) const {
    const Resource& it = *pRes;
    for (int l = 0; l < int{AcV1FrameInput::numLevels}; ++l) {
        const auto [luma, chroma] = it.input.pyr.strides[l];
        const auto save = [&](const char* format, const AcV1FrameInput::Plane& plane,
                              std::size_t stride) {
            CDebugUtility::saveDebugFile(reinterpret_cast<const void*>(plane.address), plane.size,
                                         format, static_cast<int>(frame), l, stride);
        };
        save("kesto/fr%06d-Y%d-s%zu.raw", it.input.luma[l], luma);
        save("kesto/fr%06d-C%d-s%zu.raw", it.input.chroma[l], chroma);
    }
}

void CAICamProcKesto1::DumpOutputs(std::size_t ch) const {
    for (std::size_t i = 0; i < kAICamV1NumSym; ++i) {
        char name[sizeof(AcDetV1Params::names[0]) + 1] = {};
        std::memcpy(name, pRes->pCtn[ch]->DetParams().names[i], sizeof(name) - 1);
        std::ranges::replace(name, '/', '_');
        const auto [size, offset] = detection_outputs[i];
        CDebugUtility::saveDebugFile(
            reinterpret_cast<const void*>(pRes->buffers.detOutput + offset), size,
            "kesto/fr%06d-%s.output", static_cast<int>(pRes->meta.FrameNumber()), name);
    }
}

void CAICamProcKesto1::DumpCrop(const ControlBlock& cb, std::uint32_t width, std::uint32_t height,
                                std::uint64_t address) const {
    if (cb.saveIntermediateOutput == 0) return;
    CDebugUtility::saveDebugFile(reinterpret_cast<const void*>(address),
                                 CutPipe::Stride(width) * height, "kesto/crop-%d-%d/%06d.raw",
                                 static_cast<int>(width), static_cast<int>(height),
                                 static_cast<int>(pRes->cropsDumped++));
}

/// Five test faces, behind the first five that were found: in the corners and in the middle.
void CAICamProcKesto1::AppendCornerFaces() const {
    constexpr float size = 50;
    constexpr float places[][2] = {{0, 0}, {547, 0}, {0, 398}, {547, 398}, {273, 199}};
    AcV1Result& result = pRes->result;
    for (int round = 0; round < 2; ++round) {
        std::uint32_t id = std::min(result.numObjects, std::uint32_t{std::size(places)});
        for (const auto& [x, y] : places) {
            AcV1Object& it = result.objects[id];
            it.id = id++;
            it.type = kAcV1Type_Face;
            it.x = x, it.y = y, it.width = it.height = size;
            it.confidence = 1000;
        }
        result.numObjects = id;
    }
}
