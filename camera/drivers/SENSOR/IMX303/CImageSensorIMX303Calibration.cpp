// The calibration of stabiliser and focus. Its places have moved with the modules' builds.

#include "camera/drivers/NVMParser/layout/fields.h"
#include "camera/drivers/SENSOR/IMX303/CImageSensorIMX303.h"
#include "camera/drivers/SENSOR/IMX303/IMX303Optics.h"
#include "camera/drivers/SENSOR/family/legacy_calibration.h"

namespace imx303 {
namespace {

using nvm::as, nvm::qs, nvm::Row, nvm::u16, nvm::u16be, nvm::u8;

constexpr Row two_sensor_rows[] = {
    {1202, u16, APS(afeOffsetReg)},
    {1224, u16be, APS(unnamed200).slice(2, 2)},
    {1230, u16be, APS(AFCalTempInfInt)},
    {1236, u16be, APS(unnamed200).first(2)},
    {1242, u16be, APS(AFCalTempMacroInt)},
    {1248, u16be, APS(APS_West.C).first(4)},
    {1256, u16be, APS(APS_East.C).first(4)},
    {1270, u16be, APS(unnamed264).first(3), 8},
    {1312, u16be, APS(APS_West.alpha)},
    {1314, u16be, APS(APS_West.beta)},
    {1320, u16be, APS(APS_West.A).first(3)},
    {1328, u16be, APS(APS_West.rho)},
    {1330, u16be, APS(APS_East.alpha)},
    {1332, u16be, APS(APS_East.beta)},
    {1338, u16be, APS(APS_East.A).first(3)},
    {1346, u16be, APS(APS_East.rho)},
    {1394, u16be, APS(unnamed264).slice(3, 2), 4},
    {1396, u16be, APS(unnamed264).slice(6, 2), 4},
    {1406, u8, APS(unnamed264[5])},
    {1408, u8, APS(unnamed264[8])},
    {1418, qs(1, 7), APS(w_Bz_emCoupling_p).run(4)},
    {1424, u16be, APS(W_ois_inter_c)},
    {1436, u16be, APS(E_ois_inter_c)},
    {1448, u16be, APS(W_B1_emCoupling).run(2)},
    {1452, u16be, APS(E_B1_emCoupling).run(2)},
    {1472, u16be, APS(W_ois_inter_macro_c)},
    {1484, u16be, APS(E_ois_inter_macro_c)},
    {1832, as(15, 16), APS(AFCalZPos), 20},
    {2202, qs(8, 8), APS(coilInitialRes_Delta)},
};
constexpr Row ge_rows[] = {{1200, u16, APS(apsCurrentBiasReg)}, {1206, u16be, APS(afeGainReg)}};
constexpr Row gf_rows[] = {{1200, u8, APS(apsCurrentBiasReg)},
                           {1204, u16, APS(afeOffsetRegC).run(2)},
                           {2178, u16be, APS(PFL_raw)},
                           {2184, qs(8, 8), APS(PFL_Temp_Delta)}};
constexpr Row single_ge_rows[] = {{1224, u16be, APS(aps_W_ADC_PFL).run(2)},
                                  {2178, u16be, APS(PFL_raw)},
                                  {2180, qs(8, 8), APS(PFL_Temp_Delta)},
                                  {2184, qs(8, 8), APS(EFL_Temp_Delta)}};

void decode_sensors(imx::Nvm nvm, sApsCalData& aps) {
    aps.APS_West = aps.APS_East = {};
    nvm::decode(two_sensor_rows, nvm, aps);
    // A value that was measured again replaces the first.
    const auto latest = [nvm](std::size_t again, std::size_t first) {
        return nvm.s16(nvm.be16(again) != 0 ? again : first);
    };
    aps.APS_West.ApsInitialTemp = aps.APS_East.ApsInitialTemp = aps.coil_init_temp =
        latest(1266, 1230);
    aps.coil_res = latest(1264, 1228);
    aps.unnamed252[0] = static_cast<std::int16_t>(nvm[1446] * 0x101);
    aps.unnamed252[1] = static_cast<std::int16_t>(nvm[1445] * 0x101);
    aps.apsCalibrationOption = nvm[nvm[2176] != 0 ? 2176 : 1223];
}

void decode_sensitivity(const Module& module, sApsCalData& aps) {
    const auto stored = static_cast<float>(aps.microsToB);
    const bool build_30 = module.build == 0x30 && module.project == GE;
    aps.vcmSensitivity = module.from(0x40) && module.project == GF ? stored * 2 / 256 + 2
                         : module.from(0x40) || build_30           ? stored / 100 + 2
                                                                   : stored / 100 + 1.6f;
    if (module.build >= 0x40) return;
    aps.PFL_zEstimate = nvm::single(as(15, 16), module.nvm, 1872);
    aps.vcmSensitivityHighPrecision = nvm::single(nvm::u24be, module.nvm, 1469) / (1 << 20);
    if (!build_30 || !module.is_single()) aps.vcmSensitivity = aps.vcmSensitivityHighPrecision;
}

void decode_focal_length(const Module& module, sApsCalData& aps) {
    constexpr std::int32_t four_mm = 0x40000;
    const imx::Nvm nvm = module.nvm;
    if (module.is_single()) {
        const auto length = [nvm](std::size_t at) { return nvm[at] * 16384 + nvm[at + 1] * 256; };
        const auto with_offset = [&](std::size_t at) {
            return (length(at) + static_cast<std::int16_t>(2 * nvm.be16(at - 2))) / 65536.0f;
        };
        aps.aps_EFL = length(1352) != 0 ? length(1352) : four_mm;
        aps.unnamed236[0] = with_offset(1352);
        aps.EFL = length(2246);
        aps.SingleModulePFL = with_offset(2246);
        aps.ApsAuxFloat = imx::chart_distance(nvm.s16(1356));
        aps.PFL_chart_distance = imx::chart_distance(nvm.s16(2250));
        return;
    }
    const bool tele = module.project == GF;
    if (!tele && (module.project != GE || module.version != 13)) return;
    if (module.build >= 0x50) {
        const int difference = nvm.be16(1843) & 0x7FFE;
        aps.aps_EFL = (tele ? 432537 : four_mm) + (nvm.bit(1843, 7) ? difference : -difference);
        return;
    }
    aps.aps_EFL = aps.EFL = imx::focal_length(nvm, 1512, module.focal_length());
    aps.unnamed236[1] = static_cast<float>(imx::focal_length(nvm, 1722, module.focal_length()));
}

/// At which the focal length was measured, and what the position sensors read then.
void decode_conditions(const Module& module, sApsCalData& aps) {
    const imx::Nvm nvm = module.nvm;
    const auto fixed = [nvm](std::size_t at) { return nvm.be16(at) / 256.0; };
    const bool fourth = module.build >> 4 == 4;
    const double degrees = module.from(0x50)    ? celsius(nvm[1833])
                           : module.is_single() ? fixed(1230)
                           : !fourth            ? fixed(1948)
                           : module.plant == 3  ? celsius(nvm[1948])
                                                : nvm[1948];
    aps.aps_EFL_Model_T = aps.aps_PFL_temp = static_cast<float>(degrees);
    if (module.is_single() && !module.from(0x50) && !fourth) {
        const bool apart =
            nvm[2176] == 253 || (module.plant == 2 && (nvm[5] == 50 || nvm[5] == 53));
        aps.aps_PFL_T = static_cast<float>(fixed(apart ? 1232 : 1230));
    }

    const bool packed = module.build >= 0x50; // 12 bits each
    aps.aps_W_ADC_PFL = packed ? nvm.s16(1814) >> 4 : nvm.s16(1898);
    aps.aps_E_ADC_PFL =
        packed ? static_cast<std::int16_t>(nvm.be16(1815) << 4) >> 4 : nvm.s16(1848);
}

} // namespace
} // namespace imx303

