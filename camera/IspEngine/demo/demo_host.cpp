// isp-demo-host IMAGE: shows what the firmware says, and each job as the hardware gets it.

#include "camera/IspEngine/demo/DotChart.h"
#include "camera/IspEngine/demo/host.h"

#include <utility>

namespace {

/// Counts the tables that a bank has been sent since it last started a job.
class TableTraffic {
  public:
    std::size_t sent(const chip::isp::Bank& bank, std::uint32_t section) {
        // Asking has an effect: exchange() stores the current count of loads, so a second call for
        // the same job finds none. Two loads of one table count as one table. Sections that a job
        // leaves out aren't asked about, so their loads appear with the bank's next job that uses
        // them.
        return std::ranges::count_if(isp::map.sections[section].tables, [&](std::uint8_t table) {
            return std::exchange(seen_[bank.number()][table], bank.loads_of(table)) !=
                   bank.loads_of(table);
        });
    }

  private:
    std::size_t seen_[isp::bank_count][ISPHWFISKETableId_MaxNbr] = {};
};

namespace gp = chip::general_process;
using isp_demo::HostPictures;

// Far more than the chart's 25 dots, so that stray points are reported and fail the check instead
// of being cut off.
constexpr std::uint16_t most_points = 256;
constexpr gp::Warp::Rect whole = {0, 0, DotChart::width, DotChart::height};

void fill_in_chart(HostPictures& it) {
    DotChart::draw(it.input, it.input + it.luma, it.stride);
    std::ranges::copy(gp::parameter_block({.warp = gp::Warp().add(whole, whole, DotChart::turn())}),
                      it.parameters);
    const gp::Operation search = {DotChart::search(most_points)};
    // local(0) is the first entry of the operation list, and the slots have room for as many
    // points as that search may find.
    const gp::Action action = {
        gp::local(0),
        gp::key_slots({0, 0, it.stride, whole.height, whole.width}, 1, 0, most_points)};
    std::ranges::copy(gp::operation_list({&search, 1}), it.operations);
    std::ranges::copy(gp::action_list({&action, 1}), it.actions);
}

} // namespace

int main(int argc, char** argv) {
    chip::monitor::Core core(isp_demo::machine);
    // Exit code 2 is for a wrong call or an image that doesn't load, 1 for a run that fails or a
    // chart that isn't as expected.
    if (argc != 2 || !core.load(argv[1])) return 2;
    isp_demo::Host host(core);
    host.board.isp().set_detail(chip::Detail::fine);
    TableTraffic traffic;
    host.board.isp().on_start = [&](const chip::isp::Job& job) {
        // Holds the firmware's time while the host prints, so that the output doesn't shift the
        // times shown.
        const chip::HeldTime held(core);
        // The clock has 24,000 ticks in a millisecond: 240,000 print as 10.00.
        std::printf("  at %6.2f ms bank %u starts source %u; sections (tables sent):",
                    static_cast<double>(core.now()) / 24'000, job.bank.number(), job.source);
        for (std::uint32_t section = 0; section < job.sections.size(); ++section)
            if (job.sections[section])
                std::printf(" %u (%zu)", section, traffic.sent(job.bank, section));
        std::printf("\n");
    };
    host.fill = [&](HostPictures& it) {
        const chip::HeldTime held(core);
        // Jobs from here on are modelled exactly, as the key points must match the dots to a
        // pixel.
        host.board.isp().set_detail(chip::Detail::exact);
        fill_in_chart(it);
    };
    if (!host.run()) return 1;
    const HostPictures& pictures = host.pictures();
    const chip::HeldTime held(core);
    if (!DotChart::show(pictures.output, pictures.output + pictures.luma, pictures.stride,
                        gp::key_points_in(pictures.points), "isp-turned.png"))
        return 1;
    const chip::IspPowerManager& power = host.board.power_manager();
    std::printf(
        "  in all: %zu jobs, %zu commands of the register DMA; the back end went off %u times\n",
        host.board.isp().jobs_done(), host.board.isp().register_dma(0).commands(),
        power.power_downs(power_manager::back_end));
    return 0;
}
