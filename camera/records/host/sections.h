#pragma once
// The sections of the host's block that describe the frame and its way through the pipeline.
// Rows are read as in rows.inc; positions count from the section's start.

#include "camera/records/geometry.h"
#include "camera/records/host/metadata.h"
#include "camera/records/owner.h"

inline constexpr std::size_t CISP_MSAF_MAX_UPDATES = 64;
inline constexpr std::size_t CISP_MOTION_MAX_SAMPLES = 110;

/// How the device moved, as the host gets it: a record of motion.h with integers.
struct sMotionSample {
    struct Moved {
        std::uint16_t tag, state;
        std::int32_t attitude[4];          ///< 30 fraction bits
        std::int32_t gravity[3];           ///< 16, as all that follows but the next
        std::int32_t predictedAttitude[4]; ///< 30
        std::int32_t acceleration[3];
        std::uint32_t accelerationFlag;
        std::int32_t bias, rotation[3];
    };

    sWordPair ispTimeStamp, zephTime;
    std::uint32_t kind; ///< eMotionDataKind
    union {
        Moved moved;
        std::uint8_t raw[64];
    };
};
static_assert(sizeof(sMotionSample) == 100);

/// What the pair's focus estimator writes.
struct sMultiStepAFUpdate {
    struct Lens {
        float position, corrected; ///< µm; the second as at 25 degrees
        float optical;             ///< mm
        std::int16_t temperature, drive;
    };

    float elapsed; ///< seconds since the estimator has started
    sWordPair timeCode;
    Lens master, slave;
    float slope, offset, offsetCovariance;
    std::uint32_t measurementStatus;
};
static_assert(sizeof(sMultiStepAFUpdate) == 60);

inline constexpr std::size_t CISP_META_CRC_MAX_NUM_BYTES = 512;
struct sSectionCrc {
    std::uint16_t crc;
    std::uint16_t numBytes; ///< at the section's start, which it covers
};

// clang-format off
#include "camera/records/rows.inc"

