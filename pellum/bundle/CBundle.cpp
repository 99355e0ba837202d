#include "pellum/bundle/CBundle.h"

#include "arch/cache.h"
#include "arch/processor.h"
#include "arch/round_up.h"
#include "pellum/check.h"
#include "pellum/link/CSharedMemory.h"
#include "pellum/make.h"

#include <algorithm>
#include <new>

namespace {

constexpr std::size_t size_granule = 64;

sBundleName name_of(const char* name, std::uint32_t length) {
    sBundleName it = {.text = {}, .length = std::min<std::uint32_t>(length, sizeof(it.text))};
    std::copy_n(name, it.length, it.text);
    return it;
}

void write_back(const std::byte* address, std::size_t size) {
    arch::data_cache_range(arch::CacheOperation::clean, reinterpret_cast<std::uintptr_t>(address),
                           size);
    arch::barrier();
}

} // namespace

CBundle::CBundle(std::uint32_t maxDirectories, std::uint32_t maxFiles, std::uint32_t dataSize,
                 const char* name, std::uint32_t nameLength)
    : CObject(name, nullptr), maxDirNbr_(maxDirectories), maxFileNbr_(maxFiles) {
    const std::uint64_t directoryRecords = sizeof(sBundleHeader);
    const std::uint64_t fileRecords = directoryRecords + sizeof(sBundleDirectory) * maxDirectories;
    curFileOffset_ = fileRecords + sizeof(sBundleFile) * maxFiles;
    maxTotBundleSize_ = arch::round_up(curFileOffset_ + dataSize, size_granule);
    // Whatever the host can grant has a size of 32 bits.
    pSharedMemory_ =
        static_cast<std::byte*>(CSharedMemory::Malloc(maxTotBundleSize_, pellum_bundle_tag));
    PELLUM_CHECK(ASSERT, NULL != pSharedMemory_);
    areas_ = pellum::create_array<Area>("NULL != areas_", maxFiles);

    pHeader_ = new (pSharedMemory_) sBundleHeader{};
    pHeader_->name = name_of(name, nameLength);
    pHeader_->size = static_cast<std::uint32_t>(maxTotBundleSize_);
    pHeader_->directoryRecords = static_cast<std::uint32_t>(directoryRecords);
    pHeader_->fileRecords = static_cast<std::uint32_t>(fileRecords);
    pDirList_ = reinterpret_cast<sBundleDirectory*>(pSharedMemory_ + directoryRecords);
    pFileList_ = reinterpret_cast<sBundleFile*>(pSharedMemory_ + fileRecords);
    for (sBundleDirectory& it : std::span(pDirList_, maxDirectories))
        it.id = INVALID_ID;
    for (sBundleFile& it : std::span(pFileList_, maxFiles))
        it.id = INVALID_ID;
}

CBundle::~CBundle() {
    delete[] areas_;
    CSharedMemory::Free(pSharedMemory_);
}

std::uint32_t CBundle::CreateDir(const char* name, std::uint32_t nameLength, std::uint32_t value) {
    if (directories_ == maxDirNbr_) return INVALID_ID;
    const std::uint32_t id = directories_++;
    pDirList_[id] = {.name = name_of(name, nameLength), .unused = 0, .value = value, .id = id};
    pHeader_->directories = directories_;
    return id;
}

std::uint32_t CBundle::CreateFile(const char* name, std::uint32_t nameLength,
                                  std::uint32_t maxFileSize, std::uint32_t directory,
                                  std::uint32_t value) {
    if (files_ == maxFileNbr_) return INVALID_ID;
    PELLUM_CHECK(ASSERT, curFileOffset_ + maxFileSize <= maxTotBundleSize_, return INVALID_ID);
    const std::uint32_t id = files_++;
    areas_[id] = {static_cast<std::uint32_t>(curFileOffset_), maxFileSize};
    curFileOffset_ += maxFileSize;
    pFileList_[id] = {.name = name_of(name, nameLength),
                      .maxSize = maxFileSize,
                      .size = 0,
                      .offset = areas_[id].offset,
                      .directory = directory,
                      .id = id,
                      .value = value,
                      .unused = 0,
                      .clean = 0,
                      .tags = {}};
    pHeader_->files = files_;
    return id;
}

bool CBundle::Exists(std::uint32_t id) const {
    PELLUM_CHECK(PRE, id < maxFileNbr_, return false);
    PELLUM_CHECK_TEXT(PRE, "pFile->id != INVALID_ID", id < files_, return false);
    return true;
}

int CBundle::WriteFile(std::uint32_t id, std::uint32_t size, const void* data, std::uint32_t offset,
                       std::uint32_t clean) {
    if (!Exists(id)) return -1;
    PELLUM_CHECK_TEXT(PRE, "offset + size <= pFile->maxSize",
                      std::uint64_t{offset} + size <= areas_[id].maxSize, return -1);
    std::byte* const place = pSharedMemory_ + areas_[id].offset + offset;
    std::copy_n(static_cast<const std::byte*>(data), size, place);
    pFileList_[id].size = offset + size;
    if (clean != 0) write_back(place, size);
    pFileList_[id].clean = clean;
    return 0;
}

void CBundle::SetTag(std::uint32_t id, std::uint32_t tagId, std::uint32_t value) {
    if (!Exists(id)) return;
    PELLUM_CHECK(PRE, tagId < MAX_TAG_ID, return );
    pFileList_[id].tags[tagId] = value;
}

int CBundle::FlushAll() {
    write_back(pSharedMemory_, maxTotBundleSize_);
    return 0;
}
