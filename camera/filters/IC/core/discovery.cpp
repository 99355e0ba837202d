// Finds out what a camera's module carries, by asking the drivers of the probe lists in turn.

#include "camera/filters/IC/core/common.h"

#include "camera/common/services/CTuningParamService.h"
#include "camera/drivers/NVSTORAGE/CNVStorageColorCal.h"
#include "camera/drivers/NVSTORAGE/CNVStorageDpc.h"
#include "camera/drivers/NVSTORAGE/CNVStorageLscCal.h"
#include "camera/drivers/NVSTORAGE/CNVStorageSerialNumber.h"
#include "camera/drivers/NVSTORAGE/FORMATS/NVStorageFormats.h"
#include "camera/system/probe_lists.h"
#include "pellum/link/CEnvironment.h"
#include "pellum/link/HostMemory.h"
#include "pellum/make.h"

namespace {

// Fills a camera's device handles by offering its bus to one driver after another until one
// answers. DevicesSearch leads to DevicesDiscover, which needs a sensor that SensorDiscover,
// InstallFakeSensor or AttachDevice has put in place. The order there is fixed: the module's
// memory first, because the sensor is given its sections, then the sensor's boot, then
// ModuleAnnounce. That fills sensorInfo, which the searches for lens and projector read to learn
// whether there is anything to look for. Whatever is found goes to the power supply through
// SupplyRegister, and the places in the probe lists are remembered per channel.
bool is_end(const sSensorProbe& probe) { return probe.IsAttached == nullptr; }
bool is_end(auto* probe) { return probe == nullptr; }

/// Goes once round the list from `position`, which stays at the probe that has found something.
template <typename Probe, typename Attempt>
auto probe_search(const Probe* list, std::size_t& position, Attempt attempt) {
    // The entries are counted first because the round wraps at the end. With 4 probes and position
    // 2 the places tried are 2, 3, 0, 1. A null or empty list leaves the count at 0, so the loop
    // with the modulo isn't entered.
    std::size_t count = 0;
    while (list != nullptr && !is_end(list[count]))
        ++count;
    for (std::size_t tried = 0; tried < count; ++tried) {
        const std::size_t place = (position + tried) % count;
        if (auto* const device = attempt(list[place])) {
            // Written only on success. Callers rely on it: SensorDiscover and InstallFakeSensor
            // take list[position] as the probe that belongs to the device.
            position = place;
            return device;
        }
    }
    return decltype(attempt(*list)){};
}

} // namespace

// The cast goes by `type` alone and isn't checked, so the driver really has to be of the class
// that the handle for this type has.
void CImageCaptureAbrin::AttachDevice(eDeviceType type, CDeviceDriver* driver) {
    const auto into = [driver]<typename Device>(Device*& handle) {
        handle = static_cast<Device*>(driver);
    };
    switch (type) {
    case DEVICE_I2C:
        return into(hI2C);
    case DEVICE_MIPI:
        return into(hMipiDrv);
    case DEVICE_SIF:
        return into(hSif);
    case DEVICE_DMA_IN:
        return into(hDMAIn);
    case DEVICE_DMA_OUT:
        return into(hDMAOut);
    case DEVICE_SENSOR:
        // Kept twice, because hSensor may be exchanged for a dummy or emptied. DevicesSearch
        // restores it from hDetectedSensor, and SupplyRegister registers that one.
        into(hDetectedSensor);
        return into(hSensor);
    case DEVICE_FOCUS:
        return into(hAutoFocus);
    case DEVICE_STROBE:
        return into(hStrobe);
    case DEVICE_LPDP:
        return into(hLPDP);
    case DEVICE_THUMB_DMA_OUT:
        return into(hThumbDMAOut);
    case DEVICE_OIS:
        // A stabiliser moves the lens as well, so one device serves both handles, just as
        // AutoFocusDiscover sets them.
        into(hOis);
        return into(hAutoFocus);
    }
    PELLUM_CHECK(ASSERT, 0);
}

