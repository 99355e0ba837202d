// The host's own gains, matrix and curves. They count while their type's mode is manual.

#include "camera/filters/AlgoControl/commands/handlers.h"

namespace algo {
namespace {

// Stores the host's own values in paramManual and the mode that decides whether they count. The
// two are independent: sending values doesn't switch the mode, and switching the mode leaves the
// values alone. Nothing is programmed from here. The grid's columns and rows must be known before
// its tables are sent, because their size is worked out from them.
void ManualControlEnable(Descr& d, eControlType type, eControlMode mode) {
    ALGO_REQUIRE(d, type < CONTROL_TYPE_TOT && mode <= CONTROL_MODE_MANUAL);
    d.paramManual.mode[type] = mode;
    if (type != CONTROL_TYPE_LTM && type != CONTROL_TYPE_LTM_GTC) return;
    // The tables and their curve are made together.
    d.paramNoiClr.ltm.held = mode == CONTROL_MODE_HOLD;
    if (mode == CONTROL_MODE_HOLD) d.owner->PassDataForgo(d, PASS_DATA_LTM);
}

/// Red, green and blue.
void ManualControlConfigWB(Descr& d, const u16* gains, bool still) {
    // The middle gain serves both greens: 300, 256, 400 become 300, 256, 256, 400. `still` is the
    // index, false for element 0 and true for element 1.
    d.paramManual.wbGains[still] = {gains[0], gains[1], gains[1], gains[2]};
}

template <auto member, typename Element>
void TableCopy(Descr& d, const Element* from) {
    // The length comes from the chosen table and isn't sent along, so the sender's array must hold
    // at least that many elements.
    auto& table = d.paramManual.*member;
    std::copy_n(from, table.size(), table.begin());
}

void ManualControlConfigLTM(Descr& d, bool matrices, u16 stride, const u16* cells) {
    ManualParams& manual = d.paramManual;
    // In bytes, two for each 16-bit entry. If a cell had 9 entries, a row of 8 columns would need
    // 2 * 8 * 9 = 144.
    const u32 dataLineSize =
        2u * manual.ltmColumns * (matrices ? LTM_CCM_CELL_ENTRIES : LTM_CURVE_ENTRIES);
    // A stride may be longer than its row, for padding, but must be even since the buffer is
    // counted in 16-bit units.
    ALGO_REQUIRE(d, stride >= dataLineSize && stride <= MANUAL_LTM_MAX_STRIDE && stride % 2 == 0);
    const u32 bytes = u32{stride} * manual.ltmRows;
    // The buffer only grows: a smaller set of tables reuses it, and ltmCapacity, in bytes, keeps
    // the largest size so far.
    if (bytes > manual.ltmCapacity) {
        manual.pLTMData = HeapArray<u16>(bytes / 2, "pDescr->paramManual.pLTMData != 0");
        manual.ltmCapacity = bytes;
    }
    std::memcpy(manual.pLTMData.get(), cells, bytes);
    // The stride and the kind of cell are stored with the data, as the bytes can't be read
    // correctly without them.
    manual.ltmStride = stride;
    manual.ltmCcm = matrices;
    manual.ltmChanged = true;
}

} // namespace

constinit const Handlers manual_handlers{
    row<ManualControlEnable>(algo_command::ManualControlEnable),
    row<ManualControlConfigWB>(algo_command::ManualControlConfigWB),
    row<TableCopy<&ManualParams::ccm, s16>>(algo_command::ManualControlConfigCCM),
    row<TableCopy<&ManualParams::gtc, u16>>(algo_command::ManualControlConfigGTC),
    row<ManualControlConfigLTM>(algo_command::ManualControlConfigLTM),
    row<TableCopy<&ManualParams::ltmGtc, u16>>(algo_command::ManualControlConfigLTMGTC),
};

} // namespace algo
