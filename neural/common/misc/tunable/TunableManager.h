#pragma once
// Writes the hardware's fixed register settings, and keeps those that a power-off loses for writing
// them again. A chip without known settings gets a manager that does nothing.

#include "neural/common/misc/chip_id.h"
#include "neural/common/misc/tunable/tunable_registers.h"
#include "pellum/objects/CObject.h"

#include <memory>

class TunableManager : public CObject {
  public:
    static TunableManager* Create(eNexoVersionID version, CObject* parent);
    /// With room for no captured registers, it is the one that does nothing.
    TunableManager(const char* name, CObject* parent, std::size_t capturedMax);
    ~TunableManager() override;

    void WriteTunables(const sTunableTable* tunable_table) const;
    /// Captures what the table's registers hold now; with `reset`, in place of all earlier ones.
    void LoadTunables(const sTunableTable* tunable_table, bool reset);
    void CompleteLoading() { loaded_ = true; }
    void ReloadTunables() const;
    virtual void Reset() { ReloadTunables(); }
    /// For generations whose settings name a data stream.
    virtual void UpdateDSID(std::uint32_t) {}

    static TunableManager* mInstance;

  private:
    struct Captured {
        std::uintptr_t address;
        std::uint32_t value;
    };
    bool Enabled() const; ///< warns if not

    bool loaded_ = false;
    const std::size_t mLoadedTunablesSizeMax;
    std::size_t mLoadedTunablesSize = 0;
    std::unique_ptr<Captured[]> mLoadedTunables;
};

/// Builds the manager of this hardware generation.
TunableManager* HxTunableManager(CObject* parent, int versionType);
