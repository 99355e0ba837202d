#include "encoder/control/mcpu_programs.h"

#include "encoder/registers.h"

#include <array>

namespace {

namespace mcpu = encoder_reg::mcpu;

struct Program {
    mcpu::Id unit;
    std::uint32_t slot;
    std::uint32_t bytes;

    constexpr std::uint32_t Words() const { return (bytes + 3) / 4; }
    constexpr std::uint32_t Room() const { return (bytes + 15) / 16 * 4; } // in words
};

/// In the order in which they are stored, each on a 16-byte boundary.
constexpr Program kPrograms[] = {
    {mcpu::mbInput, 0, 5108},     {mcpu::mbInput, 1, 5648},      {mcpu::mbInput, 2, 4276},
    {mcpu::motionEst, 0, 1362},   {mcpu::motionEst, 1, 6552},    {mcpu::motionEst, 2, 1350},
    {mcpu::intraEst, 0, 1018},    {mcpu::modeDecision, 0, 1938}, {mcpu::reconLuma, 0, 1298},
    {mcpu::reconChroma, 0, 2684}, {mcpu::cavlc, 0, 2580},        {mcpu::md5, 1, 5660},
    {mcpu::rcr5, 1, 3988},        {mcpu::bef5, 1, 1344},         {mcpu::seb5, 1, 2804},
};

constexpr std::size_t kStoreWords = [] {
    std::size_t words = 0;
    for (const Program& program : kPrograms)
        words += program.Room();
    return words;
}();

alignas(16) constexpr auto kStore = [] {
    constexpr std::uint32_t filler = 0xF111F111;
    std::array<std::uint32_t, kStoreWords> store = {};
    std::size_t place = 0;
    for (const Program& program : kPrograms) {
        for (std::uint32_t i = 0; i < program.Words(); ++i)
            store[place + i] = i == 0 ? mcpu::programLabel(program.unit, program.slot) : filler;
        place += program.Room();
    }
    return store;
}();

} // namespace

std::span<const std::uint32_t> mcpuProgram(std::uint32_t unit, std::uint32_t slot) {
    std::size_t place = 0;
    for (const Program& program : kPrograms) {
        if (program.unit == unit && program.slot == slot) return {&kStore[place], program.Words()};
        place += program.Room();
    }
    return {};
}
