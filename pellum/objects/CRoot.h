#pragma once
// The object under which an application hangs its top objects.

#include "pellum/objects/CObject.h"

class CRoot final : public CObject {
  public:
    static CRoot* Instance(); ///< built at its first use
    ~CRoot() override;
    static CRoot* instance;

  private:
    CRoot();
};
