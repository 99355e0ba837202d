#pragma once
// The camera's way to the neural accelerator's firmware.

#include "camera/standins/TakesProperties.h"
#include "pellum/filters/CFilter.h"

class CNexoClient : public CFilter, public camera::TakesProperties<CNexoClient> {
  public:
    CNexoClient(const char* name, CObject* parent, int priority);
    ~CNexoClient() override;

    /// Memory for both firmwares, never null. The other one knows it by `index`.
    void* GetIpcSharedBuffer(std::uint64_t size, std::uint32_t& index);
    int ReturnIpcSharedBuffer(void* address, std::uint32_t index);

    static inline CNexoClient* instance = nullptr;
    static inline bool inited[4] = {}; ///< by endpoint: the host has bound it
};
