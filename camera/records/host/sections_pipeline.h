/*
 * Gives byte-exact shapes to the records for tone curves, local tone mapping, colour, noise
 * filtering and sharpening, and to three sets of statistics taken from the picture. Each struct
 * names its section and then lists its rows in rising position, each row starting on the byte
 * where the one before it ends. FREE rows name unused bytes from a first position up to, but not
 * including, a second. Changing a type or an array's length therefore means taking the difference
 * out of a neighbouring FREE row, or every later position moves. Nothing here fills or checks the
 * records.
 */
#pragma once
// The sections of the host's block in which algorithm control says how it has set the pipeline up.
// A replay reads them back. Rows are read as in rows.inc; positions count from the section's start.

#include "camera/records/geometry.h"
#include "camera/records/host/metadata.h"
#include "camera/records/owner.h"

// clang-format off
#include "camera/records/rows.inc"

// Its rows name `tone` as their owner, whereas the other records here name `algorithm_control`. It
// carries only single values and no points of a curve.
struct sCIspMetaDataSharedToneCurve {
    SECTION(sCIspMetaDataSharedToneCurve, CISP_META_DATA_TONE_CURVE);
    FIXED(    0, tone,              u16,          changed);
    FIXED(    2, tone,              s16,          blackLevel);
    FIXED(    4, tone,              s16,          offset);
    FIXED(    6, tone,              s16,          scale);
    FIXED(    8, tone,              s16,          slope0);
    FIXED(   10, tone,              s16,          slope1);
    // Six 16-bit values come before it, 6 * 2 = 12 bytes, so this 32-bit word is aligned without a
    // gap.
    FIXED(   12, tone,              u32,          hostFlag);                ///< the curve stands still
    FIXED(   16, tone,              s16,          whiteWeight);
    FIXED(   18, tone,              s16,          linearityWhite);
    FIXED(   20, tone,              s16,          maxAdjustment);
    FIXED(   22, tone,              s16,          linearityBlack);
};

struct sCIspMetaDataSharedLTMRegion {
    SECTION(sCIspMetaDataSharedLTMRegion, CISP_META_DATA_LTM_REGION);
    FIXED(    0, algorithm_control, u16,          startX);
    FIXED(    2, algorithm_control, u16,          endX);
    FIXED(    4, algorithm_control, u16,          startY);
    FIXED(    6, algorithm_control, u16,          endY);
    FIXED(    8, algorithm_control, sSize16,      interval);
    // Signed, so the grid can be shifted either way: 98304 is one and a half cells, -32768 is
    // minus half a cell.
    FIXED(   12, algorithm_control, s32[2],       offset);                  ///< in cells; 16 fraction bits
    FIXED(   20, algorithm_control, u16,          sceneBrightness);
    // Rounds the record up to a multiple of 4, which the 32-bit offsets demand of its size.
    FREE(    22, 24);
};

struct sCIspMetaDataSharedRGBProc {
    SECTION(sCIspMetaDataSharedRGBProc, CISP_META_DATA_RGBPROC);
    FIXED(    0, algorithm_control, u32,          demosaicKnob);
    FIXED(    4, algorithm_control, u16,          totalGain);
    FIXED(    6, algorithm_control, s16[9],       csc);
    FIXED(   24, algorithm_control, s32[3],       cscOffset);
    // 257 points bound 256 intervals, so interpolating between entries i and i + 1 stays inside
    // the array up to i = 255.
    FIXED(   36, algorithm_control, u16[257],     toneCurve);
    FIXED(  550, algorithm_control, u16,          normGain);
    FIXED(  552, algorithm_control, u8,           ltcEnabled);
    FIXED(  553, algorithm_control, u8,           ltmLocked);
    FIXED(  554, algorithm_control, u8,           clutEnabled);
    FIXED(  555, algorithm_control, u8,           sqrtToneCurve);
    FIXED(  556, algorithm_control, u32,          ltmFilterStrength);
    FIXED(  560, algorithm_control, u32,          toneFrameInfo);
    FIXED(  564, algorithm_control, u32,          ltmFrameDistance);
    FIXED(  568, algorithm_control, u8,           sdof);
    FIELD(  569, algorithm_control, u8,           tnrAverageDone);          ///< as many frames are averaged as were asked for
    // Two bytes that bring the float after them to a multiple of 4.
    FREE(   570, 572);
    FIELD(  572, algorithm_control, float,        hdrScore);                ///< 0 to 1: how much the scene needs a high dynamic range
    // 65536 stands for 1.0, so 32768 is a half.
    FIXED(  576, algorithm_control, u32[16],      ctfMotion);               ///< 16 fraction bits
    FIXED(  640, algorithm_control, u8,           ltmCcmOn);
    FIXED(  641, algorithm_control, u8,           ltmValid);
    // Only 33 points, hence 32 intervals: an index worked out for the 257 points of toneCurve
    // doesn't fit here.
    FIXED(  642, algorithm_control, u16[33],      ltmGlobalCurve);
    FREE(   708, 772);
};

