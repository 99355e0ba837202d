#pragma once
// What the lens's driver knows of a frame: blocks of the record that travels with the frame. Rows
// are read as in rows.inc.

#include "camera/records/owner.h"

// clang-format off
#include "camera/records/rows.inc"

/// What the lens's driver knows of the frame. Places and heights have 8 fraction bits of a µm.
struct sLensMeta {
    BLOCK(sLensMeta, 8812);
    FIELD(  8812, lens,    u32,    oisMode);
    FIELD(  8816, lens,    u32,    motionStatus);  ///< as in the host's section, as are the next two
    FIELD(  8820, lens,    u32,    oisStatus);
    FIELD(  8824, lens,    u32,    oisBoost);
    FIELD(  8828, lens,    u16,    oisCoilCurrent); ///< mA
    FIELD(  8830, capture, u8,     oisModeSwitch, 0); ///< a temporary mode of the stabiliser ends with the frame after this
    FREE(   8831, 8832);
    FIELD(  8832, lens,    u32[2], oisTrackingError);
    FIELD(  8840, lens,    s32[2], oisGravityOffset);
    FIELD(  8848, lens,    s32[2], oisPosition);
    FIELD(  8856, lens,    s32,    objectDistance);
};

/// Where a slave camera's lens should be, by its master's. All have 8 fraction bits.
struct sFocusSyncMeta {
    BLOCK(sFocusSyncMeta, 10172);
    FIELD( 10172, capture, s32,    objectDistance);  ///< centimetres
    FIELD( 10176, capture, s32,    inverseDistance);
    FIELD( 10180, capture, s32[3], position);        ///< predicted, its upper and its lower bound
    FIELD( 10192, capture, s32,    upperLimit);      ///< what logical position 255 is
    FIELD( 10196, capture, s32,    lowerLimit);
};

#include "camera/records/rows_end.inc"
// clang-format on
