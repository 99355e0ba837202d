// What a camera's module has in its memories, and the calibration that the host keeps for it.

#include "arch/saturate.h"
#include "camera/common/services/CLensService.h"
#include "camera/controller/commands/forward.h"
#include "camera/devices/CSensorTuningParam.h"
#include "camera/drivers/LPDP/CLPDPFISKE.h"
#include "camera/filters/LensController/CLensController.h"
#include "camera/system/CSystemConfigurator.h"
#include "pellum/board.h"

#include <numeric>

namespace camera {

namespace {

// --- memories ------------------------------------------------------------------------------------

constexpr std::uint32_t first_storage_device = 4, storage_devices = 6;

// Shared by the sensor, device and storage reads; the record can be any type with data, offset and
// length. The length goes in as the room wanted and is passed by address, so the device can put
// back what it delivered.
int memory_read(BaseCall& call, std::uint32_t device, auto& record) {
    // Must come first: the device writes directly into the answer, so the length asked for has to
    // fit there.
    if (!call.Fits(record.data, record.length)) return call.Refuse("the answer has no such room");
    return call.channel.hIC->DeviceNVMGet(call.channel.id, eCICDevice{device}, record.data,
                                          record.offset, &record.length);
}

int sensor_memory_get(BaseCall& call, sCIspCmdChSensorNVMGet& record) {
    return memory_read(call, CIC_DEVICE_SENSOR, record);
}

int sensor_memory_reload(BaseCall& call, const wire::Pair<wire::u32>& it) {
    return call.channel.hIC->DeviceNVMReload(call.channel.id, CIC_DEVICE_SENSOR, it.first,
                                             it.second);
}

int device_memory_get(BaseCall& call, sCIspCmdChDeviceNVMGet& record) {
    // Storage has device numbers 4 to 9, of which this list names just the first; storage_access
    // offers them all. Anything not listed is answered as an unknown command.
    constexpr std::uint32_t readable[] = {CIC_DEVICE_SENSOR, first_storage_device, 10, 11};
    if (std::ranges::count(readable, record.device) != 0)
        return memory_read(call, record.device, record);
    PELLUM_ERROR(call.controller.DbgLevelGet(), "[%s] CMD = %#04x: UNKNOWN COMMAND\n",
                 call.controller.NameGet(), record.header.id);
    return -1;
}

// No channel is passed on, so the answer doesn't depend on which one the host addressed.
int storage_info_get(BaseCall& call, wire::Answer<sCICNVStorageInfo>& answer) {
    return call.channel.hIC->NVStorageInfoGet(&answer.value);
}

/// The storage can't be written: such a command only has its device checked.
int storage_access(BaseCall& call, sCIspCmdChDeviceNVMGet& record) {
    // The host counts storage devices from 0, so 0 to 5 are valid. With the offset below, its
    // device 2 is read as device 6.
    if (record.device >= storage_devices) {
        PELLUM_ERROR(call.controller.DbgLevelGet(), "[%s] Unknown NVStorage device %d.\n",
                     call.controller.NameGet(), record.device);
        return -1;
    }
    // Stands after the device check on purpose: a write to device 2 returns 0 without effect,
    // while a write to device 7 is an error.
    if (record.header.id == CISP_CMD_CH_NVSTORAGE_DATA_SET) return 0;
    return memory_read(call, first_storage_device + record.device, record);
}

// --- what is read out of them --------------------------------------------------------------------

int shading_info_get(BaseCall& call, wire::Answer<sCIspShadingInfo>& answer) {
    // The names are bound by reference, so the three addresses below point into the answer and the
    // device fills it in place.
    auto& [columns, rows, bytes] = answer.value;
    return call.channel.hIC->SensorPerModuleLSCInfoGet(call.channel.id, &columns, &rows, &bytes);
}

// Reads the module's shading grid in two steps: its size first, then the grid itself. The axes are
// optional, and a caller whose record has no room for them passes null.
int shading_read(BaseCall& call, auto& record, float* xs, float* ys) {
    // The info handler is reused with a local answer, which serves just to learn the size.
    wire::Answer<sCIspShadingInfo> info;
    if (const int rc = shading_info_get(call, info); rc != 0) return rc;
    if (!call.Fits(record.grid, info.value.bytes))
        return call.Refuse("the answer has no such room");
    // The record came from the host with whatever it held, so the mark is cleared before the read,
    // and a read that fails early can't leave a stale one.
    record.valid = 0;
    return call.channel.hIC->SensorPerModuleLSCGet(call.channel.id, record.grid, &record.valid, xs,
                                                   ys);
}
int module_shading_get(BaseCall& call, sCIspCmdChSensorPerModuleLSCGet& record) {
    return shading_read(call, record, nullptr, nullptr);
}
int module_shading_grid_get(BaseCall& call, sCIspCmdChSensorPerModuleLSCGridGet& record) {
    return shading_read(call, record, record.xs, record.ys);
}

// Turns floating-point coefficients into 64-bit fixed point with 56 fraction bits: 0.5 becomes 2
// to the power of 55. The format spans from -128 to just under 128, and larger values are held at
// its ends.
int shading_polynomial_get(BaseCall& call, sCIspCmdChLSCPolynomialCoeffGet& record) {
    const sLSCPolynomialCoeff& polynomial =
        *call.controller.Tuning(call.channel.id).LSCPolynomialCoeffGet(record.index);
    for (std::size_t i = 0; i < std::size(polynomial.coefficient); ++i)
        record.coefficient[i] = arch::saturate<std::int64_t>(polynomial.coefficient[i] * 0x1p56);
    return 0;
}

int defects_info_get(BaseCall& call, wire::Entry<sCIspStaticDefectsInfo>& entry) {
    sCImageSensorStaticDefecTableInfo info = {};
    std::uint32_t count = 0;
    // Without a buffer for the defects this call yields just the table's description. The count
    // beside it is required by the call and isn't used.
    const int rc = call.channel.hIC->SensorDefectTableGet(call.channel.id, entry.index, &info,
                                                          &count, nullptr, false);
    // The host needs an address that it can use, so the pointer is translated. A missing table is
    // reported as address 0.
    entry.value = {info.table != nullptr ? pellum::board.address_of(info.table) : 0, info.size,
                   info.count};
    return rc;
}

// Asks for the table's size through the info handler, checks that the answer can hold that many
// entries, and lets the device write into it.
int defects_get(BaseCall& call, sCIspCmdChSensorStaticDPCGet& record) {
    wire::Entry<sCIspStaticDefectsInfo> counted = {.index = record.configuration};
    if (const int rc = defects_info_get(call, counted); rc != 0) return rc;
    if (!call.Fits(record.defects, counted.value.count))
        return call.Refuse("the answer has no such room");
    sCImageSensorStaticDefecTableInfo info = {};
    std::uint32_t count = 0;
    const int rc = call.channel.hIC->SensorDefectTableGet(call.channel.id, record.configuration,
                                                          &info, &count, record.defects, false);
    // The host reads as many as the table has words, of which one may only part the rows.
    if (rc == 0 && count != 0 && count < counted.value.count)
        record.defects[count] = record.defects[count - 1];
    return rc;
}

// Answers with the bytes of the found record from its revision on, without the header. The layout
// of sCIspFixedPattern therefore has to match that part of the record.
int fixed_pattern_get(BaseCall& call, wire::Answer<sCIspFixedPattern>& answer) {
    sCIspCmdChSensorFPDCGet found = {};
    const int rc = call.channel.hIC->SensorFPDCGet(call.channel.id, &found);
    answer.value = load<sCIspFixedPattern>(&found.revision);
    call.controller.Print("[%s] CISP_CMD_CH_SENSOR_FPDC_GET CH = 0x%x rev %u valid %u %s\n",
                          call.controller.NameGet(), answer.header.dest.word(), found.revision,
                          found.valid, verdict(rc));
    return rc;
}

// --- from the host -------------------------------------------------------------------------------

int lens_calibration_set(BaseCall& call, const wire::Value<sLensCalibrationWords>& words) {
    // The lens service takes a whole command record, so the words are put behind an empty header.
    const sCIspCmdChSensorLensCalibrationDataSet record = {{}, words.value};
    return CLensService::instance->SetLensCalibrationInfo(call.channel.id, &record);
}

int lens_calibration_get(BaseCall& call, wire::Answer<sCIspLensCalibration>& answer) {
    // Zeroed, since it is copied to the answer whatever the service returns.
    sCIspCmdChSensorLensCalibrationDataGet record = {};
    const int rc = CLensService::instance->GetLensCalibrationInfo(call.channel.id, &record);
    answer.value = {record.valid, record.data};
    return rc;
}

// One handler for each setter that takes a channel, a block and its size. The filter that owns the
// method is found from the member pointer's type, so it serves both the capture and the lens
// controller.
template <auto set>
int block_pass(BaseCall& call, const wire::List<wire::u8>& block) {
    // Compares the stated count with what was received, so that the setter can rely on its length.
    if (!call.Sent(block.data, block.count)) return call.Refuse("the data aren't all there");
    return (detail::filter_with(set, call).*set)(call.channel.id, block.data, block.count);
}

int projector_key_set(BaseCall& call, std::span<const std::uint8_t> data) {
    // The exact size is needed both for loading the structure and for the checksum, which is taken
    // to be the last byte.
    if (data.size() != sizeof(sSysCfgKeyGavrel)) return call.Refuse("that is no projector's key");
    const auto key = load<sSysCfgKeyGavrel>(data.data());
    // The checksum is the negated sum of the bytes before it, cut to 8 bits, so that the whole key
    // sums to zero modulo 256. If the others sum to 0x1F0, it must be 0x10.
    const auto checksum =
        static_cast<std::uint8_t>(-std::accumulate(data.begin(), data.end() - 1, 0));
    // The expected version is the default that the structure gives itself, so a change of layout
    // should change that default too.
    if (key.checksum != checksum || key.version != sSysCfgKeyGavrel{}.version) {
        PELLUM_ERROR(call.controller.DbgLevelGet(), "SysCfgKey corrupted. %x %x %x\n", key.checksum,
                     checksum, key.version);
        return -1;
    }
    // The key calibrates one current, the third of five; the others are passed as zero.
    std::uint32_t currents[5] = {0, 0, key.current};
    const int rc = call.channel.hIC->ProjectorCalCurrentSet(call.channel.id, currents);
    call.Echo("  SysCfg Gavrel Calibrated Current[2] %u %s\n", key.current, verdict(rc));
    return rc;
}

// Each byte becomes one value of its own: the bytes 0x12 and 0x34 are two values, not one of 16
// bits. That is why up to 255 bytes fill up to 255 words.
int receiver_key_set(BaseCall& call, std::span<const std::uint8_t> data) {
    unsigned int values[255];
    CLPDPFISKE* const link = call.controller.pSysConfigurator->LPDPInstanceGet();
    // The size is checked before the copy because the array is of fixed length.
    if (link == nullptr || data.size() > std::size(values))
        return call.Refuse("no such link, or too many values for it");
    std::ranges::copy(data, values);
    return link->ReceiverTuningSet(values, data.size());
}

// Sorts a calibration key by its type. The projector's current and the receiver's tuning are
// unpacked by helpers above, while most others go to their device as they came.
int key_set(BaseCall& call, const sCIspCmdChSysCfgKeySet& key) {
    CICBase& capture = *call.channel.hIC;
    const std::size_t ch = call.channel.id;
    call.controller.Print("Data Type %x, ch %d, size %d\n", key.type, static_cast<int>(ch),
                          key.size);
    // Done once ahead of the switch, so the cases that pass on data and size needn't repeat it.
    if (!call.Sent(key.data, key.size)) return call.Refuse("the key isn't all there");
    switch (key.type) {
    case key.projector_current:
        return projector_key_set(call, {key.data, key.size});
    case key.alignment:
        return capture.CameraAlignmentCalSet(ch, key.data, key.size);
    case key.position_sensor:
        return call.controller.hLensController->ApsReCalSet(ch, key.data, key.size);
    case key.receiver_tuning:
        return receiver_key_set(call, {key.data, key.size});
    case key.extended_stroke:
        return capture.CameraOisVideoExtendedStroke(ch, load<std::uint32_t>(key.data) != 0);
    case key.projector_serial: {
        // A serial number of no bytes is turned down here, before the device hears of it.
        if (key.size == 0) return -1;
        const int rc = capture.ProjectorSerialNumSet(ch, 0, key.data, key.size);
        call.Echo("  SysCfg Gavrel SN %u %s\n", key.size, verdict(rc));
        return rc;
    }
    case key.flash_colors:
        return capture.LEDPerModuleCalibDataSet(ch, key.data, key.size);
    default:
        PELLUM_ERROR(call.controller.DbgLevelGet(), "[%s]: UNKNOWN SysCfgKey %d\n",
                     call.controller.NameGet(), key.type);
        return -1;
    }
}

// The position sensor's recalibration is wrapped in powered, which names the sensor and focus
// rails it depends on. Both storage data commands share a handler that tells them apart by the
// header.
constexpr HostHandler<BaseCall> module_handlers[] = {
    on<CISP_CMD_CH_SENSOR_NVM_GET, sensor_memory_get>,
    on<CISP_CMD_CH_SENSOR_NVM_RELOAD, sensor_memory_reload>,
    on<CISP_CMD_CH_DEVICE_NVM_GET, device_memory_get>,
    on<CISP_CMD_CH_NVSTORAGE_INFO_GET, storage_info_get>,
    on<CISP_CMD_CH_NVSTORAGE_DATA_GET, storage_access>,
    on<CISP_CMD_CH_NVSTORAGE_DATA_SET, storage_access>,

    on<CISP_CMD_CH_SENSOR_PERMODULE_LSC_INFO_GET, shading_info_get>,
    on<CISP_CMD_CH_SENSOR_PERMODULE_LSC_GET, module_shading_get>,
    on<CISP_CMD_CH_SENSOR_PERMODULE_LSC_GRID_GET, module_shading_grid_get>,
    on<CISP_CMD_CH_LSC_POLYNOMIAL_COEFF_GET, shading_polynomial_get>,
    on<CISP_CMD_CH_SENSOR_STATIC_DPC_INFO_GET, defects_info_get>,
    on<CISP_CMD_CH_SENSOR_STATIC_DPC_GET, defects_get>,
    on<CISP_CMD_CH_SENSOR_FPDC_GET, fixed_pattern_get>,

    on<CISP_CMD_CH_SENSOR_LENS_CALIBRATION_DATA_SET, lens_calibration_set>,
    on<CISP_CMD_CH_SENSOR_LENS_CALIBRATION_DATA_GET, lens_calibration_get>,
    on<CISP_CMD_CH_CAMERA_ALIGNMENT_CAL_SET, block_pass<&CICBase::CameraAlignmentCalSet>>,
    on<CISP_CMD_CH_CAMERA_APS_RECAL_SET,
       powered<block_pass<&CLensController::ApsReCalSet>, POWER_RAIL_SENSOR, POWER_RAIL_FOCUS>>,
    on<CISP_CMD_CH_OIS_EXTENDED_STROKE_SET, passed<&CICBase::CameraOisVideoExtendedStroke>>,
    on<CISP_CMD_CH_SYSCFG_KEY_SET, key_set>,
};

} // namespace

// Gives the dispatcher the table; its entries take a BaseCall, so they use just what the base
// controller has.
HostHandlers<BaseCall> module_commands() { return module_handlers; }

} // namespace camera
