#pragma once
// The factory calibration of a module's optics: the lens's distortion, and where its camera stands
// relative to the others. The first word of each record tells which layout follows. Both travel as
// bytes, with their doubles on multiples of four.

#include <cstddef>
#include <cstdint>

enum : std::uint32_t {
    DISTORTION_SENSOR_C3 = 0xC301, ///< from here to DISTORTION_V5 the body is sDistortionC3
    DISTORTION_Y37 = 0xC302,
    DISTORTION_V1 = 0xC303,
    DISTORTION_V2 = 0xC304,
    DISTORTION_V5 = 0xC305,
    DISTORTION_H2 = 0xC306,        ///< sDistortionH2V1
    DISTORTION_SENSOR_C4 = 0xC401, ///< sDistortionC4

    EXTRINSIC_SENSOR_C3 = 0xC300, ///< sExtSensorC3
    EXTRINSIC_SENSOR_C4 = 0xC400,
    EXTRINSIC_Y37 = 0x6550,
    EXTRINSIC_V1 = 0x9010, ///< sExtSinglePair, as the next
    EXTRINSIC_V2 = 0x9020,
    EXTRINSIC_DUAL_PAIR = 0x9030,
};

#pragma pack(push, 4)

/// What was measured at one chart. The arrays hold five positions of the focus.
struct sDistortionChartC3 {
    double mag_oc_x, mag_oc_y;
    double focus_pfl[5]; ///< mm
    double focus_dac[5];
    double focus_pfl_zestimate[5]; ///< µm
    double focus_sensor_temp[5];
    double galdrin_h1, galdrin_h2, galdrin_b1, galdrin_b2;
};
static_assert(sizeof(sDistortionChartC3) == 208);

/// The distances of the charts in mm, by their index.
inline constexpr int distortionChartDistances[] = {400, 700, 1000, 1500, 2000};

struct sDistortionC3 {
    double error_reprojection_mean, error_reprojection_max;
    double efl, radius; ///< mm
    double oc_x, oc_y, dis_oc_x, dis_oc_y;
    // Polynomials, by their even orders from 2 on.
    double base_inverse[7], dynamic_inverse[7], base[7], dynamic[7];
    double base_approx_inverse_coef[8], dynamic_approx_inverse_coef[8];
    double base_approx_coef[8], dynamic_approx_coef[8];
    sDistortionChartC3 charts[5];
    double aps_model_linear_m, aps_model_linear_b, apsOpticalOffset;
    double lensTempEFLTempCo_um_degC, lensTempEFLTempCo_mA_ohm, lensTempEFLTempCo_um_ohm;
    double lensTempT1EFLmm, lensTempT1Bz_mA, lensTempT1AFRESohm, lensTempT1ze_um, lensTempT1degC;
    double lensTempChangeEFLmm, lensTempChangeBz_mA, lensTempChangeAFRESohm, lensTempChangeze_um;
    double lensTempChangedegC;
    double pixSize_um;
};

struct sDistortionChartC4 {
    float mag_oc_x, mag_oc_y;
    float focus_pfl[5], focus_dac[5], focus_aps_e[5], focus_aps_w[5];
    struct {
        float sensor, driver;
    } focus_temp[5];
    float focus_coil_resistance_e[5], focus_coil_resistance_w[5], focus_coil_temp[5];
    float galdrin_h1, galdrin_h2, galdrin_b1, galdrin_b2;
};
static_assert(sizeof(sDistortionChartC4) == 204);

struct sDistortionC4 {
    float error_reprojection_mean, error_reprojection_max;
    float efl, radius; ///< mm
    float oc_x, oc_y, dis_oc_x, dis_oc_y;
    float base_inverse[8], dynamic_inverse[8], base[8], dynamic[8]; ///< by even orders from 0 on
    sDistortionChartC4 charts[5];
};
static_assert(offsetof(sDistortionC4, charts) == 160);

struct sDistortionH2V1 {
    double efl, radius; ///< mm
    double oc_X, oc_Y, dis_OC_X, dis_OC_Y;
    double baseInverseCoef[8], dynInverseCoef[8], baseCoef[8], dynCoef[8];
    std::uint8_t basePolynomialOrder[8], dynPolynomialOrder[8];
    double pflZEstimate[4], sensorTemp[4]; ///< by chart
    double aps_model_linear_m, aps_model_linear_b, apsOpticalOffset;
    double focusPFLChartMin, focusPFLChartMax;
    double pixelSize; ///< µm
    double scaleFactor;
};

