// The calibration of stabiliser, focus and lens. A parser supplies it for modules of the newer
// layout; the older ones are decoded here.

#include "arch/saturate.h"
#include "camera/drivers/NVMParser/blocks/focus_sensor.h"
#include "camera/drivers/SENSOR/IMX343/CImageSensorIMX343.h"
#include "camera/drivers/SENSOR/family/legacy_calibration.h"

namespace imx343 {
namespace {

using nvm::as, nvm::qs, nvm::Row, nvm::s16be, nvm::u16, nvm::u16be, nvm::u8;

// Decodes stabiliser and focus calibration straight out of the module's memory, hands calibration
// records to the host, and works out the scale between lens position and actuator code.
// ModuleInfoGetGB starts the decoding and fills Ois() and Aps(), the shared records that later
// methods read. ExtBaseCalDataSet keeps the host's record in pBaseCalData_[0] and then calls
// DacFromPFL, which combines it with Aps() and the parser's distortion data into pflToDac_. The
// row tables are applied one after another, so a field in a later table replaces what an earlier
// one wrote.
constexpr Row all_modules[] = {
    {900, u16, APS(oisBiasReg)},
    {1248, u8, APS(apsCalibrationOption)},
    {1250, u16be, APS(PFL_raw)},
    {1256, qs(8, 8), APS(PFL_Temp_Delta)},
    {1404, qs(4, 20), APS(vcmSensitivity)},
    {1404, qs(4, 20), APS(vcmSensitivityHighPrecision)},
    {1760, as(15, 16), APS(AFCalZPos)},
    {1784, s16be, APS(aps_E_ADC_PFL)},
    {1808, as(15, 16), APS(PFL_zEstimate)},
    {1834, s16be, APS(aps_W_ADC_PFL)},
};
constexpr Row projects_23_and_24[] = {
    {914, u16be, APS(oisBiasReg)},
    {1230, u16be, APS(apsCurrentBiasReg)},
    {1234, u16be, APS(afeOffsetReg)},
    {1236, u16be, APS(afeGainReg)},
};
// Offset 1256 means something else here than in all_modules: it holds the EFL delta, and the PFL
// delta sits at 1252. This table therefore has to be decoded after the general one.
constexpr Row project_25[] = {
    {1216, u16be, APS(apsCurrentBiasReg).run(2)},
    {1222, u16be, APS(afeGainReg)},
    {1252, qs(8, 8), APS(PFL_Temp_Delta)},
    {1256, qs(8, 8), APS(EFL_Temp_Delta)},
};
constexpr Row project_26[] = {
    {1216, u8, APS(apsCurrentBiasReg)},
    {1218, u16, APS(afeOffsetReg).run(3)},
};

/// A straight line through four points.
struct Line {
    double slope = 0, offset = 0;
    bool exists = false;

    // Least squares from running sums. With x = 0, 1, 2, 3 and y = 1, 3, 5, 7 the slope is (34 -
    // 24) / (14 - 9) = 2 and the offset 4 - 1.5 * 2 = 1.
    Line(const std::array<double, 4>& xs, const std::array<double, 4>& ys) {
        double x = 0, y = 0, xx = 0, xy = 0;
        for (std::size_t i = 0; i < xs.size(); ++i) {
            x += xs[i];
            y += ys[i];
            xx += xs[i] * xs[i];
            xy += xs[i] * ys[i];
        }
        // Four equal xs would make the divisor zero. The exact comparison works because DacFromPFL
        // passes whole numbers from 0 to 255, whose sums a double holds without rounding.
        exists = xx != x * x / 4;
        if (!exists) return;
        slope = (xy - y * x / 4) / (xx - x * x / 4);
        offset = y / 4 - x / 4 * slope;
    }
    // Signed, and 0 on the line: with slope 2 and offset 1, the point (3, 9) lies 9 - 6 - 1 = 2
    // above it.
    double above(double x, double y) const { return y - slope * x - offset; }
};

} // namespace
} // namespace imx343

// --- the older layout ----------------------------------------------------------------------------

void CImageSensorIMX343::ModuleInfoGetGB() {
    Ois().flags |= OIS_CAL_NEW_CALCULATION;
    // A flag in byte 880 moves the factor from 902 to 999. It is stored in 256ths, so 384 gives
    // 1.5.
    Ois().calFudgeFactor = Nvm().be16(Nvm().bit(880, 2) ? 999 : 902) / 256.0f;
    OisCalDataLoadFromNVM();
    ApsCalDataLoadFromNVM();
}

void CImageSensorIMX343::OisCalDataLoadFromNVM() {
    const imx::Nvm nvm = Nvm();
    imx::OisRules rules = {{nvm.s16(920), nvm.s16(922)}, NvmRevision()};
    // Flagged modules of this project have their own centre, stored in steps of four: 100 stands
    // for 400.
    if (IsProjectGA() && nvm.bit(880, 1)) rules.centre = {4 * nvm.s16(881), 4 * nvm.s16(883)};
    imx::decode_ois(nvm, rules, Ois());
    // The ID is the top three bits of the byte, so 0xA3 gives 5.
    Ois().focusActuatorID = nvm[newLayout_ ? 53 : 9] >> 5;
}

