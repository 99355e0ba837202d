/*
 * Probes for the sensor, builds its driver and loads its modes, while streaming and the sending of
 * lists are inherited. A matching chip number is enough for a driver; the IMX353's number is taken
 * too, but then a revision field in the module's memory decides. InitSettingsSet resets the sensor
 * and sends the common list, the mode's list and the fab's late patch in that order, then the
 * input clock, link timing and supply. Mode and register tables both follow pixFreqConfig_, where
 * 1 picks the second entry and anything else the 198 one, so the two stay in step.
 */
#include "camera/drivers/SENSOR/IMX356/CImageSensorIMX356.h"

#include "camera/common/SysUtil.h"
#include "camera/drivers/SENSOR/IMX356/IMX356RegSetting.h"

using namespace imx::linked;

CImageSensor* CImageSensorIMX356::IsAttached(CSMBusController* bus, const char* name,
                                             CObject* parent, const sSensorModuleDeviceData* module,
                                             std::uint8_t, unsigned long) {
    if (!imx::may_be(module, chip.id)) return nullptr;
    const std::uint16_t id = imx::chip_id(bus, chip.address);
    if ((id != chip.id && id != CImageSensorIMX353::chip.id) ||
        !NVMDataAccessible(chip.address, bus))
        return nullptr;
    // Created before the last check because the project byte is read through the driver itself. A
    // refusal further down must therefore delete it.
    auto* const sensor = imx::create<CImageSensorIMX356>(name, parent, bus, module);
    if (id == chip.id) return sensor;

    unsigned char project = 0;
    sensor->NVMReadByteFromSensor(52, &project);
    // Bits 2 to 4 hold the revision: 0x0C gives 3 and 0x10 gives 4, which pass, while 0x14 gives 5
    // and is refused. If the read leaves project at 0, the revision is 0 and the module is refused
    // as well.
    const unsigned revision = project >> 2 & 7;
    CLogger::Print("IMX356: CAMPROJ : 0x%x sensor rev 0x%x\n", project, revision);
    if (revision == 3 || revision == 4) return sensor;
    delete sensor;
    return nullptr;
}

CImageSensorIMX356::CImageSensorIMX356(const char* name, CObject* parent, CSMBusController* bus,
                                       const sSensorModuleDeviceData* module)
    : CImageSensorIMX353(name, parent, bus, module, &chip) {
    newLayout_ = true;
    configTot_ = imx356::SENSORIMX356_MAX;
}

void CImageSensorIMX356::ModuleInfoGet() {
    ModuleLoad();
    CLogger::Print("356: IMX%x %s sensorFabID: 0x%x  Line: %d\n", chip.id, "ModuleInfoGet", FabId(),
                   936);
    ParsersCreate(true, false);
    ModuleDecode();
    LoadDefectTable(0, 36, 8, 12);
    ProcessSet(5);
}

// --- modes ---------------------------------------------------------------------------------------

const imx::ModeTable& CImageSensorIMX356::ModesAt(unsigned long index) const {
    return imx356::modes[index == 1];
}

const imx343::Tables& CImageSensorIMX356::TablesGet() const {
    return imx356::GCPN[pixFreqConfig_ == 1];
}

std::uint16_t CImageSensorIMX356::ConfigurationCode() const {
    // Layout 2 keeps the code at byte 50, high byte first; other layouts are left to the IMX353.
    return Nvm()[2] == 2 ? Nvm().be16(50) : CImageSensorIMX353::ConfigurationCode();
}

unsigned int CImageSensorIMX356::FineIntegrationGet(unsigned int config) const {
    return config < std::size(imx356::fine_integration) ? imx356::fine_integration[config] : 0;
}

void CImageSensorIMX356::ExposureLimitsSet(unsigned long number) {
    const bool binned = imx::is_binned(*ConfigGet(number));
    // Binned modes get margin 20 and step 4, mode 7 gets 32 and 4, and the rest 14 and 2. Binning
    // is tested first, so it wins over the mode number.
    integrationMargin_ = binned ? 20 : number == 7 ? 32 : 14;
    coarseStep_ = binned || number == 7 ? 4 : 2;
}

int CImageSensorIMX356::InitSettingsSet(unsigned int number) {
    using imx356::SENSORIMX356_MAX;
    Reset();
    PELLUM_CHECK(ASSERT, number < SENSORIMX356_MAX);
    const imx343::Tables& tables = TablesGet();
    Send(CommonList(tables.sets));
    Send(ModeList(tables.sets, number));
    // A fab whose entry is null, such as 1, gets the error line and no late patch, but the clock,
    // link and supply are still set.
    if (const char* const variant = imx356::variants[FabId()]) {
        CLogger::Print("%s ", variant);
        PrintConfigVersion(tables.title, ConfigurationCode(), tables.version, number);
        Send(imx343::late_patch(tables.patchCount));
    } else {
        CLogger::Print("%s ERROR: %sUnknown Sensor FAB ID: 0x%x \n", NameGet(),
                       pixFreqConfig_ == 1 ? "" : "198 ", FabId());
    }
    InputClockFreqSet();
    LinkTimingSend(0x02);
    SupplySet(number);
    return InitSettingsFinish();
}

void CImageSensorIMX356::InputClockFreqSet() {
    CLogger::Print("%s IMX356: running at 12mHz\n", "InputClockFreqSet");
    // 12 << 8 is 0x0C00: the megahertz stand in the upper byte of the word.
    Send({imx::word(0x0124, 12 << 8), {0x0304, 1}});
}

void CImageSensorIMX356::ModeLoaded() {
    ReadOutSizeSet(false, 0, 0, 0, 0, false);
    CImageSensorIMX353::ModeLoaded();
}

/// The thermometer needs the link's clock. A camera that waits for its master has its link up
/// already.
float CImageSensorIMX356::SensorTemperatureReadGet() {
    // Must be read before the lanes are switched on below, or a link that was down would look as
    // if it had been up and would stay on.
    const bool rests = !isStreaming_ && Read(lanes_enable) == 0;
    if (!isStreaming_) {
        Send({lanes_enable(1), temperature_start(1)});
        ISP_delay(0, 2);
    }
    // A failed read keeps the last temperature, which is then returned.
    if (const auto reading = TryRead(temperature)) temperature_ = Celsius(*reading, -10);
    if (rests) Send({lanes_enable(0)});
    // While streaming this is the only start, so a call then returns what an earlier one set
    // going.
    Send({temperature_start(1)});
    return temperature_;
}
