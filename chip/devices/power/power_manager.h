#pragma once
// The power manager of the ISP's domains. All are on at first. A domain's state follows a request
// after a few reads of its register.

#include "camera/common/services/power_registers.h"
#include "chip/coprocessor.h"
#include "chip/devices/core/register_memory.h"

#include <array>

namespace chip {

class IspPowerManager final : public Device {
  public:
    /// Where the host has mapped it.
    static constexpr std::uint64_t address = 0xfb704000;

    explicit IspPowerManager(Coprocessor& coprocessor);

    std::uint64_t read(std::uint64_t offset, unsigned bytes) override;
    void write(std::uint64_t offset, unsigned bytes, std::uint64_t value) override;
    /// What the system's sleep does: the depth block comes back with power.
    void sleep();

    bool on(unsigned domain) const { return domains_.at(domain).on; }
    /// The line is high while the domain is on.
    void connect(unsigned domain, Line& line);
    /// For a block's model at each access: ends the run while its domain is off.
    void require(unsigned domain, const char* block, std::uint64_t offset) const;

    // --- for tests ---
    unsigned reads_to_settle = 3;
    unsigned power_ups(unsigned domain) const { return domains_.at(domain).ups; }
    unsigned power_downs(unsigned domain) const { return domains_.at(domain).downs; }
    std::size_t accesses() const { return accesses_; }
    bool depth_translates() const { return depth_smmu_.word != 0; }

  private:
    struct Domain {
        bool on = true, wanted = true;
        unsigned reads_left = 0;
        unsigned ups = 0, downs = 0;
        std::vector<Line*> lines;
    };
    struct DepthSmmu final : Device {
        explicit DepthSmmu(const IspPowerManager& it) : manager(it) {}
        std::uint64_t read(std::uint64_t offset, unsigned) override;
        void write(std::uint64_t offset, unsigned, std::uint64_t value) override;
        const IspPowerManager& manager;
        std::uint64_t word = 0;
    };

    unsigned domain_at(std::uint64_t offset, unsigned bytes);
    void settle(unsigned domain);

    std::array<Domain, power_manager::domain_count> domains_;
    DepthSmmu depth_smmu_{*this};
    std::size_t accesses_ = 0;
};

} // namespace chip
