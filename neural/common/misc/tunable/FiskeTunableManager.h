#pragma once

#include "neural/common/misc/tunable/TunableManager.h"

class FiskeTunableManager final : public TunableManager {
  public:
    /// Writes all tables: the engine has to be powered.
    FiskeTunableManager(const char* name, int versionType, CObject* parent);

    /// After a suspension: the coprocessor's own settings. The engine's follow its power-up.
    void Reset() override;

  private:
    void writeWispRassel() const;
};
