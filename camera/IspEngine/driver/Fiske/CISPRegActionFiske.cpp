#include "camera/IspEngine/driver/Fiske/CISPRegActionFiske.h"

#include "camera/IspEngine/common/CIspHWRegConfig.h"
#include "camera/IspEngine/registers/channel.h"

void CISPRegActionFiske::AddCmpnAction(std::uint32_t offset, std::uint32_t value) {
    const std::size_t curCmpnActionIndex = pCmpnActionList.size();
    PELLUM_CHECK(ASSERT, curCmpnActionIndex < maxCmpnActionListDepth);
    pCmpnActionList.push_back({offset, value});
}

void CISPRegActionFiske::TakeCmpnAction(CIspHWRegConfig* config, _sRegActionPair* contexts) {
    if (pCmpnActionList.empty()) return;
    const std::span table(contexts, maxCmpnActionListDepth);
    for (const _sRegActionPair& action : std::exchange(pCmpnActionList, {})) {
        const auto entry = std::ranges::find(table, action.offset, &_sRegActionPair::offset);
        PELLUM_CHECK_TEXT(ASSERT, "ret != 0xffffffff", entry != table.end() && entry->value != ~0u);
        const std::uint32_t context = std::exchange(entry->value, entry->value == 0);
        config->WriteRegValue(action.offset,
                              isp::dma::companion_context(context & 1).applied_to(action.value));
    }
    // Each half follows its low-pass channel, which every multi-scale job uses.
    constexpr std::size_t readers = 6, leadingReader = 0, leadingWriter = 7;
    for (std::size_t i = 0; i < table.size(); ++i)
        table[i].value = table[i < readers ? leadingReader : leadingWriter].value;
}
