/*
 * Gives each payload a distinct type of fixed size but no named fields, so code can store and copy
 * it without knowing its layout.
 */
#pragma once
// What the lens controller and the host exchange. Only the lens's drivers look inside.

#include "camera/records/actuator.h"

#include <cstddef>
#include <cstdint>

enum eLCOpticalImageStabilizationMode : std::uint32_t { LC_OIS_MODE_TOT = 10 };
enum eLCOpticalImageStabilizationBoostMode : std::uint32_t { LC_OIS_BOOST_MODE_TOT = 2 };
inline constexpr eLCAbsolutePositionSystemMode LC_APS_MODE_AUTO{8};
enum eLCAPSClampingMode : std::uint32_t { LC_APS_CLAMPING_MODE_TOT = 3 };
enum eLCAPSOffsetCorrScheme : std::uint32_t { LC_APS_OFFSET_CORR_SCHEME_TOT = 5 };

// The size must be a multiple of 4, as the division drops a remainder: 120 bytes give 30 words,
// but 122 would too.
template <std::size_t bytes>
struct sLCWords {
    std::uint32_t words[bytes / 4];
};
struct sLCOisPosition : sLCWords<12> {};
struct sLCOisEndstop : sLCWords<16> {};
struct sLCApsPosition : sLCWords<36> {};
struct sLCApsDistance : sLCWords<8> {};
struct sLCPflDacGet : sLCWords<12> {};
// The five calibration records from here on share name and size with those in lens/measurements.h,
// so one source file can't include both headers; sizes must change together.
struct sLCApsFieldCalibration : sLCWords<120> {};
struct sLCGldIdentCalibration : sLCWords<68> {};
struct sLCAfIdentCalibration : sLCWords<64> {};
struct sLCApsGldIntrCalibration : sLCWords<84> {};
struct sLCGldEndStopCalibration : sLCWords<60> {};
struct sLCApsOffsetEstCal : sLCWords<44> {};
struct sLCApsStartupCalStats : sLCWords<60> {};

struct sLCOisActuator {
    std::int16_t a, b;
};
