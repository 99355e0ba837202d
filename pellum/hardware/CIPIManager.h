#pragma once
// The doorbells between the firmware and its host. Every operation is one register access, good
// anywhere.

#include "pellum/objects/CObject.h"

class CIPIManager : public CObject {
  public:
    CIPIManager(const char* name, CObject* parent) : CObject(name, parent) { instance = this; }
    ~CIPIManager() override { instance = nullptr; }

    virtual void Set(unsigned doorbell) = 0;   ///< rings the other side
    virtual void Clear(unsigned doorbell) = 0; ///< answers the other side's ring
    virtual int Pending(unsigned doorbell) const = 0;

    static CIPIManager* Instance() { return instance; }
    inline static CIPIManager* instance = nullptr;
};
