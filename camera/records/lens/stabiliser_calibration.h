#pragma once
// The factory calibration of a module's optical stabiliser. Two Hall sensors measure where the lens
// is, two coils (B1 along X, B2 along Y) move it. Every pair holds X, then Y.

#include <cstddef>
#include <cstdint>

/// The four ends of the lens's travel, as indexes of the stop arrays.
enum eOisStop : unsigned { OIS_STOP_PX, OIS_STOP_NX, OIS_STOP_PY, OIS_STOP_NY, OIS_STOPS };

/// Bits of sOisCalData::flags.
enum : std::uint8_t {
    OIS_CAL_EXTENDED_SECTION = 1 << 0, ///< the section has the extended block
    OIS_CAL_EXTENDED = 1 << 1,         ///< and the gains come from there
    OIS_CAL_NEW_CALCULATION = 1 << 3,
    OIS_CAL_HALL_SWAP = 1 << 4,     ///< H1 measures X, H0 measures Y
    OIS_CAL_CONTACT_STOPS = 1 << 5, ///< the actuator works within the contact stops
    OIS_CAL_STOP_DETECTION = 1 << 6,
    OIS_CAL_DYNAMIC_STOP_BUFFER = 1 << 7,
};

/// The damping gel along one axis, as a model of two terms.
struct sOisViscoElastic {
    float tau1, tau2, rho1, rho2;
    float resFreqHz, resFreqQ;
    float temp; ///< °C, of the measurement
};

struct sOisCalData {
    std::uint8_t flags;
    std::int32_t hToMicrons[2];          ///< 16 fraction bits
    std::int32_t emCoupling[2];          ///< of a coil's field into its sensor, 16 fraction bits
    std::int32_t neutralHallPosition[2]; ///< 8 fraction bits
    std::int16_t micronsToB[2];          ///< 8 fraction bits
    float radiansFromXtoH[2];
    float radiansFromXtoB[2];
    float hToBScaling[2];
    float emCorrection[2];
    std::int32_t hardStop[OIS_STOPS]; ///< µm, 8 fraction bits
    std::int32_t contactHardStop[OIS_STOPS];
    std::uint16_t hallOffsetTrim[2];
    // How the focus coil's field shows in the sensors, for both of its directions.
    float gld_BzH_emCoupling_n[2];
    float gld_BzH_emCoupling_p[2];
    std::uint8_t autofocusDampingGel, galdrinDampingGel;
    float gravitySensitivity;
    float vcmSensitivity;
    std::uint16_t vcmStartStepDAC;
    std::uint8_t vcmStartStepValid;
    // First- and second-order corrections of a sensor or coil by the position along an axis.
    float gld_H0_quad_y[2], gld_H1_quad_x[2];
    float gld_B1_quad_y[2], gld_B2_quad_x[2];
    float gld_H1_quad_y[2], gld_H0_quad_x[2];
    float oisResFreq[2], oisResQ[2]; ///< the stabiliser's resonance
    float apsResFreq[2], apsResQ[2]; ///< the focus actuator's, as each axis sees it
    sOisViscoElastic viscoElastic[2];
    std::uint32_t viscoElasticOrder; ///< the number of terms that were measured
    std::uint32_t useViscoResFreq;   ///< 1: the gel's resonance replaces oisResFreq and oisResQ
    float calFudgeFactor;
    std::uint32_t controllerVersion, controllerVersionIL; ///< outer and inner loop; 26: none
    std::uint8_t focusActuatorID;
    std::uint8_t gld_Hall_Spin_Mode;
    std::int32_t signHx[2];
    std::int32_t videoHardStopMargin; ///< µm
};
static_assert(sizeof(sOisCalData) == 304);
static_assert(offsetof(sOisCalData, hardStop) == 64);
static_assert(offsetof(sOisCalData, hallOffsetTrim) == 96);
static_assert(offsetof(sOisCalData, gravitySensitivity) == 120);
static_assert(offsetof(sOisCalData, vcmStartStepDAC) == 128);
static_assert(offsetof(sOisCalData, calFudgeFactor) == 276);
static_assert(offsetof(sOisCalData, focusActuatorID) == 288);
