#pragma once
// A token that firmware and host pass to each other. Whoever gives it waits until it is taken, and
// the other way round.

#include "pellum/objects/CObject.h"

class CIPSynchro : public CObject {
  public:
    CIPSynchro(const char* name, CObject* parent, bool given);
    ~CIPSynchro() override;

    virtual void TokenGet() = 0;
    virtual void TokenGive() = 0;

    using CObject::Info;
    int Info() const override;

    static CIPSynchro* Instance() { return instance; }
    static CIPSynchro* instance;

  private:
    SEMA sema_;
};

/// The token lies in a scratch register.
class CIPSynchroReal final : public CIPSynchro {
  public:
    CIPSynchroReal(const char* name, CObject* parent, bool given);
    void TokenGet() override;
    void TokenGive() override;
};

/// Without a host: between tasks.
class CIPSynchroFake final : public CIPSynchro {
  public:
    CIPSynchroFake(const char* name, CObject* parent, bool given);
    ~CIPSynchroFake() override;
    void TokenGet() override;
    void TokenGive() override;

    using CObject::Info;
    int Info() const override;

  private:
    SEMA token_;
};
