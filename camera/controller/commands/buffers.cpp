// The host's pools, and the raw frames that go into them.

#include "camera/bases/CICBase.h"
#include "camera/common/SysUtil.h"
#include "camera/controller/base/layouts.h"
#include "camera/controller/commands/tables.h"
#include "camera/filters/LensController/CLensController.h"
#include "camera/system/CSystemConfigurator.h"

namespace camera {

namespace {

int pool_list_get(BaseCall& call, sCIspCmdChBufferPoolInfoGet& record) {
    constexpr std::size_t head = offsetof(sCIspCmdChBufferPoolInfoGet, pools);
    const std::size_t room =
        (std::max<std::size_t>(call.outsize, head) - head) / sizeof(record.pools[0]);
    const std::size_t count = std::min({std::size_t{record.count}, room, std::size(record.pools)});
    if (count == 0) return call.Refuse("there is no room for a pool in the answer");
    record.count = call.controller.BufferPoolInfoGet(call.channel, std::span(record.pools, count));
    return 0;
}

int pool_configure(BaseCall& call, const sCIspCmdChBufferPoolInfoSet& record) {
    return call.controller.BufferPoolConfig(call.channel, record);
}

int buffers_return(BaseCall& call) {
    CDSControllerBase& it = call.controller;
    if (!call.channel.IsSetUp()) return 0; // nothing is lent to it
    const int rc = it.BufferReturn(call.channel);
    return call.channel.dualFlow ? rc | it.BufferReturn(it.channelInfo[partner_of(call.channel.id)])
                                 : rc;
}

int pool_return(BaseCall& call, const sCIspCmdChBufferPoolReturn& record) {
    const std::uint32_t pool = record.id % CISP_POOL_IDS_PER_CHANNEL;
    call.Echo("  Return pool %d\n", pool);
    if (pool < CISP_POOL_TOT && call.channel.dynPool[pool] != nullptr)
        call.controller.BufferPoolReturn(call.channel, pool);
    if (call.channel.afAvailable) call.controller.hLensController->Recover(call.channel.id);
    return 0;
}

int recycle_mode_set(BaseCall& call, const sCIspCmdChBufferRecycleModeSet& record) {
    if (!call.channel.bufferRecycleActive) call.channel.bufferRecycleMode = record.emptyOnly != 0;
    call.Echo("  Dynamic Buffers Recycling Mode Set [%s] %s\n",
              call.channel.bufferRecycleMode ? "EMPTY ONLY" : "ALL", verdict(0));
    return 0;
}

int recycle_switch(BaseCall& call) {
    if (!call.channel.IsSetUp()) return 0; // it has no pools
    if (call.command.hdr.id == CISP_CMD_CH_BUFFER_RECYCLE_START)
        call.controller.BufferRecycleStart(call.channel);
    else
        call.controller.BufferRecycleStop(call.channel);
    return 0;
}

int local_raw_enable(BaseCall& call, const sCIspCmdChLocalRawBufferEnable& record) {
    call.channel.localRawBufferEnabled = record.enable != 0;
    return 0;
}

int raw_count_get(BaseCall& call, sCIspCmdChRawBufferCountGet& record) {
    record.count = static_cast<std::uint8_t>(
        call.controller.LocalStreamingBufferCountGet(call.channel, false));
    return 0;
}

// --- the sensor interface's format ---------------------------------------------------------------

void take_format_of_replay(const sDSCChannelInfo& chDescr, sCIspCmdChSifPixelFormatSet& record) {
    eFEPixelFormat format = {};
    eFEPixelPackType packType = {};
    eDMACompandExpandType expansion = {};
    bool compressed = false;
    chDescr.hIC->ReplayPixelFormatGet(chDescr.id, &format, &packType, &compressed, &expansion);
    CLogger::Print("Reply with SIFDMA disable\n");
    CLogger::Print(
        "Forcing this format:  Fmt %d (was %d) packType %d (was %d) DmaCompress %d (was %d) "
        "Companding %d (was %d)\n",
        format, record.format, packType, record.packType, compressed, record.compress,
        expansion != 0, record.companding);
    record = {record.header, static_cast<std::uint8_t>(format), static_cast<std::uint8_t>(packType),
              compressed, expansion != 0};
}

bool can_compress(const BaseCall& call) {
    constexpr std::int32_t first_plain_interface = 2;
    if (ChipIDGet() == 10 && ChipRevGet() == 0) {
        PELLUM_TRACE(call.controller.DbgLevelGet(),
                     " disallow compression for Fiske A0 due to HW issue.");
        return false;
    }
    return CSystemConfigurator::ConnectivitiesGet(static_cast<int>(call.channel.id))->sif <
           first_plain_interface;
}

int pixel_format_set(BaseCall& call, sCIspCmdChSifPixelFormatSet& record) {
    sDSCChannelInfo& chDescr = call.channel;
    if (replays_without_interface(chDescr)) take_format_of_replay(chDescr, record);
    const eFEPixelFormat format{record.format};
    const eFEPixelPackType packType{record.packType};
    if ((format > FE_PIXEL_FORMAT_RAW14 && format != FE_PIXEL_FORMAT_RAW16) ||
        packType > FE_PIXEL_UNPACKED)
        return call.Refuse("no such raw format");
    if (chDescr.IsBusy()) return call.Refuse("frames are flowing");
    if (std::exchange(record.companding, 0) != 0)
        PELLUM_WARNING(call.controller.DbgLevelGet(),
                       "SIF companding currently not supported for Esko/Fiske");

    const bool overridden = chDescr.sifDmaCompressOverride != no_byte_override;
    const bool compress =
        (overridden ? chDescr.sifDmaCompressOverride : record.compress) != 0 && can_compress(call);
    const int rc =
        chDescr.hIC->SensorInterfaceConfig(chDescr.id, format, packType, compress, false);
    call.Echo("  Sif Pixel Format%x, type %x DmaCompress %d Companding %d %s\n", format, packType,
              compress, false, verdict(rc));
    if (rc != 0) return rc;
    chDescr.rawFormat = format;
    chDescr.rawPackType = packType;
    chDescr.sifDmaCompress = compress;
    return 0;
}

constexpr HostHandler<BaseCall> buffer_handlers[] = {
    on<CISP_CMD_CH_BUFFER_RETURN, buffers_return>,
    on<CISP_CMD_CH_BUFFER_RECYCLE_MODE_SET, recycle_mode_set>,
    on<CISP_CMD_CH_BUFFER_RECYCLE_START, recycle_switch>,
    on<CISP_CMD_CH_BUFFER_RECYCLE_STOP, recycle_switch>,
    on<CISP_CMD_CH_SIF_PIXEL_FORMAT_SET, pixel_format_set>,
    on<CISP_CMD_CH_BUFFER_POOL_CONFIG_GET, pool_list_get>,
    on<CISP_CMD_CH_BUFFER_POOL_CONFIG_SET, pool_configure>,
    on<CISP_CMD_CH_LOCAL_RAW_BUFFER_ENABLE, local_raw_enable>,
    on<CISP_CMD_CH_RAW_BUFFER_COUNT_GET, raw_count_get>,
    on<CISP_CMD_CH_BUFFER_POOL_RETURN, pool_return>,
};

} // namespace

HostHandlers<BaseCall> buffer_commands() { return buffer_handlers; }

} // namespace camera
