/*
 * Reads, writes and measures files through CRPCClient, under names that callers give as a printf
 * format with arguments. One object at a time is registered as `instance`, from its constructor to
 * its destructor, and InstanceDbgLevel() and saveDebugFile() work through it. fileWrite(),
 * fileRead() and fileInfo() first build the name on the stack, then hold mutex_ while a helper
 * talks to the client. The helpers answer with a bool, which these three turn into 0 or -1.
 */
#include "camera/common/CDebugUtility.h"

#include "camera/common/rpc/CRPCClient.h"
#include "pellum/objects/CLogger.h"

#include <cstdio>
#include <cstring>

namespace {

constexpr int level_without_instance = 10; // errors
constexpr std::size_t name_size = 128;

// The text starts as zeros, and vsnprintf cuts a long name to `limit` - 1 characters and ends it
// with a null: a limit of 127 keeps 126.
struct Name {
    char text[name_size] = {};
    Name(std::size_t limit, const char* format, va_list arguments) {
        std::vsnprintf(text, limit, format, arguments);
    }
};

const char* word_for(bool success) { return success ? "Success" : "Fail"; }

} // namespace

// The name that the caller's `fmt` and what follows it make.
#define FORMAT_NAME(name, limit)                                                                   \
    va_list arguments;                                                                             \
    va_start(arguments, fmt);                                                                      \
    const Name name(limit, fmt, arguments);                                                        \
    va_end(arguments)

CDebugUtility::CDebugUtility(const char* name, CObject* parent) : CObject(name, parent) {
    // Checked before the assignment, which would replace an instance that is still registered.
    PELLUM_CHECK(ASSERT, NULL == instance);
    instance = this;
}

CDebugUtility::~CDebugUtility() { instance = nullptr; }

int CDebugUtility::InstanceDbgLevel() {
    // Lets code ask for a level before the object exists and after it is gone.
    return instance != nullptr ? instance->debugLevel_ : level_without_instance;
}

bool CDebugUtility::loadDataFile(const char* name, unsigned long maxLength, void* buffer,
                                 unsigned long size) {
    CRPCClient* const client = CRPCClient::instance;
    // strnlen stops at `maxLength`, so a name without a terminating null isn't read beyond it.
    if (client != nullptr && client->FileRead(name, strnlen(name, maxLength), buffer, size, 0) == 0)
        return true;
    PELLUM_ERROR(debugLevel_, "CRPCClient is not up yet\n");
    return false;
}

bool CDebugUtility::saveDataFile(const char* name, unsigned long maxLength, const void* data,
                                 unsigned long size) {
    if (CRPCClient* const client = CRPCClient::instance)
        return client->FileWrite(name, strnlen(name, maxLength), data, size, false) == 0;
    PELLUM_MESSAGE(debugLevel_, "CRPCClient is not up yet\n");
    return false;
}

bool CDebugUtility::getFileSize(const char* name, unsigned long nameLen, unsigned long& size) {
    // Cleared first, so that the caller finds 0 after a failure.
    size = 0;
    CRPCClient* const client = CRPCClient::instance;
    if (client == nullptr) return false;
    PELLUM_CHECK_TEXT(ASSERT, "pInfo->nameLen <= maxNameLen", nameLen <= CRPCClient::maxNameLen);
    // Starts as zeros, so what the name doesn't fill stays zero.
    sCIspCmdBackChannelDbgRPCFileInfo info = {};
    std::memcpy(info.name, name, strnlen(name, nameLen));
    info.nameLen = static_cast<std::uint32_t>(nameLen);
    if (client->FileInfo(&info) != 0) return false;
    size = info.info.size;
    return true;
}

int CDebugUtility::saveDebugFile(const void* pData, unsigned long sz, const char* fmt, ...) {
    PELLUM_CHECK(ASSERT, pData);
    PELLUM_CHECK(ASSERT, sz > 0);
    if (instance == nullptr) return -1;
    // The macro declares `arguments` and `name` in this scope and needs the format parameter to be
    // called `fmt`, so it fits once in a function.
    FORMAT_NAME(name, name_size);
    instance->saveDataFile(name.text, name_size, pData, sz);
    return 0;
}

int CDebugUtility::fileWrite(const void* pData, unsigned long size, const char* fmt, ...) {
    if (pData == nullptr || size == 0) {
        // Logs the bare format, as the name hasn't been built yet.
        CLogger::Error("ERR: ", __FILE__, __LINE__, "FileWrite invalid file %s", fmt);
        return -1;
    }
    FORMAT_NAME(name, name_size - 1);
    // The name is the call's own and is built outside the lock, which covers the transfer and the
    // message about it.
    const CScopedLock guard(mutex_);
    const bool done = saveDataFile(name.text, name_size, pData, size);
    CLogger::Debug("MSG: ", __func__, __LINE__, "Filewrite to %s %s", name.text, word_for(done));
    return done ? 0 : -1;
}

int CDebugUtility::fileRead(void* pData, unsigned long size, const char* fmt, ...) {
    if (pData == nullptr || size == 0) {
        CLogger::Error("ERR: ", __FILE__, __LINE__, "FileRead invalid file %s", fmt);
        return -1;
    }
    FORMAT_NAME(name, name_size - 1);
    const CScopedLock guard(mutex_);
    const bool done = loadDataFile(name.text, name_size, pData, size);
    CLogger::Debug("MSG: ", __func__, __LINE__, "Fileread to %s %s", name.text, word_for(done));
    return done ? 0 : -1;
}

int CDebugUtility::fileInfo(unsigned long& size, const char* fmt, ...) {
    FORMAT_NAME(name, name_size - 1);
    const CScopedLock guard(mutex_);
    const bool done = getFileSize(name.text, name_size, size);
    // After a failure the size logged here is 0, as getFileSize() clears it before it asks.
    CLogger::Debug("MSG: ", __func__, __LINE__, "FileInfo %s %s %zu", name.text, word_for(done),
                   size);
    return done ? 0 : -1;
}
