// isp-demo-host IMAGE: shows what the firmware says, and each job as the hardware gets it.

#include "camera/IspEngine/demo/host.h"

#include <utility>

namespace {

/// Counts the tables that a bank has been sent since it last started a job.
class TableTraffic {
  public:
    std::size_t sent(const chip::isp::Bank& bank, std::uint32_t section) {
        return std::ranges::count_if(isp::map.sections[section].tables, [&](std::uint8_t table) {
            return std::exchange(seen_[bank.number()][table], bank.loads_of(table)) !=
                   bank.loads_of(table);
        });
    }

  private:
    std::size_t seen_[isp::bank_count][ISPHWFISKETableId_MaxNbr] = {};
};

} // namespace

int main(int argc, char** argv) {
    chip::monitor::Core core(isp_demo::machine);
    if (argc != 2 || !core.load(argv[1])) return 2;
    isp_demo::Host host(core);
    TableTraffic traffic;
    host.board.isp().on_start = [&](const chip::isp::Job& job) {
        const chip::HeldTime held(core);
        std::printf("  at %6.2f ms bank %u starts source %u; sections (tables sent):",
                    static_cast<double>(core.now()) / 24'000, job.bank.number(), job.source);
        for (std::uint32_t section = 0; section < job.sections.size(); ++section)
            if (job.sections[section])
                std::printf(" %u (%zu)", section, traffic.sent(job.bank, section));
        std::printf("\n");
    };
    if (!host.run()) return 1;
    const chip::IspPowerManager& power = host.board.power_manager();
    std::printf(
        "  in all: %zu jobs, %zu commands of the register DMA; the back end went off %u times\n",
        host.board.isp().jobs_done(), host.board.isp().register_dma(0).commands(),
        power.power_downs(power_manager::back_end));
    return 0;
}
