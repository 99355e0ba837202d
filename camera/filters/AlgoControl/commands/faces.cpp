// Commands for the face detector's maps.

#include "camera/IspEngine/Fiske/hardware_blocks.h"
#include "camera/filters/AlgoControl/Drivers.h"
#include "camera/filters/AlgoControl/commands/handlers.h"
#include "camera/filters/AlgoControl/face_maps.h"

namespace algo {
namespace {

void CmdFDEnable(Descr& d, u32 enable) { d.fdEnable = enable != 0 && isp::has_face_detector(); }

void CmdSetFDOutputSize(Descr& d, Drivers& drv, u32 width, u32 height) {
    FaceMapSizeSet(drv, d.paramFD, {u16(width), u16(height)});
}

void CmdSetFDCropRegion(Descr& d, Drivers& drv, sSize16 source, const sBTRect& crop, bool halved) {
    ALGO_REQUIRE(d, FaceSourceSet(drv, source, crop, halved));
    d.paramFD.source = source;
    d.paramFD.hSubsample = halved;
}

void CmdGetFDMapSize(Descr& d, sSize16& map, sSize16& map2) {
    map = d.paramFD.map;
    map2 = d.paramFD.map2;
}

void CmdQueryFDMapSize(Descr&, Drivers& drv, sSize16 source, sBTRect crop, sSize16 size,
                       sSize16& map, sSize16& map2) {
    drv.hFDDrv.GetActualMapSize(source.width, source.height, &crop, size.width, size.height,
                                doubled(size.width), doubled(size.height), &map.width, &map.height,
                                &map2.width, &map2.height);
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
