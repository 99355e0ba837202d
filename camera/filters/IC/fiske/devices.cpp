// The blocks of the chip that a camera's pixels pass.

#include "camera/filters/IC/CImageCaptureFiske.h"

#include "camera/drivers/FE/CDMADrvFiske.h"
#include "camera/drivers/FE/CSensorInterfaceFiske.h"
#include "camera/drivers/FE/config_registers.h"
#include "camera/drivers/MIPI/CMipiCsi2_Fiske.h"
#include "camera/filters/IC/core/common.h"
#include "pellum/make.h"

CImageCaptureFiske::CImageCaptureFiske(const char* name, CObject* parent, int priority,
                                       std::size_t channel, bool run)
    : CImageCaptureAbrin(name, parent, priority, channel) {
    // One for each raw frame: in step, a camera may keep some in the buffers of all three.
    constexpr std::size_t proxies = 3 * 12;
    constexpr std::size_t none[] = {0};
    CommonInitialization();
    // The pool must exist before Run, since the task may need it at once.
    proxyPool = pellum::create<CBufferPoolProxy>("proxyPool != 0", "RawProxy", this, proxies, 1,
                                                 none, none, none);
    if (run) Run();
}

// Called here and not left to the base class: virtual calls made during a base's destructor no
// longer reach the methods of this class.
CImageCaptureFiske::~CImageCaptureFiske() { Retire(); }

int CImageCaptureFiske::Info() const {
    CImageCaptureAbrin::Info();
    return Outputter()("  intCollectDMA = 0x%x, intCollectedDMA = 0x%x\n", intCollectDMA,
                       intCollectedDMA);
}

// Finds or creates the drivers on the way from the sensor to memory. hDMAIn also serves as the
// mark that this has been done, so a second call changes nothing.
void CImageCaptureFiske::InstallDevices() {
    if (hDMAIn != nullptr) return;
    CSystemConfigurator& system = *CSystemConfigurator::Instance();
    const sConnectivities& wiring = ic::connectivity(channel);
    const int bus = wiring.i2c[I2C_SENSOR];
    if (hI2C == nullptr && bus >= 0) hI2C = system.SMBInstanceGet(bus);
    // The board has no such bus, or it lies behind a bridge that nobody has set up.
    if (hI2C == nullptr) hI2C = system.DummyInstanceGet();
    PELLUM_CHECK(ASSERT, hI2C != 0);
    const auto is_on_the_bus = [bus](const sVirtualChannel& camera) {
        return camera.connectivities.i2c[I2C_SENSOR] == bus;
    };
    // The count includes this camera, so a shared bus has at least two.
    sharesBus = std::ranges::count_if(std::span(system.vcList, system.totVCs), is_on_the_bus) > 1;

    char name[nameSize];
    // A camera with a link gets no MIPI receiver, even if one is wired.
    if (wiring.link >= 0) {
        hLPDP = system.LPDPInstanceGet();
        PELLUM_CHECK(ASSERT, hLPDP != 0);
    } else if (hMipiDrv == nullptr && wiring.mipi >= 0) {
        const auto& [receiver, wrapper, line] = CMipiCsi2_Fiske::places[wiring.mipi];
        hMipiDrv = pellum::create<CMipiCsi2_Fiske>("hMipiDrv != 0", NameAppend(name, "Mipi"), this,
                                                   reinterpret_cast<void*>(receiver),
                                                   reinterpret_cast<void*>(wrapper), line);
    }
    // Without a wired interface the channel's own number is taken.
    if (hSif == nullptr) SelectSifInterface(wiring.sif >= 0 ? wiring.sif : channel);

    const std::uintptr_t input = fe::sif::places[ReplayGetDMAInputIndex()].input_dma;
    // The driver gets the registers of both banks, the current one first.
    hDMAIn = pellum::create<CDMADrvFiskeSrc>("hDMAIn != 0", "SIFDMAIn", this,
                                             reinterpret_cast<void*>(fe::banks[Bank()] + input),
                                             reinterpret_cast<void*>(fe::banks[!Bank()] + input));
    // A sensor answers only with power, so the supply must be ready before the search.
    if (CPowerSupply::instance != nullptr) CPowerSupply::instance->WaitHWReady();
    if (hSensor == nullptr) SensorDiscover();
}

