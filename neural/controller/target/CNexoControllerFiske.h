/*
 * Fits the general controller to this generation: a fixed stack and stream count, names for
 * command ids, and no further controller object.
 */
#pragma once
// The controller of this hardware generation. Powered on for as long as it lives.

#include "neural/controller/target/CNEXOController.h"
#include "pellum/objects/CLogger.h"

class CNexoControllerFiske final : public CNEXOController {
  public:
    CNexoControllerFiske(const char* name, CObject* parent, int priority, const Channels& channels,
                         bool describeEmptySlots)
        : CNEXOController(name, parent, priority, stack, channels, describeEmptySlots, streams) {
        // Power-on waits for this body and power-off comes in the destructor, because the base's
        // own constructor and destructor can't reach the overrides below.
        Setup();
    }
    ~CNexoControllerFiske() override { TearDown(); }

  private:
    static constexpr std::size_t stack = 0x3800, streams = 3;

    const char* CmdStringGet(std::uint32_t id) const override {
        // An unknown id still gets a string, so callers can print the result with %s.
        if (const char* const name = GetString_eCQelCmdID(id)) return name;
        PELLUM_ERROR(DbgLevelGet(), "ID 0x%x not supported!", id);
        return "UNKNOWN ID";
    }
    CObject* ControllerCreate() override { return nullptr; }
    CObject* ControllerDelete(CObject* controller) override { return controller; }
};
