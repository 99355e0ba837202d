#pragma once
// Named files for the host, in one block of shared memory; wire.h has the layout. A bundle belongs
// to the task that builds it. Nothing is ever read back from the block, which the host can change.

#include "pellum/bundle/wire.h"
#include "pellum/objects/CObject.h"

class CBundle final : public CObject {
  public:
    static constexpr std::uint32_t INVALID_ID = pellum_bundle_no_id;
    static constexpr std::uint32_t MAX_TAG_ID = sizeof(sBundleFile::tags) / sizeof(std::uint32_t);

    /// Names are cut to 32 bytes.
    CBundle(std::uint32_t maxDirectories, std::uint32_t maxFiles, std::uint32_t dataSize,
            const char* name, std::uint32_t nameLength);
    ~CBundle() override;

    // The new one's identifier; INVALID_ID when all records are in use.
    std::uint32_t CreateDir(const char* name, std::uint32_t nameLength, std::uint32_t value);
    std::uint32_t CreateFile(const char* name, std::uint32_t nameLength, std::uint32_t maxFileSize,
                             std::uint32_t directory, std::uint32_t value);

    /// The file ends where this write does. With `clean` the host sees the data at once. 0, or -1.
    int WriteFile(std::uint32_t id, std::uint32_t size, const void* data, std::uint32_t offset,
                  std::uint32_t clean);
    void SetTag(std::uint32_t id, std::uint32_t tagId, std::uint32_t value);
    /// The host sees all of it.
    int FlushAll();

    using CObject::Info;
    int Info() const override { return 0; }

  private:
    /// Where a file's data are.
    struct Area {
        std::uint32_t offset;
        std::uint32_t maxSize;
    };
    bool Exists(std::uint32_t id) const;

    const std::uint32_t maxDirNbr_;
    const std::uint32_t maxFileNbr_;
    std::uint64_t maxTotBundleSize_;
    std::uint64_t curFileOffset_;
    std::uint32_t directories_ = 0;
    std::uint32_t files_ = 0;
    Area* areas_;
    std::byte* pSharedMemory_;
    sBundleHeader* pHeader_;
    sBundleDirectory* pDirList_;
    sBundleFile* pFileList_;
};
