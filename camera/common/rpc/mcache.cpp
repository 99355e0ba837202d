// The streams' shares of the memory cache. The host decides, and the system configurator's table
// keeps its word for those who program the hardware.

#include "camera/common/rpc/CRPCClient.h"

#include "camera/system/CSystemConfigurator.h"
#include "pellum/objects/CLogger.h"

#include <algorithm>

namespace {

/// No other task sees half a record.
void store(sMCacheInfo& record, const sMCacheInfo& value) {
    // Held until the function returns, so the whole copy lies inside it. It needs its name: a
    // temporary would end before the copy begins.
    const pellum::port::Section section;
    record = value;
}

sMCacheInfo refused(std::uint32_t streamId) {
    // Size 0 and not valid, with the number of ids from the released record but the ids themselves
    // zeroed.
    return {0, mcache_released[streamId].numofDsIds, {}, false};
}

} // namespace

template <typename Message>
Message CRPCClient::MCacheExchange(const char* kind, const Message& message) {
    PELLUM_MESSAGE(debugLevel_, "%s: MCache %s (%d) being sent to the host.\n", NameGet(), kind,
                   message.streamId);
    // Exchange returns only when its check has seen success, which is why the message below can
    // print a fixed 0.
    const Message answer = Exchange(message);
    PELLUM_MESSAGE(debugLevel_, "%s: MCache %s (%d) returned from host with rc %d\n", NameGet(),
                   kind, message.streamId, 0);
    return answer;
}

sMCacheInfo& CRPCClient::MCacheOf(std::uint32_t streamId) {
    PELLUM_CHECK_TEXT(ASSERT, "0", CSystemConfigurator::Instance() != nullptr);
    // The handlers come through here before they index mcache_released with the same id, so this
    // check covers that table, too.
    PELLUM_CHECK(ASSERT, streamId < CISP_MCACHE_STREAM_ID_TOT);
    return CSystemConfigurator::Instance()->MCacheTable()[streamId];
}

/// Less than was wanted will do, unless it is nothing.
bool CRPCClient::MCacheGranted(std::uint32_t granted, std::uint32_t wanted, bool update) {
    // With 0x1000 wanted, 0x800 passes with a warning and 0 fails. Where 0 was wanted, 0 passes in
    // silence.
    if (granted >= wanted) return true;
    if (granted == 0)
        PELLUM_ERROR(debugLevel_, "%s MCache Driver returned size ZERO, MCache%s failed!\n",
                     NameGet(), update ? "Update" : "Request");
    else
        PELLUM_WARNING(debugLevel_, "%s MCache Driver returned size 0x%x less than %s size 0x%x\n",
                       NameGet(), granted, update ? "updated" : "requested", wanted);
    return granted != 0;
}

void CRPCClient::CmdMCacheRequest(const Now&, std::uint32_t streamId, std::uint32_t size) {
    const auto mcacheRequestCmd =
        MCacheExchange("Request", rpc::MCacheRequest{.streamId = streamId, .size = size});
    sMCacheInfo* const mcacheInfo = &MCacheOf(streamId);
    // A refusal overwrites the record, so a share that the stream held before is no longer listed.
    if (!MCacheGranted(mcacheRequestCmd.granted, size, false))
        return store(*mcacheInfo, refused(streamId));

    // Checked before the count is narrowed to a byte and used as the length of the copy into dsId.
    PELLUM_CHECK(ASSERT, mcacheRequestCmd.numofdsids > 0 &&
                             mcacheRequestCmd.numofdsids <= CISP_MAX_MCACHE_DSIDS);
    sMCacheInfo share = {
        mcacheRequestCmd.granted, static_cast<std::uint8_t>(mcacheRequestCmd.numofdsids), {}, true};
    std::copy_n(mcacheRequestCmd.dsids, share.numofDsIds, share.dsId); // their low bytes
    store(*mcacheInfo, share);
    // This stream must get the full number of ids; for the others any number from 1 up to it will
    // do.
    PELLUM_CHECK(ASSERT, streamId != CISP_MCACHE_STREAM_ID_WARPER_GDC ||
                             mcacheInfo->numofDsIds == CISP_MAX_MCACHE_DSIDS);
}

void CRPCClient::CmdMCacheUpdate(const Now&, std::uint32_t streamId, std::uint32_t size) {
    const std::uint32_t granted =
        MCacheExchange("Update", rpc::MCacheUpdate{.streamId = streamId, .size = size}).granted;
    sMCacheInfo& record = MCacheOf(streamId);
    if (!MCacheGranted(granted, size, true)) return store(record, refused(streamId));
    // After a refusal the recorded size is 0, so a later grant above 0 doesn't end here but makes
    // the record valid again.
    if (granted == record.size) return;
    // The ids stay those of the request, as an update brings only a size. Changing a copy lets
    // size and validity appear together.
    sMCacheInfo share = record;
    share.size = granted;
    share.valid = true;
    store(record, share);
}

void CRPCClient::CmdMCacheRelease(const Now&, std::uint32_t streamId) {
    // The answer isn't looked at: once the exchange is over, the record goes back to its released
    // state.
    MCacheExchange("Release", rpc::MCacheRelease{.streamId = streamId});
    sMCacheInfo& record = MCacheOf(streamId);
    store(record, mcache_released[streamId]);
}
