#include "alwayson/audio/Platform.h"

#include "alwayson/audio/capture/VemraZEPHAudioMailbox.h"
#include "alwayson/audio/capture/VemraZEPHAudioRMSDevice.h"
#include "alwayson/audio/capture/VemraZEPHDataCallback.h"
#include "alwayson/audio/capture/event_io.h"
#include "alwayson/audio/check.h"
#include "alwayson/audio/dunvo/DunvoManagerDevice.h"
#include "alwayson/audio/dunvo/HPMicsManager.h"
#include "alwayson/audio/dunvo/default_firmware.h"

#include <bit>

namespace audio {
namespace {

// --- the board --------------------------------------------------------------------------------

using PDM = Slabo8DunvoPDM2Device;
using PDMClocks = DunvoPDM2DeviceClkConfig;

constexpr std::uint32_t clock_pin = kor_gpio::function_1, data_pin = kor_gpio::function_2;
constexpr std::uint32_t open = kor_gpio::off, pulled = kor_gpio::off | 2 << 9;
constexpr PDM::Pin low_power_pins[] = {
    {28, clock_pin, open}, {34, data_pin, open},  {37, data_pin, open}, {35, data_pin, open},
    {29, clock_pin, open}, {30, clock_pin, open}, {33, data_pin, open}};
constexpr PDM::Pin high_performance_pins[] = {{28, clock_pin, pulled}, {29, clock_pin, pulled},
                                              {30, clock_pin, pulled}, {33, data_pin, pulled},
                                              {34, data_pin, pulled},  {35, data_pin, pulled},
                                              {37, data_pin, pulled}};

constexpr PDMClocks low_power_clocks{
    PDMClocks::kDunvoPDM2DeviceRefClk1, 0x15, PDMClocks::kDunvoPDM2DeviceSrcClkPDM1, 1, 0, 0x2100};
constexpr PDMClocks high_performance_clocks{
    PDMClocks::kDunvoPDM2DeviceRefClk0, 0x17, PDMClocks::kDunvoPDM2DeviceSrcClkPDM0, 2, 0, 0};

constexpr HPMicsManager::RouteInfo microphone_route{.routeIndex = regs::dunvo::microphone_route,
                                                    .routeValue = regs::dunvo::routed,
                                                    .rxFifoId = 0,
                                                    .rxChannels = 5,
                                                    .rxFifoCfg = {.mode = 2, .index = 0},
                                                    .interrupt = regs::misc::fifo_interrupt_line,
                                                    .dmaChannel = &gDev_ZEPH_AUDIO_DUNVO_DMA0_wrap};

// Placeholders: one frame generator, and the microphones in their order.
constexpr DunvoWMiscConfig::Entry frame_generator[] = {{0, 0}};
constexpr DunvoWMiscConfig::Entry channel_map[] = {{0, 0}, {1, 1}, {2, 2}, {3, 3}};
constexpr DunvoWMiscConfig wrapper_config{
    .frameGenMux = frame_generator, .channels = 5, .generators = 1, .channelMap = channel_map};
constexpr VemraZEPHAudioDUNVOWMiscComponent::Timing wrapper_timing{1, 1, 0, 0};

constexpr std::uint32_t transfer_period = 20; ///< milliseconds
alignas(16) std::byte transfer_buffer[VemraZEPHAudioMailbox::largest_payload];
alignas(16) std::byte history_storage[2000 * 128]; ///< two seconds of four channels
alignas(16) std::byte firmware_storage[0x10000];

// --- the graph --------------------------------------------------------------------------------

struct Graph;

class LPAudioInputChain final : public VemraZEPHAudioChain {
  public:
    LPAudioInputChain(Graph& graph, VemraZEPHAudioPropertyTable& table,
                      VemraZEPHAudioNode::Links members)
        : VemraZEPHAudioChain(node::low_power_chain, table, members), graph_(graph) {}

    OSPRYResult setChannelControl(const ZEPHChannelControl& wanted) override;
    OSPRYResult getChannelControl(ZEPHChannelControl& control) override {
        control = channels;
        return OSPRY_OK;
    }

    ZEPHChannelControl channels;

  private:
    Graph& graph_;
};

/// The two PDM nodes are named for their clock dividers; their identifiers are the other way round.
struct Graph {
    using Node = VemraZEPHAudioNode;

