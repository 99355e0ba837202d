#pragma once
// What the audio service and the voice trigger say to their host. Little-endian.

#include "alwayson/audio/keyword/blob_wire.h"
#include "alwayson/wire.h"
#include "arch/tag.h"

inline constexpr OSPRYResult OSPRY_ERR_NO_RESOURCES = 0xe00002be;
inline constexpr OSPRYResult OSPRY_ERR_BAD_MEDIA = 0xe00002d1;
inline constexpr OSPRYResult OSPRY_ERR_WRONG_STATE = 0xe00002e2;
inline constexpr OSPRYResult OSPRY_ERR_NO_POWER = 0xe00002e3;

namespace audio {

/// Four characters, the first in the top byte: nodes, their classes, states and clock sources.
using Code = std::uint32_t;
constexpr Code code(const char (&text)[5]) { return arch::tag(text); }

namespace node {
inline constexpr Code controller = code("cntl");
inline constexpr Code low_power_chain = code("lpai"), high_performance_chain = code("hpai");
inline constexpr Code low_power_pdm = code("pdm0"), high_performance_pdm = code("pdm1");
inline constexpr Code input = code("in0 "), mailbox = code("mbx0"), callback = code("kesh");
inline constexpr Code meter = code("rms "), dsp = code("dunv"), firmware = code("lpfw");
} // namespace node

namespace AudioNodeStates {
inline constexpr Code kError = code("err "), kInit = code("init"), kReady = code("idle");
inline constexpr Code kStatePreWarm0 = code("pw0 "), kStatePreWarm1 = code("pw1 ");
inline constexpr Code kPowered = code("pwrd"), kRunning = code("runn");
inline constexpr Code kStateUndefined = code("undf"), kZombie = code("zomb");
inline constexpr Code kNotRegistered = code("na  "); ///< in the list of the clients' states
} // namespace AudioNodeStates

namespace clock_source {
inline constexpr Code off = code("off "), pll = code("pll "), crystal = code("xi0 ");
inline constexpr Code fast_pll = code("pllf"), audio_pll = code("plla");
} // namespace clock_source

// --- properties: the service's, every node's, and from 200 on those of a node's class ---------

namespace ControllerProperties {
enum : std::uint32_t {
    kIdentifier = 100,
    kNodeCount,
    kClientManagerCount,
    kVersion,
    kBuild,
    kChipName,
    kDataCallback, ///< for other services only
    kSpare,
    kClientManagers,
    kKeshamInfoProperty,
    kUnsupported,
};
}
namespace NodeProperties {
enum : std::uint32_t {
    kIdentifier,
    kClass,
    kAttachable,
    kAttachedBy,
    kDescriptorCount = 10,
    kLongestChain,
    kFreeDescriptors,
};
}
namespace AudioNodeProperties {
enum : std::uint32_t {
    kState = 100,
    kRequestedState,
    kDeviceDownstreamDeviceCount,
    kDeviceUpstreamDeviceCount,
    kDownstreamList,
    kUpstreamList,
    kDownstreamFormatProperty,
    kUpstreamFormatProperty,
    kEventCount,
    kBytesRead,
    kBytesWritten,
    kPreWarmed,
    kIORunning,
    kEnable,
    kClientStates,
    kDroppedBytes,
};
}
namespace ChainProperties {
enum : std::uint32_t { kState = 200, kRequestedState, kRequest, kMembers, kHapticRequest = 300 };
}
namespace IOHandlerProperties {
enum : std::uint32_t {
    kSupportsHistoricalData = 200,
    kChannelControl,
    kSupportsListeningOnGestureProp,
    kListenOnGesture,
};
}
namespace PDMProperties {
enum : std::uint32_t {
    kLowPowerConfig = 200,
    kHighPowerConfig,
    kDecimatorStatus,
    kInterface,
    kChannels = 205,
    kFirstDecimatorRecord,
};
}
namespace MailboxProperties {
enum : std::uint32_t { kLargestPayload = 200, kSource };
}
namespace DataCallbackProperties {
enum : std::uint32_t { kRingSize = 200, kRingEntries, kRegistration };
}
namespace RMSProperties {
enum : std::uint32_t { kSetting = 200, kEnabled, kBlockMode, kAveragingLength = 205, kLevels };
}
namespace DUNVOProperties {
enum : std::uint32_t {
    kVersion = 200,
    kIsReady,
    kNumCores,
    kReleaseRegisterImages,
    kRegisterImageBudget,
    kRegisterImageHeap,
};
}
namespace FirmwareAssetProperties {
enum : std::uint32_t { kFirmware = 200, kAllocationSize, kImageSize, kChecksum, kReserved };
}

// --- records ----------------------------------------------------------------------------------

struct StreamDescription {
    std::uint32_t format = code("PCML");
    std::uint32_t sampleRate = 16000, channels = 4, bytesPerSample = 2;