/// The noise filter's and the sharpening's inputs.
struct sCIspMetaDataSharedLuxAdaptive {
    SECTION(sCIspMetaDataSharedLuxAdaptive, CISP_META_DATA_LUX_ADAPTIVE);
    FREE(     0, 2);
    FIXED(    2, algorithm_control, u8,           yshKnob);
    FREE(     3, 4);
    FIXED(    4, algorithm_control, u8,           cnfEnabled);
    FIXED(    5, algorithm_control, u8,           cnfKnob);
    // These 154 bytes keep nrLevelWord at 160; a new field here has to be cut out of them.
    FREE(     6, 160);
    FIXED(  160, algorithm_control, u16,          nrLevelWord);
    FIXED(  162, algorithm_control, u8,           nfKnob);
    FREE(   163, 164);
    // The sensor's gain precedes the digital one here, while sCIspMetaDataSlave has them the other
    // way round. Copy the three by name, not as one block.
    FIXED(  164, algorithm_control, u16,          gainAnalog);
    FIXED(  166, algorithm_control, u16,          gainSensor);
    FIXED(  168, algorithm_control, u16,          gainDigi);
    FREE(   170, 172);
    FIXED(  172, algorithm_control, u32,          reserved);
    FIXED(  176, algorithm_control, u32[2],       nrWords);
    FIXED(  184, algorithm_control, u8,           lceKnob);
    FREE(   185, 188);
};

struct sCIspMetaDataSharedLTMLuts {
    SECTION(sCIspMetaDataSharedLTMLuts, CISP_META_DATA_LTM_LUTS);
    FIXED(    0, algorithm_control, u16,          valid);
    FIXED(    2, algorithm_control, u16,          lutsCountX);
    FIXED(    4, algorithm_control, u16,          lutsCountY);
    // Takes 35328 bytes from position 6, which is aligned for 16-bit access only.
    FIXED(    6, algorithm_control, u16[17664],   lutsMem);
    FIXED(35334, algorithm_control, u16,          padded);                  ///< lutsMem has the grid with its border, as the block reads it
    FIXED(35336, algorithm_control, u16,          lutsCountXPadded);
    FIXED(35338, algorithm_control, u16,          lutsCountYPadded);
    // lutsMem is indexed in 16-bit entries, so halve this first: a stride of 512 moves on by 256
    // entries.
    FIXED(35340, algorithm_control, u16,          stride);                  ///< bytes
    FIXED(35342, algorithm_control, u16,          cellEntries);
    FIXED(35344, algorithm_control, u16[4],       border);                  ///< left, right, top, bottom
    FIXED(35352, algorithm_control, u16[257],     globalLut);
    FIXED(35866, algorithm_control, u16,          curveEntries);
    FIXED(35868, algorithm_control, u16,          matrixEntries);
    FREE( 35870, 35872);
    FIXED(35872, algorithm_control, u32,          ltmFrame);
    // 256 stands for 1.0, so 384 is 1.5.
    FIXED(35876, algorithm_control, s16,          softGain);                ///< 8 fraction bits
    FIXED(35878, algorithm_control, u16[2],       stillInterval);           ///< of the grid, in the still's pixels
    FREE( 35882, 35884);
    // 35884 is a multiple of 4 but not of 8, so a 64-bit integer with 8-byte alignment couldn't
    // stand here; the pair of words can.
    FIXED(35884, algorithm_control, sWordPair,    exposureProduct);
    FIXED(35892, algorithm_control, u16,          hdrRatio);
    FIXED(35894, algorithm_control, s16,          exposureRatio);           ///< 8 fraction bits
    FIXED(35896, algorithm_control, u8,           gainDown);
    FREE( 35897, 35900);
};

/// Tone mapping's statistics, for hosts that map tones themselves.
struct sCIspMetaDataSharedLocalHist {
    SECTION(sCIspMetaDataSharedLocalHist, CISP_META_DATA_LOCAL_HIST);
    FIELD(    0, algorithm_control, sRect16,      region);
    FIELD(    8, algorithm_control, sSize16,      blocks);
    // The room stays 6144 bytes whatever `blocks` says.
    FIELD(   12, algorithm_control, u8[6144],     localHistData);
};

struct sCIspMetaDataSharedThumbnail {
    SECTION(sCIspMetaDataSharedThumbnail, CISP_META_DATA_THUMBNAIL);
    FIELD(    0, algorithm_control, sSize16,      size);                    ///< of its region
    FIELD(    4, algorithm_control, u16[6],       planeEnable);
    FIELD(   16, algorithm_control, sSize16,      downsample);
    // A fixed 4608 entries of 16 bits, 9216 bytes, however small `size` and `downsample` make the
    // picture.
    FIELD(   20, algorithm_control, u16[4608],    data);
};

struct sCIspMetaDataSharedBayerHist {
    SECTION(sCIspMetaDataSharedBayerHist, CISP_META_DATA_BAYER_HIST);
    FIELD(    0, algorithm_control, u16,          valid);
    FIELD(    2, algorithm_control, u16,          bins);
    FIELD(    4, algorithm_control, sBTRegion,    region);
    // There is room for 256 bins, so a reader that loops up to `bins` relies on its being no more
    // than that.
    FIELD(   12, algorithm_control, u32[256],     counts);
};

#include "camera/records/rows_end.inc"
// clang-format on
