#pragma once
// A channel's block drivers. They write into the channel's own register image, which keeps what is
// set only once; each request gets a copy of it.

#include "camera/IspEngine/Fiske/CIspHWRegConfigFiske.h"
#include "camera/IspEngine/driver/Fiske/CISPBEIFDrvFiske.h"
#include "camera/IspEngine/driver/Fiske/CISPBESProcDrvFiske.h"
#include "camera/IspEngine/driver/Fiske/CISPCLRProcDrvFiske.h"
#include "camera/IspEngine/driver/Fiske/CISPFEStatsDrvFiske.h"
#include "camera/IspEngine/driver/Fiske/CISPHueMapDrvFiske.h"
#include "camera/IspEngine/driver/Fiske/CISPMSProcDrvFiske.h"
#include "camera/IspEngine/driver/Fiske/CISPNOIProcDrvFiske.h"
#include "camera/IspEngine/driver/Fiske/CISPQHFD1p4Drv.h"
#include "camera/IspEngine/driver/Fiske/CISPRawProcDrvFiske.h"
#include "camera/IspEngine/driver/Fiske/CISPVisionStatsDrvFiske.h"
#include "camera/common/HeapArray.h"
#include "camera/filters/FESTAT/pipe/StatsPipe.h"
#include "camera/records/faces/detection.h"
#include "camera/records/pipeline/defect_settings.h"
#include "camera/records/pipeline/tone_tables.h"

namespace algo {

/// What feeds a block: its index among the image's pipe selects.
enum PipeSelect : std::size_t {
    SELECT_NOISE = 10,
    SELECT_FINE_BAND = 13,
    SELECT_AUX_SCALER = 14,
    SELECT_MAIN_SCALER = 15,
    SELECT_STATS = 16, ///< this and the next: one for each pipe
    SELECT_VISION = 18,
    SELECT_KEY_POINTS = 20,
    SELECT_STATS_BACK = 26,
};

/// Tables of the register image.
enum Table : unsigned int {
    TABLE_STATS0_SUMS = 39,
    TABLE_STATS1_SUMS = 55,
    TABLE_RAW_GAMMA = 69,
    TABLE_NOISE_GAMMA1 = 77,
    TABLE_NOISE_GAMMA2 = 92,
    TABLE_LTM_GLOBAL = 98,
    TABLE_GLOBAL_HISTOGRAM = 102,
    TABLE_CLUT = 103,
    TABLE_GAMMA = 105,
    TABLE_RGB_HISTOGRAM = 106,
    TABLE_BAYER_HISTOGRAM = 117,
};

struct Drivers {
    Drivers(CObject& owner, int ch, CIspHWRegConfigFiske& image, CIspFDRegConfigFiske& faceImage,
            std::size_t requests);

    struct Statistics {
        Statistics(CObject& owner, int ch, CIspHWRegConfigFiske& image, std::uint32_t blockOffset,
                   std::size_t requests);

        CISPFEStatsDrvFiske hFEStatsDrv;
        StatsPipe pipe;
        HeapArray<_FE_3A_Stats_Fiske> sentHeaders; ///< as each request was set up
    };

    CIspHWRegConfigFiske& cfgDb;
    CISPRawProcDrvFiske hRawDrv;
    CISPMSProcDrvFiske hMsProcDrv;
    CISPNOIProcDrvFiske hNoiDrv;
    CISPCLRProcDrvFiske hClrDrv;
    CISPBESProcDrvFiske hBESDrv;
    CISPBEIFDrvFiske hBEIFDrv;
    CISPQHFD1p4Drv hFDDrv;
    CISPHueMapDrvFiske hHueMapDrv;
    CISPVisionStatsDrvFiske hVisionStats;
    Statistics stats[2];
    HeapArray<sKeypointSetting> sentKeySettings; ///< as each request was set up
    CISPRawScaleDrvFiske* const hRScl[2] = {hRawDrv.RawScaleGet(0), hRawDrv.RawScaleGet(1)};
    CISPGOCDrv* const hBLC[2] = {hRawDrv.BLCGet(0), hRawDrv.BLCGet(1)};
    CISPGOCDrv& hWBG = *hRawDrv.WBGDrvGet();
    CISPLSCDrv& hLSC = *hRawDrv.LSCDrvGet();

    /// What the image's gamma table holds, if that is known.
    std::optional<ToneCurve> toneCurve;
    ToneCurve sceneCurve = {}; ///< what the host is told, also where the square root stands there

    /// Room for work that is too large for the task's stack.
    struct Scratch {
        std::uint32_t curves[2][257];
        ToneCurve curve;
        std::uint16_t tones[6 * 8][LTM_CURVE_ENTRIES];
        PDAF::ISP::PDP pdp;
        PDAF::ISP::PDC pdc;
        sRawProcDPCCreskSettings defects;
    } scratch = {};
};

} // namespace algo