void CImageSensorIMX343::ApsCalDataLoadFromNVM() {
    using enum imx::ApsRules::Kind;
    const imx::Nvm nvm = Nvm();
    sApsCalData& aps = Aps();
    // Modules that call themselves 14 become 25 here, so they take the wide branch and are
    // reported as 25 in CameraProject.
    const int project = IsProjectGA() ? 25 : nvm[1];
    const auto kind = project == 25 ? wide : project == 26 ? tele : other;
    imx::decode_aps(nvm, {kind, NvmRevision(), 0, 1422}, aps);
    nvm::decode(imx343::all_modules, nvm, aps);
    aps.CameraProject = static_cast<std::uint8_t>(project);
    aps.ProjectVersion = nvm[2];
    aps.CameraBuild = nvm[4];
    aps.coilInitialRes_Delta = 0;
    aps.PFL_chart_distance = imx::chart_distance(nvm.s16(1322));

    if (kind != other) {
        const float nominal = kind == wide ? imx::wide_focal_length : imx::tele_focal_length;
        aps.aps_EFL = aps.EFL = imx::focal_length(nvm, 1448, nominal);
        // The same word that all_modules stores raw is read here in 256ths: 0x1980 gives 25.5.
        aps.aps_EFL_Model_T = aps.aps_PFL_temp = nvm.be16(1784) / 256.0f;
    }
    // This is a starting value. For project 25 the table below replaces it with the module's own
    // delta.
    aps.EFL_Temp_Delta = aps.aps_EFL_Model_T;
    const bool first = project == 23 || project == 24; // both with signed codes
    if (first) nvm::decode(imx343::projects_23_and_24, nvm, aps);
    if (kind == tele) nvm::decode(imx343::project_26, nvm, aps);
    if (kind == wide) {
        nvm::decode(imx343::project_25, nvm, aps);
        // A zero at 1252 counts as not programmed, and the EFL delta stands in for it.
        if (aps.PFL_Temp_Delta == 0) aps.PFL_Temp_Delta = aps.EFL_Temp_Delta;
        aps.unnamed236[1] =
            static_cast<float>(imx::focal_length(nvm, 1658, imx::wide_focal_length));
        // Doubling and narrowing drop the top bit and make the next one the sign. A stored 0x4000
        // becomes -32768, so an EFL of 262144 gives 229376 / 65536 = 3.5.
        aps.SingleModulePFL = (aps.EFL + static_cast<std::int16_t>(2 * nvm.be16(1316))) / 65536.0f;
    }
    // Projects 23 and 24 have the kind `other` everywhere above, but their focus peaks follow the
    // wide rule.
    imx::set_focus_peaks(first ? wide : kind, nvm.be16(58), nvm.be16(60), aps);
    if (project == 24) aps.macroLimitDistance = 400;
}

// --- handing it out ------------------------------------------------------------------------------

int CImageSensorIMX343::ApsCalDataGet(sApsCalData* data) {
    const int result = CImageSensorSifr::ApsCalDataGet(data);
    if (result != 0) CLogger::Print("ApsCalDataGet() failed %s !!!!\n", NameGet());
    return result;
}

// The parser's own result is passed on unchanged; 1 also means that there is no buffer or no
// parser.
int CImageSensorIMX343::DistCalDataGet(sDistortionCalData* data) {
    return data != nullptr && Parser() != nullptr
               ? static_cast<int>(Parser()->GetDistortionCalData(data))
               : 1;
}

// Here the parser's non-zero answer means success and is turned into 0.
int CImageSensorIMX343::ExtBaseCalDataGet(sExtBaseCalData* data) {
    return data != nullptr && Parser() != nullptr && Parser()->GetExtBaseCalData(data) != 0 ? 0 : 1;
}

/// What the host's record has goes into the focus calibration, and what it lacks comes from there.
int CImageSensorIMX343::ExtBaseCalDataSet(sExtBaseCalData* data) {
    if (data == nullptr) return 1;
    // DacFromPFL reads this copy, so it has to be in place before the call below.
    pBaseCalData_[0] = *data;
    sExtSinglePair& pair = data->single;
    sApsCalData& aps = Aps();
    // Zero marks a value that the host lacks, in which case the caller's record is filled in from
    // Aps().
    if (pair.wideTempCorrectedTemp != 0)
        aps.EFL_Temp_Delta = aps.aps_EFL_Model_T = static_cast<float>(pair.wideTempCorrectedTemp);
    else
        pair.wideTempCorrectedTemp = aps.aps_EFL_Model_T;
    // The two records differ in scale by 1000: 0.002 here is 2 in the focus calibration.
    if (pair.wideDEFLdt != 0)
        aps.EFL_Model_Temp_COE = static_cast<float>(pair.wideDEFLdt * 1000);
    else
        pair.wideDEFLdt = aps.EFL_Model_Temp_COE / 1000.0;
    const double charts[] = {pair.disChart400, pair.disChart700, pair.disChart1000,
                             pair.disChart2000};
    // The measured distances are taken over only as a full set; a single zero among the four
    // leaves them alone.
    if (std::ranges::count(charts, 0.0) == 0) nvm::aps::set_measured_distances(pair, aps);
    DacFromPFL();
    return 0;
}

