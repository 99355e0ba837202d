#include "chip/host/pellum/memory_server.h"

#include <algorithm>
#include <map>

namespace chip {

namespace {

struct Loan {
    SharedMemory memory; ///< as its first user sees it
    unsigned firmwares = 1;
};
/// What all firmwares have, by handle.
std::map<std::uint32_t, Loan> loans;
std::uint32_t last_handle = 0;

/// Some firmwares keep a handle in 24 bits.
constexpr std::uint32_t handle_bits = 0xffffff;

std::uint32_t next_handle() {
    do
        last_handle = (last_handle + 1) & handle_bits;
    while (last_handle == 0 || loans.contains(last_handle));
    return last_handle;
}

RingMessage describe(const MemoryServer::Block& block) {
    return {static_cast<std::uint32_t>(block.memory.address),
            static_cast<std::uint32_t>(block.memory.size), block.handle};
}

} // namespace

RingMessage MemoryServer::answer(const RingMessage& request) {
    if (request.address != 0) {
        release(request.address);
        return {request.address, 0, 0};
    }
    if (request.size != 0 && refuses != 0 && ++asked_ % refuses == 0) return {};
    if (request.size != 0) return describe(lend(request.size, request.argument));
    const auto block = map(request.argument);
    RingMessage answer = block ? describe(*block) : RingMessage{0, 0, request.argument};
    if (!repeats_handles) answer.argument = 0;
    return answer;
}

MemoryServer::Block MemoryServer::lend(std::size_t size, std::uint32_t tag) {
    const SharedMemory memory = coprocessor_.lend(size);
    if (!memory) return {};
    const std::uint32_t handle = next_handle();
    loans.emplace(handle, Loan{memory});
    return blocks_.emplace_back(Block{memory, handle, tag});
}

std::optional<MemoryServer::Block> MemoryServer::map(std::uint32_t handle) {
    const auto here = std::ranges::find(blocks_, handle, &Block::handle);
    if (here != blocks_.end()) {
        ++here->users;
        return *here;
    }
    const auto elsewhere = loans.find(handle);
    if (elsewhere == loans.end()) return std::nullopt;
    const SharedMemory memory = coprocessor_.share(elsewhere->second.memory);
    if (!memory) return std::nullopt;
    ++elsewhere->second.firmwares;
    return blocks_.emplace_back(Block{memory, handle, 0});
}

void MemoryServer::release(std::uint64_t address) {
    const auto block = std::ranges::find(
        blocks_, address, [](const Block& candidate) { return candidate.memory.address; });
    if (block == blocks_.end() || --block->users != 0) return;
    take_back(*block);
    blocks_.erase(block);
}

void MemoryServer::take_back(const Block& block) {
    coprocessor_.take_back(block.memory);
    const auto loan = loans.find(block.handle);
    if (--loan->second.firmwares == 0) loans.erase(loan);
}

void MemoryServer::take_back_all() {
    for (const Block& block : blocks_)
        take_back(block);
    blocks_.clear();
}

} // namespace chip
