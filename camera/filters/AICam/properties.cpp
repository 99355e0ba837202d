// The host's switches.

#include "camera/wire/properties.h"
#include "camera/common/CDebugUtility.h"
#include "camera/common/services/CROIService.h"
#include "camera/filters/AICam/Resource.h"

int CAICamProcKesto1::CmdProcessor(std::size_t opcode, std::size_t size, std::size_t,
                                   void* arguments) {
    static constexpr camera::Handlers<1> handlers{
        aicam_command::PropertyWrite.on<&CAICamProcKesto1::CmdPropertyWrite>()};
    if (const auto handler = handlers[opcode])
        handler(static_cast<CIOObject*>(this), opcode, size, arguments);
    else
        CLogger::Print("AICam unrecognized cmd %zu\n", opcode);
    return 0;
}

namespace {

/// Has the region service draw the faces into the pictures.
void draw_faces(int level) {
    CROIService* const regions = CROIService::instance;
    if (regions == nullptr) return;
    regions->roiDrawMask = 1 << eROIIndex_Face;
    regions->drawSecondRect = true;
    regions->DbgRecursiveSet(level);
}

void set_levels(CObject& filter, int level) {
    filter.DbgRecursiveSet(level);
    if (CDebugUtility::instance != nullptr) CDebugUtility::instance->DbgRecursiveSet(level);
}

} // namespace

void CAICamProcKesto1::BypassSet(ControlBlock& cb, bool on) {
    cb.bypass = on;
    // Exposure and focus would keep to the last faces.
    if (on && CROIService::instance != nullptr)
        CROIService::instance->ResetROIByChannel(static_cast<std::uint32_t>(&cb - pCBlks));
}

void CAICamProcKesto1::DrawingSet(ControlBlock& cb, std::uint32_t value) {
    const auto has = [value](unsigned bit) { return (value >> bit & 1) != 0; };
    if (has(0)) draw_faces(1);
    BypassSet(cb, has(2));
    if (has(1)) set_levels(*this, 30);
    for (const auto& [bit, daOnly, restart] :
         {std::tuple{6u, false, false}, std::tuple{5u, true, false}, std::tuple{9u, true, true}}) {
        if (!has(bit)) continue;
        cb.enableTrk = 1;
        cb.enableDaOnly = daOnly;
        if (restart) cb.restartTrk = true;
        CLogger::Print("\t enableTrk %d DaOnly %d Restart %d\n", cb.enableTrk, cb.enableDaOnly,
                       cb.restartTrk);
    }
    cb.metaEnableDebug = has(4);
    cb.metaEnableReplay = has(3) || has(4);
    CLogger::Print("\t Draw Face %d\n", has(0));
    CLogger::Print("\t Bypass AiCam %d\n", cb.bypass);
    CLogger::Print("\t metaEnableReplay %d\n", cb.metaEnableReplay);
    CLogger::Print("\t metaEnableDebug %d\n", cb.metaEnableDebug);
}

void CAICamProcKesto1::AttributesSet(ControlBlock& cb, std::uint32_t value) {
    if (!cb.enableAttrOfflineTest) cb.enableAttr = static_cast<std::uint8_t>(value);
    CLogger::Print(cb.enableAttrOfflineTest
                       ? "CISP_CMD_CH_FACE_DETECTION_CONFIG_SET enableAttr ignored during "
                         "offline testing"
                       : "CISP_CMD_CH_FACE_DETECTION_CONFIG_SET enableAttr = %d\n",
                   value);
}

void CAICamProcKesto1::AttributesTestSet(ControlBlock& cb, std::uint32_t value) {
    cb.enableAttrOfflineTest = (value & 4) != 0;
    if (cb.enableAttrOfflineTest) cb.enableAttr = (value & 2) != 0;
    CLogger::Print("\t enableAttrOfflineTest attrEn %d\n", cb.enableAttrOfflineTest);
    CLogger::Print("\t enableAttr %d\n", cb.enableAttr);
}

// clang-format off
#define WRITE(...) []([[maybe_unused]] Channel& it, [[maybe_unused]] std::uint32_t value) { __VA_ARGS__; }
#define WORD(id, word, ...) {id, WRITE(it.cb.word = static_cast<decltype(ControlBlock::word)>(value)), \
                             [](const Channel& it) { return std::uint32_t{it.cb.word}; }, __VA_ARGS__}
void CAICamProcKesto1::CmdPropertyWrite(const camera::ChannelHead& head, std::uint32_t id, std::uint32_t word) {
    if (head.channel >= numChls) return CAMERA_REFUSE("%s: no channel %zu", NameGet(), std::size_t{head.channel});
    struct Channel {
        CAICamProcKesto1& filter;
        ControlBlock& cb;
    };
    static constexpr camera::Property<Channel> properties[] = {
        {0x1B01, WRITE(it.filter.BypassSet(it.cb, value == 2))},
        {0x1B02, WRITE(it.filter.DrawingSet(it.cb, value))},
        {0x1B03, WRITE(if ((value & 1) != 0) set_levels(it.filter, 40);
                       it.cb.privDebug = (value & 2) != 0;
                       CLogger::Print("\t Priv Debug %d\n", it.cb.privDebug))},
        {0x1B04, WRITE(if (value != 0) draw_faces(static_cast<int>(value)))},
        WORD(0x1B05, saveInputCount, "saveInputCount = %d\n"),
        WORD(0x1B06, unitTestInput, "unitTestInput = %d\n"),
        WORD(0x1B07, testBitPerfect, "testBitPerfect = %d\n"),
        {camera::property::scene_attributes_test, WRITE(AttributesTestSet(it.cb, value))},
        {0x1B0A, WRITE(it.filter.pRes->profile.summary(255); it.filter.pRes->profile.clear())},
        WORD(0x1B0B, frameDecimation, "frameDecimation = %d\n"),
        {0x1B0C, WRITE(it.filter.Enable())},
        WORD(0x1B0D, attrMpEn, "\t KestoAttr MpEn %x\n"),
        WORD(0x1B0E, trkMpEn, "\t KestoAttr MpEn %x\n"),
        WORD(0x1B0F, errorNotify),
        WORD(0x1B10, offlineEvalMode, "offlineEvalMode = %d\n"),
        WORD(0x1B11, saveIntermediateOutput, "saveIntermediateOutput = %d\n"),
        {0x1B12, WRITE(CLogger::Print("NOT SUPPORTED: originalImageWidth \n"))},
        {0x1B13, WRITE(CLogger::Print("NOT SUPPORTED: originalImageHeight \n"))},
        {camera::property::scene_attributes, WRITE(AttributesSet(it.cb, value))},
        WORD(0x1B15, enableTrk, "enableTrk = %d\n"),
        WORD(0x1B16, enableDaOnly, "enableDaOnly = %d\n"),
        WORD(0x1B17, skipTrkRestoreExtState, "skipTrkRestoreExtState = %d\n"),
        WORD(0x1B20, loadExternalArgb, "loadExternalArgb = %d\n"),
        WORD(0x1B40, appendCornerFaces, "appendCornerFaces = %d\n"),
        {0x1B50, WRITE(CLogger::Print("Trigger kesto one shot bitperfect test\n"))},
        {0x1B60, WRITE(if (CROIService::instance != nullptr)
                           CROIService::instance->saliencyDisplayCfg = sSaliencyDisplayCfg::Unpack(value))},
    };
    // clang-format on
    Channel channel{*this, pCBlks[head.channel]};
    camera::write_property(properties, channel, id, word);
}
#undef WORD
#undef WRITE
