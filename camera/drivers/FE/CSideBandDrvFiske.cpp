#include "camera/drivers/FE/CSideBandDrvFiske.h"

#include "camera/drivers/FE/CConfigDrv.h"
#include "camera/drivers/FE/config_registers.h"
#include "camera/drivers/FE/interrupt_registers.h"
#include "camera/drivers/FE/sif_registers.h"
#include "pellum/objects/CLogger.h"

namespace band = fe::side_band;

namespace {

bool is_output(eSBDataDestination destination) {
    return static_cast<unsigned>(destination) < band::count;
}

void listen_to(unsigned number, bool on) {
    CConfigDrv* const config = CConfigDrv::Instance(nullptr);
    const eQispInterruptSource source{number};
    on ? config->Unmask(source) : config->Mask(source);
}

} // namespace

// --- in ------------------------------------------------------------------------------------------

CSideBandInDrvFiske::CSideBandInDrvFiske(const char* name, CObject* parent,
                                         unsigned long blockIndex)
    : CSideBandInDrv(name, parent, blockIndex),
      route_(isp_config::base + isp_config::side_band_control(blockIndex)) {
    PELLUM_CHECK(ASSERT, blockIndex < 4);
    baseAddr_ = fe::as_base(band::input(blockIndex));
    CLogger::Log("CSideBandInDrvFiske %s: %p %p\n", name, baseAddr_, fe::as_base(route_));
}

int CSideBandInDrvFiske::Reset() {
    Registers().set(band::control, band::enable);
    return 0;
}

void CSideBandInDrvFiske::StreamIDSelect(bool enable, unsigned char id, unsigned char streamId,
                                         eSBDataDestination destination) {
    PELLUM_CHECK_TEXT(ASSERT, "id < STREAMID_TOT", id < band::stream_count);
    const bool valid = is_output(destination);
    Registers().write(band::streams + 4 * id,
                      band::stream_on(enable && valid) | band::stream_valid(1) |
                          band::stream_destination(valid ? destination : 0) |
                          band::stream_id(streamId));
}

void CSideBandInDrvFiske::Destination(eSBDataDestination destination) {
    using isp_config::go, isp_config::side_band_outputs;
    if (!is_output(destination))
        return RegisterBlock(route_).clear(0, side_band_outputs.mask() | go);
    const std::uint32_t output = side_band_outputs(1u << destination);
    RegisterBlock(route_).change(0, output | go, output);
}

void CSideBandInDrvFiske::Go() { RegisterBlock(route_).set(0, isp_config::go); }

void CSideBandInDrvFiske::Enable(bool on) {
    Registers().set(band::control, band::enable);
    listen_to(isp_config::side_band_input_source(blockIndex_), on);
}

// --- out -----------------------------------------------------------------------------------------

CSideBandOutDrvFiske::CSideBandOutDrvFiske(const char* name, CObject* parent,
                                           eSBDataDestination destination)
    : CSideBandOutDrv(name, parent, destination) {
    PELLUM_CHECK_TEXT(ASSERT, "0", is_output(destination));
    baseAddr_ = fe::as_base(band::output(destination));
}

fe::FieldBlock CSideBandOutDrvFiske::Dma() const {
    return fe::FieldBlock(band::output_dma(destination_));
}

int CSideBandOutDrvFiske::Reset() {
    Registers().clear(band::control, band::output_held);
    return 0;
}

void CSideBandOutDrvFiske::StreamSize(unsigned long bytes) {
    Registers().put(band::stream_size, band::sixteens, static_cast<std::uint32_t>(bytes / 16));
}

void CSideBandOutDrvFiske::QChainSet(unsigned int queues) {
    PELLUM_CHECK(ASSERT, queues < 36);
    const std::uint64_t chain = std::uint64_t{1} << queues;
    Registers().write(band::queue_chain, static_cast<std::uint32_t>(chain));
    Registers().write(band::queue_chain + 4, static_cast<std::uint32_t>(chain >> 32));
}

void CSideBandOutDrvFiske::UpdateBandwidth(unsigned int read, unsigned int write) {
    using fe::sif::read_rate, fe::sif::write_rate;
    Registers().change(band::bandwidth, read_rate.mask() | write_rate.mask(),
                       read_rate(read) | write_rate(write));
}

void CSideBandOutDrvFiske::OutputDMAConfig(void* addr, unsigned int dataSize) {
    PELLUM_CHECK(ASSERT, ((size_t)addr % 64) == 0);
    PELLUM_CHECK(ASSERT, ((size_t)dataSize % 8) == 0);
    Dma().write(band::dma_address, fe::bus_address(addr));
    Dma().put(band::dma_size, band::eights, dataSize / 8);
}

void CSideBandOutDrvFiske::OutputDMAEnable(bool on) { Dma().set(band::control, band::enable, on); }

void CSideBandOutDrvFiske::Enable(bool on) {
    listen_to(isp_config::side_band_output_source(destination_), on);
}