struct sDistortionCalData {
    std::uint32_t version; ///< 0: the module has none
    union {
        sDistortionC3 c3;
        sDistortionC4 c4;
        sDistortionH2V1 h2;
    };
    double calSensorTemp;               ///< at the chart of 1000 mm
    float sensorLimit, projectConstant; ///< only of the two layouts that sensors decode
    std::uint8_t dual_info_CalibrationPosture;
    std::uint8_t reserved1741;
    // The window of the correction, for two output configurations; all 0 where there is none.
    std::uint16_t outputWindowWidth[2], outputWindowHeight[2];
    std::uint16_t outputWindowHeightWide[2]; ///< for pictures wider than 1.4 : 1
    std::uint8_t reserved1754[2];
};
static_assert(sizeof(sDistortionCalData) == 1756);
static_assert(offsetof(sDistortionCalData, c3.base_approx_inverse_coef) == 292);
static_assert(offsetof(sDistortionCalData, c3.charts) == 548);
static_assert(offsetof(sDistortionCalData, calSensorTemp) == 1724);
static_assert(offsetof(sDistortionCalData, dual_info_CalibrationPosture) == 1740);

struct sExtSinglePair {
    double transX, transY, transZ;
    double rotX, rotY, rotZ; ///< degrees
    double disChart400, disChart700, disChart1000, disChart1500, disChart2000;
    double errEuclideanMean, errParallelMean, errPerpendicularMean;
    double errEuclideanMax, errParallelMax, errPerpendicularMax;
    double wideThermCoefOrder[5], teleThermCoefOrder[4];
    double teleDEFLdt, teleTempCorrectedEFL, teleTempCorrectedTemp;
    double wideDEFLdt, wideTempCorrectedEFL, wideTempCorrectedTemp;
    double refTemp;
    double wideAPSEFL, wideAPSOffset, teleAPSEFL, teleAPSOffset;
};

/// Index 0 is the pair of tele and wide camera, 1 that of wide and super-wide.
struct sExtDualPair {
    double transX[2], transY[2], transZ[2];
    double rotX[2], rotY[2], rotZ[2]; ///< degrees
    std::uint8_t pairValid[2];
    double DEFLdt, tempCorrectedEFL, tempCorrectedTemp, refTemp;
    std::uint8_t modelNumber; ///< the coordinate model: always 3
};

struct sExtY37 {
    double transX, transY, transZ, rotX, rotY, rotZ, colRotX, colRotY, colRotZ;
    double disChart400, disChart700, disChart1000, disChart1500, disChart2000;
    double errEuclideanMean, errParallelMean, errPerpendicularMean;
    double errEuclideanMax, errParallelMax, errPerpendicularMax;
    double wideThermCoefOrder[9], teleThermCoefOrder[9];
    double teleDEFLdt, teleTempCorrectedEFL, teleTempCorrectedTemp;
    double wideDEFLdt, wideTempCorrectedEFL, wideTempCorrectedTemp;
    double refTemp;
};

/// A pose is three translations, then three rotations. GE is the wide camera, GF the tele camera.
struct sExtSensorC3 {
    double pose[6];
    double ge_defl_dt, ge_tempcorrected_efl, ge_tempcorrected_temp;
    double gf_defl_dt, gf_tempcorrected_efl, gf_tempcorrected_temp;
    double ref_temp;
    std::uint32_t calibrationPosture;
    char partnerSerial[18]; ///< of the wide module
};

struct sExtSensorC4 {
    float pose[6];
};

struct sExtBaseCalData {
    std::uint32_t version;
    union {
        std::uint8_t bytes[380];
        sExtSinglePair single;
        sExtDualPair dual;
        sExtY37 y37;
        sExtSensorC3 c3;
        sExtSensorC4 c4;
    };
};
static_assert(sizeof(sExtBaseCalData) == 384);
static_assert(offsetof(sExtBaseCalData, single.teleDEFLdt) == 212);
static_assert(offsetof(sExtBaseCalData, single.teleAPSOffset) == 292);
static_assert(offsetof(sExtBaseCalData, dual.DEFLdt) == 104);
static_assert(sizeof(sExtY37) == 360);

#pragma pack(pop)

/// The coefficients for correcting focus pixels: ten, then four residual errors.
union uCIspFPDCCoeff {
    std::uint32_t words[14];
    float values[14];
};
static_assert(sizeof(uCIspFPDCCoeff) == 56);
