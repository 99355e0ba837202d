// A channel's side-band data: its record names the input, and an output for each type of data.

#include "camera/devices/connectivity.h"
#include "camera/drivers/FE/CSideBandDrv.h"
#include "camera/drivers/LPDP/CLPDPFISKE.h"
#include "pellum/check.h"
#include "pellum/objects/CLogger.h"

/// Null where the board has none.
CSideBandOutDrv* CLPDPFISKE::OutputOf(unsigned long channel, eImageSensorSideBandDataType type) {
    // The type indexes SDPOut, so others than these two must not get past this line. The callers
    // treat the null as a board without such an output.
    PELLUM_CHECK_TEXT(PRE, "type != SIDEBAND_NONE",
                      type == SIDEBAND_TYPE_0 || type == SIDEBAND_TYPE_1, return nullptr);
    const std::int32_t destination = Mapping(channel).SDPOut[type];
    // The constructor built the outputs in the order of their destination numbers, so the number
    // serves as index once SB_DATA_DST_NONE is ruled out.
    return destination == SB_DATA_DST_NONE ? nullptr : hSideBandOut[destination];
}

void CLPDPFISKE::SidebandDataConfigure(unsigned long channel, int,
                                       eImageSensorSideBandDataType type, unsigned short id,
                                       bool enable) {
    PELLUM_CHECK_TEXT(PRE, "mapping->SDPOut[type] != SB_DATA_DST_NONE",
                      OutputOf(channel, type) != nullptr, return );
    // Type and id are cut to eight bits: id 0x112 goes on as 0x12.
    const sStreamIDSel stream = {static_cast<std::uint8_t>(type), static_cast<std::uint8_t>(id), 1};
    SidebandDataConfigure(channel, enable, type, &stream, 1);
}

void CLPDPFISKE::SidebandDataConfigure(unsigned long channel, bool enable,
                                       eImageSensorSideBandDataType type, const sStreamIDSel* pList,
                                       int num) {
    // Nothing is touched unless there is an output and a list with at least one entry. The input
    // gets its destination and streams first and is enabled or disabled after that, followed by
    // the output.
    CSideBandOutDrv* const output = OutputOf(channel, type);
    PELLUM_CHECK_TEXT(PRE, "mapping->SDPOut[type] != SB_DATA_DST_NONE && pList && num",
                      output != nullptr && pList != nullptr && num > 0, return );
    const sConnectivities& mapping = Mapping(channel);
    const auto destination = static_cast<eSBDataDestination>(mapping.SDPOut[type]);
    CSideBandInDrv& input = *hSideBandIn[mapping.sideBand];
    input.Destination(destination);
    for (const sStreamIDSel& stream : std::span(pList, num)) {
        // Entries that are switched off are passed on too, so one list can turn some streams on
        // and others off.
        input.StreamIDSelect(stream.enable != 0, stream.index, stream.id, destination);
        PELLUM_MESSAGE(debugLevel_, "%s: en %d inx %d id %x, dst %x\n", __func__, stream.enable,
                       stream.index, stream.id, destination);
    }
    input.Enable(enable);
    output->Enable(enable);
}

int CLPDPFISKE::SidebandDMAConfig(unsigned long channel, int, eImageSensorSideBandDataType type,
                                  unsigned long dataSize, void* addr, unsigned int chain,
                                  unsigned int readBandwidth, unsigned int writeBandwidth) {
    // Failure is reported as SB_DATA_DST_NONE; otherwise the result is the destination from the
    // board's record. This step just configures: SidebandDMAEnable() switches the transfer on.
    PELLUM_CHECK(PRE, type != SIDEBAND_NONE && addr && dataSize, return SB_DATA_DST_NONE);
    CSideBandOutDrv* const output = OutputOf(channel, type);
    if (output == nullptr) return SB_DATA_DST_NONE;
    output->OutputDMAConfig(addr, static_cast<unsigned int>(dataSize));
    output->StreamSize(dataSize);
    output->UpdateBandwidth(readBandwidth, writeBandwidth);
    output->QChainSet(chain);
    return Mapping(channel).SDPOut[type];
}

void CLPDPFISKE::SidebandDMAEnable(unsigned long channel, eImageSensorSideBandDataType type,
                                   bool enable) {
    // A channel without an output for this type is passed over silently.
    if (CSideBandOutDrv* const output = OutputOf(channel, type)) output->OutputDMAEnable(enable);
}

void CLPDPFISKE::SidebandDataGo(unsigned long channel, int) {
    // A negative number means that the channel has no side-band input, and nothing is started.
    if (const std::int32_t input = Mapping(channel).sideBand; input >= 0) hSideBandIn[input]->Go();
}
