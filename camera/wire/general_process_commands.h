#pragma once
// The commands by which the host has the ISP work on its own pictures, and those of the odometry
// filter. The lists and blocks that they name are in general_process.h.

#include "camera/wire/channel_commands.h"
#include "camera/wire/general_process.h"

#pragma pack(push, 4)

inline constexpr std::size_t MAX_GENERAL_PROCESS_SESSIONS = 10, MAX_GENERAL_PROCESS_OUTPUTS = 5;
inline constexpr std::size_t SCISPCMDCHGPGP_MAX_BUFFER_NBR = 16;

/// The firmware answers with these, also when the command fails.
enum eCIspGeneralProcessError : std::uint16_t {
    GENERAL_PROCESS_ERROR_RESOURCE = 1 << 0, ///< the same request may succeed later
    GENERAL_PROCESS_ERROR_REQUEST = 1 << 1,
};

struct sCIspGeneralProcessPicture {
    std::uint32_t unused[4] = {};
    std::uint16_t width = 0, height = 0;
    std::uint16_t format = 0; ///< an eCIspInputFormat, or an eCIspGeneralProcessOutputFormat
    std::uint16_t unused2[5] = {};
};

struct sCIspHostPlanes {
    sCIspHostImage first = {};
    struct {
        std::uint32_t buffer = 0, size = 0, stride = 0;
    } second = {};
};

struct sCIspGeneralProcessImage {
    sCIspGeneralProcessPicture picture = {};
    sCIspHostPlanes planes = {};
    std::uint32_t unused[2] = {};
};
static_assert(sizeof(sCIspGeneralProcessImage) == 72);

/// The memory that it names comes back under its tags when the work is done.
struct sCIspCmdChGeneralProcess {
    static constexpr std::size_t least = 124;
    sCIspControllerCmdHdrCh header = {};
    std::uint16_t sessionId = 0;
    sCIspGeneralProcessImage inputImage = {};
    sCIspHostData inputParameter = {};
    sCIspHostData outputMetaData = {}; ///< optional
    std::uint16_t outputTot = 0, errorFlags = 0;
    sCIspGeneralProcessImage outputData[MAX_GENERAL_PROCESS_OUTPUTS] = {};
};
static_assert(offsetof(sCIspCmdChGeneralProcess, inputParameter) == 12 + 0x4C);
static_assert(offsetof(sCIspCmdChGeneralProcess, outputData) == sCIspCmdChGeneralProcess::least);

enum eGeneralProcessingType : std::uint32_t {
    GENERAL_PROCESSING_RAW,   ///< a raw picture is developed
    GENERAL_PROCESSING_STRIP, ///< a picture is warped or scaled
    GENERAL_PROCESSING_VISION,
    GENERAL_PROCESSING_TOT
};

struct sCIspCmdChGeneralProcessStart {
    static constexpr std::size_t least = 14;
    sCIspControllerCmdHdrCh header = {};
    std::uint16_t type = 0;      ///< an eGeneralProcessingType
    std::uint16_t sessionId = 0; ///< the answer
};

/// Operations and actions; it needs a session of any type, or a stream.
struct sCIspCmdChGeneralProcessGeneric {
    static constexpr std::size_t least = 88;
    struct Buffer {
        std::uint16_t type = 0; ///< an eCIspGeneralProcessOutputFormat
        std::uint32_t unused[2] = {};
        sCIspHostPlanes planes = {};
        std::uint32_t unused2[7] = {};
    };

    sCIspControllerCmdHdrCh header = {};
    std::uint16_t unused = 0, errorFlags = 0;
    std::uint16_t bufferTot = 0;
    sCIspHostData operationList = {}, actionList = {};
    sCIspHostData outputMetaData = {}; ///< optional
    std::uint32_t unused2[5] = {};
    Buffer buffers[SCISPCMDCHGPGP_MAX_BUFFER_NBR] = {};
};
static_assert(sizeof(sCIspCmdChGeneralProcessGeneric::Buffer) == 72);
static_assert(offsetof(sCIspCmdChGeneralProcessGeneric, buffers) ==
              sCIspCmdChGeneralProcessGeneric::least);

// --- odometry ------------------------------------------------------------------------------------

struct sCIspCmdChVioConfig {
    static constexpr std::size_t least = 20;
    sCIspControllerCmdHdrCh header = {};
    std::uint32_t type = 0; ///< an eCIspVioConfigType
    std::uint32_t size = 0;
    std::byte list[72 << 10] = {}; ///< room for 256 operations
};

struct sCIspCmdChVioRunTimeParam {
    static constexpr std::uint32_t unchanged = 0xFFFFFFFF;
    sCIspControllerCmdHdrCh header = {};
    std::uint32_t frameDecimation = unchanged; ///< every so many positions of the pattern
    std::uint32_t responseThreshold = unchanged;
};

#pragma pack(pop)
