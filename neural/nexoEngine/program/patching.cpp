// The TDs of a program's operations: first all are checked, then their headers are rewritten.

#include "neural/common/Debug/CTraceBuffer.h"
#include "neural/drivers/td/CQelTDDrv.h"
#include "neural/drivers/tm/CQelTMDrv.h"
#include "neural/nexoEngine/program/CNexoProgramFiske.h"
#include "pellum/objects/CLogger.h"
#include "pellum/tasks/CScopedLock.h"

#include <algorithm>
#include <bit>

namespace td = neural::td;

namespace {

// Hdr2.
constexpr std::uint32_t every_td_events = 0x2000;
constexpr std::uint32_t last_td_events =
    every_td_events | 1 << NEXO_TM_EVENT_LAST_TD_FETCHED | 1 << NEXO_TM_EVENT_FINISH;
// Hdr3.
constexpr std::uint32_t timing_events =
    1 << NEXO_TM_EVENT_START | 1 << NEXO_TM_EVENT_FINISH | 1 << NEXO_TM_EVENT_TASK_SWITCH;
constexpr std::uint32_t td_debug_events = 7 << NEXO_TM_EVENT_DEBUG_FIRST;

} // namespace

std::span<const CNexoProgramFiske::TD> CNexoProgramFiske::Chain(const Operation& operation) const {
    const std::size_t first = operation.nexo.firstTd, last = operation.nexo.lastTd;
    if (first > last || last >= tds().size()) return {};
    return tds().subspan(first, last - first + 1);
}

bool CNexoProgramFiske::PrepareTDs(bool tdDebug) {
    const std::size_t index = (CScopedLock(shared->mutexGlobal), shared->pNexoRegIdxPool.Get());
    PELLUM_CHECK(ASSERT, index != CIndexPool::invalidIndex);
    NEXORegs_t& image = *shared->pOutNexo[index];
    // A TD may rely on what those before it have written, but not on another program.
    image.word[td::common_config] = 0;

    const bool good = std::ranges::all_of(operations(), [&](const Operation& operation) {
        return operation.type != Operation::engineType ||
               CheckOperation(Chain(operation), image, tdDebug);
    });
    totDbgEvent_ = 0;
    for (const Operation& operation : operations()) {
        if (!good || operation.type != Operation::engineType) continue;
        if (tdReadOnly_)
            totDbgEvent_ += NEXO_TM_EVENT_MAX * static_cast<std::uint32_t>(Chain(operation).size());
        else
            updateTdPropOneOperation(Chain(operation), image, tdDebug);
    }

    const CScopedLock guard(shared->mutexGlobal);
    shared->pNexoRegIdxPool.Return(index);
    return good;
}

bool CNexoProgramFiske::CheckOperation(std::span<const TD> chain, NEXORegs_t& image,
                                       bool tdDebug) const {
    // Copies of a first TD lie at multiples of 1,024, and none may end with a block of 16 KiB.
    if (chain.empty() || chain.front().size >= td::size_max) return false;
    for (std::uint32_t i = 0; i < chain.size(); ++i) {
        const TD& it = chain[i];
        if (it.size < td::size_min || it.size > td::size_max || it.size % 4 != 0) return false;
        if (tdReadOnly_) continue;

        nexo_TD_HEADER_t header;
        if (!CQelTMDrv::ParseTD(bytes(it).data(), it.size, &image, &header)) return false;
        const std::uint32_t taskId = td::TaskID.of(header.Hdr0);
        if (tdDebug && taskId != it.taskId) {
            PELLUM_ERROR(debugLevel_,
                         "TaskIDs are inconsisent between TD header and TDProp: %d vs %d", taskId,
                         it.taskId);
            return false;
        }
        if (tdDebug && taskId != i) {
            PELLUM_ERROR(debugLevel_,
                         "TaskIDs are inconsisent between TD header and index in TDProp: %d vs %d",
                         taskId, i);
            return false;
        }
        const std::uint32_t active = td::ActiveNE.of(image.word[td::common_config]);
        if (td::ENE.of(header.Hdr6) != td::engine_enables(active)) return false;
    }
    return true;
}

void CNexoProgramFiske::updateTdPropOneOperation(std::span<const TD> chain, NEXORegs_t& image,
                                                 bool tdDebug) {
    std::uint32_t numTSR = 0;
    for (std::size_t i = 0; i < chain.size(); ++i) {
        const std::span memory = bytes(chain[i]);
        const bool is_first = i == 0, is_last = i + 1 == chain.size();
        nexo_TD_HEADER_t header;
        CQelTMDrv::ParseTD(memory.data(), memory.size(), &image, &header);

        if (is_last) {
            td::Enables.put(header.Hdr2, last_td_events);
            header.Hdr5 = 0;
        } else {
            header.Hdr2 = every_td_events;
            Link(header, chain[i + 1]);
        }
        td::Last.put(header.Hdr0, is_last);
        td::NetID.put(header.Hdr0, 1); // until the list is pushed
        td::Follower.put(header.Hdr0, !is_first);

        const std::uint32_t events = (is_first || is_last || fullEvent_ ? timing_events : 0) |
                                     (tdDebug ? td_debug_events : 0);
        td::Enables.put(header.Hdr3, events);
        totDbgEvent_ += static_cast<std::uint32_t>(std::popcount(events));
        numTSR += td::TSR.of(header.Hdr4);
        CQelTDDrv::UpdateTDHdr(memory.data(), memory.size(), &header);
    }
    NEURAL_TRACE(debugLevel_, "NetStat numTSR %d nTd %d", numTSR, static_cast<int>(tds().size()));
}

void CNexoProgramFiske::Link(nexo_TD_HEADER_t& header, const TD& next) const {
    if (header.Hdr5 == 0) NEURAL_TRACE(debugLevel_, "TD Next Pointer is NULL");
    if (header.Hdr5 != next.offset)
        PELLUM_ERROR(debugLevel_, "TD Next Pointer is not consistent with TD Prop 0x%x 0x%x",
                     header.Hdr5, next.offset);
    header.Hdr5 = next.offset;

    const std::uint32_t size = next.size / 4 - 1;
    if (td::NextSize.of(header.Hdr1) != size)
        PELLUM_ERROR(debugLevel_, "TD Next Size is not consistent with TD Prop 0x%x 0x%x",
                     td::NextSize.of(header.Hdr1), size);
    td::NextSize.put(header.Hdr1, size);
}