/// The lens equation gives the lens's position for each chart, from its focal length at the
/// temperature of the measurement. A line through them is the actuator's scale.
int CImageSensorIMX343::DacFromPFL() {
    CNVMParserBase* const parser = Parser();
    if (parser == nullptr) return 1;
    const nvm::Module module = parser->Module();
    // `wide` picks the half of the host's record to use. `centred` marks the projects whose codes
    // are stored relative to 1024, which include the wide ones.
    const bool wide = module.is_of({23, 25, 35, 44}), centred = wide || module.is_of({24, 36});
    std::uint16_t infinity = 0, macro = 0;
    parser->GetAFLimits(&infinity, &macro);
    const HeapArray<sDistortionCalData> distortion(1, "pDistCalData");
    DistCalDataGet(distortion.get());

    const auto position = [&](int code) -> double {
        // The travel from infinity to macro is mapped to 0 to 255. With limits 400 and 911 the
        // range is 512, and code 656 lands on 128. The added 1 keeps the macro end at 255, where
        // 256 would be masked to 0.
        const int range = macro + 1 - infinity;
        return range != 0 ? (code - infinity) * 256 / range & 0xFF : 0;
    };
    const sExtSinglePair& pair = pBaseCalData_[0].single;
    // The focal length is first moved from the reference temperature to the measured one. With a
    // focal length of 4 and a chart at 400 the image lies at 1 / (0.25 - 0.0025), about 4.04.
    const auto image_distance = [&](double temperature, double chart) {
        const double focalLength =
            (temperature - pair.refTemp) * (wide ? pair.wideDEFLdt : pair.teleDEFLdt) +
            (wide ? pair.wideTempCorrectedEFL : pair.teleTempCorrectedEFL);
        return 1 / (1 / focalLength - 1 / chart);
    };
    std::array<double, 4> xs, ys;
    for (std::size_t i = 0; const int chart : {0, 1, 2, 4}) {
        constexpr int sharpest = 2;
        const sDistortionChartC3& measured = distortion[0].c3.charts[chart];
        // In centred projects a stored -200 becomes code 824.
        const int code =
            arch::saturate<std::int16_t>(measured.focus_dac[sharpest]) + (centred ? 1024 : 0);
        xs[i] = position(static_cast<std::int16_t>(code));
        ys[i++] =
            image_distance(measured.focus_sensor_temp[sharpest], distortionChartDistances[chart]);
    }

    const imx343::Line line(xs, ys);
    pflToDac_ = {};
    // Equal positions, as when the range is zero, leave the scale cleared, and this still counts
    // as success.
    if (!line.exists) return 0;
    const sApsCalData& aps = Aps();
    // The two calibrated focus peaks were not part of the fit, so their distances from the line
    // show how far each end departs from it.
    const double far = line.above(position(aps.infdPeak),
                                  image_distance(aps.AFCalTempInfInt, aps.AFCalDistanceInf));
    const double near = line.above(position(aps.mcupPeak),
                                   image_distance(aps.AFCalTempMacroInt, aps.AFCalDistanceMacro));
    // Slope and offset are scaled by 1000. The factor 500 gives half the difference between the
    // ends on the same scale: 0.006 and 0.002 give 2.
    pflToDac_ = {static_cast<float>(line.slope * 1000), static_cast<float>((near - far) * 500),
                 static_cast<float>(line.offset * 1000)};
    return 0;
}

void CImageSensorIMX343::FocusCalibrationDump() {
    const char* const label = ProjectLabel(GetProjectID());
    const sApsCalData& aps = Aps();
    const PellumPrinter print = Outputter();
    PrintFocusCodes(label, moduleInfo_->VCMInfUp, moduleInfo_->VCMMacroDown);
    PrintFocusPeaks(label, aps.infdPeak, aps.mcupPeak);
    print("%s APS_sensor_infinity_temp:                                 %8.8f\n", label,
          aps.AFCalTempInf);
    print("%s APS_sensor_macro_temp:                                    %8.8f\n", label,
          aps.AFCalTempMacro);
    print("%s APS_infinity_ChartDistance:                               %8.8f\n", label,
          aps.AFCalDistanceInf);
    print("%s APS_macro_ChartDistance:                                  %8.8f\n", label,
          aps.AFCalDistanceMacro);
    print("%s vcm sag                                                   %8.8f\n", label,
          aps.VCMSag_um);
    print("\n");
}
