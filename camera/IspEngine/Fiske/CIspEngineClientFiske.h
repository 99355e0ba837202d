#pragma once
// One user's access to the ISP engine.

#include "pellum/objects/CObject.h"

class CIspEngineClient : public CObject {
  public:
    using CObject::CObject;
};

class CIspEngineClientFiske final : public CIspEngineClient {
  public:
    CIspEngineClientFiske(const char* name, CObject* parent, unsigned int nbrOfReq, bool cfgDb);
};
