#include "chip/host/pellum/bundle_reader.h"

#include <algorithm>
#include <cstring>

namespace chip {

namespace {

using Bytes = std::span<const std::byte>;

bool holds(Bytes block, std::uint64_t offset, std::uint64_t size) {
    return offset + size <= block.size();
}

template <typename Record>
std::optional<Record> record(Bytes block, std::uint64_t first, std::uint64_t index) {
    const std::uint64_t offset = first + index * sizeof(Record);
    if (!holds(block, offset, sizeof(Record))) return std::nullopt;
    Record it;
    std::memcpy(&it, &block[offset], sizeof(it));
    return it;
}

std::string text(const sBundleName& name) {
    return {name.text, strnlen(name.text, std::min<std::size_t>(name.length, sizeof(name.text)))};
}

} // namespace

std::optional<Bundle> read_bundle(Bytes block) {
    const auto header = record<sBundleHeader>(block, 0, 0);
    if (!header || header->size > block.size()) return std::nullopt;
    block = block.first(header->size);
    Bundle bundle = {.name = text(header->name), .directories = {}, .files = {}};

    for (std::uint32_t id = 0; id < header->directories; ++id) {
        const auto it = record<sBundleDirectory>(block, header->directoryRecords, id);
        if (!it || it->id != id) return std::nullopt;
        bundle.directories.push_back(text(it->name));
    }
    for (std::uint32_t id = 0; id < header->files; ++id) {
        const auto it = record<sBundleFile>(block, header->fileRecords, id);
        if (!it || it->id != id || !holds(block, it->offset, it->size)) return std::nullopt;
        const Bytes data = block.subspan(it->offset, it->size);
        const bool has_directory = it->directory < bundle.directories.size();
        bundle.files.push_back({.directory = has_directory ? bundle.directories[it->directory] : "",
                                .name = text(it->name),
                                .data = {data.begin(), data.end()},
                                .tags = std::to_array(it->tags)});
    }
    return bundle;
}

std::vector<Bundle> read_bundles(const MemoryServer& memory) {
    std::vector<Bundle> all;
    for (const MemoryServer::Block& block : memory.blocks()) {
        if (block.tag != pellum_bundle_tag) continue;
        if (auto bundle = read_bundle({block.memory.data, block.memory.size}))
            all.push_back(std::move(*bundle));
    }
    return all;
}

} // namespace chip
