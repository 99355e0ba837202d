#pragma once
// The always-on image under the monitor, with its board and its host.

#include "chip/devices/hub/hub_board.h"
#include "chip/host/hub/camera_peer.h"
#include "chip/host/hub/hub_boot.h"
#include "chip/host/hub/hub_host.h"
#include "chip/host/korvo/korvo_services.h"
#include "chip/monitor/counted_core.h"

struct HubMachine {
    /// Loads, patches and starts the image.
    bool start(const char* image, const chip::hub::Boot& boot = chip::hub::Boot::quiet()) {
        if (!bare.load(image) || !chip::hub::prepare_image(core, 0, boot)) return false;
        core.start(0);
        return true;
    }
    /// Before the devices go.
    ~HubMachine() { bare.switch_off(); }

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