struct sCIspMetaDataSharedInput {
    SECTION(sCIspMetaDataSharedInput, CISP_META_DATA_INPUT);
    FIXED(    0, capture,           u32,          sensorId);
    FIXED(    4, capture,           u32,          focusId);
    FIXED(    8, capture,           u32,          strobeId);
    FIXED(   12, capture,           u32,          reserved);
    FIXED(   16, capture,           u32,          firstPixel);            ///< eFEFirstPixelType
    FIXED(   20, capture,           u32,          readoutTime);           ///< µs
    FIXED(   24, capture,           sSize16,      size);                  ///< the sensor's output, after the interface's binning
    FIXED(   28, capture,           u16,          binW);
    FIXED(   30, capture,           u16,          binH);
    FIXED(   32, algorithm_control, sSize16,      fesInput);
    FIXED(   36, algorithm_control, sSize16,      fesOutput);
    FIXED(   40, capture,           u16,          strobeRequest);
    FIXED(   42, capture,           u8,           strobeActive);
    FIXED(   43, capture,           u8,           geometryKind);          ///< 1: changed by the history; 2: the full frame, whatever the binning
    FIXED(   44, capture,           u8,           statInputIndex);
    FIXED(   45, capture,           u8,           bitsPerPixel);
    FIXED(   46, capture,           u8,           configIndex);
    FIXED(   47, capture,           u8,           lscTableSource);
    FIXED(   48, capture,           u32,          frameRate);
    FIXED(   52, algorithm_control, sRect16,      fesCrop);
    FIXED(   60, capture,           u16,          integratorId);
    FIXED(   62, capture,           u16,          lensId);
    FIXED(   64, capture,           s16[2],       opticalCenter);
    FIXED(   68, capture,           u16,          pixelFormat);           ///< eFEPixelFormat
    FIXED(   70, capture,           u16,          packType);
    FIXED(   72, capture,           u8,           frameMode);
    FIXED(   73, capture,           u8,           rawProcessed);          ///< there is no raw frame as the sensor has delivered it
    FIXED(   74, capture,           u8[8],        moduleSerial);
    FIXED(   82, capture,           u16,          actuatorId);
    FIXED(   84, capture,           u16,          driverId);
    FIXED(   86, capture,           u16[4],       colorCal);              ///< as white balance has used it
    FIXED(   94, capture,           u16,          rawStride);
    FIXED(   96, capture,           char[32],     fwVersion);
    FIXED(  128, capture,           char[32],     fwLinkedTime);
    FIXED(  160, capture,           char[32],     fwToolChain);
    FIXED(  192, capture,           char[128],    fwRepositories);
    FIXED(  320, capture,           u32,          setfileMainVersion);
    FIXED(  324, capture,           u32,          setfileSubVersion);
    FREE(   328, 336);
    FIXED(  336, capture,           u16,          mipiValue);
    FIXED(  338, capture,           u8,           frameSkippingInterval);
    FREE(   339, 340);
    FIXED(  340, capture,           u32,          sensorConfigMode);
    FIXED(  344, capture,           u32[6],       characterization);      ///< four of the noise model, ISO, base ISO
    FIXED(  368, capture,           u32,          startConfigIndex);
    FIXED(  372, capture,           u32,          awbWord);
    FIXED(  376, capture,           u32,          blackLevel);            ///< in the sensor's bits
    FIXED(  380, capture,           u16[2],       strobeCurrents);
    FIXED(  384, capture,           u16,          preFlashCCT);
    FIXED(  386, capture,           u16,          hdrRatio);
    FIXED(  388, capture,           u16,          blackLevelRangeGain);
    FIXED(  390, capture,           u16,          sifrRatio);
    FIXED(  392, capture,           u32,          timestampFrequency);
    FIXED(  396, capture,           u32,          binningKind);
    FIXED(  400, capture,           u16,          inputKind);
    FIXED(  402, capture,           u16,          hrGain);
    FIXED(  404, capture,           sRect16,      window);
    FIXED(  412, capture,           sSize16,      windowOutput);
    FIXED(  416, capture,           u32,          orientation);
    FIXED(  420, lens,              u32,          lensMotionStatus);      ///< eLensMotionStatus
    FIXED(  424, lens,              u32,          lensOisStatus);
    FIXED(  428, capture,           u32,          oisMode);               ///< the lens's driver knows better
    FIXED(  432, capture,           sSize16,      fullSize);              ///< of configuration 0
    FIXED(  436, algorithm_control, sRect16,      validRect);
    FIXED(  444, algorithm_control, u16[2],       zoomRatio);             ///< of the first two outputs; 10 fraction bits
    FIXED(  448, lens,              u32[2],       lensOisTrackingError);
    FIXED(  456, lens,              u16,          lensOisCoilCurrent);    ///< mA
    FIXED(  458, capture,           u16,          channel);
    FIXED(  460, capture,           u8,           strobeNTCStatus);
    FIXED(  461, capture,           u8,           isHDR);
    FREE(   462, 464);
    FIXED(  464, lens,              u32,          lensOisBoost);
    FIXED(  468, capture,           sWordPair[2], oisTimes);
    FIXED(  484, lens,              s32[2],       lensOisGravityOffset);  ///< 8 fraction bits, as are places and heights below
    FIXED(  492, capture,           sRect16,      rawDMASrcCropRect);
    FIXED(  500, algorithm_control, u8[2],        statBinning);
    FREE(   502, 504);
    FIXED(  504, capture,           u32,          syncTag);
    FIXED(  508, capture,           sRect16,      sensorReadOutCropRect);
    FIXED(  516, lens,              s32,          lensApsPosition);       ///< these are means of the frame
    FIXED(  520, lens,              u32[3],       lensApsMeans);          ///< object distance, focal length, focus position
    FIXED(  532, lens,              s32,          lensApsTemperature);    ///< degrees Celsius, 16 fraction bits
    FIXED(  536, lens,              u32,          lensApsDdf);
    FIXED(  540, lens,              u32,          lensApsOpticalOffset);
    FIXED(  544, algorithm_control, u16[2],       pairScale);
    FIXED(  548, capture,           sWordPair[2], strobeTimes);
    FREE(   564, 580);
    FIXED(  580, algorithm_control, u32[2],       statScale);             ///< 16 fraction bits
    FIXED(  588, capture,           u16,          sensorRevision);
    FREE(   590, 592);
    FIXED(  592, lens,              u32,          lensApsMode);           ///< as the host has asked for it
    FIXED(  596, algorithm_control, u32,          fodValue);
    FIXED(  600, algorithm_control, u32,          fodScore);              ///< 16 fraction bits
    FIXED(  604, algorithm_control, u8,           fodFlag);
    FIXED(  605, algorithm_control, u8,           sbsEnabled);
    FREE(   606, 608);
    FIXED(  608, capture,           s32,          sensorValue);           ///< 16 fraction bits; of a module without an actuator, else lensApsDdf
    FIXED(  612, lens,              s32[2],       lensOisMeanPosition);
    FIXED(  620, capture,           u32,          strobeStatus);
    FIXED(  624, capture,           sRect16,      inputCrop);
    FIXED(  632, capture,           u8,           fhsEnabled);
    FIXED(  633, capture,           u8,           projectorState);        ///< 255 without a projector
    FIXED(  634, capture,           u16,          frameErrors);           ///< bit 0: the receiver's
    FIXED(  636, lens,              u32,          lensApsRunMode);
    FIXED(  640, capture,           s16[4],       ledCalibration);        ///< 14 fraction bits
    FIXED(  648, capture,           u32,          origin);                ///< 0: the sensor; 1: processed anew; 2: replayed
    FIXED(  652, capture,           sRect16,      readOutCrop2);
    FIXED(  660, capture,           u8,           compressed);
    FIXED(  661, capture,           u8,           previewStream);
    FREE(   662, 664);
    FIXED(  664, lens,              float,        lensApsZOffset);        ///< counts of the sensors
    FIXED(  668, lens,              u32,          lensApsStatus);
    FIXED(  672, lens,              u32,          lensApsOLPosition);
    FIXED(  676, capture,           sRect16,      readOutCrop3);
    FIXED(  684, lens,              float,        lensApsZOffsetA);
    FIXED(  688, lens,              float,        lensApsAuxValue);
    FIXED(  692, lens,              u32,          lensApsRawMean);
    FIXED(  696, capture,           sRect16,      imageDataRegion);
    FIXED(  704, algorithm_control, u16[2],       videoZoomRatio);
    FIXED(  708, algorithm_control, sSize16[2],   outputSize);            ///< 0 for an output that is off
    FIXED(  716, algorithm_control, sRect16,      yccCrop);               ///< in sensor pixels
    FIXED(  724, algorithm_control, sRect16,      yccRect);
    FIXED(  732, algorithm_control, sRect16,      stillCrop);             ///< in sensor pixels
    FIXED(  740, algorithm_control, sRect16,      stillRect);
    FIXED(  748, history,           u8,           captureFrameType);
    FIXED(  749, lens,              u8,           lensApsCalState);       ///< 1: the start's calibration is over
    FIXED(  750, history,           s16[2],       requestIndex);          ///< all ones: none
    FIXED(  754, algorithm_control, u16,          fsclZoom);              ///< 10 fraction bits
    FIXED(  756, capture,           u8,           sensorValueValid);
    FIXED(  757, capture,           u8,           compandType);
    FREE(   758, 760);
};

