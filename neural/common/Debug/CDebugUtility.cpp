/*
 * Stores debug data in files on the host by way of CRPCClient. fileWrite() formats the name,
 * copies the data into a shared block and passes both to saveDataFile(), which waits for the
 * host's answer; the block is freed after that. The test at the end sends files of known sizes
 * through the same path, reading each from the host and writing it back.
 */
#include "neural/common/Debug/CDebugUtility.h"

#include "arch/tag.h"
#include "neural/common/framework/CRPCClient.h"
#include "pellum/link/CSharedMemory.h"
#include "pellum/objects/CLogger.h"
#include "pellum/tasks/CScopedLock.h"

#include <cstdio>

CDebugUtility* CDebugUtility::instance = nullptr;

namespace {

struct FreeShared {
    void operator()(void* block) const { CSharedMemory::Free(block); }
};
using SharedBlock = std::unique_ptr<void, FreeShared>;

// CRPCClient sets its instance at the end of its constructor and clears it at the start of its
// destructor, so a pointer here means a client that is fully built.
bool client_is_up() {
    if (CRPCClient::instance != nullptr) return true;
    PELLUM_ERROR(CDebugUtility::InstanceDbgLevel(), "CRPCClient is not up yet\n");
    return false;
}

struct TestFile {
    const char* name;
    std::uint32_t size;
};

bool copy_test_file(const TestFile& file, int round) {
    constexpr std::uint32_t tag = arch::tag("MISC");
    const int level = CDebugUtility::InstanceDbgLevel();
    const std::size_t nameLen = std::strlen(file.name);
    std::uint32_t size = 0;
    if (!client_is_up() || CRPCClient::instance->FileInfo(file.name, nameLen, &size) != 0) {
        PELLUM_ERROR(level, "CRPCClient is down");
        return false;
    }
    // A size other than the expected one leaves the block null, and the copy ends below as a
    // failed load: 321 bytes for operationbuf.bin, say, where 320 are due.
    const SharedBlock block(size == file.size ? CSharedMemory::Malloc(size, tag) : nullptr);
    if (block) std::memset(block.get(), 0, size);
    if (!block || CRPCClient::instance->FileRead(file.name, nameLen, block.get(), size, 0) != 0) {
        PELLUM_ERROR(level, "Load %s failed", file.name);
        return false;
    }
    // In round 3 iobuf0.bin is written as ref3/iobuf0.bin. fileWrite() makes a second shared copy,
    // so two blocks of this size are needed at once.
    return CDebugUtility::instance->fileWrite(block.get(), size, "ref%d/%s", round, file.name);
}

} // namespace

CDebugUtility::CDebugUtility(const char* name, CObject* parent) : CObject(name, parent) {
    PELLUM_CHECK_TEXT(ASSERT, "__null == instance", instance == nullptr);
    instance = this;
}

CDebugUtility::~CDebugUtility() { instance = nullptr; }

int CDebugUtility::saveDataFile(const char* name, std::size_t maxNameLen, const void* data,
                                std::size_t length) {
    return client_is_up() &&
           CRPCClient::instance->FileWrite(name, strnlen(name, maxNameLen), data,
                                           static_cast<std::uint32_t>(length), false) == 0;
}

bool CDebugUtility::fileWrite(const void* data, std::size_t length, const char* format, ...) {
    constexpr std::uint32_t tag = arch::tag("FWRT");
    if (data == nullptr || length == 0) {
        PELLUM_ERROR(DbgLevelGet(), "FileWrite invalid file %s", format);
        return false;
    }
    // Held until the host has answered: name_ is shared by all callers, and the file request
    // carries only a pointer to it, which the client's task reads later.
    const CScopedLock guard(mutex_);
    va_list arguments;
    va_start(arguments, format);
    // A name longer than 127 characters is cut off there, with the terminating zero kept.
    std::vsnprintf(name_, sizeof(name_), format, arguments);
    va_end(arguments);

    const SharedBlock block(CSharedMemory::Malloc(length, tag));
    if (!block) return false;
    std::memcpy(block.get(), data, length);
    return saveDataFile(name_, sizeof(name_), block.get(), length) != 0;
}

void CDebugUtilityRPCTest() {
    constexpr int rounds = 100;
    constexpr TestFile files[] = {{"operationbuf.bin", 320},
                                  {"actionbuf.bin", 832},
                                  {"iobuf0.bin", 256000},
                                  {"iobuf1.bin", 1433600},
                                  {"iobuf2.bin", 200704}};
    // Owns a utility only when none existed. It then goes away on return and clears the instance
    // again; one that was there before is left alone.
    std::unique_ptr<CDebugUtility> own;
    if (CDebugUtility::instance == nullptr)
        own = neural::make<CDebugUtility>("__null != pDbg", "myDbg", nullptr);
    for (int round = 0; round < rounds; ++round)
        for (const TestFile& file : files)
            if (!copy_test_file(file, round)) return;
}