void CImageSensorIMX303::ModuleInfoGetGE() {
    const imx303::Module module(Nvm());
    // Not every module has all of it, and a silent memory was decoded as zeros before.
    Ois() = {};
    Aps() = {};
    pDistCalData_[0] = {};
    if (pBaseCalData_) pBaseCalData_[0] = {};
    Ois().flags = OIS_CAL_NEW_CALCULATION;
    Ois().calFudgeFactor =
        module.from(0x40) ? 1.0f : Nvm().be16(Nvm().bit(986, 2) ? 999 : 902) / 256.0f;
    OisCalDataLoadFromNVM();
    ApsCalDataLoadFromNVM();
    imx303::DistortionCalDataLoadFromNVM(module, pDistCalData_[0]);
    if (pBaseCalData_) imx303::GFExtBaseCalDataLoadFromNVM(module, pBaseCalData_[0]);
}

void CImageSensorIMX303::OisCalDataLoadFromNVM() {
    const imx303::Module module(Nvm());
    const imx::Nvm nvm = Nvm();
    const std::size_t centre =
        module.project == imx303::GE && module.version == 13 && nvm.bit(986, 1) ? 987 : 920;
    const int couplingAtStop = module.build == 0x30 || module.build >= 0x40 ? 818 : 1024;
    imx::decode_ois(nvm, {{nvm.s16(centre), nvm.s16(centre + 2)}, nvm[0], couplingAtStop}, Ois());
    if (module.from(0x40)) Ois().controllerVersion = 2;
    Ois().focusActuatorID = nvm[9];
}