struct sCIspMetaDataSharedOutput {
    SECTION(sCIspMetaDataSharedOutput, CISP_META_DATA_OUTPUT);
    FIXED(    0, algorithm_control, u16,     formatCode); ///< 0: 4:2:0; 1: 4:2:2
    FIXED(    2, algorithm_control, u16,     filled);     ///< 4 once the scalers' rows are
    FIXED(    4, algorithm_control, sSize16, size);
    FREE(     8, 339);
    FIXED(  339, capture,           u8,      frameFlag);
    FREE(   340, 4108);
    FIXED( 4108, algorithm_control, u32,     luxLevel);
    FIXED( 4112, algorithm_control, u32,     luxScale);   ///< eLuxScale
    FREE(  4116, 4118);
    FIXED( 4118, algorithm_control, u16[5],  luxSuspended); ///< by table
    FIXED( 4128, algorithm_control, u16,     paddingRows);
    FIXED( 4130, algorithm_control, sRect16, crop);
    FIXED( 4138, algorithm_control, u8[2],   chromaOffset);
    FIXED( 4140, algorithm_control, sBTRect[3], validRectYuv); ///< by output, in its own pixels
    FIXED( 4188, algorithm_control, u8,      bStillCap);
    FREE(  4189, 4192);
    FIXED( 4192, algorithm_control, sBTRect[3], validRectRaw); ///< of outputs 0 and 1 and the colour block's, in sensor pixels
    FIXED( 4240, algorithm_control, u32[3][2], cmpSize);  ///< luma and chroma: the colour block's, the main and the auxiliary scaler's
    FIXED( 4264, capture,           u32,     cmpSizeSif); ///< bytes of the compressed raw frame
    FREE(  4268, 4276);
};

