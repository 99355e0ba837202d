/*
 * Gives tests a powered board with the engine and the agent on it, and shared memory in the place
 * of the host's. Lent owns a block, and its derived types lay a picture out in it. AgentRig brings
 * up power, engine and agent in that order around a test's body, and everything goes again when
 * the body ends. Its helpers link lent memory to buffers and post them; the memory must stay alive
 * until Await has returned.
 */
#pragma once
// The agent over the real engine and the exact models, and memory as a host would lend it.

#include "arch/tag.h"
#include "camera/IspEngine/demo/AgentUser.h"
#include "camera/IspEngine/demo/EngineUser.h"
#include "camera/system/test/board.h"
#include "chip/host/camera/general_process.h"

namespace camera::test {

namespace gp = chip::general_process;

/// Shared memory, all 0xEE at first. It begins at a multiple of 128.
class Lent {
  public:
    static constexpr std::uint8_t unwritten = 0xEE;

    explicit Lent(std::size_t size)
        : bytes(static_cast<std::uint8_t*>(CSharedMemory::Malloc(size, arch::tag("TEST"))), size) {
        Wipe();
    }
    explicit Lent(const gp::Bytes& contents) : Lent(contents.size()) {
        std::memcpy(bytes.data(), contents.data(), contents.size());
    }
    ~Lent() { CSharedMemory::Free(bytes.data()); }
    Lent(const Lent&) = delete;

    void Wipe(std::uint8_t value = unwritten) const {
        std::memset(bytes.data(), value, bytes.size());
    }
    // True only if no byte differs, so an output that happens to contain 0xEE elsewhere still
    // counts as written.
    bool IsUnwritten() const { return std::ranges::count(bytes, unwritten) == std::ssize(bytes); }
    std::vector<std::uint8_t> Copy() const { return {bytes.begin(), bytes.end()}; }
    AgentUser::Plane Plane(std::size_t stride = 0) const {
        return {bytes.data(), bytes.size(), stride};
    }

    const std::span<std::uint8_t> bytes;
};

/// 4:2:0 in two planes.
struct LentPicture : Lent {
    // Half as many chroma rows as luma rows make 3 / 2 of the luma size: 768 x 400 needs 460800
    // bytes. The base is built before stride and rows, so it has to use the parameters.
    LentPicture(std::size_t strideIn, std::size_t rowsIn)
        : Lent(strideIn * rowsIn * 3 / 2), stride(strideIn), rows(rowsIn) {}
    /// Chroma's rows follow luma's.
    std::uint8_t* Row(std::size_t y) const { return &bytes[y * stride]; }
    HeldBuffer Link(AgentUser& user) const {
        return user.Link({{Row(0), stride * rows, stride}, {Row(rows), stride * rows / 2, stride}});
    }
    const std::size_t stride, rows;
};

/// A dark picture with one bright dot of 3 x 3 pixels in each tile of key_config().
struct Dots : Lent {
    static constexpr std::uint16_t width = 128, height = 108, threshold = 20000;
    // The shift by row and column gives each dot a place of its own within its tile, so swapped
    // axes or tiles show up. The last dot is at (112, 96), well inside the picture.
    static constexpr std::pair<int, int> at(int column, int row) {
        return {12 + 24 * column + row, 12 + 20 * row + column};
    }
    static gp::KeyConfig config(std::uint32_t most = 64) {
        return gp::key_config(width, height, threshold, most);
    }
    static constexpr sCIspActionBuffer entry = {0, 0, width, height, width};

    Dots() : Lent(width * height) {
        Wipe(20);
        // Nine pixels around the centre, from -1 to +1 both ways.
        for (int tile = 0; tile < 25; ++tile)
            for (int n = 0; n < 9; ++n) {
                const auto [x, y] = at(tile % 5, tile / 5);
                bytes[(y + n / 3 - 1) * width + x + n % 3 - 1] = 220;
            }
    }
};

struct AgentRig : PoweredBoard {
    AgentRig() { model.set_detail(chip::Detail::exact); }

    // Returns the text of the stop that ended the body, or an empty string if it ran through.
    std::string stop_with_engine(const std::function<void()>& body) {
        return stop_of([&] {
            // Declared first, so it outlives the configurator and the engine. The engine is
            // created only once the hardware reports ready.
            BackEndSwitch power;
            const auto system = std::make_unique<Configurator>();
            power.SetUp(chip::IspPowerManager::address);
            CPowerSupply::Instance()->WaitHWReady();
            system->CreateISPEngine(20);
            body();
        });
    }
    void with_engine(const std::function<void()>& body) {
        EXPECT_EQ(stop_with_engine(body), "") << log;
    }
    void with_agent(const std::function<void()>& body) {
        with_engine([&] {
            const auto owner = std::make_unique<AgentUser>();
            user = owner.get();
            body();
        });
    }

    // Returns without waiting. The links last only to the end of the statement, but the three
    // lists and pictures must outlive the request.
    void post_lists(const Lent& operations, const Lent& actions, const Lent& input,
                    const Lent& output) {
        user->Post(
            {.ioBufTot = 2,
             .opBuf = user->Link({operations.Plane()}).get(),
             .actBuf = user->Link({actions.Plane()}).get(),
             .ioBufs = {user->Link({input.Plane()}).get(), user->Link({output.Plane(64)}).get()}});
    }
    void run_lists(const gp::Bytes& operations, const gp::Bytes& actions, const Lent& input,
                   const Lent& output) {
        // Both copies stay in scope until Await returns, since the agent reads them meanwhile.
        const Lent first(operations), second(actions);
        post_lists(first, second, input, output);
        user->Await();
    }
    void warp(const gp::Parameters& parameters, const LentPicture& in, const LentPicture& out,
              const Lent* hostMeta = nullptr) {
        const Lent block(gp::parameter_block(parameters));
        // The order is that of eStripJobBuffer; the null stands at the metadata's place.
        user->Post({in.Link(*user).get(), out.Link(*user).get(), user->Link({block.Plane()}).get(),
                    nullptr,
                    hostMeta != nullptr ? user->Link({hostMeta->Plane()}).get() : nullptr});
        user->Await();
    }
    static gp::KeyPoints points_in(const Lent& output, std::size_t offset = 0) {
        return gp::key_points_in(std::as_bytes(output.bytes).subspan(offset));
    }
    /// Stores into the banks so far.
    std::size_t stores() { return model.bank(0).stores() + model.bank(1).stores(); }

    chip::Isp& model = board.isp();
    // Valid only while with_agent runs its body.
    AgentUser* user = nullptr;
};

} // namespace camera::test
