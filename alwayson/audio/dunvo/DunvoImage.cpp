#include "alwayson/audio/dunvo/DunvoImage.h"

#include "alwayson/audio/check.h"
#include "alwayson/audio/keyword/memory.h"
#include "alwayson/audio/registers.h"

namespace audio {
namespace {

struct MetadataRecord {
    std::uint32_t magic, version;
    std::uint32_t names[2]; ///< from the first segment's address; 0: none
    std::uint32_t build;
    std::uint32_t unused[3];
    std::uint32_t tagsOffset, tagsSize;
};

std::optional<std::uint8_t> find_flag(OSPRYBytes tags) {
    struct {
        std::uint32_t tag, length;
    } head;
    std::uint8_t flag;
    for (std::uint64_t at = 0; nde::read(tags, at, head); at += sizeof head + head.length)
        if (head.tag == code("DSRL") && head.length == 1 && nde::read(tags, at + sizeof head, flag))
            return flag;
    return std::nullopt;
}

} // namespace

kor_status DunvoImage::open(OSPRYBytes image) {
    DunvoImageFooter footer;
    if (!nde::read(image, image.size() - sizeof footer, footer)) return KOR_ST_BAD_CONFIGURATION;
    if (footer.magic != footer.right_magic) {
        segments_[0] = {0, image};
        count_ = 1;
        return KOR_ST_OK;
    }
    if (footer.version != footer.right_version) return KOR_ST_BAD_CONFIGURATION;
    if (footer.segments > most_segments) {
        AUDIO_LOG("DunvoMapper: too many segments %d, max %d", footer.segments, int{most_segments});
        return KOR_ST_INVALID_ARGUMENT;
    }
    if (footer.segments < 2) {
        AUDIO_LOG("DunvoMapper::performMapSegments() regpre_seg(%p) or regpost_seg(%p) missing "
                  "from firmware binary",
                  footer.segments ? image.data() : nullptr, nullptr);
        return KOR_ST_INVALID_ARGUMENT;
    }
    return readTable(image, footer.tableOffset, footer.segments);
}

kor_status DunvoImage::readTable(OSPRYBytes image, std::uint64_t offset, std::uint32_t count) {
    constexpr std::uint64_t window = audio_registers::dsp.size;
    for (std::uint32_t i = 0; i < count; ++i) {
        DunvoSegmentRecord record;
        if (!nde::read(image, offset + i * sizeof record, record)) return KOR_ST_INVALID_ARGUMENT;
        const auto bytes = nde::part(image, record.offset, record.size);
        const std::uint32_t extent = record.memorySize ? record.memorySize : record.size;
        if (!bytes || record.size > extent) return KOR_ST_INVALID_ARGUMENT;
        const bool isMemory = i != 0 && i != count - 1;
        if (isMemory && (record.address > window || extent > window - record.address))
            return KOR_ST_NOT_FOUND;
        if (isMemory && record.address % 4 != 0) return KOR_ST_MISALIGNED;
        segments_[i] = {record.address, *bytes};
    }
    count_ = count;
    return KOR_ST_OK;
}

OSPRYBytes DunvoImage::nameAt(std::uint32_t offset) const {
    const std::uint64_t address = segments_[0].address + offset;
    for (const auto& [start, bytes] : std::span(segments_, count_)) {
        if (offset == 0 || address - start >= bytes.size()) continue;
        const OSPRYBytes rest = bytes.subspan(address - start);
        const std::size_t length = std::ranges::find(rest, std::byte{}) - rest.begin();
        return rest.first(std::min<std::size_t>(length, 256));
    }
    return {};
}

std::optional<DunvoImage::Metadata> DunvoImage::metadata() const {
    const OSPRYBytes first = segments_[0].bytes;
    for (const std::uint32_t at : {0x20, 0xc0, 0x204, 0xc00, 0x1020, 0x1204, 0x4020, 0x4204}) {
        MetadataRecord record;
        if (!nde::read(first, at, record) || record.magic != code("diuu") || record.version != 4)
            continue;
        const auto tags = nde::part(first, record.tagsOffset, record.tagsSize);
        return Metadata{{nameAt(record.names[0]), nameAt(record.names[1])},
                        record.build,
                        tags && isSegmented() ? find_flag(*tags) : std::nullopt};
    }
    return std::nullopt;
}

} // namespace audio
