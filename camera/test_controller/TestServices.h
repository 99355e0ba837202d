#pragma once
// The test controller's commands for what `common/` offers: the way back to the host, workers and
// profilers. Owns what the camera's own controller owns elsewhere.

#include "camera/test_controller/test_commands.h"
#include "pellum/objects/CObject.h"

class CChannelManager;

namespace camera {

class TestServices final : public CObject {
  public:
    TestServices(CObject* controller, int priority, CChannelManager* toHost, std::size_t index);

    /// Leaves commands alone that aren't its own.
    void Run(TestCommand& command);

    void BeforeSleep();
    void AfterSleep();

  private:
    std::uint32_t Work(std::uint32_t milliseconds);

    std::uint32_t traced_ = 0;
};

} // namespace camera