// The result is a place in the probe list, not a sign of success: 0 is also what comes back
// without a working bus. Whether there is a sensor shows in hSensor.
std::size_t CImageCaptureAbrin::SensorDiscover() {
    constexpr u32 clockCode = 18;
    std::size_t& position = sensorDiscoverIndex[channel];
    if (!hI2C->SmbHwOK()) {
        PELLUM_ERROR(debugLevel_, "%s: SMB HW not ok!", NameGet());
        // No probe could be asked without the bus. The channel still gets the plain tuning
        // parameters, and hSensor stays as it was.
        TuningInstall(CSensorTuningParam::Create);
        return 0;
    }
    const bool clockStarted =
        IspSensorInputClockInit(static_cast<u32>(channel), clockCode, false) != 0;
    // Has to come before the search, since every probe is handed the copy. It stays null if the
    // host has given none.
    ModuleDataCopy();
    char name[nameSize];
    NameAppend(name, "Sensor");
    const sSensorProbe* const list = ic::connectivity(channel).sensors;
    hSensor = probe_search(list, position, [&](const sSensorProbe& probe) {
        return probe.IsAttached(hI2C, name, this,
                                reinterpret_cast<const sSensorModuleDeviceData*>(moduleData.get()),
                                ModuleConfigGet(), channel);
    });
    if (hSensor != nullptr) {
        SensorAdopt(list[position]);
    } else {
        PELLUM_WARNING(debugLevel_, "No sensor found on channel %zu !\n", channel);
        TuningInstall(CSensorTuningParam::Create);
    }
    // Only a clock whose start was reported above is switched off again.
    if (clockStarted) IspSensorInputClockOff(static_cast<u32>(channel));
    TracePoint(KTRACE_EVENT_IC_SensorDiscover);
    return position;
}

/// The host may have a copy of the module's memory; a boot argument says where. It can change it at
/// any time, so the drivers get one that stays.
void CImageCaptureAbrin::ModuleDataCopy() {
    // Indexed by channel, so channel 2 reads boot argument 6. The table has four entries, and a
    // channel beyond them would read past it.
    constexpr std::size_t arguments[] = {3, 4, 6, 7};
    constexpr std::size_t header = sizeof(sSensorModuleDeviceData), largestMemory = 0x10000;
    u32 address = 0;
    // A copy that exists is kept. A missing argument or a zero address just means that the host
    // offers nothing, which is no error.
    if (moduleData || CEnvironment::instance->BootArg(arguments[channel], &address) != 0 ||
        address == 0)
        return;
    sSensorModuleDeviceData head = {};
    // If the header can't be mapped, this value stays and fails the size test below. A zero would
    // pass for a module with an empty memory.
    head.nvmSize = UINT32_MAX;
    if (const pellum::HostMemory host(address, header); !host.bytes().empty())
        std::memcpy(&head, host.bytes().data(), header);
    // The limit bounds the allocation and keeps header + nvmSize from wrapping. A size of 0 is
    // accepted and gives a copy of the header alone.
    if (head.nvmSize <= largestMemory) {
        const pellum::HostMemory host(address, header + head.nvmSize);
        HeapArray<std::byte> copy(header + head.nvmSize, std::nothrow);
        if (!host.bytes().empty() && copy) {
            // The header comes from the first reading, not from the second mapping. The host may
            // have changed nvmSize in between, and the size in the copy has to match the length
            // that was allocated.
            std::memcpy(copy.get(), &head, header);
            std::memcpy(copy.get() + header, host.bytes().data() + header, head.nvmSize);
            // Set only when the copy is complete, so that after a failure the next call tries
            // again.
            moduleData = std::move(copy);
            return;
        }
    }
    PELLUM_ERROR(debugLevel_, "%s: the host's module data at %#x can't be used", NameGet(),
                 address);
}

// Gives 0 unless the serial number section exists and validates. Probes that run before
// NVStorageDiscover has made the section therefore get 0.
ic::u8 CImageCaptureAbrin::ModuleConfigGet() const {
    CNVStorageSerialNumber::stModuleConfig module = {};
    if (hNVStorageSerialNumber != nullptr && hNVStorageSerialNumber->Validate() != 0)
        hNVStorageSerialNumber->GetModuleConfig(&module);
    return module.item0;
}

