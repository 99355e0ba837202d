/*
 * Creates directories and files in a bundle and stops the firmware if the bundle has no valid id
 * for them. The id from add_directory() says where add_file() puts its file.
 */
#pragma once
// The steps that all of the engine's dumps share.

#include "pellum/bundle/CBundle.h"
#include "pellum/check.h"

#include <initializer_list>
#include <string_view>

namespace isp {

inline std::uint32_t add_directory(CBundle& bundle, std::string_view name) {
    const std::uint32_t dirId =
        bundle.CreateDir(name.data(), static_cast<std::uint32_t>(name.size()), 0);
    PELLUM_CHECK(ASSERT, dirId != CBundle::INVALID_ID);
    return dirId;
}

/// Without `data` the file is left to be written.
inline std::uint32_t add_file(CBundle& bundle, std::uint32_t dirId, std::string_view name,
                              const void* data, std::uint32_t size,
                              std::initializer_list<std::uint32_t> tags = {}) {
    // The file gets its full size here, even without data, so the caller can fill it later through
    // the returned id.
    const std::uint32_t fileId =
        bundle.CreateFile(name.data(), static_cast<std::uint32_t>(name.size()), size, dirId, 0);
    PELLUM_CHECK(ASSERT, fileId != CBundle::INVALID_ID);
    if (data != nullptr && size != 0) bundle.WriteFile(fileId, size, data, 0, 0);
    // Tags are numbered by their place in the list: the first becomes tag 0, the second tag 1.
    std::uint32_t tagId = 0;
    for (const std::uint32_t tag : tags)
        bundle.SetTag(fileId, tagId++, tag);
    return fileId;
}

} // namespace isp
