#include "alwayson/audio/dunvo/dunvo_cluster.h"

#include "alwayson/audio/check.h"
#include "alwayson/audio/dsp/lanes.h"
#include "alwayson/audio/hardware/devices.h"
#include "kernel/memory/malloc.h"

#include <atomic>

namespace audio {

void write_dsp_words(std::uint32_t offset, OSPRYBytes data) {
    for (std::uint32_t at = 0; at + 4 <= data.size(); at += 4)
        gDev_ZEPH_DUNVO.write(offset + at, dsp::load<std::uint32_t>(&data[at]));
}

// --- the mapper -------------------------------------------------------------------------------

kor_status DunvoMapper::keep(std::span<std::byte>& copy, OSPRYBytes pairs, const char* name) {
    if (copy.empty() && !pairs.empty()) {
        auto* const memory = static_cast<std::byte*>(_kor_malloc(pairs.size()));
        if (!memory) {
            AUDIO_LOG("DunvoMapper: no %s_data", name);
            return KOR_ST_NO_MEMORY;
        }
        copy = {memory, pairs.size()};
    }
    if (copy.size() != pairs.size()) {
        AUDIO_LOG("DunvoMapper: size mismatch %s_size(%zu) %s_seg->size(%zu)", name, copy.size(),
                  name, pairs.size());
        return KOR_ST_BAD_CONFIGURATION;
    }
    std::ranges::copy(pairs, copy.begin());
    return KOR_ST_OK;
}

kor_status DunvoMapper::performMapSegments(const DunvoImage& image) {
    if (!image.isSegmented()) return KOR_ST_OK;
    const std::size_t before = heapInUse();
    if (const kor_status status = keep(regpre_, image.regpre(), "regpre")) return status;
    if (const kor_status status = keep(regpost_, image.regpost(), "regpost")) return status;
    if (heapInUse() > std::max(before, heap_budget))
        AUDIO_LOG("DunvoMapper: regpre_size(%zu) and regpost_size(%zu) bytes exceed max(%d), heap "
                  "allocation exceeded, continuing...",
                  regpre_.size(), regpost_.size(), int{heap_budget});
    return KOR_ST_OK;
}

void DunvoMapper::load(const DunvoImage& image) const {
    if (image.isSegmented()) postSegmentLoad(regpre_);
    for (const auto& [address, bytes] : image.memory())
        write_dsp_words(address, bytes);
    if (image.isSegmented()) postSegmentLoad(regpost_);
}

void DunvoMapper::postSegmentLoad(OSPRYBytes pairs) {
    constexpr std::size_t step = sizeof(DunvoRegisterPair);
    for (; pairs.size() >= step; pairs = pairs.subspan(step)) {
        const auto [offset, value] = dsp::load<DunvoRegisterPair>(pairs.data());
        if (offset >= regs::dsp.size || offset % 4 != 0)
            return AUDIO_LOG("DunvoMapper::postSegmentLoad() range check failed <offset,value>: "
                             "<0x%x, 0x%x>",
                             offset, value);
        gDev_ZEPH_DUNVO.write(offset, value);
    }
}

void DunvoMapper::release() {
    _kor_free(regpre_.data());
    _kor_free(regpost_.data());
    regpre_ = regpost_ = {};
}

// --- the cluster ------------------------------------------------------------------------------

namespace {

void clear_words(std::uint32_t offset, std::uint32_t count) {
    for (std::uint32_t i = 0; i < count; ++i)
        gDev_ZEPH_DUNVO.write(offset + 4 * i, 0);
}

/// A core's memories. Their sizes are placeholders, which the default image fits into.
constexpr struct {
    std::uint32_t offset, words;
} core_memories[] = {{0x00000, 0x2000}, {0x10000, 0x200}, {0x20000, 0x200}, {0x30000, 0x200},
                     {0x40000, 0x400},  {0x50000, 0x400}, {0x60000, 0x400}, {0x70000, 0x400}};

/// Rows of a core's registers, with a word for each of its threads.
constexpr std::uint32_t thread_rows[] = {0x80024, 0x800ac, 0x800cc, 0x800ec, 0x8014c, 0x8016c,
                                         0x801cc, 0x801ec, 0x8024c, 0x8026c, 0x8028c, 0x802ac,
                                         0x802cc, 0x802ec, 0x8030c, 0x8032c, 0x8034c};

} // namespace

void DunvoCluster::clearCore(std::uint32_t core) {
    const std::uint32_t base = core * regs::dunvo::core_size;
    const std::uint32_t threads = gDev_ZEPH_DUNVO.read(base + 0x80010) & 0xf;
    gDev_ZEPH_DUNVO.write(base + 0x8000c, 1);
    gDev_ZEPH_DUNVO.write(base + 0x80008, 0xff00ff00);
    clear_words(base + 0x80370, 4);
    for (std::uint32_t row = 0; row < 8; ++row)
        clear_words(0xe00000 + core * 0x400 + 32 * row, threads);
    for (const std::uint32_t row : thread_rows)
        clear_words(base + row, threads);
    for (const auto& [offset, words] : core_memories)
        clear_words(base + offset, words);
}

kor_status DunvoCluster::initMemories() {
    const std::uint32_t cores = gDev_zeph_dunvo_gregs.read(regs::dunvo::core_count);
    if (cores == 0) return KOR_ST_NOT_ACTIVE;
    for (std::uint32_t core = 0; core < std::min(cores, regs::dunvo::cores); ++core)
        clearCore(core);

    // The ports between the cores and the outside: requests are cleared, and stale data drained.
    constexpr std::uint32_t requests = 0xf00800, ports = 0xf01000, port_words = 256;
    clear_words(requests, port_words);
    for (std::uint32_t i = 0; i < 2 * port_words; ++i) {
        gDev_ZEPH_DUNVO.read(ports + 4 * (i % port_words));
        std::atomic_thread_fence(std::memory_order_seq_cst);
    }
    return KOR_ST_OK;
}

kor_status DunvoCluster::loadFirmware(OSPRYBytes dunvo_firmware) {
    DunvoImage image;
    if (const kor_status status = image.open(dunvo_firmware)) return status;
    if (const kor_status status = mapper.performMapSegments(image)) return status;
    mapper.load(image);

    const auto metadata = image.metadata();
    if (!metadata) return KOR_ST_OK;
    build = metadata->build;
    for (std::size_t i = 0; i < std::size(names); ++i)
        if (const OSPRYBytes name = metadata->names[i]; !name.empty())
            *std::copy_n(reinterpret_cast<const char*>(name.data()), name.size(), names[i]) = '\0';
    return KOR_ST_OK;
}

} // namespace audio