// Expects hSensor to be the device that `probe` has just made. The probe's address is kept for
// DevicesSearch, so the list has to outlive the filter.
void CImageCaptureAbrin::SensorAdopt(const sSensorProbe& probe) {
    PELLUM_MESSAGE(debugLevel_, "%s: Sensor detected. Id: %d", NameGet(),
                   static_cast<int>(hSensor->IDGet()));
    hDetectedSensor = hSensor;
    detectedProbe = &probe;
    // After hDetectedSensor is set, because that is the handle which gets registered.
    SupplyRegister();
    TuningInstall(probe.Create);
    // The sections may not have been read yet; DevicesDiscover then hands them over later. One
    // test is enough for four handles, as ProcessNVStorage creates them together.
    if (hNVStorageSerialNumber != nullptr)
        hSensor->NVStorageInit(hNVStorageSerialNumber, hNVStorageColorCal, hNVStorageLscCal,
                               hNVStorageDpc);
    hSensor->GetBasicModuleInfo(&basicInfo.flags[0], &basicInfo.flags[1], &basicInfo.type,
                                &basicInfo.flags[2]);
}

// Without the service nothing is made and the present parameters stay. hSensor may be null here,
// when no sensor was found.
void CImageCaptureAbrin::TuningInstall(CSensorTuningParam* (*create)(const char*, CObject*)) {
    CTuningParamService* const service = CTuningParamService::instance;
    if (service == nullptr) return;
    CSensorTuningParam* const old = std::exchange(hSensorTuning, create("SensorTuning", this));
    PELLUM_CHECK(ASSERT, hSensorTuning != 0);
    hSensorTuning->SetImageSensorHandle(hSensor);
    service->TuningParamRegister(channel, hSensorTuning);
    // Last, so that the service has the new object before the one it knew goes away. At the first
    // installation this deletes null, which does nothing.
    delete old;
}

/// A channel that is set up again has the devices that it had. What was silent before may answer
/// now.
void CImageCaptureAbrin::DevicesSearch() {
    if (hSensor == nullptr) hSensor = hDetectedSensor;
    if (hAutoFocus == nullptr) hAutoFocus = hDetectedFocus;
    if (hOis == nullptr) hOis = hDetectedOis;
    // InstallFakeSensor puts plain tuning in along with the dummy. Here the detected probe's own
    // comes back, once, because the exchange clears the flag. Without a sensor the flag isn't
    // touched and the step stays due.
    if (hSensor != nullptr && std::exchange(dummyWasIn, false)) {
        TuningInstall(detectedProbe->Create);
        ModuleAnnounce();
    }
    // The whole search is done until it has succeeded once. Later calls only ask again for what is
    // still unknown: the module's data and the lens.
    if (!discovered && hI2C != nullptr && hI2C->SmbHwOK()) {
        DevicesDiscover();
    } else if (hSensor != nullptr) {
        if (!hSensor->ModuleIsKnown() && !hSensor->IsBootRequired()) ModuleAnnounce();
        AutoFocusDiscover();
    }
}

void CImageCaptureAbrin::DevicesSearchAhead() {
    // In any other state nothing is searched and `searched` isn't set.
    if (!hFSM.In(State::OFF)) return;
    DevicesSearch();
    // Setting a projector up takes long, and it is nobody else's.
    if (hSensor != nullptr && channel == IR_CAM_CH) StrobeDiscover();
    searched = true;
}

