// A host that sends anything. HUB_RANDOM_PACKETS sets how many packets, HUB_RANDOM_SEED which; each
// life of the firmware has a process of its own, since many of them end it.

#include "alwayson/test/rig.h"

#include <regex>
#include <sys/mman.h>
#include <sys/wait.h>

namespace {

using namespace chip::hub;

// One host for one life of the firmware. live() starts the rig and draws each packet from random_,
// so a seed settles the draws as long as the firmware behaves the same. ask() leaves the tags of
// its commands in unanswered_ until await_answers() collects them all.
class Hostile {
  public:
    explicit Hostile(unsigned seed) : random_(seed) {}

    /// Answers the firmware's last words; empty when it has survived.
    std::string live(unsigned packets, unsigned& sent) {
        // This text matches none of the known stops, so a rig that fails to start fails the test.
        if (!rig_.start()) return "it doesn't start";
        region_ = rig_.machine.lend(0x4000);
        rig_.hub.listen([](const Report&) {});
        // The increment also counts the packet that stopped the firmware; a return from within the
        // loop leaves its packet uncounted.
        for (unsigned i = 0; i < packets && !rig_.machine.stopped(); ++i, ++sent) {
            constexpr const char* sensors[] = {"accel", "gyro", "compass", "pressure"};
            const auto& services = rig_.hub.services();
            // Three packets in four go to one of the four sensors, the rest to a service drawn
            // from the whole list.
            const Service& service = below(4) ? *rig_.hub.find(sensors[below(std::size(sensors))])
                                              : services[below(services.size())];
            // The last ones would be refused by any sound firmware.
            if (i + 3 >= packets)
                vandalise(service);
            else if (!ask(service) && !rig_.machine.stopped())
                return "a command got no answer";
            if (below(200) == 0) rig_.hub.pass(below(30'000));
            // The answers are collected first, because ignore_all() polls nothing while it lasts.
            if (below(500) == 0 && await_answers()) ignore_all(below(1'500'000));
            if (below(2000) == 0)
                await_answers() && rig_.hub.sleep() && rig_.hub.pass(below(300'000)) &&
                    rig_.hub.wake();
            rig_.log.clear();
        }
        return rig_.machine.stop_text();
    }

  private:
    // From 0 to bound - 1. The bound must not be 0, since it divides.
    std::uint32_t below(std::size_t bound) { return static_cast<std::uint32_t>(random_() % bound); }

    /// Words that mean something, more often than chance would have them.
    Bytes words(std::size_t size) {
        // Three words in four come from here, and 0 stands twice to come twice as often. Only this
        // table yields ~0u, since below(~0u) ends one short of it.
        constexpr std::uint32_t telling[] = {
            0, 0, 1, 2, 3, 4, 7, 8, 9, 200, 1250, 5000, 20'000, 0x7fffffff, 0x80000000, ~0u};
        Bytes bytes;
        // Whole words are added until there is enough, then the surplus is cut: 73 bytes take 19
        // words, 76 bytes, of which the last three go.
        while (bytes.size() < size)
            bytes = pack(bytes, below(4) ? telling[below(std::size(telling))] : below(~0u));
        bytes.resize(size);
        return bytes;
    }

    // True when the command may wait for its answer or when all that were due have come; false
    // when one timed out. A refusal is an answer too.
    bool ask(const Service& service) {
        // Repeated entries are weights: 4 is drawn four times in fifteen. One command in twenty
        // ignores the table and takes any code below 600.
        constexpr std::uint16_t codes[] = {4, 4, 4, 4, 10, 10, 1, 2, 3, 6, 7, 16, 17, 26, 57};
        constexpr std::size_t sizes[] = {0, 1, 4, 4, 4, 8, 12, 16, 36, 44, 73};
        const auto code =
            below(20) ? codes[below(std::size(codes))] : static_cast<std::uint16_t>(below(600));
        Bytes data = words(below(8) ? sizes[below(std::size(sizes))] : below(300));
        // The property's number goes in front of the random words, mostly one below 92, so that
        // the values get past the look-up more often.
        if (code == zeph::command::set_property)
            data = pack(below(10) ? below(92) : below(256), data);
        if (code == zeph::command::get_property && below(10)) data = pack(below(92));
        // Addresses are the host's word: the firmware can't know where there is memory.
        if (code == zeph::command::open_client && data.size() >= sizeof(zeph::OpenClient))
            data = pack(zeph::OpenClient{below(4), below(2), region_.address, 0x4000, below(100)});

        const bool is_shared = below(8) == 0;
        std::ranges::copy(data, region_.data);
        // The data lies at the start of the region and the other address 0x2000 bytes further on.
        // With some 300 bytes at most, the data never reaches it.
        const zeph::SharedCommand regions{0, region_.address + 0x2000, region_.address, below(80),
                                          static_cast<std::uint32_t>(data.size())};
        const auto tag = rig_.hub.post(
            service, is_shared ? ZephPacketKind::shared_command : ZephPacketKind::command, code,
            is_shared ? pack(regions) : pack(0u, data));
        if (tag) unanswered_.push_back(*tag);
        // A shared command is always waited for, because the next ask() copies its own data over
        // the region. With a patience of 3, two plain commands return at once and the third waits
        // for all three.
        if (tag && !is_shared && unanswered_.size() < patience_) return true;
        // Two times in three it goes back to waiting after each command; otherwise it picks 0 to
        // 59, where 0 acts like 1.
        patience_ = below(3) ? 1 : below(60);
        return await_answers();
    }

    bool await_answers() {
        // The list is emptied before the waiting starts, so no tag is awaited twice, even when the
        // first timeout ends the search early. An empty list counts as answered.
        return std::ranges::all_of(std::exchange(unanswered_, {}), [this](std::uint16_t each) {
            return rig_.hub.await(each).status != OSPRY_ERR_TIMEOUT;
        });
    }

    /// It takes neither messages nor log lines.
    void ignore_all(std::uint64_t microseconds) {
        const double end = rig_.now() + static_cast<double>(microseconds) / 1e6;
        // Only the machine runs here; the host isn't polled. A stop ends the wait early.
        while (rig_.now() < end && !rig_.machine.stopped())
            rig_.machine.pause();
    }

    /// Changes some words in a sound entry, its headers, or the rings' own.
    void vandalise(const Service& service) {
        HubHost::Endpoint& endpoint = rig_.hub.endpoint(service.endpoint);
        const std::span<std::byte> ring = endpoint.commands.memory();
        // Where the next post will put its entry. It has to be read before the post, which moves
        // the write index on.
        const std::size_t entry =
            zeph::wide_ring.entries + unpack<std::uint32_t>(ring, zeph::wide_ring.write_index);
        // Too near the end of the ring, the places below would lie outside it, so this packet is
        // skipped.
        if (entry + 64 > ring.size()) return;
        rig_.hub.post(service, ZephPacketKind(below(2) ? 1 : below(3) * 2), 10,
                      words(4 + below(100)));
        // Places that stand twice are hit twice as often. The last is in the ring of reports, at
        // one of its first three steps of 64 bytes.
        std::byte* const places[] = {&ring[0],
                                     &ring[64],
                                     &ring[128],
                                     &ring[128],
                                     &ring[entry + 4],
                                     &ring[entry + 4],
                                     &ring[entry + 8],
                                     &ring[entry + 16],
                                     &ring[entry + 32],
                                     &ring[entry + 32],
                                     &endpoint.reports.memory()[below(3) * 64]};
        // Half of the values lie between 0 and 99 past the ring's size, where a bounds check is
        // decided; the others are telling or random words.
        const std::uint32_t value =
            below(2) ? below(ring.size() + 100) : unpack<std::uint32_t>(words(4));
        std::memcpy(places[below(std::size(places))], &value, sizeof value);
        rig_.hub.set_reading(false); // this host trusts the rings more than the firmware does
        rig_.hub.pass(2000);
    }

    std::mt19937 random_;
    std::vector<std::uint16_t> unanswered_;
    std::size_t patience_ = 1; ///< how many commands it sends before it waits
    HubRig rig_;
    // Lent by live() once the rig has started; ask() must not run before that.
    chip::SharedMemory region_;
};

// Forks one process for each life until enough packets are sent, and accepts only an empty last
// text or a known one. With the usual 3000 and no early stop, that makes nine lives: five of 600
// packets and four of 10, 3040 in all.
TEST(HubRandom, PacketsGetAnAnswerOrAKnownStop) {
    const auto number = [](const char* variable, unsigned usual) {
        // Text that isn't a number reads as 0, and 0 packets means no life at all.
        const char* const wish = std::getenv(variable);
        return wish ? static_cast<unsigned>(std::atoi(wish)) : usual;
    };
    const unsigned wanted = number("HUB_RANDOM_PACKETS", 3000);
    const unsigned seed = number("HUB_RANDOM_SEED", 1);
    std::cout << "HUB_RANDOM_SEED=" << seed << std::endl;
    // Shared with the children, so that their counting outlives them; a plain variable would stay
    // 0 in the parent and the loop would not end. Anonymous memory starts as zeros.
    auto& sent = *static_cast<unsigned*>(
        mmap(nullptr, 4096, PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));
    // The whole text must match, so a known stop has to stand at its beginning. [^]* also runs
    // over line breaks, and the empty choice at the end is survival.
    const std::regex known(
        R"((user panic|scheduled panic|ringbuffer abort|Cannot handle version|\[EndpointAdapter:(99|103)\])[^]*|)");
    for (unsigned life = 1; sent < wanted; ++life) {
        if (fork() == 0) {
            // Each life has its own seed. An odd life n draws the same as a first life whose seed
            // is higher by n - 1; the even ones send only 10 packets, so vandalise() comes early.
            const std::string words = Hostile(seed + life - 1).live(life % 2 ? 600 : 10, sent);
            const bool is_known = std::regex_match(words, known);
            if (!is_known) std::fprintf(stderr, "%s\n", words.c_str());
            // Leaves without running the parent's exit handlers or the rest of the tests in the
            // child.
            _exit(is_known ? 0 : 1);
        }
        int status = 0;
        wait(&status);
        // A child that died of a signal has a status other than 0 too, so a crash of the test
        // process itself also fails here.
        ASSERT_EQ(status, 0) << "life " << life;
    }
}

} // namespace
