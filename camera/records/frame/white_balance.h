#pragma once
// A frame's colours: their block of the record that travels with the frame. Rows are read as in
// rows.inc.

#include "camera/records/owner.h"
#include "camera/records/white_balance/result.h"

/// What white balance has found for a slave camera, in its master's frame.
struct sSlaveAWBMeta {
    std::uint8_t valid;
    std::uint16_t values[2];
    std::uint32_t leading;
    std::uint16_t firstGains[3], wbGains[3]; ///< red, green, blue
    std::int32_t ccm[9];
    std::uint32_t words[3];
};

// clang-format off
#include "camera/records/rows.inc"

/// The last result of white balance.
struct sAWBMetaData {
    BLOCK(sAWBMetaData, 3840);
    FIELD(  3840, white_balance, u8,      flashUpdate);        ///< the flash sequence has waited for this result
    FIELD(  3841, white_balance, u8,      suspended);          ///< the host holds white balance
    FIELD(  3842, white_balance, u16,     version);            ///< 5, or 0 if nothing is new
    // Red, the two greens and blue, with 12 fraction bits.
    FIELD(  3844, white_balance, u16[4],  wbGains);
    FIELD(  3852, white_balance, u16[4],  gains);              ///< with the module's calibration
    FIELD(  3860, white_balance, u16[4],  normGains);          ///< the same over gainSpread
    FIELD(  3868, white_balance, u16[4],  skinOnlyGains);      ///< for faces, with the calibration
    FIELD(  3876, white_balance, u16[4],  flashGains);         ///< for what the flash alone lights, likewise
    FIELD(  3884, white_balance, u16,     gainSpread);         ///< the largest gain over the smallest
    FIELD(  3886, white_balance, u16,     gainUnity);
    FIELD(  3888, white_balance, u32,     manualParam);        ///< the host's tag of its manual gains
    FIELD(  3892, white_balance, u32,     manualTint);         ///< and of its manual temperature
    FIELD(  3896, white_balance, u32,     rgbColorspace);      ///< eAWBColorspace
    FIELD(  3900, white_balance, u8,      useSkinOnlyGains);
    FIELD(  3901, white_balance, u8,      flashWPActive);      ///< flashGains and flashWPParam hold
    FIELD(  3902, white_balance, u8,      hostSectionPresent);
    FIELD(  3903, white_balance, u8,      lockWP);             ///< too little was grey to move the white point
    FIELD(  3904, white_balance, float,   flashWPParam);       ///< the flash's share of the light
    FIELD(  3908, white_balance, s16[9],  ccm);                ///< 12 fraction bits; all 0 before the first result
    FIELD(  3926, white_balance, u16,     illuminantCCT);
    FIELD(  3928, white_balance, u32,     cct);                ///< kelvin
    FIELD(  3932, white_balance, u16[2],  colorCalGain);       ///< red and blue; 14 fraction bits
    FIELD(  3936, white_balance, u16,     stable);
    FIELD(  3938, white_balance, u16,     useTileHistogram);
    FIELD(  3940, white_balance, u16[3],  wbGainCopy);
    FIELD(  3946, white_balance, u16,     valid);              ///< some frame has had enough grey
    FIELD(  3948, white_balance, u32[3],  sceneLux);           ///< mean, low, high
    FIELD(  3960, white_balance, u32[3],  ambientLux);         ///< likewise, without the flash
    FIELD(  3972, white_balance, u32[4],  rawHistMean);
    FIELD(  3988, white_balance, s16,     pixelFilterBlendQ8);
    FIELD(  3990, white_balance, s16,     ccmDesatQ8);
    FIELD(  3992, white_balance, u16,     frameFlags);
    FIELD(  3994, white_balance, u16,     fdAssistState);      ///< 0: faces have had a say
    FIELD(  3996, white_balance, s32,     fdMixWeightQ8);
    FIELD(  4000, white_balance, u32[4],  fdFace);             ///< the one in focus: x, y, width, height
    FIELD(  4016, white_balance, u16[3],  grayWorldGain);      ///< of the frame's centre
    FIELD(  4022, white_balance, u16[3],  illuminantRGB);      ///< the colour of the light on a display
    FIELD(  4028, white_balance, u32[2],  chromaticity);       ///< bins, 12 fraction bits; the shading follows it; also wpRawQ12
    FIELD(  4036, white_balance, u16[4],  sensorCalBiasGiven);
    FIELD(  4044, white_balance, sCarriedWB, carriedWB);
    FREE(   4060, 4160);
    FIELD(  4160, white_balance, sSlaveCameraAWBParam[6], slaves); ///< by the slave's channel
    FIELD(  4736, white_balance, u32,     frameCount);         ///< whose statistics it comes from
    FIELD(  4740, white_balance, u32,     syncTag);
    FIELD(  4744, white_balance, u8,      bStatsSlave);        ///< they were a slave camera's
    FIELD(  4745, white_balance, u8,      bGenerateReflowAWB); ///< it is for that very frame
    FIELD(  4746, white_balance, u8,      bUsingAWBSingle);
    FIELD(  4747, white_balance, u8,      bReprocess);         ///< the host has sent that frame back
    FREE(   4748, 4752);
};

#include "camera/records/rows_end.inc"
// clang-format on

static_assert(sizeof(sAWBMetaData) == 912);
