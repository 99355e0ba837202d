/*
 * Borrows a record in shared memory, asks the host through the log to fill it, and polls until
 * that is done. Two jobs follow, each awaited before the next, because the second reads the first
 * one's output.
 */
#include "camera/IspEngine/demo/host_pictures.h"

#include "camera/IspEngine/demo/AgentUser.h"
#include "pellum/link/CSharedMemory.h"

using isp_demo::HostPictures;

void work_for_the_host(void (*mark)()) {
    auto& it =
        *static_cast<HostPictures*>(CSharedMemory::Malloc(sizeof(HostPictures), HostPictures::tag));
    // Cleared before the request goes out: afterwards it could wipe out the host's 1, and the loop
    // would never end.
    it.filled = 0;
    CLogger::Print("%s", isp_demo::wants_pictures);
    while (it.filled == 0)
        pellum::port::sleep(1);

    AgentUser& user = *new (std::nothrow) AgentUser;
    const auto picture = [&](std::byte* luma) {
        return user.Link({{luma, it.luma, it.stride}, {luma + it.luma, it.chroma, it.stride}});
    };
    const auto data = [&](auto& bytes) { return user.Link({{bytes, sizeof(bytes)}}); };
    mark();
    user.Post({picture(it.input).get(), picture(it.output).get(), data(it.parameters).get()});
    user.Await();
    mark();

    mark();
    user.Post({.ioBufTot = 2,
               .opBuf = data(it.operations).get(),
               .actBuf = data(it.actions).get(),
               .ioBufs = {picture(it.output).get(), data(it.points).get()}});
    user.Await();
    mark();
}