void CImageCaptureAbrin::DevicesDiscover() {
    // The test keeps a memory that was found from being read again when this method is repeated
    // for want of a sensor.
    if (hNVStorage == nullptr) NVStorageDiscover();
    if (hSensor == nullptr) return;
    // A sensor adopted before the memory was read had no sections then, so it gets them now, ahead
    // of its boot.
    if (hNVStorageSerialNumber != nullptr)
        hSensor->NVStorageInit(hNVStorageSerialNumber, hNVStorageColorCal, hNVStorageLscCal,
                               hNVStorageDpc);
    if (hSensor->IsBootRequired()) SensorBootStart();
    // `discovered` is still false, so ModuleAnnounce leaves the lens to the call below.
    ModuleAnnounce();
    TracePoint(KTRACE_EVENT_SensorBooted);
    AutoFocusDiscover();
    TracePoint(KTRACE_EVENT_IC_AutoFocusDiscover);
    if (hLED == nullptr) hLED = hSensor->IndicatorLEDGet();
    if (hLED != nullptr && hNVStorageColorCal != nullptr)
        hLED->CorrectionSet(hNVStorageColorCal->GetIndicatorLEDCorrectionFactor());
    // Not reached without a sensor, so the next DevicesSearch starts here again.
    discovered = true;
}

void CImageCaptureAbrin::ModuleAnnounce() {
    // Held until the method returns, so it covers the questions to the sensor and the search for
    // the lens at the end. The last argument is true only while the sensor's rail is off.
    const ic::RailLoan power(channel, POWER_RAIL_ALL, !ic::rail_is_on(channel, POWER_RAIL_SENSOR));
    hSensor->ModuleInfoGet();
    TracePoint(KTRACE_EVENT_ModuleInfoGet);
    hSif->InputSet(static_cast<eImageSensorInterface>(hSensor->InterfaceType()), channel);
    // Emptied first, so that nothing of an earlier sensor, such as a fake one, is left in fields
    // that InfoGet doesn't fill.
    sensorInfo = {};
    hSensor->InfoGet(&sensorInfo);
    hSensor->AttachSema(semaArray[ic::risingVSynch], semaArray[ic::frameDoneSema],
                        semaArray[ic::dmaDoneSema]);
    const sCImageSensorModuleInfo& module = sensorInfo.moduleInfo;
    if (CLensService::instance != nullptr)
        CLensService::instance->SetSensorModuleInfo(channel, static_cast<u32>(hSensor->IDGet()),
                                                    module.LensId, module.ActuatorId,
                                                    module.IntegratorId);
    // A memory that was silent before says only now which lens there is.
    if (discovered && hSensor->ModuleIsKnown()) AutoFocusDiscover();
}

/// The supply tells a camera's devices when it switches their rails.
void CImageCaptureAbrin::SupplyRegister() {
    CPowerSupply* const supply = CPowerSupply::instance;
    if (supply == nullptr) return;
    // The channel's list is built anew each time. SensorAdopt, AutoFocusDiscover and
    // StrobeDiscover all come here, and devices registered earlier would otherwise be added twice.
    supply->UnregisterDevices(channel);
    if (hDetectedSensor) supply->RegisterDevice(hDetectedSensor, channel, POWER_RAIL_SENSOR);
    if (hAutoFocus) supply->RegisterDevice(hAutoFocus, channel, POWER_RAIL_FOCUS);
    if (hStrobe) supply->RegisterDevice(hStrobe, channel, POWER_RAIL_STROBE);
}

