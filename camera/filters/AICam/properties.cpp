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

void CAICamProcKesto1::DrawingSet(ControlBlock& cb, std::uint32_t value) {
    const auto has = [value](unsigned bit) { return (value >> bit & 1) != 0; };
    if (has(0)) draw_faces(1);
    cb.bypass = has(2);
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

void CAICamProcKesto1::CmdPropertyWrite(const camera::ChannelHead& head, std::uint32_t id,
                                        std::uint32_t value) {
    if (head.channel >= numChls)
        return CAMERA_REFUSE("%s: no channel %zu", NameGet(), std::size_t{head.channel});
    ControlBlock& cb = pCBlks[head.channel];

    static constexpr camera::Property<ControlBlock> switches[] = {
        camera::property_word<&ControlBlock::unitTestInput>(0x1B06, "unitTestInput = %d\n"),
        camera::property_word<&ControlBlock::testBitPerfect>(0x1B07, "testBitPerfect = %d\n"),
        camera::property_word<&ControlBlock::frameDecimation>(0x1B0B, "frameDecimation = %d\n"),
        camera::property_word<&ControlBlock::errorNotify>(0x1B0F),
        camera::property_word<&ControlBlock::offlineEvalMode>(0x1B10, "offlineEvalMode = %d\n"),
        camera::property_word<&ControlBlock::saveIntermediateOutput>(
            0x1B11, "saveIntermediateOutput = %d\n"),
        camera::property_word<&ControlBlock::enableTrk>(0x1B15, "enableTrk = %d\n"),
        camera::property_word<&ControlBlock::enableDaOnly>(0x1B16, "enableDaOnly = %d\n"),
        camera::property_word<&ControlBlock::skipTrkRestoreExtState>(
            0x1B17, "skipTrkRestoreExtState = %d\n"),
        camera::property_word<&ControlBlock::loadExternalArgb>(0x1B20, "loadExternalArgb = %d\n"),
        camera::property_word<&ControlBlock::appendCornerFaces>(0x1B40, "appendCornerFaces = %d\n"),
    };
    if (camera::write_property(switches, cb, id, value)) return;

    switch (id) {
    case 0x1B01:
        cb.bypass = value == 2;
        break;
    case 0x1B02:
        DrawingSet(cb, value);
        break;
    case 0x1B03:
        if ((value & 1) != 0) set_levels(*this, 40);
        cb.privDebug = (value & 2) != 0;
        CLogger::Print("\t Priv Debug %d\n", cb.privDebug);
        break;
    case 0x1B04:
        if (value != 0) draw_faces(static_cast<int>(value));
        break;
    case 0x1B05:
        cb.saveInputCount = value;
        CLogger::Print("saveInputCount = %d\n", value);
        break;
    case camera::property::scene_attributes_test:
        cb.enableAttrOfflineTest = (value & 4) != 0;
        if (cb.enableAttrOfflineTest) cb.enableAttr = (value & 2) != 0;
        CLogger::Print("\t enableAttrOfflineTest attrEn %d\n", cb.enableAttrOfflineTest);
        CLogger::Print("\t enableAttr %d\n", cb.enableAttr);
        break;
    case 0x1B0A:
        pRes->profile.summary(255);
        pRes->profile.clear();
        break;
    case 0x1B0C:
        Enable();
        break;
    case 0x1B0D:
        cb.attrMpEn = static_cast<std::uint16_t>(value);
        CLogger::Print("\t KestoAttr MpEn %x\n", cb.attrMpEn);
        break;
    case 0x1B0E:
        cb.trkMpEn = static_cast<std::uint16_t>(value);
        CLogger::Print("\t KestoAttr MpEn %x\n", cb.trkMpEn);
        break;
    case 0x1B12:
        CLogger::Print("NOT SUPPORTED: originalImageWidth \n");
        break;
    case 0x1B13:
        CLogger::Print("NOT SUPPORTED: originalImageHeight \n");
        break;
    case camera::property::scene_attributes:
        if (!cb.enableAttrOfflineTest) cb.enableAttr = static_cast<std::uint8_t>(value);
        CLogger::Print(cb.enableAttrOfflineTest
                           ? "CISP_CMD_CH_FACE_DETECTION_CONFIG_SET enableAttr ignored during "
                             "offline testing"
                           : "CISP_CMD_CH_FACE_DETECTION_CONFIG_SET enableAttr = %d\n",
                       value);
        break;
    case 0x1B50:
        CLogger::Print("Trigger kesto one shot bitperfect test\n");
        break;
    case 0x1B60:
        if (CROIService::instance != nullptr)
            CROIService::instance->saliencyDisplayCfg = sSaliencyDisplayCfg::Unpack(value);
        break;
    default:
        break;
    }
    // Exposure and focus would keep to the last faces.
    if (cb.bypass && CROIService::instance != nullptr)
        CROIService::instance->ResetROIByChannel(static_cast<std::uint32_t>(head.channel));
}
