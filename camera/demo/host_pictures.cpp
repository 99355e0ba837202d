/*
 * Sends a drawn chart of dots through two general processing requests and shows what came out. The
 * first request warps the chart into a second picture, and the second searches that picture for
 * dots and writes key points into a third buffer. Both share one session, and the second may start
 * only after the first is done, because it reads the first one's result.
 */
#include "camera/IspEngine/demo/DotChart.h"
#include "camera/demo/subjects.h"
#include "chip/host/camera/camera_system.h"
#include "chip/host/camera/host_jobs.h"

bool camera::demo::warp_and_search(chip::CameraSystem& system) {
    using namespace chip::general_process;
    constexpr std::uint16_t width = DotChart::width, height = DotChart::height, most = 64;
    std::printf("\nThe ISP turns a picture of the host's by five degrees, and finds its dots.\n");
    system.board.isp().set_detail(chip::Detail::exact);
    chip::HostJobs jobs(system.camera, 0);
    const auto chart = jobs.picture(width, height, CISP_INPUT_FORMAT_YCC420),
               turned = jobs.picture(width, height, CISP_INPUT_FORMAT_YCC420),
               found = jobs.picture(key_bytes(most), 1, CISP_INPUT_FORMAT_RAW16);
    DotChart::draw(chart.luma, chart.chroma, chart.stride);

    const Warp::Rect all = {0, 0, width, height};
    const Bytes turn = parameter_block({.warp = Warp().add(all, all, DotChart::turn())});
    const Operation operations[] = {{DotChart::search(most)}};
    const Action actions[] = {
        {local(0), key_slots({0, 0, std::uint16_t(turned.stride), height, width}, 1, 0, most)}};

    const auto session = jobs.start(GENERAL_PROCESSING_STRIP);
    // A send counts as accepted when it returns 0. The wait after each one keeps the order: the
    // search must not read the turned picture while it is still being written.
    const bool done = session && jobs.send(jobs.request(*session, chart, turn, turned)) == 0 &&
                      jobs.wait() &&
                      jobs.send(jobs.request(operation_list(operations), action_list(actions),
                                             {turned, found})) == 0 &&
                      jobs.wait() && jobs.stop(*session);
    // The detail goes back to coarse before the result is looked at, so this happens after a
    // failure too.
    system.board.isp().set_detail(chip::Detail::coarse);
    return done &&
           DotChart::show(turned.luma, turned.chroma, turned.stride,
                          key_points_in({found.luma, key_bytes(most)}), "camera-turned.png");
}