    constexpr std::uint32_t frameSize() const { return channels * bytesPerSample; }
};

/// Bit n is microphone n.
struct ZEPHChannelControl {
    std::uint32_t availableChannels = 0xf, enabledChannels = 0xf;
    std::uint32_t callbackChannels = 0x1, historyChannels = 0xf;
};

struct ClientPowerRequest {
    using Callback = void (*)(OSPRYResult status, const ClientPowerRequest* request);

    Code target = 0; ///< a chain
    Code client = 0;
    std::uint32_t unused[3] = {};
    Code state = 0;
    // Only for clients inside the firmware.
    Callback secondCompletion = nullptr, completion = nullptr;
    std::uint64_t unused_2 = 0;
};
static_assert(sizeof(ClientPowerRequest) == 48 && offsetof(ClientPowerRequest, completion) == 32);

struct ClientPlayHapticRequest {
    Code target = 0;
    std::uint32_t unused[11] = {};
};

struct PDMLowPowerConfig {
    static constexpr std::size_t decimators = 4, most_coefficients = 120, most_settle_times = 14;
    /// The properties from kFirstDecimatorRecord on are four views of the last 80 bytes.
    static constexpr std::size_t records_offset = 528, record_size = 20;

    std::uint32_t fifoWord = 0; ///< bytes of a sample
    Code sleepSource = 0;       ///< the clock's, while the host sleeps
    std::uint32_t pdmFrequency = 0;
    std::uint8_t unused[12] = {};
    std::uint8_t firstOption[decimators] = {}, secondOption[decimators] = {};
    std::uint8_t unused_2[4] = {};
    std::uint8_t factors[4] = {}, stageSettings[4] = {}; ///< of three stages
    std::uint32_t coefficientCount = 0;
    std::uint32_t coefficients[most_coefficients] = {};
    std::uint8_t firstRecord[record_size] = {};
    std::uint32_t settleTimeCount = 0;
    std::uint32_t settleTimes[most_settle_times] = {}; ///< milliseconds
};
static_assert(sizeof(PDMLowPowerConfig) == 608 && offsetof(PDMLowPowerConfig, factors) == 36 &&
              offsetof(PDMLowPowerConfig, settleTimeCount) == 548);

struct PDMHighPowerConfig {
    Code source = 0;
    std::uint32_t pdmFrequency = 0;
};

struct KeshamInfo {
    std::uint8_t bytes[32];
};

// --- packets and reports ----------------------------------------------------------------------

/// Before audio, and before the payload of the host's commands on nodes.
struct [[gnu::packed]] AudioPacketHeader {
    static constexpr std::uint32_t data = 1, wake_hint = 2, restart = 4; ///< kinds
    static constexpr std::uint32_t discontinuity = 1 << 0;               ///< flags

