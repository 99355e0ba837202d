// camera-framework-demo IMAGE: boots the camera's test image and shows what lies under the
// controller: the link with the host, its services, lending, debugging and sleep.

#include "camera/demo/board.h"
#include "camera/demo/services.h"
#include "camera/demo/subjects.h"
#include "camera/test_controller/test_commands.h"
#include "chip/devices/camera/camera_wrapper.h"
#include "chip/host/pellum/command_sender.h"
#include "chip/monitor/core.h"

#include <cstdio>

using camera::TestCommand;
using camera::TestOpcode;

namespace {

// The text fills the 24 bytes after the opcode, and the answer comes back in the same layout, so
// one type serves both ways.
struct Text {
    TestOpcode opcode = TestOpcode::reverse;
    char text[24] = {};
};

// The steps build on each other: the greeting brings the firmware's wishes, prepare turns these
// into the boot block, and the channel table is read only once the block is lent. The count
// command at the end shows that the opened channels carry a command and its answer.
bool start(chip::PellumHost& host, chip::CommandSender& io) {
    std::printf("\nThe host starts the image.\n");
    if (!host.greet()) return false;
    const chip::PellumHost::Wishes& wishes = host.wishes();
    std::printf("firmware: I have %u channels, which take %u bytes, and want %u MiB for my heap\n",
                wishes.channels, wishes.table_size, wishes.extra_heap >> 20);
    const sBootArgs block = host.prepare({.platform = 0x26, .words = {}});
    std::printf("host:     the channels go to %#x, your heap is at %#x\n", block.channel_memory,
                block.extra_heap_base);
    if (!host.lend(block)) return false;
    for (const chip::ChannelDescription& it : host.table())
        std::printf("firmware: %-12s %s, doorbell %u, %3zu slots at %#x\n", it.name.c_str(),
                    it.direction == CHANNEL_HOST_TO_TARGET ? "from the host" : "to the host  ",
                    it.group, it.slots.size(), it.ring);
    return host.open() && io.ask(TestCommand{TestOpcode::count, 0});
}

bool talk(chip::CommandSender& io) {
    std::printf("\nA command is answered in its own buffer.\n");
    Text command;
    // The 16 characters are padded with 7 blanks to 23, so together with the terminator they fill
    // the whole array.
    std::snprintf(command.text, sizeof(command.text), "%-23s", "!enoyreve ,olleh");
    const auto answer = io.ask(command);
    if (!answer) return false;
    // When all 24 bytes are reversed, the terminator comes first, and the + 1 steps over it. The
    // array then has no terminator at its end, so the precision of 23 keeps printf inside it.
    std::printf("host:     \"%.23s\", the other way round?\nfirmware: \"%.23s\"\n", command.text,
                answer->text + 1);
    return true;
}

bool sleep(chip::PellumHost& host, chip::CameraWrapper& wrapper, chip::CommandSender& io) {
    std::printf("\nThe coprocessor loses its power and goes on where it was.\n");
    const TestCommand command{TestOpcode::suspend, 0};
    bool answered = false;
    // This command goes out with send, because ask would wait here for an answer that is expected
    // only after the resume. The callback notes its arrival in a local variable, which the wait
    // below reads.
    io.send(std::as_bytes(std::span(&command, 1)), sizeof(command),
            [&](chip::CommandSender::Answer) { answered = true; });
    if (!host.wait_for_sleep()) return false;
    std::printf("firmware: good night\n");
    // The wrapper may lose its state only after the firmware has gone to sleep, and must have lost
    // it before the host resumes.
    wrapper.reset();
    if (!host.resume() || !host.wait([&] { return answered; })) return false;
    const auto count = io.ask(TestCommand{TestOpcode::count, 0});
    if (!count) return false;
    std::printf("firmware: that was command %u of this life\n", count->value);
    return true;
}

} // namespace

// The exit code is 2 without exactly one loadable image, 1 when a step fails, and 0 when all have
// passed.
int main(int argc, char** argv) {
    chip::monitor::Core core({.name = "camera-fw", .lent_memory = 0x10000000});
    chip::CameraWrapper wrapper(core);
    chip::CameraBoard board(core, wrapper);
    if (argc != 2 || !core.load(argv[1])) return 2;
    const sVersionRecord image = *chip::read_version_record(core, 0);
    std::printf("%s %s for %s, linked %s\n", image.application, image.release, image.device,
                image.link_date);

    chip::PellumHost host(core, {wrapper.scratch(), wrapper.doorbells()}, image);
    // Log text can arrive in pieces, so the prefix is printed only where a line begins. The pieces
    // "ab" and "c\n" give one line with one prefix.
    bool whole_lines = true;
    host.log().listen([&](LogKind, std::string_view line) {
        std::printf("%s%.*s", whole_lines ? "log:      " : "", static_cast<int>(line.size()),
                    line.data());
        whole_lines = line.ends_with('\n');
    });
    chip::CommandSender io(host, "IO");
    // The chain ends at the first step that returns false, and the later ones don't run.
    if (start(host, io) && talk(io) && show_board(board, host, io) && show_services(host, io) &&
        camera::demo::lend(host, io) && camera::demo::debug(host) && camera::demo::dump(host, io) &&
        sleep(host, wrapper, io))
        return 0;
    std::printf("The firmware hasn't answered.\n");
    return 1;
}