    VemraZEPHAudioNodeVector sGlobalNodeList;
    VemraZEPHAudioNodeVector mClientVector{VemraZEPHAudioNodeVector::client_capacity};

    StaticPropertyTable<7> lowPowerChainTable, inputTable;
    StaticPropertyTable<11> managerTable;
    StaticPropertyTable<12> assetTable;
    StaticPropertyTable<25> mailboxTable;
    StaticPropertyTable<26> callbackTable;
    StaticPropertyTable<28> meterTable;
    StaticPropertyTable<31> dunvoTable;
    StaticPropertyTable<33> pdmTables[2];

    // Filled once the nodes exist.
    Node *sLPAudioInputChainNodeSet[4] = {}, *sinks[3] = {};
    Node *toInput[1] = {}, *toMicrophones[1] = {}, *const unlinked[1] = {};

    VemraZEPHAudioDUNVOWMiscComponentSlabo8 wrapper{gDev_DUNVOW_MISC, wrapper_timing};
    VemraZEPHAudioFirmwareAsset dunvoFirmwareAsset{assetTable, firmware_storage};
    DunvoManagerDeviceK3319 dunvo{
        dunvoTable, {&mClientVector}, dunvoFirmwareAsset, wrapper, &wrapper_config};
    PDM pdm0{
        node::high_performance_pdm, pdmTables[0],
        {&mClientVector},           {high_performance_pins, true, clock_source::crystal, 2'400'000},
        high_performance_clocks,    0};
    HPMicsManager sHPMicsManager{managerTable, microphone_route, dunvo, pdm0, KOR_dev_dsp_shim};

    LPAudioInputChain sLPAudioInputChain{*this, lowPowerChainTable, sLPAudioInputChainNodeSet};
    PDM pdm1{
        node::low_power_pdm,     pdmTables[1],     {&mClientVector, &sLPAudioInputChain, toInput},
        {low_power_pins, false}, low_power_clocks, 1};
    VemraZEPHAudioTimerEventIO lpai{
        node::input,
        inputTable,
        {&mClientVector, &sLPAudioInputChain, sinks, toMicrophones, true},
        sLPAudioInputChain.channels,
        {transfer_buffer, 2},
        transfer_period};
    VemraZEPHAudioMailbox mbx0{
        mailboxTable, {&mClientVector, &sLPAudioInputChain, {}, toInput}, history_storage};
    VemraZEPHAudioRMSDevice rms{meterTable, {&mClientVector, nullptr, {}, unlinked}};
    VemraZEPHDataCallback kesh{callbackTable, {&mClientVector, nullptr, {}, unlinked}};

