#pragma once
// Writes debug data into files of the host's, through the back channel. For tasks; each call waits
// for the host.

#include "neural/common/misc/resources.h"
#include "pellum/objects/CObject.h"

class CDebugUtility final : public CObject {
  public:
    CDebugUtility(const char* name, CObject* parent);
    ~CDebugUtility() override;

    /// The data lie in shared memory. 1 when they are written, else 0.
    int saveDataFile(const char* name, std::size_t maxNameLen, const void* data,
                     std::size_t length);
    /// The data may lie anywhere.
    [[gnu::format(printf, 4, 5)]] bool fileWrite(const void* data, std::size_t length,
                                                 const char* format, ...);

    static int InstanceDbgLevel() { return instance != nullptr ? instance->DbgLevelGet() : 10; }
    static CDebugUtility* Instance() { return instance; }
    static CDebugUtility* instance;

  private:
    neural::Mutex mutex_;
    char name_[128] = {};
};

/// Reads five files of the host's and writes them back under other names, a hundred times. Ends at
/// the first failure, with a line in the log.
void CDebugUtilityRPCTest();