void CImageSensorIMX303::ApsCalDataLoadFromNVM() {
    using enum imx::ApsRules::Kind;
    const imx303::Module module(Nvm());
    const imx::Nvm nvm = Nvm();
    sApsCalData& aps = Aps();
    const auto kind = module.project == imx303::GE   ? wide
                      : module.project == imx303::GF ? tele
                                                     : other;
    imx::decode_aps(nvm, {kind, nvm[0], 928, 2350}, aps);
    imx::set_focus_peaks(kind, nvm.be16(LegacyFocusLimitsAt() - 6),
                         nvm.be16(LegacyFocusLimitsAt() - 4), aps);
    imx303::decode_sensors(nvm, aps);
    imx303::decode_sensitivity(module, aps);
    imx303::decode_focal_length(module, aps);
    imx303::decode_conditions(module, aps);
    aps.ProjectVersion = module.version;
    aps.CameraBuild = module.build;
    aps.oisBiasReg = module.from(0x50) ? 6939 : nvm.le16(900);

    aps.PFL_raw = 0;
    aps.EFL_Temp_Delta = aps.aps_EFL_Model_T;
    aps.PFL_Temp_Delta = 0;
    if (kind == wide) nvm::decode(imx303::ge_rows, nvm, aps);
    if (kind == tele) nvm::decode(imx303::gf_rows, nvm, aps);
    if (module.is_single()) {
        nvm::decode(imx303::single_ge_rows, nvm, aps);
        if (aps.PFL_Temp_Delta == 0) aps.PFL_Temp_Delta = aps.EFL_Temp_Delta;
    }
}

int CImageSensorIMX303::ApsCalDataGet(sApsCalData* data) {
    return CImageSensorLinked::ApsCalDataGet(data) | NvmIsUnreliable();
}

int CImageSensorIMX303::DistCalDataGet(sDistortionCalData* data) {
    return CopyOut(pDistCalData_, data) | NvmIsUnreliable();
}

int CImageSensorIMX303::DbgLevelSet(int level) {
    const imx303::Module module(Nvm());
    if (level == 100)
        imx303::ShowDistortionData(Outputter(), module, pDistCalData_[0]);
    else if (level == 101 && pBaseCalData_)
        imx303::ShowExtBaseData(Outputter(), pBaseCalData_[0]);
    else if (level != 101)
        CImageSensorLinked::DbgLevelSet(level);
    return debugLevel_;
}
