// Firmware and host as they meet: the kernel with its demonstration firmware, the models of the
// hardware, and the host's driver.

#include "chip/devices/wrapper.h"
#include "chip/host/korvo_host.h"
#include "chip/native/machine.h"
#include "kernel/demo/demo.h"
#include "kernel/image.h"
#include "kernel/native/start.h"

#include <gmock/gmock.h>

namespace {

constexpr kor_image image{.platform = {.devices = kor_standard_devices},
                          .endpoints = korvo_demo::endpoints};

using Power = chip::KorvoHost::Power;
using testing::ElementsAre;

struct Link : testing::Test {
    explicit Link(const chip::KorvoHost::Settings& settings = {})
        : host(machine, wrapper.mailbox(), settings) {
        host.listen([this](chip::Sender sender, const chip::Message& message) {
            heard.push_back({sender == chip::Sender::host ? 'H' : 'F', message.payload});
        });
        machine.start();
    }
    /// What was said since the last call.
    std::vector<std::pair<char, std::uint64_t>> take_heard() { return std::exchange(heard, {}); }

    chip::Machine machine{[](std::uint64_t) {
        _kor_native_start();
        korvo_demo::main();
    }};
    chip::Wrapper wrapper{machine};
    chip::KorvoHost host;
    std::vector<std::pair<char, std::uint64_t>> heard;
};
using said = std::pair<char, std::uint64_t>;

TEST_F(Link, ComesUpWordForWord) {
    ASSERT_TRUE(host.greet());
    EXPECT_THAT(take_heard(),
                ElementsAre(said('F', 0x00100000000a0003), said('H', 0x00200000000a0000),
                            said('F', 0x008000000000005f), said('H', 0x008000000000005e),
                            said('F', 0x0070000000000020), said('H', 0x00b0000000000020),
                            said('F', 0x00b0000000000020)));
    EXPECT_TRUE(host.ping(0x12345678));
    EXPECT_THAT(take_heard(),
                ElementsAre(said('H', 0x0030000012345678), said('F', 0x0040000012345678)));
}

} // namespace

KOR_IMAGE(image)
