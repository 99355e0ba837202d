#pragma once
// The whole firmware inside the test, with its board and its host. Once in a process.

#include "alwayson/services.h"
#include "chip/devices/hub/hub_board.h"
#include "chip/host/hub/hub_boot.h"
#include "chip/host/hub/hub_host.h"
#include "chip/host/korvo/korvo_services.h"
#include "chip/native/machine.h"

#include <gmock/gmock.h>

class HubRig {
  public:
    /// A report that the host has heard.
    struct Heard {
        std::string service;
        OSPRYReportHeader header;
        chip::hub::Bytes payload;
        bool was_stored;

        std::uint64_t time() const { return header.timestamp; }
        zeph::AxisSample axes() const { return chip::hub::unpack<zeph::AxisSample>(payload); }
    };

    explicit HubRig(const chip::hub::Board::Settings& fitted = {});

    /// Before the start: puts a service of the test's into the first row of that name.
    static OSPRYServiceRecord& replace(std::string_view name, OSPRYService& service);
    /// Patches the firmware, starts it and waits for its announcements.
    bool start();

    /// Runs the code on the firmware's main run loop. False when the firmware stops meanwhile.
    bool inside(std::function<void()> code);
    /// Waits for the firmware's end, ten seconds at most. Empty when that doesn't come.
    std::string last_words();

    /// All sections of the latest one.
    std::string crash_log();

    double now() { return chip::seconds_of(machine.now()); }
    /// What the service has reported since the last call for it.
    std::vector<Heard> take(std::string_view service);
    /// How many lines of the log have this in them.
    std::size_t logged(std::string_view text) const;
    std::optional<chip::IoReport> io_report(std::string_view group, std::string_view name);

    chip::hub::Boot boot = chip::hub::Boot::quiet();
    chip::Machine machine;
    chip::Surroundings world;
    chip::hub::Board board;
    chip::KorvoHost host{machine, board.wrapper.mailbox()};
    chip::KorvoServices services{machine, host};
    chip::hub::HubHost hub{machine, host};
    std::vector<std::string> log;
    std::vector<Heard> heard;
};

/// For tests that change nothing before the start.
struct StartedHub : testing::Test, HubRig {
    void SetUp() override { ASSERT_TRUE(start()) << machine.stop_text(); }
};