// Replaces the interface. The camera must be stopped, and the choice must come before
// InterruptsRegister, which derives its sources from sifIndex.
void CImageCaptureFiske::SelectSifInterface(std::size_t interface) {
    if (interface >= fe::sif::count || !IsStopped())
        return CAMERA_REFUSE("%s: interface %zu can't be chosen", NameGet(), interface);
    char name[nameSize];
    delete hSif;
    const auto index = static_cast<unsigned>(sifIndex = interface);
    hSif = pellum::create<CSensorInterfaceFiske>("hSif != 0", NameAppend(name, "SensorCtrl"), this,
                                                 CSensorInterfaceFiske::BaseOf(index, Bank()),
                                                 CSensorInterfaceFiske::BaseOf(index, !Bank()));
    // Both DMAs come from the interface, so the old pointers are of no use once it is deleted.
    hDMAOut = hSif->OutputDMAGet();
    hThumbDMAOut = hSif->ThumbOutputDMAGet();
    config.format.input = static_cast<u8>(Source());
}

void CImageCaptureFiske::GetThumbOutputDMA() {
    if (hThumbDMAOut == nullptr) hThumbDMAOut = hSif->ThumbOutputDMAGet();
    PELLUM_CHECK(ASSERT, hThumbDMAOut != 0);
}

// Arms the interface for the next frame, or triggers a replay. True means that it was armed in
// time.
bool CImageCaptureFiske::SensorInterfaceGo() {
    if (IsReplaying()) return ReplayFrameTrigger();
    // CapturedFrameIsCutOff measures from this number how long the frame has been due.
    clock.armedFrame = clock.frameCount + 1; // a filter's late answer may have cost the one before

    constexpr u8 most = 127;
    CConfigDrv& isp = *CConfigDrv::Instance(nullptr);
    isp.SispBWROverride(false, 0, false, 0);
    isp.SispLTROverride(false, most, false, most);
    u32 read = 0, write = 0;
    CSystemConfigurator::Instance()->GetRTBWR(channel, read, write);
    hSif->UpdateBandwidth(read, write);
    // Without an image the interface isn't armed: RawDMAProgram has already started the side
    // band's DMA.
    if (!(streams & ic::STREAM_IMAGE)) return false;
    hSif->Enable(true, true);
    const bool late = isp.SourceGo(Source(), Bank(), Bank()) != 0;
    clock.armTime = IspTimeCodeGet();
    ic::profile("\tSIFGO");
    if (late)
        PELLUM_MESSAGE(debugLevel_, "%s: missed arm %d\n", NameGet(), errors.missedArmCount + 1);
    // Adds 1 for a late arm and 0 otherwise; the message above prints the count in advance.
    errors.missedArmCount += late;
    return !late;
}

void CImageCaptureFiske::SensorInterfaceUnArm() {
    CConfigDrv& isp = *CConfigDrv::Instance(nullptr);
    // Cleared first, so that DMACollect ignores a transfer that still ends during the steps below.
    intCollectDMA = 0;
    hSif->Enable(false, true);
    isp.DataDestinationConfig(Source(), DATA_DST_NONE, REGISTER_BANK_0);
    isp.SourceGo(Source(), REGISTER_BANK_0, REGISTER_BANK_0);
}

// True means still busy. One idle reading is enough for false, and there is a pause after each
// busy one. If tries is 0, nothing is read and the answer is true.
bool CImageCaptureFiske::CheckDestinations(u32 tries) {
    constexpr u32 behindInterfaces = 0x3FFFFFFC;
    const RegisterBlock isp(CConfigDrv::Instance(nullptr)->BaseAddressGet());
    u32 busy = 0;
    for (u32 tried = 0; tried < tries; ++tried) {
        busy = isp.read(isp_config::busy_destinations);
        if (busy == 0) return false;
        PELLUM_MESSAGE(debugLevel_, "%s Polling BusyDest (#%d) = %#x\n", NameGet(), tried, busy);
        port::sleep(1);
    }
    // Bits 0, 1, 30 and 31 are outside the mask: if no others are left, the result is still true,
    // but no error is logged.
    if (busy & behindInterfaces)
        PELLUM_ERROR(debugLevel_, "%s: The destinations are busy (%#x) !", NameGet(), busy);
    return true;
}

bool CImageCaptureFiske::CheckBusySource() {
    // The shift binds tighter than the &: with interface 2, a reading of 0x4 gives 1.
    return RegisterBlock(CConfigDrv::Instance(nullptr)->BaseAddressGet())
                   .read(isp_config::busy_sources) >>
               sifIndex &
           1;
}