    void link();
};

void Graph::link() {
    AUDIO_PANIC_IF(!(sGlobalNodeList.AddNode(&sLPAudioInputChain)));
    AUDIO_PANIC_IF(!(sGlobalNodeList.AddNode(&sHPMicsManager)));
    AUDIO_PANIC_IF(!(sGlobalNodeList.AddNode(&pdm1)));
    AUDIO_PANIC_IF(!(sGlobalNodeList.AddNode(&lpai)));
    AUDIO_PANIC_IF(!(sGlobalNodeList.AddNode(&mbx0)));
    AUDIO_PANIC_IF(!(sGlobalNodeList.AddNode(&dunvo)));
    AUDIO_PANIC_IF(!(sGlobalNodeList.AddNode(&dunvoFirmwareAsset)));
    AUDIO_PANIC_IF(!(sGlobalNodeList.AddNode(&kesh)));
    AUDIO_PANIC_IF(!(sGlobalNodeList.AddNode(&rms)));
    AUDIO_PANIC_IF(!(sGlobalNodeList.AddNode(&pdm0)));
    AUDIO_PANIC_IF(!(mClientVector.AddNode(&sLPAudioInputChain)));
    AUDIO_PANIC_IF(!(mClientVector.AddNode(&sHPMicsManager)));
    std::ranges::copy(std::array<Node*, 4>{&lpai, &pdm1, &mbx0, &kesh}, sLPAudioInputChainNodeSet);
    std::ranges::copy(std::array<Node*, 3>{&mbx0, &rms, &kesh}, sinks);
    toInput[0] = &lpai;
    toMicrophones[0] = &pdm1;
    pdm0.peer = &pdm1;
    pdm1.peer = &pdm0;
}

// --- which microphones go where ---------------------------------------------------------------

/// Frames hold only the active microphones: where the wanted ones lie in them.
std::uint32_t places_of(std::uint32_t wanted, std::uint32_t active) {
    std::uint32_t places = 0;
    for (std::uint32_t place = 1; active != 0; active &= active - 1, place <<= 1)
        if (wanted >> std::countr_zero(active) & 1) places |= place;
    return places;
}

/// Other services take samples of 16 bits: the bytes of a frame that are the top two of those at
/// the places.
std::uint32_t top_bytes(std::uint32_t places, std::uint32_t sampleSize) {
    std::uint32_t bytes = 0;
    for (; places != 0; places &= places - 1)
        bytes |= 0b11 << ((std::countr_zero(places) + 1) * sampleSize - 2);
    return bytes;
}

OSPRYResult LPAudioInputChain::setChannelControl(const ZEPHChannelControl& wanted) {
    using namespace AudioNodeProperties;
    const std::uint32_t active = wanted.availableChannels & wanted.enabledChannels;
    AUDIO_TRY(graph_.pdm1.setDecimatorMask(active));
    channels = wanted;

    StreamDescription streamDescription;
    Answer room = std::as_writable_bytes(std::span(&streamDescription, 1));
    AUDIO_TRY(graph_.pdm1.getProperty(kDownstreamFormatProperty, room));
    streamDescription.channels = std::popcount(active);
    const OSPRYBytes description = OSPRY_bytes_of(streamDescription);
#define SET_FORMAT(node, id)                                                                       \
    AUDIO_TRY_AS(#node ".setProperty(AudioNodeProperties::" #id                                    \
                       ", &streamDescription, streamDescriptionSize)",                             \
                 graph_.node.setProperty(id, description))
#define SET_FORMATS(node)                                                                          \
    SET_FORMAT(node, kUpstreamFormatProperty);                                                     \
    SET_FORMAT(node, kDownstreamFormatProperty)
    SET_FORMATS(pdm1);
    SET_FORMATS(lpai);
    SET_FORMATS(mbx0);
    SET_FORMATS(kesh);
    SET_FORMATS(rms);
#undef SET_FORMATS
#undef SET_FORMAT

    const std::uint32_t frameSize = streamDescription.frameSize();
    const std::uint32_t sampleSize = streamDescription.bytesPerSample;
    const std::uint32_t history = places_of(wanted.historyChannels, active);
    const std::uint32_t callback = places_of(wanted.callbackChannels, active);
    VemraZEPHAudioChannelExtractor extractor;
    AUDIO_TRY(extractor.init(frameSize, sampleSize * std::popcount(history), history, sampleSize));
    graph_.mbx0.setHistoryExtractor(extractor);
    AUDIO_TRY_AS(
        "lpai.setProperty(IOHandlerProperties::kSupportsHistoricalData, supportsHistoricalData)",
        graph_.lpai.setPropertyValue(IOHandlerProperties::kSupportsHistoricalData, history != 0));
    AUDIO_TRY(
        extractor.init(frameSize, 2 * std::popcount(callback), top_bytes(callback, sampleSize), 1));
    graph_.kesh.setExtractor(extractor);
    return OSPRY_OK;
}

} // namespace

OSPRYResult Platform::init(const VemraZEPHAudioNodeVector*& nodes,
                           const VemraZEPHAudioNodeVector*& clients) {
    // Not before the kernel runs: the nodes' tables take locks, and one of them needs the heap.
    static Graph graph;
    graph.link();
    AUDIO_TRY(graph.sLPAudioInputChain.setChannelControl({}));
    AUDIO_TRY_AS("dunvoFirmwareAsset.setProperty(FirmwareAssetProperties::kFirmware, "
                 "v976aon_default_firmware, v976aon_default_firmware_szBytes)",
                 graph.dunvoFirmwareAsset.setProperty(FirmwareAssetProperties::kFirmware,
                                                      v976aon_default_firmware()));
    nodes = &graph.sGlobalNodeList;
    clients = &graph.mClientVector;
    AUDIO_TRY(device_init());
    return OSPRY_OK;
}

} // namespace audio
