/*
 * Declares the driver that carries out the statistics interface on real registers. It owns the
 * drivers of its stages and memory channels as members, and lends them out through the getters and
 * the pointers of StageDrivers. Register access goes through baseAddr_, so it follows the bank in
 * use.
 */
#pragma once

#include "camera/drivers/FE/CDMADrvFiske.h"
#include "camera/drivers/FE/CGOCDrvFiske.h"
#include "camera/drivers/FE/CLSCDrvFiske.h"
#include "camera/drivers/PDP/CPDPDrvFiske.h"
#include "camera/drivers/STAT/CFEStatsDrv.h"
#include "camera/records/channels.h"

class CFEStatsDrvFiske final : public CFEStatsDrv {
  public:
    // The channel decides the order of the banks and the names, the engine which block of
    // registers is used; engine is 0 or 1.
    CFEStatsDrvFiske(const char* name, CObject* parent, std::size_t channel, int engine);

    /// Bank 0 of channels 1 and 2 is the hardware's second.
    static constexpr bool BanksSwapped(std::size_t channel) {
        // Both the bank addresses and the reset bit in ProcBlockReset depend on this answer, so a
        // change here moves both.
        return channel == TELE_CAM_CH || channel == RGB_CAM_CH;
    }
    // Static, to fit the plain function pointer resumeFunc.
    static void Resume();

    int Reset() override;
    // Does nothing, and reports 0 for either argument.
    int Standby(bool) override { return 0; }
    void RegisterBankSelect(eRegisterBankSelection bank) override;
    void ProcBlockReset(std::size_t channel) override;
    void RegDump() override;
    void DMAInfo() const;

    // The pointers lead to members, so they are valid only as long as this driver and must not be
    // deleted.
    CDMADrv* RawDMADrvGet() override { return &hDMAIn; }
    CDMADrv* OutDMADrvGet() override { return &hDMAOut; }
    CPDPDrvFiske* PDPDrvGet() { return &hPDP; }

    // Offsets count from the engine's own block, not from the bank.
    u32 read(u32 offset) const override { return RegisterBlock(baseAddr_).read(offset); }
    void write(u32 offset, u32 value) override { RegisterBlock(baseAddr_).write(offset, value); }
    void ShadingGridSet(const ShadingGrid& grid) override;
    void ShadingTableSet(eFEFirstPixelType firstPixel, void* table, u32 stride) override;

    void StatsDMATransfer(void* miscDstAddr, void* tileDstAddr, u32 miscSize, u32 tileSize,
                          u32 rowSumSize, u32 columnSumSize) override;
    void TileMiscStatDMAOutputEnable(bool on) override;
    void AFTileDMATransfer(void* afTileDstAddr, u32 size) override;
    void AFTileDMAOutputEnable(bool on) override;
    void ThumbnailDMATransfer(void* address, u32 size) override;
    void LocalHistogramDMATransfer(void* address, u32 size) override;

  private:
    // Results are read from the same registers as settings, in the bank in use.
    u32 ResultRead(u32 offset) const override { return read(offset); }
    void TableAccess(u32 table, u32 component, u32* data, u32 offset, u32 size,
                     bool write) override;
    void HistogramControlChanged() override;

    static void DefaultsLoad(std::uintptr_t bank, int engine);
    /// From the start of the bank in use.
    std::uintptr_t AddressOf(u32 offset) const;
    /// The engine's output channels in that bank.
    RegisterBlock Outputs() const;
    void ChannelSet(u32 channel, const void* address, u32 bytes) const;

    // Index into the tables of offsets; fixed for the driver's life, as the stages' addresses were
    // worked out from the same number.
    const int engine_;
    CDMADrvFiskeSrc hDMAIn;
    CDMADrvFiskeDst hDMAOut;
    // hBLC, hIBLC, hAFIBLC and hLSC point at these.
    CGOCDrvFiske blackLevel_, inverseBlackLevel_, focusBlackLevel_;
    CLSCDrvFiske shading_;
    CPDPDrvFiske hPDP;
    // Set by Reset and cleared by the first RegDump after it.
    bool dumpPending_ = true;
};
