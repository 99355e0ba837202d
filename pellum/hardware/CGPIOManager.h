/*
 * Defines access to a set of 32-bit registers by index: a subclass does the reading and writing,
 * while the base holds the number of registers for its report. The object can be reached through
 * Instance() from its construction until its destruction.
 */
#pragma once
// The scratch registers that the host sees, too.

#include "pellum/check.h"
#include "pellum/objects/CObject.h"

class CGPIOManager : public CObject {
  public:
    CGPIOManager(const char* name, CObject* parent, std::size_t tot)
        : CObject(name, parent), tot_(tot) {
        PELLUM_CHECK(PRE, tot > 0, (void)0);
        PELLUM_CHECK(PRE, instance == NULL, (void)0);
        instance = this;
    }
    ~CGPIOManager() override { instance = nullptr; }

    virtual std::uint32_t Read(std::size_t index) const = 0;
    virtual void Write(std::size_t index, std::uint32_t value) = 0;

    using CObject::Info;
    int Info() const override {
        CObject::Info();
        return Outputter()("  GPIO registers = %zu\n", tot_);
    }

    static CGPIOManager* Instance() { return instance; }
    inline static CGPIOManager* instance = nullptr;

  protected:
    const std::size_t tot_;
};
