#pragma once
// The records of the commands for the detectors of faces and scenes.

#include "camera/wire/channel_commands.h"

#pragma pack(push, 4)

struct sCIspFaceDetectionState {
    std::uint32_t state = 0; ///< 0: off; 1: enabled; 2: started
    std::uint32_t maxFaces = 0, numFaces = 0;
    std::uint32_t resultSize = 0;
};

struct sCIspCmdChFaceDetectionConfigSet {
    static constexpr std::size_t least = 21;
    sCIspControllerCmdHdrCh header = {};
    std::uint32_t nFace = 0; ///< the answer: as many as can be found
    std::uint8_t smile = 0, blink = 0, eye = 0;
    std::uint8_t switches[2] = {};
};

struct sCIspCmdChFaceDetectionOffline {
    enum Layout : std::uint32_t { two_planes, one_plane };
    sCIspControllerCmdHdrCh header = {};
    std::uint16_t imageWidth = 0, imageHeight = 0;
    std::uint32_t layout = two_planes, reserved = 0;
    sCIspHostImage image = {};
    struct {
        std::uint32_t buffer = 0, size = 0, stride = 0;
    } chroma = {};
    std::uint32_t reserved2[2] = {};
    sCIspHostData result = {};
};
static_assert(offsetof(sCIspCmdChFaceDetectionOffline, result) == 12 + 52);

struct sCIspSceneOutputSizes {
    std::uint32_t results = 0, map = 0;
};

struct sCIspSceneClasses {
    float confidences[13] = {}; ///< 0 to 1
    std::uint32_t more[4] = {};
};

struct sCIspCmdChKVZStart {
    sCIspControllerCmdHdrCh header = {};
    std::uint8_t mode = 0;
    std::uint32_t frameRate = 0; ///< 8 fraction bits; 0: it stays
    std::uint32_t sessionID = 0, reTry = 0;
};

struct FwDetectorOcStorage {
    std::uint32_t version = 0, reserved = 0;
    float attenThreshScale = 0, irDistScale = 0, irDistOffset = 0;
    std::uint32_t more[27] = {};
};
static_assert(sizeof(FwDetectorOcStorage) == 128);

struct sCIspCmdChAttnOnlineCustom {
    static constexpr std::size_t least = 20;
    sCIspControllerCmdHdrCh header = {};
    std::uint32_t enable = 0, length = 0;
    FwDetectorOcStorage storage = {};
};

#pragma pack(pop)