void CImageCaptureAbrin::InstallFakeSensor(u32 mode) {
    if (mode == 0) return CAMERA_REFUSE("restore sensor back is NOT supported yet\n");
    // Tested before anything is changed, so a refusal leaves the camera as it was.
    if (!IsStopped() || sensorBootState == ic::Progress::running)
        return CAMERA_REFUSE("%s: the sensor is in use", NameGet());
    if (mode == hDummySensor->IDGet()) {
        // hDetectedSensor and detectedProbe aren't touched, so DevicesSearch can go back to the
        // detected sensor.
        hSensor = hDummySensor;
        dummyWasIn = true;
        TuningInstall(CSensorTuningParam::Create);
    } else {
        PELLUM_MESSAGE(debugLevel_, "Detecting the Fake Sensor now\n");
        // Static, so that the address given to a probe stays valid after the call, with an entry
        // per channel so that cameras don't overwrite each other's.
        static constinit std::array<sSensorModuleDeviceData, ISP_CAMERA_CHANNEL_TOT>
            fakeSensorDetection = {};
        fakeSensorDetection[channel] = {.sensorId = mode, .fake = 1, .reserved = {}, .nvmSize = 0};
        static_assert(std::extent_v<decltype(fakeSensors)> == std::size(fakeSensorArray) - 1);
        std::size_t& position = fakeSensorDiscoverIndex[channel];
        CImageSensor* const fake =
            probe_search(fakeSensorArray, position, [&](const sSensorProbe& probe) {
                // It stays the filter's child: the lens controller and the supply may know it.
                CImageSensor*& made = fakeSensors[&probe - fakeSensorArray];
                // Each probe makes its sensor at most once. One made for an earlier mode is kept
                // and compared by its ID, and the search goes on if that differs.
                if (made == nullptr)
                    made = probe.IsAttached(hI2C, "FakeSensor", this, &fakeSensorDetection[channel],
                                            ModuleConfigGet(), mode);
                return made != nullptr && made->IDGet() == mode ? made : nullptr;
            });
        // The search wrote to a local, so hSensor still has the previous sensor here.
        if (fake == nullptr) return CAMERA_REFUSE("%s: no fake sensor %#x", NameGet(), mode);
        hSensor = fake;
        SensorAdopt(fakeSensorArray[position]);
    }
    // The new sensor may have fewer patterns. With 4 of them, 3 is kept and 4 becomes none32.
    if (options.testPattern >= hSensor->NumTestPatternsGet()) options.testPattern = ic::none32;
    ModuleAnnounce();
    PendingControlFlush();
    CaptureDataReset();
}

void CImageCaptureAbrin::AutoFocusDiscover() {
    const int number = ic::connectivity(channel).i2c[I2C_FOCUS];
    // sensorInfo has to be filled by ModuleAnnounce before. A negative number means that the lens
    // has no bus, and ends the search.
    if (hAutoFocus != nullptr || !sensorInfo.moduleInfo.FocusIdValid || number < 0) return;
    CSMBusController* const bus = CSystemConfigurator::Instance()->SMBInstanceGet(number);
    if (bus == nullptr) return;
    char name[nameSize];
    NameAppend(name, "AutoFocus");
    const auto attempt = [&](FocusProbe probe) {
        return probe(bus, name, this, &sensorInfo, channel);
    };
    hAutoFocus = probe_search(focusArray, autoFocusDiscoverIndex[channel], attempt);
    // Stabilisers are tried only after all focus drivers have failed. Their round starts at 0 each
    // time, as no place is remembered for them.
    if (std::size_t first = 0; hAutoFocus == nullptr && sensorInfo.moduleInfo.ActuatorIdValid)
        hAutoFocus = hOis = static_cast<COisDevice*>(probe_search(oisArray, first, attempt));
    if (hAutoFocus == nullptr) return;
    SupplyRegister();
    PELLUM_MESSAGE(debugLevel_, "%s: %s driver detected. ", NameGet(),
                   hOis != nullptr ? "OIS" : "Focus");
}

void CImageCaptureAbrin::StrobeDiscover() {
    constexpr u32 withoutProjector = 4; // the host has taken it away
    if (hStrobe != nullptr || projector.errorWord & withoutProjector) return;
    // The list entry is only tested for being there. The driver is chosen by the configurator,
    // from the sensor's ID.
    if (!sensorInfo.moduleInfo.LEDIdValid || strobeArray[strobeDiscoverIndex[channel]] == nullptr)
        return;
    CSystemConfigurator& system = *CSystemConfigurator::Instance();
    const int number = ic::connectivity(channel).i2c[I2C_FLASH_STROBE0];
    // Unlike the lens, a projector without a bus number of its own is looked for on the sensor's
    // bus.
    CSMBusController* const bus = number < 0 ? hI2C : system.SMBInstanceGet(number);
    if (bus == nullptr) return;
    char name[nameSize];
    hStrobe = system.StrobeConfiguratorGet(bus, NameAppend(name, "Strobe"),
                                           static_cast<u16>(hSensor->IDGet()), channel);
    if (hStrobe == nullptr) return;
    // A lock-down ordered before the projector was found is made good here, before the supply gets
    // to know the device.
    if (projectorIsLockedDown) hStrobe->LockDown();
    SupplyRegister();
    PELLUM_MESSAGE(debugLevel_, "%s: Strobe detected: 0x%x ", NameGet(),
                   static_cast<u32>(hStrobe->IDGet()));
}

