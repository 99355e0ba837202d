#pragma once
// The always-on image under the monitor, with its board and its host.

#include "chip/devices/hub/hub_board.h"
#include "chip/host/hub/camera_peer.h"
#include "chip/host/hub/hub_boot.h"
#include "chip/host/hub/hub_host.h"
#include "chip/host/korvo/korvo_services.h"
#include "chip/monitor/counted_core.h"
#include "chip/monitor/world.h"

struct HubMachine {
    /// Loads, patches and starts the image.
    bool start(const char* image, const chip::hub::Boot& boot = chip::hub::Boot::quiet()) {
        if (!bare.load(image) || !chip::hub::prepare_image(core, 0, boot)) return false;
        core.start(0);
        return true;
    }
    /// Before the devices go.
    ~HubMachine() { bare.switch_off(); }

    /// Like HubHost::pass, but the host looks only every 20 ms. That is quicker to emulate, and
    /// what the host does while the firmware is at work would count as the firmware's instructions.
    bool pass_quietly(double seconds) {
        const auto end = core.now() + static_cast<std::uint64_t>(seconds * 24e6);
        while (core.now() < end && !core.stopped()) {
            core.run_until(std::min<std::uint64_t>(24 * 20'000, end - core.now()), [this] {
                chip::monitor::world::keep_still(core.now() + 24 * 100);
                return false;
            });
            host.poll();
        }
        return !core.stopped();
    }

    double now() { return chip::seconds_of(core.now()); }

    chip::monitor::Core bare{{.name = "always-on"}};
    chip::monitor::CountedCore core{bare};
    chip::Surroundings world;
    chip::hub::Board board{core, world};
    chip::KorvoHost host{core, board.wrapper.mailbox()};
    chip::KorvoServices services{core, host};
    chip::hub::HubHost hub{core, host};
    chip::hub::CameraPeer camera{core, board.wrapper, hub};
};
