// Switches and regions of single blocks. Most switches are also kept in the descriptor, because a
// frame's set-up may have to override them.

#include "camera/filters/AlgoControl/calculations.h"
#include "camera/filters/AlgoControl/commands/handlers.h"

namespace algo {
namespace {

// clang-format off
enum Component {
    // Maps a block's number, as it comes with a command, to the driver that owns the block.
    // EnableComponent switches the block, and for some blocks first records the switch in paramRaw
    // or paramNoiClr. SetComponentRegion and GetComponentRegion share WithRegionOf, which picks
    // the driver with its matching pair of methods and hands them to a callback. A number without
    // a case ends in an assertion in either switch.
    SLIN = 1, FPNR, PDP, BLC, DPC,
    // The numbers 6, 7, 16 and 42 have no name here. Senders pass plain numbers, so a name added
    // in the middle of a run would shift the meaning of those behind it.
    RNF = 8, RVF, HRD, LSC, WBG, HR, RAW_CSC, DEMOSAIC,
    RAW_GAMMA = 17, RAW_CSC2, FSCL,
    // These run without a gap from 20 to 27, and EnableComponent relies on it when it subtracts
    // NOI_CSC1 to get the noise driver's own numbering.
    NOI_CSC1, NOI_GAMMA1, NOI_CSC2, CTF, NF, NOI_CSC3, NOI_GAMMA2, NOI_CSC4,
    // LTM comes out as 28, the number that SubBlockLock in noise_colour.cpp compares with.
    LTM, GOC1, CCM, CLUT, HIST, GOC2, GAMMA, CSC, CPP, BHIST, HDEC,
    THUMBNAIL, LOCAL_HIST, GLOBAL_HIST,
    HUE_SATURATION = 43, MBNR,
};
// clang-format on

/// Calls `use` with the component's driver, and its methods that set and get the region.
void WithRegionOf(Drivers& drv, int component, auto use) {
    using Raw = CISPRawProcDrvFiske;
    using Noise = CISPNOIProcDrvFiske;
    using Colour = CISPCLRProcDrvFiske;
    // The drivers have different types, so the callback is generic and is instantiated for each of
    // them. The setter and the getter of a case must belong to the same block, or a region read
    // back would not be the one that was set.
    switch (component) {
    case BLC:
        return use(*drv.hBLC[0], &CISPGOCDrv::RegionSet, &CISPGOCDrv::RegionGet);
    case DPC:
        return use(drv.hRawDrv, &Raw::DPCRegionSet, &Raw::DPCRegionGet);
    case RNF:
        return use(drv.hRawDrv, &Raw::RNFRegionSet, &Raw::RNFRegionGet);
    case LSC:
        return use(drv.hLSC, &CISPLSCDrv::RegionSet, &CISPLSCDrv::RegionGet);
    case WBG:
        return use(drv.hWBG, &CISPGOCDrv::RegionSet, &CISPGOCDrv::RegionGet);
    case CTF:
        return use(drv.hNoiDrv, &Noise::CTFRegionSet, &Noise::CTFRegionGet);
    case NF:
        return use(drv.hNoiDrv, &Noise::NFRegionSet, &Noise::NFRegionGet);
    case LTM:
        return use(drv.hClrDrv, &Colour::LTMRegionSet, &Colour::LTMRegionGet);
    case HIST:
        return use(drv.hClrDrv, &Colour::HistRegionSet, &Colour::HistRegionGet);
    case BHIST:
        return use(drv.hClrDrv, &Colour::BHistRegionSet, &Colour::BHistRegionGet);
    case THUMBNAIL:
        return use(drv.hClrDrv, &Colour::ThumbnailRegionSet, &Colour::ThumbnailRegionGet);
    case LOCAL_HIST:
        return use(drv.hClrDrv, &Colour::LocalHistRegionSet, &Colour::LocalHistRegionGet);
    case GLOBAL_HIST:
        return use(drv.hClrDrv, &Colour::GlobalHistRegionSet, &Colour::GlobalHistRegionGet);
    }
    // Reached by numbers without a region, such as DEMOSAIC, as each case above returns.
    PELLUM_CHECK(ASSERT, false);
}

} // namespace

// Drivers differ in the sense of their switch: methods named Bypass take the opposite of `enable`,
// those named Enable take it as it is. Where a field is assigned inside the call, the descriptor
// and the hardware get their value from the same expression and can't drift apart here.
void EnableComponent(Descr& d, Drivers& drv, int component, bool enable) {
    RawParams& raw = d.paramRaw;
    NoiClrParams& noi = d.paramNoiClr;
    CISPRawProcDrvFiske& front = drv.hRawDrv;
    CISPNOIProcDrvFiske& noise = drv.hNoiDrv;
    CISPCLRProcDrvFiske& colour = drv.hClrDrv;
    // Worked out for every component, but used just by the noise block's CSC and gamma cases.
    // NOI_CSC1 gives 0, and NOI_GAMMA2 gives 26 - 20 = 6.
    const auto stage = eCNoiClrProcComponent(component - NOI_CSC1);
    const bool bypass = !enable;
    if (component == NOI_CSC1) ALGO_TRACE(d, " NOIPROC CSC1 bypass=%d", bypass);
    // clang-format off
    switch (component) {
    case SLIN:           return front.SLINBypass(bypass);
    case FPNR:           return front.FPNRBypass(bypass);
    // Nothing is programmed here; the switch is only noted in the descriptor.
    case PDP:            raw.bRawPdpEnable = enable; return;
    case BLC:            return drv.hBLC[0]->Enable(raw.bBLCEnable = enable);
    // The switch goes to hRScl[0], whereas the region of the same component goes to hRawDrv. The
    // field keeps `enable`, and the negation outside the assignment turns it into a bypass.
    case DPC:            return drv.hRScl[0]->PDCBypass(!(raw.bDPCEnable = enable));
    // The radial gains are loaded before the bypass changes, so the block doesn't start with gains
    // that are still to be loaded.
    case RNF:            RNFRadialGainsLoad(d); return front.RNFBypass(!(raw.rnfEnable = enable));
    case RVF:            return front.RVFBypass(!(raw.rvfEnable = enable));
    case HRD:            return front.HRDBypass(!(raw.hrdEnable = enable));
    case LSC:            return drv.hLSC.Enable(raw.lscEnable = enable);
    case WBG:            return drv.hWBG.Enable(enable);
    case HR:             return front.HRBypass(bypass);
    case RAW_CSC:        return front.CSCBypass(bypass);
    case DEMOSAIC:       return front.DemosaicBypass(bypass);
    case RAW_GAMMA:      return front.GammaBypass(bypass);
    case RAW_CSC2:       return front.CSC2Bypass(bypass);
    case FSCL:           return front.FSCLBypass(bypass);
    // The descriptor has several switches for this block, and this command sets them all alike.
    case MBNR:           raw.mbnrEnable.fill(enable); return front.MBNRBypass(bypass);
    case NOI_CSC1: case NOI_CSC2: case NOI_CSC3:
    case NOI_CSC4:       return noise.CSCBypass(stage, bypass);
    // Unlike most fields here, gamma1Bypass, gamma2Bypass and goc1Bypass hold the bypass: enabling
    // the block stores false.
    case NOI_GAMMA1:     return noise.GammaBypass(stage, noi.gamma1Bypass = bypass);
    case NOI_GAMMA2:     return noise.GammaBypass(stage, noi.gamma2Bypass = bypass);
    case CTF:            return noise.CTFBypass(bypass);
    case NF:             return noise.NFBypass(bypass);
    case LTM:            return colour.LTMBypass(bypass);
    case GOC1:           return colour.GOC1Bypass(noi.goc1Bypass = bypass);
    case CCM:            return colour.CCMBypass(bypass);
    case CLUT:           return colour.CLUTBypass(bypass);
    case HIST:           return colour.HistBypass(bypass);
    case GOC2:           return colour.GOC2Bypass(bypass);
    case GAMMA:          return colour.GammaBypass(bypass);
    case CSC:            return colour.CSCBypass(bypass);
    case CPP:            return colour.CPPBypass(bypass);
    case BHIST:          return colour.BHistBypass(!(noi.bHistEnable = enable));
    case HDEC:           return colour.HDECBypass(bypass);
    // The two histograms take `enable` unchanged. THUMBNAIL has a region but no case here, since
    // thumbnails are switched one by one through ThumbnailConfigSet.
    case LOCAL_HIST:     return colour.LocalHistogramEnable(noi.hith.localHistogram = enable);
    case GLOBAL_HIST:    return colour.GlobalHistogramEnable(noi.hith.globalHistogram = enable);
    case HUE_SATURATION: return colour.CPPHueSatLutEnable(enable);
    }
    // clang-format on
    PELLUM_CHECK(ASSERT, 0);
}

void SetComponentRegion(Descr&, Drivers& drv, int component, const sBTRect& rect) {
    // The drivers want start and end coordinates, so the rectangle is converted once, before the
    // block is chosen.
    const Region it = Region::of(rect);
    WithRegionOf(drv, component, [&](auto& driver, auto set, auto) {
        (driver.*set)(it.startX, it.startY, it.endX, it.endY);
    });
}

sBTRect GetComponentRegion(Drivers& drv, int component) {
    // Starts as zeros, so the result is defined even where no getter has filled it.
    sBTRect rect = {};
    WithRegionOf(drv, component, [&](auto& driver, auto, auto get) { (driver.*get)(&rect); });
    return rect;
}

} // namespace algo
