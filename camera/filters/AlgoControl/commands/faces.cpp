// Commands for the face detector's maps.

#include "camera/IspEngine/Fiske/hardware_blocks.h"
#include "camera/filters/AlgoControl/Drivers.h"
#include "camera/filters/AlgoControl/commands/handlers.h"
#include "camera/filters/AlgoControl/face_maps.h"

namespace algo {
namespace {

// Keeps the face detector's settings in the descriptor and passes sizes and crops on to its
// driver. Switching on is quietly without effect where the hardware has no detector: fdEnable then
// stays false and the command isn't refused. The map sizes that are set can be read back, and a
// size can be tried out without changing the channel.
void CmdFDEnable(Descr& d, u32 enable) { d.fdEnable = enable != 0 && isp::has_face_detector(); }

void CmdSetFDOutputSize(Descr& d, Drivers& drv, u32 width, u32 height) {
    FaceMapSizeSet(drv, d.paramFD, {u16(width), u16(height)});
}

void CmdSetFDCropRegion(Descr& d, Drivers& drv, sSize16 source, const sBTRect& crop, u16,
                        bool halved) {
    // The source is offered to the driver first. If it is refused, the descriptor keeps the former
    // source and subsampling, so that it doesn't describe a set-up that was turned down.
    ALGO_REQUIRE(d, FaceSourceSet(drv, source, crop, halved));
    d.paramFD.source = source;
    d.paramFD.hSubsample = halved;
}

void CmdGetFDMapSize(Descr& d, u16* width, u16* height, u16* width2, u16* height2) {
    // The tuple holds references, so both names stand for the descriptor's own maps and nothing is
    // copied.
    const auto& [map, map2] = std::tie(d.paramFD.map, d.paramFD.map2);
    *width = map.width;
    *height = map.height;
    *width2 = map2.width;
    *height2 = map2.height;
}

void CmdQueryFDMapSize(Descr&, Drivers& drv, sSize16 source, sBTRect crop, sSize16 size, u16* width,
                       u16* height, u16* width2, u16* height2) {
    // The crop is this function's own copy, so the driver can be given its address without
    // touching the sender's rectangle. The second map is asked for at the doubled size, and
    // nothing is stored.
    drv.hFDDrv.GetActualMapSize(source.width, source.height, &crop, size.width, size.height,
                                doubled(size.width), doubled(size.height), width, height, width2,
                                height2);
}

void CmdBEIFPixelFormatSet(Descr& d, u32 first, u32 second) {
    d.paramFD.beifPixelFormat = {first, second};
}

} // namespace

constinit const Handlers face_handlers{
    row<CmdFDEnable>(algo_command::FDEnable),
    row<CmdSetFDOutputSize>(algo_command::SetFDOutputSize),
    row<CmdSetFDCropRegion>(algo_command::SetFDCropRegion),
    row<CmdGetFDMapSize>(algo_command::GetFDMapSize),
    row<CmdQueryFDMapSize>(algo_command::QueryFDMapSize),
    row<CmdBEIFPixelFormatSet>(algo_command::BEIFPixelFormatSet),
};

} // namespace algo
