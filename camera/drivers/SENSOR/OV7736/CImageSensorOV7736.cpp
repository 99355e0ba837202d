/*
 * Recognises the OV7736 and runs it through the OV7739's driver, with its own mode table, register
 * list, start of streaming and choice of colour calibration. IsAttached decides before an object
 * exists; the constructor then replaces values that the base's constructor has set, so the order
 * of the two matters. Leaving standby reaches this StreamingStart through the base's virtual call.
 */
#include "camera/drivers/SENSOR/OV7736/CImageSensorOV7736.h"

#include "camera/system/traits/board_traits.h"

namespace ov {
namespace {

constexpr sSensorModeConfig OV7736_Configs[] = {
    mode(0x7736, 656, 488, {0x1DF5, 0x0200, 806, 531, 12'825'000}, 0)};
constexpr imx::Readout OV7736_Readout_Position[] = {{0, 655, 0, 487}};
constexpr imx::ModeTable ov7736_modes = IMX_MODE_TABLE(OV7736_Configs, OV7736_Readout_Position);

constexpr imx::Field variant{0x501F};

} // namespace
} // namespace ov

CImageSensor* CImageSensorOV7736::IsAttached(CSMBusController* bus, const char* name,
                                             CObject* parent, const sSensorModuleDeviceData* module,
                                             std::uint8_t, unsigned long) {
    if (!imx::may_be(module, chip.id)) return nullptr;
    const std::uint16_t id = imx::chip_id(bus, chip.address, ov::model);
    if (id != chip.id) {
        // A chip with the OV7739's identity counts if its variant reads 1, which is asked after a
        // restart. CImageSensorOV7739::IsAttached can accept the same chip without reading the
        // variant, so this class has to be tried first.
        if (id != CImageSensorOV7739::chip.id) return nullptr;
        imx::run_script(bus, chip.address, restart);
        if (imx::chip_id(bus, chip.address, ov::variant) != 1) return nullptr;
    }
    return imx::create<CImageSensorOV7736>(name, parent, bus, module);
}

CImageSensorOV7736::CImageSensorOV7736(const char* name, CObject* parent, CSMBusController* bus,
                                       const sSensorModuleDeviceData* module)
    : CImageSensorOV7739(name, parent, bus, module, &chip) {
    configTot_ = std::size(ov::OV7736_Configs);
    gainUpdate_ = I2C_UPDATE_UNTIMED;
    // The base's constructor runs only its own ModuleInfoGet, so the part added here is repeated.
    ColoursRead();
}

const imx::ModeTable& CImageSensorOV7736::Modes() const { return ov::ov7736_modes; }

void CImageSensorOV7736::ModuleInfoGet() {
    CImageSensorOV7739::ModuleInfoGet();
    // This comes after the base's, which sets the colours too and would overwrite these.
    ColoursRead();
}

/// Later modules have been measured again.
void CImageSensorOV7736::ColoursRead() {
    const std::size_t flag = camera::board_traits().ov7736_has_other_clock ? 10 : 13;
    // With the flag clear, the colours that the base chose stay.
    if (Nvm().bit(flag, 7)) ColoursSet(14);
}

int CImageSensorOV7736::InitSettingsSet(unsigned int number) {
    Send(restart);
    if (number != 0) return 0;
    const unsigned divider = camera::board_traits().ov7736_has_other_clock ? 0x02 : 0x12;
    const imx::RegisterList list = ov::list_of(
        105, {ov::clocks(0x04), ov::control(ov::sleep), {0x3011, 0x09}, {0x3012, divider}},
        ov::OV7736_Configs[0], {{0x3811, 0x04}, ov::blocks(0x23), ov::control(ov::run)});
    // It takes them one by one only.
    int failure = 0;
    // pairs() is flat, address then value, hence 2 * i. The first failure is kept for the result,
    // but the remaining writes are still sent.
    for (std::size_t i = 0; i < list.count(); ++i) {
        const int result = Send({{list.pairs()[2 * i], list.pairs()[2 * i + 1]}});
        if (failure == 0) failure = result;
    }
    return failure;
}

int CImageSensorOV7736::StreamingStart() {
    // A group of registers is written, closed and launched.
    Send({{0x3212, 0x00}, {0x302D, 0x50}, {0x483B, 0x33}, {0x3212, 0x10}, {0x3212, 0xA0}});
    return OutputsStart();
}