void CImageCaptureAbrin::NVStorageDiscover() {
    char name[nameSize];
    NameAppend(name, "NVStorage");
    hNVStorage = probe_search(nvStorageArray, nvStorageDiscoverIndex[channel],
                              [&](NVStorageProbe probe) { return probe(hI2C, name, this); });
    if (hNVStorage == nullptr) return;
    PELLUM_MESSAGE(debugLevel_, "%s: Nonvolatile storage device detected. ", NameGet());
    ProcessNVStorage();
}

// ProcessNVStorage pairs these with its `places` by index, so both lists must keep the same order.
std::array<CNVStorageSection*, 5> CImageCaptureAbrin::NVSections() const {
    return {hNVStorageSerialNumber, hNVStorageColorCal, hNVStorageLscCal, hNVStorageDpc,
            hNVStorageDisplayAlsCal};
}

/// Each section is taken from the first of the memory's banks where it is sound.
void CImageCaptureAbrin::ProcessNVStorage() {
    constexpr u32 head = 64;
    HeapArray<u8> page{NVM_BANK_SIZE, "buf_fmt"};
    // Read gives 0 on failure, and a memory that can't be read is treated as blank.
    const u32 format = hNVStorage->Read(0, page.get(), head) != 0
                           ? DetermineNVMFormat(page.get(), head)
                           : NVM_FORMAT_BLANK;
    // The section handles aren't created then, which is why their users test them for null.
    if (format == NVM_FORMAT_BLANK || format == NVM_FORMAT_OTHER) return;

    const auto create = [&]<typename Section>(Section*& section, const char* suffix,
                                              auto... protection) {
        char name[nameSize];
        // Only the last section names a protection. For the others the pack is empty and the
        // argument is left out.
        section = pellum::create<Section>("section != 0", NameAppend(name, suffix), this, nullptr,
                                          0, protection..., NVM_BANKS);
    };
    create(hNVStorageSerialNumber, "SerialNumber");
    create(hNVStorageColorCal, "ColorCal");
    create(hNVStorageLscCal, "LscCal");
    create(hNVStorageDpc, "Dpc");
    create(hNVStorageDisplayAlsCal, "DispAlsCal", CNVStorageSection::PROTECTION_NONE);

    const sNVMBankLayout layout = NVMBankLayout(format);
    const std::array places = {layout.serialNumber, layout.colorCal, layout.lscCal, layout.dpc,
                               layout.displayAlsCal};
    const auto sections = NVSections();
    for (std::size_t i = 0; i < sections.size(); ++i)
        sections[i]->Init(places[i].size);
    std::array<bool, places.size()> sound = {};
    // Ends early once every section is sound. If the serial number is good in bank 0 and the
    // colour data only in bank 1, the second round leaves the serial number alone and fills the
    // colour data.
    for (u32 bank = 0; bank < NVM_BANKS && std::ranges::count(sound, false) != 0; ++bank) {
        // A bank that can't be read is skipped, and the later ones still get their turn.
        if (hNVStorage->Read(static_cast<int>(bank * NVM_BANK_SIZE), page.get(), NVM_BANK_SIZE) ==
            0)
            continue;
        for (std::size_t i = 0; i < sections.size(); ++i)
            sound[i] =
                sound[i] || (sections[i]->SetBank(bank) &&
                             sections[i]->Write(0, page.get() + places[i].offset, places[i].size) &&
                             sections[i]->Validate());
    }
}
