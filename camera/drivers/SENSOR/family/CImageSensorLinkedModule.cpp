// What these sensors' modules have in common.

#include "camera/drivers/SENSOR/family/CImageSensorLinked.h"
#include "pellum/link/CEnvironment.h"

#include <algorithm>

// A read that fails keeps the value from before, so a bus error doesn't wipe out a known revision.
// The two parts share one word: a revision byte of 0x12 and a stepping byte of 0x35 give 0x1205.
void CImageSensorLinked::RevisionRead() {
    esRevision_ = TryRead(imx::es_revision).value_or(esRevision_) & 0x0F;
    revisionByte_ = static_cast<std::uint8_t>(TryRead(imx::revision_byte).value_or(revisionByte_));
    moduleInfo_->SensorRevision = static_cast<std::uint16_t>(revisionByte_ << 8 | esRevision_);
}

// Bit 0 speaks for the first chip, bit 1 for any other; an argument of 2 therefore affects only
// the relatives. `relative` serves the log alone.
bool CImageSensorLinked::EccIsOff(std::uint16_t firstOfKind, std::uint16_t relative) const {
    std::uint32_t camFWArg0 = 0;
    CEnvironment::instance->BootArg(0, &camFWArg0);
    const bool isFirst = chip_.id == firstOfKind;
    if ((camFWArg0 & (isFirst ? 1 : 2)) == 0) return false;
    CLogger::Print("ECC_OFF camFWArg0 (%x): 0x%x\n", isFirst ? firstOfKind : relative, camFWArg0);
    return true;
}

// Declares the IDs valid without looking at them. Filling in the actuator, lens and filter IDs is
// left to the caller, as LegacyModuleInfoRead does.
void CImageSensorLinked::FixedModuleInfoSet(std::uint16_t focusId) {
    sCImageSensorModuleInfo& info = *moduleInfo_;
    info.FocusId = focusId;
    info.ActuatorIdValid = info.LensIdValid = info.IRCFIdValid = info.FocusIdValid = 1;
    info.LEDIdValid = info.LEDId = info.ModuleInfoReserved = info.ColorCalMode = 1;
    info.VCMReserved = 0;
}

void CImageSensorLinked::LegacyModuleInfoRead(std::uint16_t focusId) {
    const imx::Nvm nvm = Nvm();
    sCImageSensorModuleInfo& info = *moduleInfo_;
    info.IntegratorId = nvm[3] >> 3;
    info.ActuatorId = nvm[9] >> 5;
    info.LensId = nvm[10] >> 5;
    info.IRCFId = nvm[6];
    FixedModuleInfoSet(focusId);
    info.DriverId = nvm[11];
    info.IntegratorByte = nvm[3];
    std::copy_n(nvmData_ + serialNumberAt, sizeof(info.SerialBytes), info.SerialBytes);

    // A module that was calibrated again has a second block.
    const std::size_t colors = nvm.bit(80, 0) ? 81 : 71;
    // Keeps the low 12 bits of a big-endian pair and shifts them by 3: 0x1200 becomes 0x200, then
    // 0x1000. The largest result, 0x7FF8, still fits. The four pairs take up bytes 71 to 78, or 81
    // to 88.
    const auto ratio = [&](int i) -> std::uint16_t {
        return (nvm.be16(colors + 2 * i) & 0xFFF) << 3;
    };
    info.ColorCal[1] = {ratio(0), ratio(1), ratio(2), ratio(3)};

    // The serial number comes first, since the build date is derived from it.
    getSensorSerialNumString();
    BuildDateFromSerialNumber();
}

// The factor goes into the record before the reload, so that the driver's loader finds the new one
// there.
int CImageSensorLinked::OisCalFudgeFactorSet(float factor) {
    Ois().calFudgeFactor = factor;
    OisCalDataLoadFromNVM();
    return 0;
}

// Never null, so the result can go straight into a format string.
const char* CImageSensorLinked::ProjectLabel(int project) {
    return project == 23 || project == 25 ? "Wide" : project == 24 || project == 26 ? "Tele" : "?";
}

// The values are printed as they come; nothing here holds them to the 11 bits that the text names.
void CImageSensorLinked::PrintFocusCodes(const char* label, int infinity, int macro) const {
    Outputter()("%s AF Infinity Down plus Offset (INFD+) 11 bit unsigned DAC: %8d\n", label,
                infinity);
    Outputter()("%s AF Macro Up plus Offset (MCUP+) 11 bit unsigned DAC:      %8d\n", label, macro);
}

void CImageSensorLinked::PrintFocusPeaks(const char* label, int infinity, int macro) const {
    Outputter()("%s AF Infinity Down peak (pINFD) 11 bit unsigned DAC:        %8d\n", label,
                infinity);
    Outputter()("%s AF Macro Up peak (pMCUP) 11 bit unsigned DAC:             %8d\n", label, macro);
}
