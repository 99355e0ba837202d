#pragma once
// The camera's controller for this generation of the chip. The camera is powered on when the
// constructor comes back.

#include "camera/controller/intake/CDualStreamControllerBase.h"

/// A command's name; null when it has none.
const char* GetString_eCIspCmdID(unsigned long id);

class CDualStreamController final : public CDualStreamControllerBase {
  public:
    CDualStreamController(const char* name, CObject* parent, int priority, const Links& links,
                          bool sharedCached, bool poolManagerFlag, std::size_t chTot,
                          bool configFlag);
    ~CDualStreamController() override { TearDown(); }

    /// The channels that the platform has for a camera.
    static Links LinksOfPlatform();

    const char* CmdStringGet(std::uint32_t id) const override; ///< never null

  private:
    CDSControllerBase* ControllerCreate(const char* name, int priority,
                                        CBufferPoolDynamicManager* poolManager, bool sharedCached,
                                        std::size_t chTot) override;
    void ControllerDelete(CDSControllerBase* controller) override;
};
