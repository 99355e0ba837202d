#include "camera/filters/DCN/DcnFrame.h"

#include "camera/common/MemUtil.h"
#include "camera/records/host/sections.h"
#include "camera/records/metadata.h"
#include "pellum/filters/CPipe.h"

#include <cstring>

DcnFrame::DcnFrame(std::span<CBuffer* const> from, const void* data, std::size_t size)
    : payloadSize(std::min(size, sizeof(payload))) {
    for (std::size_t i = 0; i < from.size(); ++i) {
        HeldBuffer held(from[i]);
        if (i < BUFFERS) refs[i] = std::move(held);
    }
    std::memcpy(payload, data, payloadSize);
}

bool DcnFrame::IsWhole() const {
    return std::ranges::all_of(refs, [](const HeldBuffer& it) { return bool(it); });
}

sMetaData* DcnFrame::meta() const { return refs[SMETA].as<sMetaData>(); }

std::uint32_t DcnFrame::number() const {
    const HostBlock block = host();
    return block ? block.header()->frameCount : ~0u;
}

bool DcnFrame::IsReplayed() const {
    constexpr std::uint32_t replayed_origin = 2;
    const auto* const input = host().section<sCIspMetaDataSharedInput>();
    return input != nullptr && input->origin == replayed_origin;
}

const std::byte* DcnFrame::small_picture() const {
    const HeldBuffer& it = refs[TARSA];
    if (!it || it->Stride() != stride || it->Size() < std::size_t{stride} * height ||
        reinterpret_cast<std::uintptr_t>(it->DataPointer()) % 64 != 0)
        return nullptr;
    return static_cast<const std::byte*>(it->DataPointer());
}

bool DcnFrame::Post(CPipe* to, std::size_t& sequence, int timeout) const {
    if (to == nullptr) return true;
    pellumMsg message = {};
    message.header = pellumMsgHeader(pellumMsgKind::buffer_reference, sequence++,
                                     PELLUMMSG_REF_SIZE + payloadSize);
    message.references.count = BUFFERS;
    std::ranges::transform(refs, message.references.buffers, &HeldBuffer::get);
    std::memcpy(message.references.extra, payload, payloadSize);
    return to->Post(&message, timeout) == 0;
}

void UpdateCrcNode(const HostBlock& host, std::size_t sectionIdx) {
    auto* const checks = host.section<sCIspMetaDataSharedCrc>();
    const std::span<const std::byte> all = host.bytes(sectionIdx);
    if (checks == nullptr || all.empty()) return;
    const std::size_t covered = std::min(all.size(), CISP_META_CRC_MAX_NUM_BYTES);
    checks->crcInfo[sectionIdx] = {
        CRC16Truncated(reinterpret_cast<const std::uint32_t*>(all.data()), covered,
                       CISP_META_CRC_MAX_NUM_BYTES),
        static_cast<std::uint16_t>(covered)};
}