struct sCIspMetaDataSharedRawProc {
    SECTION(sCIspMetaDataSharedRawProc, CISP_META_DATA_RAWPROC);
    FREE(     0, 61);
    FIXED(   61, algorithm_control, u8,     ctfEnabled);
    FIXED(   62, algorithm_control, u8,     rnfEnabled);
    FIXED(   63, algorithm_control, u8,     dpcEnabled);
    FREE(    64, 66);
    FIXED(   66, algorithm_control, u8,     rnfKnob);
    FREE(    67, 69);
    FIXED(   69, algorithm_control, u8,     ctfOffInReplay);
    FIXED(   70, algorithm_control, u8,     rnfOffInReplay);
    FIXED(   71, algorithm_control, u8,     dpcOffInReplay);
    FIXED(   72, algorithm_control, u8,     rnfFirstFlag);
    FREE(    73, 75);
    FIXED(   75, algorithm_control, u8,     rnfSecondFlag);
    FIXED(   76, algorithm_control, u16,    totalGain);
    FIXED(   78, algorithm_control, u16,    gainDigi);
    FIXED(   80, algorithm_control, s16,    blcOffsetAdjust);
    FREE(    82, 84);
    FIXED(   84, algorithm_control, u32,    rnfReserved);
    FIXED(   88, algorithm_control, u16[3], awbGains); ///< red, green, blue, as are the next gains
    FIXED(   94, algorithm_control, s16[9], ccm);
    FIXED(  112, algorithm_control, u16[2], colorCalGain);
    FIXED(  116, algorithm_control, u16[3], wbGains);
    FIXED(  122, algorithm_control, u16[3], normGains);
    FIXED(  128, algorithm_control, u8,     hrOn);
    FREE(   129, 130);
    FIXED(  130, algorithm_control, u8,     preservePedestal);
    FIXED(  131, algorithm_control, u8,     toneCurveType);
    FREE(   132, 134);
    FIXED(  134, algorithm_control, u16[3], awbNoiseWords);
    FIXED(  140, algorithm_control, u32,    ev0Ratio);
    FREE(   144, 148);
    FIXED(  148, algorithm_control, u32,    nrLevelWord);
    FIXED(  152, algorithm_control, u16,    gainAnalog);
    FIXED(  154, algorithm_control, u16,    gainSensor);
    FIXED(  156, algorithm_control, u32,    cct);
    FIXED(  160, algorithm_control, u8,     fpcEnabled);
    FIXED(  161, algorithm_control, u8,     pdpOffInReplay);
    FIXED(  162, capture, u8,     statsBLCInSlin);
    FIXED(  163, algorithm_control, u8,     pdpEnabled);
    FIXED(  164, algorithm_control, u32,    ctfStrength); ///< 16 fraction bits
    FIXED(  168, algorithm_control, u16,    zeroBias);
    FREE(   170, 176);
    FIXED(  176, capture, s32[5], blackLevel);       ///< as the sensor has measured it: four colours, and all
    FIXED(  196, capture, s32[5], blackLevelDetail);
    FIXED(  216, capture, u16,    blackLevelGain);
    FIXED(  218, capture, u16,    blackLevelFormat);
    FREE(   220, 240);
    FIXED(  240, algorithm_control, u8,     plainBlackLevel); ///< the sensor's nominal one is taken off
    FREE(   241, 243);
    FIXED(  243, algorithm_control, u8,     useCase);
    FIXED(  244, algorithm_control, u8[3][16], mbnr);  ///< sIspMBNRConfigInfo, by use case
    FIXED(  292, algorithm_control, u16[3],   gravityAngles); ///< degrees from each axis
    FIXED(  298, algorithm_control, u16,      lensPosition);
    FIXED(  300, algorithm_control, float[2], lensShift);     ///< across the axis, while the frame was exposed
    FIXED(  308, algorithm_control, s16,      focusDistance); ///< 0: unknown
    FIXED(  310, algorithm_control, u16,      focusDistanceModel); ///< all ones: none fits
    FIXED(  312, capture, s32[4], blackAverage);     ///< as the frame is processed with it, in 11 bits
    FIXED(  328, capture, s32[5], blackLevelSecond); ///< as measured
    FIXED(  348, algorithm_control, s32[3][4], blackOthers); ///< a second exposure's average, then the latest of both
};

