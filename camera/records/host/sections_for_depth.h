#pragma once
// The sections of the host's block from which it works out depth and focus: the lens's geometry,
// the depth engine's input, and the focus pixels. Rows are read as in rows.inc; positions count
// from the section's start.

#include "camera/records/focus_pixels/settings.h"
#include "camera/records/geometry.h"
#include "camera/records/host/metadata.h"
#include "camera/records/owner.h"

// clang-format off
#include "camera/records/rows.inc"

/// What the input section tells of a rear pair, in the wide camera's block.
struct sCIspMetaDataSharedPairView {
    SECTION(sCIspMetaDataSharedPairView, CISP_META_DATA_INPUT);
    FREE(     0, 564);
    FIELD(  564, algorithm_control, s16[4][2],    relativeFOV);             ///< the tele camera's corners, in thousandths of this one's view
    FREE(   580, 760);
};

/// Millionths, unless it is said otherwise.
struct sCIspMetaDataSharedOpticalCenter {
    SECTION(sCIspMetaDataSharedOpticalCenter, eCIspMetaDataSection{30});
    FREE(     0, 2);
    FIXED(    2, algorithm_control, u16,          flags);                   ///< bit 0: the two crops are valid
    FIXED(    4, algorithm_control, sRect16,      pdeCrop);                 ///< what the depth engine sees, in the scalers' input
    FIXED(   12, algorithm_control, sRect16,      pdeCropAux);              ///< as the distortion driver has asked, in sensor pixels
    FIXED(   20, algorithm_control, s32,          apsPixPFL);               ///< thousandths
    FIXED(   24, algorithm_control, s32[2],       posture);
    FIXED(   32, algorithm_control, s32[2],       cxyCM);
    FIXED(   40, algorithm_control, s32[3],       gravity);
    FIXED(   52, algorithm_control, s32,          pixelSize);
    FIXED(   56, algorithm_control, s32,          ratio);
    FIXED(   60, algorithm_control, u16,          cfgID);                   ///< a plain number
    FREE(    62, 64);
    FIXED(   64, algorithm_control, s32[2],       PPffset);
    FIXED(   72, algorithm_control, s32,          PFLScale);
    FIXED(   76, algorithm_control, s32[2],       optCenter);
    FREE(    84, 96);
};

struct sCIspMetaDataSharedDepthInput {
    SECTION(sCIspMetaDataSharedDepthInput, eCIspMetaDataSection{32});
    FIXED(    0, algorithm_control, sSize16,      size);
    FREE(     4, 1437700);
    FIXED(1437700, algorithm_control, s16[256],   gdcTable);                ///< by which it was warped; zeros if it wasn't
    FREE(1438212, 1453212);
};

/// Where one of a raw scaler's outputs lies among the section's data.
struct sFocusPixelDMA {
    BLOCK(sFocusPixelDMA, 0);
    FIELD(    0, algorithm_control, u32,          offset);
    FIELD(    4, algorithm_control, u32,          size);                    ///< 0: there is none
    FIELD(    8, algorithm_control, u16[132],     description);
};

struct sFocusPixelScaler {
    BLOCK(sFocusPixelScaler, 0);
    FIXED(    0, algorithm_control, PDAF::ISP::PDP, pdp);
    FREE(  4856, 8192);
    FIXED( 8192, algorithm_control, PDAF::ISP::PDC, pdc);
    FREE( 15132, 16384);
    FIXED(16384, algorithm_control, sFocusPixelDMA, fpc);
    FIXED(16656, algorithm_control, sFocusPixelDMA, afe);
};

/// For debugging: how the focus pixels were treated, and what was collected of them.
struct sCIspMetaDataSharedFocusPixelDump {
    SECTION(sCIspMetaDataSharedFocusPixelDump, eCIspMetaDataSection{46});
    FIXED(    0, algorithm_control, sFocusPixelScaler[2], scalers);
    FIXED(33856, algorithm_control, std::byte[10000032], data);
};

/// A lattice of focus pixels, in pixels of the frame.
struct sFocusPixelPattern {
    BLOCK(sFocusPixelPattern, 0);
    FIELD(    0, algorithm_control, u32,          touching);                ///< both pixels of a pair lie side by side
    FIELD(    4, algorithm_control, u32,          bank);                    ///< of gains, from 1 on
    FIELD(    8, algorithm_control, u16[2],       first);
    FIELD(   12, algorithm_control, u16[2],       spacing);
    FIELD(   16, algorithm_control, u32[2],       count);
};

struct sCIspMetaDataSharedFocusPixelPatterns {
    SECTION(sCIspMetaDataSharedFocusPixelPatterns, eCIspMetaDataSection{55});
    FIXED(    0, algorithm_control, u32,          valid);
    FIXED(    4, algorithm_control, u32,          count);
    FIXED(    8, algorithm_control, sFocusPixelPattern[8], patterns);
    FIXED(  200, algorithm_control, u32,          fpcByteSize);             ///< what the first raw scaler writes of them
};

#include "camera/records/rows_end.inc"
// clang-format on
