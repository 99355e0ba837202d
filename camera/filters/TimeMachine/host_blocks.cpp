#include "camera/filters/TimeMachine/host_blocks.h"

#include "arch/saturate.h"
#include "camera/records/capture/stills.h"
#include "camera/records/host/preset.h"
#include "camera/records/white_balance/summary.h"
#include "pellum/objects/CLogger.h"

#include <cstring>

namespace {

struct ByteRange {
    std::uint32_t begin, end;
};
/// So many entries as the 16 bits at `count` say.
struct Entries {
    std::uint32_t count, first, size;
};
enum class When : std::uint8_t { always, fresh, reused, in_use };

/// What is copied of a section: its ranges and entries, or all of it when it names none.
struct SectionCopy {
    std::uint32_t section;
    When when;
    const char* name;
    std::span<const ByteRange> ranges = {};
    Entries entries[2] = {};
};

// clang-format off
constexpr ByteRange owned_input[] = {
    {0, 74},    {82, 96},   {320, 420}, {432, 448}, {458, 462}, {468, 484}, {492, 502}, {504, 516},
    {544, 590}, {596, 608}, {620, 636}, {648, 662}, {676, 684}, {696, 749}, {750, 751}, {752, 756},
    {757, 758}};
constexpr ByteRange owned_focus[] = {
    {0, 26}, {156, 168}, {426, 440}, {2584, 2588}, {2716, 2724}, {2728, 2790}, {2792, 2796},
    {3100, 3104}, {3360, 3364}};
constexpr ByteRange frame_flag[] = {{339, 340}};
constexpr ByteRange compressed_size[] = {{4264, 4268}};
constexpr ByteRange black_levels[] = {{162, 163}, {176, 216}, {292, 396}};
constexpr ByteRange short_head[] = {{0, 4}};
constexpr ByteRange two_counts[] = {{0, 6}};

constexpr SectionCopy section_copies[] = {
    {CISP_META_DATA_INPUT,          When::fresh,   "HostMetaInputSection"},
    {CISP_META_DATA_INPUT,          When::reused,  "HostMetaInputSection",     owned_input},
    {CISP_META_DATA_OUTPUT,         When::fresh,   "HostMetaOutputSection",    frame_flag},
    {CISP_META_DATA_OUTPUT,         When::always,  "HostMetaOutputSection",    compressed_size},
    {CISP_META_DATA_AE,             When::always,  "HostMetaAESection"},
    {CISP_META_DATA_AF,             When::fresh,   "HostMetaAFSection"},
    {CISP_META_DATA_AF,             When::reused,  "HostMetaAFSection",        owned_focus},
    {CISP_META_DATA_AWB,            When::always,  "HostMetaAWBSection"},
    {CISP_META_DATA_TONE_CURVE,     When::always,  "HostMetaToneCurveSection"},
    {CISP_META_DATA_RAWPROC,        When::always,  "HostMetaSensorSection",    black_levels},
    {CISP_META_DATA_LENS_DEBUG,     When::fresh,   "LensDebug"},
    {CISP_META_DATA_OIS,            When::fresh,   "OIS",                      two_counts, {{2, 8, 80}, {4, 40808, 100}}},
    {CISP_META_DATA_FOCUS_PIXELS,   When::always,  "FocusPixel"},
    {CISP_META_DATA_LOCAL_HIST,     When::in_use,  "LocalHist"},
    {CISP_META_DATA_SYSTEM,         When::fresh,   "HostMetaSystemSection"},
    {CISP_META_DATA_MOTION,         When::fresh,   "Motion",                   short_head, {{2, 8, 100}}},
    {CISP_META_DATA_FOCUS_MAP,      When::always,  "FocusMap"},
    {CISP_META_DATA_DMA,            When::fresh,   "DMAConfig"},
    {CISP_META_DATA_APS,            When::fresh,   "APS",                      short_head, {{2, 4, 100}}},
    {CISP_META_DATA_PROJECTOR,      When::always,  "HostMetaProjectorSection"},
    {CISP_META_DATA_POWER,          When::fresh,   "HostMetaPowerSection"},
    {CISP_META_DATA_SLAVE,          When::always,  "HostMetaSlaveSection"},
    {CISP_META_DATA_MSAF,           When::always,  "MasterSlaveAF"},
    {CISP_META_DATA_CBAF_DEBUG,     When::always,  "CBAFDebug"},
    {CISP_META_DATA_CALIBRATION,    When::always,  "HostMetaCalSection"},
    {CISP_META_DATA_MOTION_STATS,   When::fresh,   "MotionStats"},
    {CISP_META_DATA_APS_STATS,      When::fresh,   "APSStats"},
    {CISP_META_DATA_OIS_STATS,      When::fresh,   "OISStats"},
    {CISP_META_DATA_SIFR,           When::always,  "HostMetaSifrSection"},
    {CISP_META_DATA_APS_REDUCED,    When::fresh,   "APSReduced",               short_head, {{2, 4, 12}}},
    {CISP_META_DATA_SPLIT_PD,       When::fresh,   "SplitPD"},
    {CISP_META_DATA_TONE_STATS,     When::always,  "CTMStats"},
    {CISP_META_DATA_BLUR_AF_DEBUG,  When::always,  "BlurAFDebug"},
};
// clang-format on

std::uint16_t half_word_at(std::span<const std::byte> bytes, std::size_t at) {
    std::uint16_t word;
    std::memcpy(&word, &bytes[at], sizeof(word));
    return word;
}

/// False: the output has no room for the section.
bool copy_section(const SectionCopy& row, HostBlock output, HostBlock input, bool fresh) {
    const std::span<std::byte> from = input.bytes(row.section), to = output.bytes(row.section);
    if (from.empty() || row.when == (fresh ? When::reused : When::fresh)) return true;
    if (to.empty()) return false;
    if (row.when == When::in_use && half_word_at(from, 0) == 0) return true;

    const auto copy = [&](std::size_t begin, std::size_t end) {
        std::memmove(&to[begin], &from[begin], std::min(end, from.size()) - begin);
    };
    if (row.ranges.empty()) copy(0, from.size());
    for (const ByteRange& range : row.ranges)
        copy(range.begin, range.end);
    for (const Entries& entries : row.entries)
        if (entries.size != 0)
            copy(entries.first, entries.first + entries.size * half_word_at(from, entries.count));
    return true;
}

void mark_as_kept(const sMetaData& meta, HostBlock block) {
    if (auto* const input = block.section<sCIspMetaDataSharedInput>()) {
        input->geometryKind = 1;
        input->window = {0, 0, input->size.width, input->size.height};
        input->windowOutput = input->size;
        input->captureFrameType = meta.tm.captureFrameType;
    }
    if (auto* const awb = block.section<sCIspMetaDataSharedAWB>(); awb && meta.ae.bracketingCapture)
        awb->locked = 1;
    if (auto* const raw = block.section<sCIspMetaDataSharedRawProc>()) {
        raw->blackLevelGain = meta.blc.gain;
        raw->blackLevelFormat = 0x840;
    }
    if (auto* const ae = block.section<sCIspMetaDataSharedAE>()) {
        ae->aeValid = 1;
        if (meta.tm.bFlashCapture) {
            ae->flashOutput = meta.tm.rerPass == 1 ? 2 : 1;
            ae->redEyePass = meta.tm.rerPass == 1;
        }
    }
}

/// Tone mapping and noise reduction go by the light that the picture has got itself.
void switch_exposure(sAEMetaData& ae) {
    const double first = double(ae.integrationTimeUs) * ae.gainAnalog * ae.gainSensor * ae.gainDigi,
                 second = double(ae.sifrTimeUs) * ae.sifrAG * ae.sifrSensorDigitalGain * ae.sifrDG;
    if (first == 0 || second == 0) return;
    ae.bracketingExpRatio = arch::saturate<std::uint32_t>(ae.bracketingExpRatio * first / second);
    ae.integrationTimeUs = ae.sifrTimeUs;
    ae.gainAnalog = ae.sifrAG;
    ae.gainSensor = ae.sifrSensorDigitalGain;
    ae.gainDigi = ae.sifrDG;
}

void switch_to_sifr(sMetaData& still, HostBlock block, const sCIspMetaDataSharedSifr& sifr) {
    const auto area = [](sSize16 size) { return std::uint64_t{size.width} * size.height; };
    const std::uint64_t before = area(still.rawImageSize), after = area(still.tm.sifrImageSize);
    still.rawImageSize = still.tm.sifrImageSize;
    still.imageDataRegion.width = still.tm.sifrCropSize.width;
    still.imageDataRegion.height = still.tm.sifrCropSize.height;
    block.header()->timestamp = sifr.timestamp;
    if (auto* const ae = block.section<sCIspMetaDataSharedAE>()) {
        // The host reads how much smaller this picture is.
        ae->bracketingExpRatio = after != 0 ? static_cast<std::uint32_t>(before * 256 / after) : 0;
        ae->exposureTime = sifr.exposure;
        ae->gainAnalog = sifr.gainAnalog;
        ae->gainDigi = sifr.gainDigi;
        ae->gainSensor = sifr.gainSensor;
        ae->gainDigi32 = sifr.gainDigi32;
    }
}

/// The rows that the last result has told the frame. They replace what exposure has since metered
/// in the frame itself: these are what it is processed with, also when the host sends it back.
void summarise(const sAEMetaData& ae, sCIspMetaDataSharedAE& host) {
    host.aeStable = ae.isStable;
    host.flickerFreq = ae.flickerFreq;
    host.sceneBrightness = ae.sceneBrightness;
    host.targetBrightness = ae.targetBrightness;
    host.luxLevel = ae.luxLevel;
    host.luxLevelLow = ae.luxLevelLow;
    host.luxLevelHigh = ae.luxLevelHigh;
    host.gainCapped = ae.gainCapped;
    host.exposureBias = ae.exposureBias;
    host.meteringMode = ae.meteringMode;
    host.aeLockEITRatio = // the frame's exposure over the locked one
        ae.aeLockRatio != 0 ? static_cast<std::uint16_t>(65536 / ae.aeLockRatio) : 0;
    host.prevSceneBrightness = ae.sceneBrightness;
    const auto words = [](std::uint32_t(&to)[2], std::uint64_t value) {
        std::memcpy(to, &value, sizeof(to));
    };
    words(host.prevEIT, ae.currentEIT);
    words(host.aeLockRefEIT, ae.currentEIT * ae.aeLockRatio / 256);
    // A result doesn't tell these, nor whether exposure is held: what the frame's block has, stays.
    if (host.aeValid == 0)
        host.flickerFreqChanged = host.exposureMode = host.exposureAtLimit = host.atMaxFrame = 0;
    host.aeMode = ae.aeLockRatio != 0 ? AE_MODE_EV_LOCK : AE_MODE_NORMAL;
    host.maxTileLumaChange = ae.maxTileLumaChange;
    std::memcpy(host.fdExposureDebug, &ae.fdExposureDebug, sizeof(host.fdExposureDebug));

    const std::size_t columns = std::min(std::size(ae.tileLuma[0]), std::size_t{ae.numTilesX}),
                      rows = std::min(std::size(ae.tileLuma), std::size_t{ae.numTilesY});
    host.numTilesX = static_cast<std::uint8_t>(columns);
    host.numTilesY = static_cast<std::uint8_t>(rows);
    host.tileLumaValid = rows != 0;
    for (std::size_t y = 0; y < rows; ++y)
        for (std::size_t x = 0; x < columns; ++x)
            host.tileLuma[y * columns + x] = static_cast<std::uint16_t>(ae.tileLuma[y][x]);
}

} // namespace