struct sCIspMetaDataSharedSystem {
    SECTION(sCIspMetaDataSharedSystem, CISP_META_DATA_SYSTEM);
    FIXED(    0, capture, sWordPair[2], clockPair);  ///< the host's clock and the firmware's, at one moment
    FIXED(   16, capture, s16[4],       oisLimits);
    FIXED(   24, capture, s16[6],       oisValues);
    FIXED(   36, capture, u32[5],       oisFactors); ///< 24 fraction bits
    FIXED(   56, capture, u16,          oisWord);
    FIXED(   58, capture, u8[3],        oisBytes);
    FREE(    61, 64);
};

struct sCIspMetaDataSharedMotion {
    SECTION(sCIspMetaDataSharedMotion, CISP_META_DATA_MOTION);
    FIXED(    0, capture, u16,                kind);
    FIXED(    2, capture, u16,                count);
    FREE(     4, 8);
    FIXED(    8, lens,    sMotionSample[110], samples);
};

struct sCIspMetaDataSharedPower {
    SECTION(sCIspMetaDataSharedPower, CISP_META_DATA_POWER);
    FIXED(    0, capture, u16,       version);
    FIXED(    2, capture, u16,       valid);
    FIXED(    4, capture, sWordPair, timestamp);
    FIXED(   12, capture, s32[4],    temperatures); ///< degrees Celsius, 5 fraction bits
    FIXED(   28, capture, u32[4],    voltages);     ///< in 100 µV
};

struct sCIspMetaDataSharedMultiStepAF {
    SECTION(sCIspMetaDataSharedMultiStepAF, CISP_META_DATA_MSAF);
    FIXED(    0, capture, u16,                    version);
    FIXED(    2, capture, u16,                    valid);
    FIXED(    4, capture, u32,                    count);
    FIXED(    8, capture, sMultiStepAFUpdate[64], updates); ///< the oldest first
};

struct sCIspMetaDataSharedCrc {
    SECTION(sCIspMetaDataSharedCrc, CISP_META_DATA_CRC);
    FIXED(    0, capture, sSectionCrc[62], crcInfo); ///< by section; the sink mends the first
};

struct sCIspMetaDataSharedCalibration {
    SECTION(sCIspMetaDataSharedCalibration, CISP_META_DATA_CALIBRATION);
    FIXED(    0, capture, sWordPair,    passedOn);
    FIXED(    8, capture, sWordPair[2], principalPoint); ///< doubles, in pixels of the configuration
};

struct sCIspMetaDataSharedSifr {
    SECTION(sCIspMetaDataSharedSifr, CISP_META_DATA_SIFR);
    FIXED(    0, capture, u16,       configured);
    FIXED(    2, capture, u16,       active);
    FIXED(    4, capture, sWordPair, timestamp);
    FIXED(   12, capture, u32,       exposure);
    FIXED(   16, capture, u16,       gainAnalog);
    FIXED(   18, capture, u16,       gainDigi);
    FIXED(   20, capture, u16,       gainSensor);
    FIXED(   22, capture, u16,       ratio);
    FIXED(   24, capture, u16,       exposureRatio); ///< to the main exposure; 10 fraction bits
    FREE(    26, 28);
    FIXED(   28, algorithm_control, float[2], lensShift); ///< as in sCIspMetaDataSharedRawProc
    FIXED(   36, capture, u32,       gainDigi32);
};

struct sCIspMetaDataSharedSplitPD {
    SECTION(sCIspMetaDataSharedSplitPD, CISP_META_DATA_SPLIT_PD);
    FREE(     0, 8);
    FIXED(    8, capture, u32,    version);
    FIXED(   12, capture, u32[4], window);  ///< start x and y, end x and y
    FIXED(   28, capture, u32[2], offset);
    FIXED(   36, capture, u8,     format);
    FIXED(   37, capture, u8,     mode);
    FIXED(   38, capture, u8,     on);
    FREE(    39, 64);
};

#include "camera/records/rows_end.inc"
// clang-format on
