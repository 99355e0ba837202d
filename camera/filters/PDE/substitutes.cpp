/*
 * Points the engine's write channels at planes of the filter's workspace when no output buffer is
 * there to take them. One table ties each channel to its output slot, its plane and its name for
 * the log, and both functions walk that table.
 */
#include "camera/filters/PDE/substitutes.h"

#include "camera/filters/PDE/CPDEProc.h"

namespace {

constexpr struct {
    ePDEWMACh channel;
    DepthOutputs::Slot slot;
    const Workspace::Plane& plane;
    const char* name;
} substitutes[] = {
    {PDE_WRITE_GMS, DepthOutputs::GMS, Workspace::gmsBuffer, "GMS"},
    {PDE_WRITE_DX, DepthOutputs::DX, Workspace::dxBuffer, "DX"},
    {PDE_WRITE_DY, DepthOutputs::DY, Workspace::dyBuffer, "DY"},
};

} // namespace

bool substitute_output(CPDEProc& filter, const DepthOutputs& out, ePDEWMACh channel,
                       const char* who) {
    for (const auto& row : substitutes) {
        // A channel that is not in the table, or whose slot has a buffer, runs through to the
        // false at the end.
        if (row.channel != channel || out.outBuf[row.slot]) continue;
        PELLUM_MESSAGE(filter.DbgLevelGet(),
                       "%s needs to run but no %s Buffer! Using the internal %s Buffer...", who,
                       row.name, row.name);
        const std::span<std::byte> plane = filter.workspace[row.plane];
        return filter.driver.SetWMAChannelBuffer(channel,
                                                 {plane.data(), plane.size(), row.plane.stride},
                                                 channel == PDE_WRITE_GMS ? gms_header_size : 0);
    }
    return false;
}

void substitute_for_calibration(CPDEProc& filter, const DepthOutputs& out) {
    for (const auto& row : substitutes)
        substitute_output(filter, out, row.channel, "GMC");
    // The scores have no row in the table, so they go to the workspace whatever buffers the
    // outputs hold.
    const std::span<std::byte> scores = filter.workspace[Workspace::rgscrBuffer];
    filter.driver.SetWMAChannelBuffer(
        PDE_WRITE_RGSCR, {scores.data(), scores.size(), Workspace::rgscrBuffer.stride});
}
