/*
 * Models one request register for each power domain. A write only notes what is wanted; the reads
 * that poll the register count down, and then settle() switches the domain, counts the change and
 * drives the connected lines. No time passes here by itself, so a requested change waits until
 * somebody reads. Other models call require() at their accesses, as the depth block's SMMU does
 * here.
 */
#include "chip/devices/power/power_manager.h"

namespace chip {

namespace {

constexpr const char* power_manager_name = "ISP power manager";
constexpr const char* depth_smmu_name = "depth block's SMMU";
/// The state's low half shows the request at once, the high half when it is fulfilled.
constexpr std::uint32_t fulfilled_bits = 0xF0;

} // namespace

IspPowerManager::IspPowerManager(Coprocessor& coprocessor) {
    // The size of this window bounds the index: domain_at() checks alignment and width, but leaves
    // the range to it.
    coprocessor.attach(address, power_manager::control(power_manager::domain_count), *this);
    coprocessor.attach(power_manager::depth_smmu, 4, depth_smmu_);
}

unsigned IspPowerManager::domain_at(std::uint64_t offset, unsigned bytes) {
    constexpr std::uint64_t stride = power_manager::control(1);
    if (offset % stride != 0 || bytes != 4)
        refuse(power_manager_name, offset, "no register is there");
    ++accesses_;
    return static_cast<unsigned>(offset / stride);
}

std::uint64_t IspPowerManager::read(std::uint64_t offset, unsigned bytes) {
    const unsigned number = domain_at(offset, bytes);
    Domain& domain = domains_[number];
    // With reads_to_settle at 3, three reads after a request still show the old state, and the
    // fourth switches the domain and shows the new one.
    if (domain.reads_left == 0)
        settle(number);
    else
        --domain.reads_left;
    const std::uint32_t request =
        domain.wanted ? power_manager::request_on : power_manager::request_off;
    return (request & ~fulfilled_bits) | (domain.on ? fulfilled_bits : 0);
}

void IspPowerManager::write(std::uint64_t offset, unsigned bytes, std::uint64_t value) {
    Domain& domain = domains_[domain_at(offset, bytes)];
    if (value != power_manager::request_on && value != power_manager::request_off)
        refuse(power_manager_name, offset, "this is no request");
    domain.wanted = value == power_manager::request_on;
    // Each request starts the count afresh. One that is taken back before it settles leaves no
    // trace in the counters or on the lines.
    domain.reads_left = reads_to_settle;
}

void IspPowerManager::settle(unsigned number) {
    Domain& domain = domains_[number];
    if (domain.on == domain.wanted) return;
    domain.on = domain.wanted;
    ++(domain.on ? domain.ups : domain.downs);
    // The SMMU's word is lost at both edges, so it has to be written again after a power cycle.
    // The lines come last and find the new state in place.
    if (number == power_manager::depth) depth_smmu_.word = 0;
    for (Line* const line : domain.lines)
        line->set(domain.on);
}

void IspPowerManager::sleep() {
    // Skips the countdown: the domain is on when this returns. If it was on already, nothing
    // changes, and the SMMU keeps its word.
    domains_[power_manager::depth].wanted = true;
    settle(power_manager::depth);
}

void IspPowerManager::connect(unsigned domain, Line& line) {
    domains_.at(domain).lines.push_back(&line);
    // settle() reports changes only, so the line needs its present level here. Its pointer is kept
    // for good: the line must outlive its use by settle().
    line.set(on(domain));
}

void IspPowerManager::require(unsigned domain, const char* block, std::uint64_t offset) const {
    if (!on(domain)) refuse(block, offset, "its power domain is off");
}

std::uint64_t IspPowerManager::DepthSmmu::read(std::uint64_t offset, unsigned) {
    manager.require(power_manager::depth, depth_smmu_name, offset);
    return word;
}

void IspPowerManager::DepthSmmu::write(std::uint64_t offset, unsigned, std::uint64_t value) {
    manager.require(power_manager::depth, depth_smmu_name, offset);
    word = value;
}

} // namespace chip
