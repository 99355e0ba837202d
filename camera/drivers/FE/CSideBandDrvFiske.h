#pragma once

#include "camera/drivers/FE/CSideBandDrv.h"
#include "camera/drivers/FE/FieldBlock.h"

class CSideBandInDrvFiske final : public CSideBandInDrv {
  public:
    CSideBandInDrvFiske(const char* name, CObject* parent, unsigned long blockIndex);

    int Reset() override;
    void StreamIDSelect(bool enable, unsigned char id, unsigned char streamId,
                        eSBDataDestination destination) override;
    /// Adds an output; SB_DATA_DST_NONE takes all away.
    void Destination(eSBDataDestination destination) override;
    void Go() override;
    void Enable(bool on) override; ///< its interrupt; calls nest

  private:
    fe::FieldBlock Registers() const { return fe::FieldBlock(baseAddr_); }

    const std::uintptr_t route_; ///< its word in the configuration block
};

class CSideBandOutDrvFiske final : public CSideBandOutDrv {
  public:
    CSideBandOutDrvFiske(const char* name, CObject* parent, eSBDataDestination destination);

    int Reset() override;
    void StreamSize(unsigned long bytes) override;
    void QChainSet(unsigned int queues) override;
    void UpdateBandwidth(unsigned int read, unsigned int write) override;
    void OutputDMAConfig(void* addr, unsigned int dataSize) override;
    void OutputDMAEnable(bool on) override;
    void Enable(bool on) override; ///< its interrupt; calls nest

  private:
    fe::FieldBlock Registers() const { return fe::FieldBlock(baseAddr_); }
    fe::FieldBlock Dma() const;
};
