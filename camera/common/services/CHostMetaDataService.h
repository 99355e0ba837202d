#pragma once
// Hands out the entries of the DMA section in a frame's metadata for the host. Any task may call.

#include "camera/common/PooledMutex.h"
#include "camera/common/services/Singleton.h"
#include "camera/records/channels.h"
#include "camera/records/pipeline/dma_config.h"
#include "pellum/objects/CObject.h"

class CHostMetaDataService final : public CObject, public Singleton<CHostMetaDataService> {
  public:
    CHostMetaDataService(const char* name, CObject* parent);

    /// Null when the block has no such section, or the section is full.
    sDMAConfigInfo* DMAConfigOneSectionGet(std::size_t ch, const HostBlock& block);

  private:
    struct Mutex : PooledMutex {
        Mutex() : PooledMutex("dmaConfigInfoMutex[ch] != (PELLUMMUTEX)0") {}
    };
    Mutex dmaConfigInfoMutex[ISP_CAMERA_CHANNEL_TOT];
};
