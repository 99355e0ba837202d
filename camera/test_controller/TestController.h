#pragma once
// Shows what the firmware can do for its host, in the place of the camera's own controller.

#include "camera/test_controller/TestDump.h"
#include "camera/test_controller/TestLending.h"
#include "camera/test_controller/TestNetworks.h"
#include "camera/test_controller/TestServices.h"
#include "camera/test_controller/test_commands.h"
#include "pellum/link/CController.h"

namespace camera {

class TestController final : public CController {
  public:
    TestController(const char* name, CObject* parent, CChannelManager* io, std::size_t ioIndex,
                   CChannelManager* toHost, std::size_t toHostIndex);

  private:
    int CmdProcessor(void* message, std::uint32_t insize, std::uint32_t* outsize) override;
    std::uint32_t Run(TestCommand& command, std::uint32_t size);

    TestServices services_;
    std::uint32_t count_ = 0;
    TestLending lending_{this};
    TestDump dump_;
    TestNetworks networks_{this};
};

} // namespace camera
