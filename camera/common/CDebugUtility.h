#pragma once
// Files on the host, for code that dumps what it works on or replays it. Every call waits for the
// host: none is for interrupts. There may be no instance.

#include "camera/common/PooledMutex.h"
#include "pellum/objects/CObject.h"

#include <cstdarg>

class CDebugUtility final : public CObject {
  public:
    CDebugUtility(const char* name, CObject* parent);
    ~CDebugUtility() override;

    /// A debug level for code without an object of its own.
    static int InstanceDbgLevel();

    // True on success. A name ends at its NUL or after `maxLength` characters.
    bool loadDataFile(const char* name, unsigned long maxLength, void* buffer, unsigned long size);
    bool saveDataFile(const char* name, unsigned long maxLength, const void* data,
                      unsigned long size);
    bool getFileSize(const char* name, unsigned long nameLen, unsigned long& size);

    /// For dumps that nobody depends on: -1 without an instance, else 0 whatever has happened.
    [[gnu::format(printf, 3, 4)]] static int saveDebugFile(const void* pData, unsigned long sz,
                                                           const char* fmt, ...);

    // 0 or -1, and a line in the log. Names are cut to 126 characters.
    [[gnu::format(printf, 4, 5)]] int fileWrite(const void* pData, unsigned long size,
                                                const char* fmt, ...);
    [[gnu::format(printf, 4, 5)]] int fileRead(void* pData, unsigned long size, const char* fmt,
                                               ...);
    [[gnu::format(printf, 3, 4)]] int fileInfo(unsigned long& size, const char* fmt, ...);

    static inline CDebugUtility* instance = nullptr;

  private:
    PooledMutex mutex_; ///< the last three go to the host, and into the log, one after the other
};