bool GenerateHostMetaData(const sMetaData& meta, HostBlock output, HostBlock input,
                          std::uint32_t framesInGroup, bool fresh, int debugLevel) {
    if (!output || !input) return false;
    *output.header() = *input.header();
    if (fresh) host_block_preset(output);
    auto* const own = input.section<sCIspMetaDataSharedInput>();
    if (own != nullptr && (meta.channel <= 1 || meta.channel == 4)) {
        sSyncTag tag = meta.syncTag;
        tag.chInSync = framesInGroup & 15;
        own->syncTag = std::bit_cast<std::uint32_t>(tag);
    }
    for (const SectionCopy& row : section_copies) {
        if (copy_section(row, output, input, fresh)) continue;
        PELLUM_ERROR(debugLevel, "NULL != p%sOutput", row.name);
        return false;
    }
    mark_as_kept(meta, output);
    return true;
}

void UpdateMetaData(sMetaData& still, HostBlock block, std::uint8_t requestIndex, int debugLevel) {
    const bool second = still.tm.captureFrameType == CISP_CAPTURE_FRAME_SIFR;
    if (second) switch_exposure(still.ae);
    auto* const input = block.section<sCIspMetaDataSharedInput>();
    if (input == nullptr) return;
    if (const auto* const sifr = block.section<sCIspMetaDataSharedSifr>()) {
        input->captureFrameType = still.tm.captureFrameType;
        if (second && sifr->configured) switch_to_sifr(still, block, *sifr);
    }
    const auto tag = std::bit_cast<std::uint32_t>(still.syncTag);
    if (input->syncTag != tag)
        PELLUM_MESSAGE(debugLevel, "syncTag overwrite in TM old%x, new=%x", input->syncTag, tag);
    input->syncTag = tag;
    std::memcpy(input->requestIndex, &requestIndex, sizeof(requestIndex));
}

void FillHostMetaData(const sMetaData& meta, HostBlock block) {
    if (auto* const ae = block.section<sCIspMetaDataSharedAE>()) {
        summarise(meta.ae, *ae);
        ae->aeValid = 1;
        ae->oneShot = 0;
        ae->flashOutput = meta.tm.bFlashCapture != 0;
    }
    if (auto* const awb = block.section<sCIspMetaDataSharedAWB>()) {
        summarise(meta.awb, *awb);
        awb->filled = 1;
        awb->relEntropyQ12 = 0;
        awb->locked = meta.awb.suspended;
        awb->manualTags[0] = meta.awb.manualParam;
        awb->manualTags[1] = meta.awb.manualTint;
    }
}
