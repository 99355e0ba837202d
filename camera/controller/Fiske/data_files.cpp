// Calibration and scripts that the host hands over in its own memory. Who keeps a file's address
// keeps it wired.

#include "camera/bases/CICBase.h"
#include "camera/controller/ChannelCall.h"
#include "camera/controller/Fiske/CDSControllerFiske.h"
#include "camera/controller/host_memory.h"
#include "camera/filters/LensController/CLensController.h"
#include "camera/filters/PDE/CPDEProc.h"
#include "camera/imageflow/CImageFlow.h"

using camera::verdict;
namespace wire = camera::wire;

namespace {

// What a handler gets to work with. ProcessDataFile builds it for a single call: `bytes` is a view
// of the host's wired memory, so a handler mustn't hold on to it unless its row in file_types says
// `kept`. Handlers return 0 for success, and that result also decides whether the memory stays
// wired.
struct DataFile {
    CDSControllerFiske& controller;
    sDSCChannelInfo& chDescr;
    const sCIspDataFile& file;
    std::span<std::byte> bytes;

    CICBase& capture() const { return *chDescr.hIC; }
    CPDEProc& depth() const { return *controller.hFlow->BackEnd().hPDEProc; }
    int TooShort() const { return controller.Refuse(chDescr, "the file is too short"); }
    // The format has to begin with a string and an unsigned number, for the controller's name and
    // the channel; the caller's values follow them.
    void Echo(const char* format, auto... values) const {
        controller.Print(format, controller.NameGet(), static_cast<unsigned>(chDescr.id),
                         values...);
    }
};

// The file starts with a 16-bit current, followed by 18 bytes of serial number, so it needs at
// least 20 bytes. The current is set only if the serial number was accepted.
int projector_identity_take(const DataFile& it) {
    constexpr std::size_t serial_at = 2, serial_size = 18;
    if (it.bytes.size() < serial_at + serial_size) return it.TooShort();
    int rc =
        it.capture().ProjectorSerialNumSet(it.chDescr.id, 0, &it.bytes[serial_at], serial_size);
    it.Echo("[%s] CH = 0x%x DataFile Gavrel SN %u %s\n", unsigned{serial_size}, verdict(rc));
    if (rc != 0) return rc;
    // The file has one current, which goes into the third of five places; the others stay 0.
    std::uint32_t currents[5] = {0, 0, camera::load<std::uint16_t>(it.bytes.data())};
    rc = it.capture().ProjectorCalCurrentSet(it.chDescr.id, currents);
    it.Echo("[%s] CH = 0x%x DataFile Calibrated Current[2] %u %s\n", currents[2], verdict(rc));
    return rc;
}

int projector_parameters_take(const DataFile& it) {
    constexpr std::size_t size_at = 60, data_at = 64;
    if (it.bytes.size() < data_at) return it.TooShort();
    const auto size = camera::load<std::uint32_t>(&it.bytes[size_at]);
    // Compared by subtraction, which can't wrap after the test above, whereas data_at + size could
    // overflow. A file of 100 bytes has room for 36.
    if (size > it.bytes.size() - data_at) return it.TooShort();
    const int rc = it.capture().BexilParamsSet(
        it.chDescr.id, reinterpret_cast<std::uint8_t*>(it.bytes.data()) + data_at, size);
    it.Echo("[%s] CH = 0x%x DataFile Calibrated Params %s\n", verdict(rc));
    return rc;
}

/// It has the front colour camera's optics, too.
int depth_calibration_take(const DataFile& it) {
    constexpr std::size_t optics_at = 4288, optics_size = 32, resolution_at = 8544;
    // The resolution is the last thing read, ending at byte 8548. This one test therefore covers
    // the optics too, which end at 4320.
    if (it.bytes.size() < resolution_at + sizeof(std::uint32_t)) return it.TooShort();
    // If the depth engine turns the file down, the colour camera keeps the calibration it had.
    if (const int rc = it.depth().TarsaSetCalib(it.chDescr.id, it.file); rc != 0) return rc;
    // The file fills only the first 32 bytes. The rest starts as 0, and the resolution and index
    // are set after the copy so that it can't overwrite them.
    sCameraCalibrationData optics = {};
    std::memcpy(&optics, &it.bytes[optics_at], optics_size);
    optics.resX = camera::load<std::uint16_t>(&it.bytes[resolution_at]);
    optics.resY = camera::load<std::uint16_t>(&it.bytes[resolution_at + 2]);
    optics.configIndex = 1;
    if (it.controller.chTot > RGB_CAM_CH)
        it.controller.channelInfo[RGB_CAM_CH].hIC->CameraCalibrationDataSet(RGB_CAM_CH, &optics);
    return 0;
}

// Passes on the host's address and not the bytes, so its rows in the table keep the memory wired.
template <int (CICBase::*set)(std::size_t, std::uint32_t, std::uint32_t)>
int script_take(const DataFile& it) {
    return (it.capture().*set)(it.chDescr.id, it.file.size, it.file.address);
}
template <int (CPDEProc::*set)(std::size_t, const sCIspDataFile&)>
int depth_file_take(const DataFile& it) {
    return (it.depth().*set)(it.chDescr.id, it.file);
}
// Type 16 starts with `append` false; types 0x200 to 0x220 pass true.
template <bool append>
int focus_script_take(const DataFile& it) {
    return it.controller.hLensController->AFTestScriptSet(it.chDescr.id, it.bytes.data(),
                                                          it.bytes.size(), append);
}

/// Nobody needs it here.
int file_pass(const DataFile&) { return 0; }

// The ranges include both ends and don't overlap. `kept` belongs to handlers whose receiver goes
// on using the host's address after the call.
constexpr struct {
    std::uint32_t first, last;
    int (*take)(const DataFile& it);
    bool kept;
    bool forBackEnd = false; ///< which is there once the camera has started
} file_types[] = {
    {1, 4, file_pass, false},
    {5, 5, script_take<&CICBase::SensorSecureBootSequenceSet>, true},
    {6, 6, projector_identity_take, false},
    {7, 7, projector_parameters_take, false},
    {16, 16, focus_script_take<false>, false},
    {17, 17, script_take<&CICBase::ProjectorScriptSet>, true},
    {18, 18, file_pass, false},
    {19, 19, depth_file_take<&CPDEProc::TarsaSetSpotDB>, true, true},
    {255, 255, depth_calibration_take, false, true},
    {0x100, 0x1FF, depth_file_take<&CPDEProc::TarsaSetRef>, true, true},
    {0x200, 0x220, focus_script_take<true>, false},
};

} // namespace

// The type and the back end are checked before the memory is wired, so a file refused there is
// never mapped. A null hAlgoControl is the sign that the camera hasn't started.
int CDSControllerFiske::ProcessDataFile(Channel& chDescr, const sCIspDataFile& file) {
    Print("[%s] CH = 0x%x  Data File Load [%d %d] %x\n", NameGet(),
          static_cast<unsigned>(chDescr.id), file.type, file.size, file.address);
    const auto* const type = std::ranges::find_if(
        file_types, [&](const auto& it) { return file.type >= it.first && file.type <= it.last; });
    if (type == std::end(file_types)) return Refuse(chDescr, "no such type of file");
    if (type->forBackEnd && hAlgoControl == nullptr)
        return Refuse(chDescr, "the camera hasn't started");

    camera::WiredHostMemory memory(file.address, file.size);
    const int rc = type->take({*this, chDescr, file, memory.bytes()});
    // The memory of a file that its handler refused isn't kept, whatever the table says.
    if (rc == 0 && type->kept) memory.keep();
    return rc;
}