    Code source = 0;
    std::uint32_t kind = 0, sequence = 0, flags = 0;
    std::uint64_t timeStamp = 0;
    std::uint32_t checksum = 0; ///< the XOR of the payload's whole words
    std::uint32_t length = 36;  ///< with this header
    std::uint32_t unused = 0;
};
static_assert(sizeof(AudioPacketHeader) == 36);
using SubPacket = AudioPacketHeader;

/// A packet follows, or the bytes of the history.
struct [[gnu::packed]] AudioReportPrefix {
    std::uint64_t timeStamp = 0;
    std::uint64_t position = 0; ///< bytes of the stream, up to the end of the block
    std::uint32_t length = 20;  ///< with this prefix
};
static_assert(sizeof(AudioReportPrefix) == 20);

inline constexpr std::uint16_t audio_report = 0xee, wake_hint_report = 0x20;

namespace command {
inline constexpr std::uint16_t sub_packet = 0x20, signal_tolsa = 0x21, last_unsupported = 0x24;
inline constexpr std::uint16_t power_request = 0x25, haptic_request = 0x26;
} // namespace command

namespace ControllerCommand {
enum Kind : std::uint32_t {
    ping = 0xc3000000,
    get_device_id,
    attach,
    detach,
    get_property,
    set_property,
    register_access,
    debug,
};
struct GetDeviceIdInputPacket {
    std::uint32_t index;
};
struct GetDeviceIdOutputPacket {
    Code node; ///< all ones when the index is beyond the list
};
/// Also for a detach.
struct AttachDeviceInputPacket {
    Code node, client;
};
struct GetDevicePropertyInputPacket {
    Code node;
    std::uint32_t property, unused;
};
// The data follow these two.
struct GetDevicePropertyOutputSubPacket {
    std::uint32_t length;
};
struct SetDevicePropertyInputSubPacket {
    Code node;
    std::uint32_t property, length;
};
/// The address follows, a length of 32 bits, and in a write the data.
struct [[gnu::packed]] RegisterAccessInputPacket {
    Code node = 0;
    std::uint8_t width = 0, unused = 0, writes = 0;
    std::uint32_t unused_2 = 0;
};
static_assert(sizeof(RegisterAccessInputPacket) == 11);
} // namespace ControllerCommand

// --- the DSP's image --------------------------------------------------------------------------

/// Its last bytes, unless it is a single segment.
struct DunvoImageFooter {
    static constexpr std::uint32_t right_magic = arch::tag("gswf"), right_version = 1;

    std::uint32_t magic = right_magic, version = right_version;
    std::uint32_t tableOffset = 0, segments = 0;
    std::uint32_t reserved[4] = {};
};
/// The first and the last hold register pairs, those between them memory.
struct DunvoSegmentRecord {
    std::uint64_t address = 0;
    std::uint32_t offset = 0, size = 0;
    std::uint32_t memorySize = 0; ///< 0: the size
    std::uint32_t reserved = 0;
    char name[8] = {};
};
static_assert(sizeof(DunvoImageFooter) == 32 && sizeof(DunvoSegmentRecord) == 32);
struct DunvoRegisterPair {
    std::uint32_t offset, value;
};

} // namespace audio

// --- the voice trigger ------------------------------------------------------------------------

namespace voice {

namespace command {
enum : std::uint16_t { ping = 32, hello, configure, start, reset, test };
}

namespace state {
inline constexpr audio::Code constructed = audio::code("null"), initialised = audio::code("init");
inline constexpr audio::Code ready = audio::code("redy"), configured = audio::code("cnfg");
inline constexpr audio::Code running = audio::code("runn");
} // namespace state

enum Property : std::uint32_t {
    kPropertyInputNode,
    kPropertyState,
    kPropertyConfigBufferSize,
    kPropertyBytesPerSample,
    kPropertyChannelCount,
    kPropertySampleRate,
    kPropertyEarlyTriggerCount,
    kPropertyTriggerCount,
    kPropertyLastScore,
    kPropertyPacketCount,
    kPropertyByteCount,
    kPropertyQueueThreadPriority,
    kPropertyQueueThreadStackSize,
    kPropertyQueueDepth,
    kPropertyQueuedBytes,
    kPropertyConfigBufferAddress,
    kPropertyEngineValue,
    kPropertyBytesSinceEarlyTrigger,
    kPropertyDroppedMessages,
    kPropertyDroppedBytes,
    kPropertyTimeoutCount,
    kPropertyCount,
};

namespace report {
enum : std::uint16_t { trigger = 197, trigger_v2, early_trigger, timeout };
}

/// Time stamp and sample count are those of the phrase's start.
struct [[gnu::packed]] VoiceTriggerEventRecord {
    std::uint64_t timeStamp = 0, sampleCount = 0;
    std::uint64_t triggerLenFrames = 0; ///< samples, from there to the trigger
    std::uint32_t stateSize = 0;
    std::byte state[128] = {}; ///< a VoiceTriggerEngineState
};
static_assert(sizeof(VoiceTriggerEventRecord) == 156);

} // namespace voice
