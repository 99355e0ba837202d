// Whatever happens to the device on a day, the hub feels just that: it is turned, carried, dropped
// and driven, in any light, beside hands and magnets, with its host awake or not. WORLD_STORIES and
// WORLD_SEED choose the days, WORLD_STORY tells one again, as a failure has printed it.

#include "alwayson/test/day.h"

namespace {

using namespace chip::hub;
using chip::Range, chip::Vector3, chip::x_axis, chip::y_axis, chip::z_axis;
using Numbers = std::span<const double>;

// Both are whole, though a step carries plain doubles: seed_of() makes an integer of the first,
// and yes_or_no is read as n[0] != 0.
constexpr Range seed{0, 999, Range::whole}, yes_or_no{0, 1, Range::whole};
// Cuts off the fraction, which the whole ranges don't have, and serves for array indices too. A
// number of -1 or less must not come here, as its conversion to an unsigned type is undefined.
std::uint64_t seed_of(double number) { return static_cast<std::uint64_t>(number); }

/// One of the first two follows each of the others.
constexpr std::size_t pauses = 2;
// An action reads its numbers by position, n[0] for the first range, so ranges and action have to
// change together. A story gives them in the same order: "raise 0.5 7" calls raise(0.5, 7). Rest
// and wait must stay in front, since invent() tells the pauses from the others by position alone.
const chip::Event<Day> events[] = {
    {"rest", 3, {{0, 12}}, [](Day& it, Numbers n) { it.rest(n[0]); }},
    {"wait", 1, {{0, 1}}, [](Day& it, Numbers n) { it.live(n[0]); }},

    {"turn",
     5,
     {{0, 8, Range::whole}, {0.3, 2}},
     [](Day& it, Numbers n) {
         // The range 0 to 8 includes both its ends and has to match these nine: "turn 5 1" takes
         // {0, 0, 1}, and an index of 9 would read beyond them.
         constexpr Vector3 sides[] = {{0, 0, -1},  {0, -1, 0},       {-1, 0, 0},
                                      {1, 0, 0},   {0, 1, 0},        {0, 0, 1},
                                      {0, -1, -1}, {0, -0.87, -0.5}, {-1, 0, -1}};
         it.turn_to(sides[seed_of(n[0])], n[1]);
     }},
    {"spin",
     1,
     {{0.5, 3}, {1, 5, Range::whole}, {0, 2, Range::whole}},
     [](Day& it, Numbers n) {
         constexpr Vector3 axes[] = {x_axis, y_axis, z_axis};
         // "spin 0.7 3 2" makes 1080 degrees about the z axis in 0.7 seconds, some 1540 a second.
         it.world.turn(it.now(), n[0], axes[seed_of(n[2])], 360 * n[1]);
         // The compass begins anew where the gyroscope has lost its way.
         if (it.world.hard_iron.length() > 0) it.happens("beginning beside a magnet");
         it.moves(n[0], true);
     }},
    {"raise", 3, {{0.35, 0.8}, seed}, [](Day& it, Numbers n) { it.raise(n[0], seed_of(n[1])); }},
    {"hold",
     1,
     {{2, 12}, seed},
     [](Day& it, Numbers n) {
         chip::hold(it.world, it.now(), n[0], seed_of(n[1]));
         it.moves(n[0]);
     }},
    {"fidget",
     1,
     {{4, 15}, seed},
     [](Day& it, Numbers n) {
         chip::fidget(it.world, it.now(), n[0], seed_of(n[1]));
         it.moves(n[0], true);
     }},
    {"tumble",
     1,
     {{8, 20}, seed},
     [](Day& it, Numbers n) {
         chip::tumble(it.world, it.now(), n[0], seed_of(n[1]));
         it.moves(n[0]);
     }},
    {"drop", 1, {{0.1, 1.2}}, [](Day& it, Numbers n) { it.drop(n[0]); }},
    {"lift",
     1,
     {{-12, 12}, {5, 12}},
     [](Day& it, Numbers n) {
         // A negative height lowers the device. The quickest lift is 12 metres in 5 seconds, 2.4 a
         // second on average.
         it.world.move(it.now(), n[1], z_axis * n[0]);
         it.moves(n[1]);
         it.happens("height", n[1]);
     }},
    {"stroll",
     1,
     {{8, 60, Range::whole}, {0, 3.5}, seed},
     [](Day& it, Numbers n) {
         it.walk(unsigned(n[0]), chip::Gait::strolling(seed_of(n[2])), n[1]);
     }},
    {"walk",
     1,
     {{8, 60, Range::whole}, {0, 3.5}, seed},
     [](Day& it, Numbers n) { it.walk(unsigned(n[0]), chip::Gait::walking(seed_of(n[2])), n[1]); }},
    {"run",
     1,
     {{8, 60, Range::whole}, {0, 3.5}, seed},
     [](Day& it, Numbers n) { it.walk(unsigned(n[0]), chip::Gait::running(seed_of(n[2])), n[1]); }},
    {"stairs",
     1,
     {{0, 3, Range::whole}, seed},
     [](Day& it, Numbers n) {
         const auto floors = unsigned(n[0]);
         // 18 for each floor, so 3 floors make 54. No floor would make 0, so a level walk of 40
         // takes its place.
         it.count_walk(floors ? 18 * floors : 40, chip::Gait::walking(seed_of(n[1])), floors);
     }},
    {"cycle",
     1,
     {{15, 30}, seed},
     [](Day& it, Numbers n) {
         chip::cycle(it.world, it.now(), n[0], chip::Carried::on_the_body, seed_of(n[1]));
         it.moves(n[0], true);
     }},
    {"drive",
     1,
     {{20, 100}, {-120, 120}, seed},
     [](Day& it, Numbers n) { it.drive(n[0], n[1], seed_of(n[2])); }},

    {"light",
     2,
     {{0.1, 110'000, Range::by_ratio}},
     [](Day& it, Numbers n) { it.world.light.set(it.now(), n[0]); }},
    {"object",
     2,
     {{5, 150, Range::by_ratio}, {5, 88}},
     [](Day& it, Numbers n) {
         // Brings thousandths and hundredths to the units that "clear" uses: "object 20 50" gives
         // {0.02, 0.5}.
         it.world.nearest_object.set(it.now(), {n[0] / 1000, n[1] / 100});
     }},
    {"magnet",
     1,
     {{-300, 300}, {-300, 300}, {-300, 300}},
     [](Day& it, Numbers n) {
         // Replaces the field of an earlier magnet instead of adding to it. Among these entries
         // "clear" takes it away, and until then a spin finds it by its length.
         it.world.hard_iron = {n[0], n[1], n[2]};
     }},
    {"clear",
     2,
     {},
     [](Day& it, Numbers) {
         it.world.nearest_object.set(it.now(), {2, 0.18});
         it.world.hard_iron = {};
         it.happens("object");
         it.happens("magnet");
     }},
    {"temperature",
     1,
     {{-10, 45}, {1, 20}},
     [](Day& it, Numbers n) {
         // The present value is read before follow() sets a new course. The function outlives this
         // call, so it holds copies of the numbers and not the span n. From 25 to 45 in 10 seconds
         // it gives 35 after 5, and min() keeps it at 45 once the 10 are over.
         const double from = it.world.temperature.at(it.now()), start = it.now();
         it.world.temperature.follow(start, [=, to = n[0], duration = n[1]](double time) {
             return std::lerp(from, to, std::min((time - start) / duration, 1.0));
         });
     }},
    {"storm",
     1,
     {{98'000, 103'000}},
     [](Day& it, Numbers n) { it.world.ground_pressure.set(it.now(), n[0]); }},

    {"tap", 1, {}, [](Day& it, Numbers) { it.tap(); }},
    {"charger", 1, {}, [](Day& it, Numbers) { it.charge(); }},
    {"say", 1, {yes_or_no}, [](Day& it, Numbers n) { it.say(n[0] != 0); }},
    {"music",
     1,
     {{1, 10}, {100, 1000, Range::by_ratio}},
     [](Day& it, Numbers n) {
         for (const double harmonic : {1, 2, 3})
             it.world.sound.tone(it.now(), n[0], n[1] * harmonic, 0.03 / harmonic);
     }},
    {"modem", 1, {}, [](Day& it, Numbers) { it.call_from_modem(); }},

    {"sleep", 4, {}, [](Day& it, Numbers) { it.sleep(); }},
    {"record", 1, {}, [](Day& it, Numbers) { it.sleep(true); }},
    {"wake", 2, {}, [](Day& it, Numbers) { it.wake(); }},
    {"film", 2, {yes_or_no}, [](Day& it, Numbers n) { it.film(n[0] != 0); }},
    {"face", 1, {{0.3, 2}}, [](Day& it, Numbers n) { it.find_face(n[0]); }},
};

// Adds one event and one pause in each round, so 12 rounds make the 24 steps and no two events
// follow each other directly. The choice draws on nothing but random, so the same state of it
// gives the same story.
chip::Story invent(std::mt19937& random) {
    const std::span all(events);
    chip::Story story;
    while (story.size() < 24) {
        story.push_back(chip::invent_step(all.subspan(pauses), random));
        story.push_back(chip::invent_step(all.first(pauses), random));
    }
    return story;
}

/// It ends with a spin that is faster than the gyroscope can tell, and with a host that wakes while
/// the device is turned over.
constexpr auto usual_day =
    "film 1, raise 0.5 7, face 0.5, rest 1, modem, tap, object 20 50, record, walk 20 0 3, rest 1, "
    "say 1, light 5000, rest 3, spin 0.7 3 2, rest 14, sleep, rest 12, turn 5 1, rest 5";

struct AnyDay : testing::Test {
    // The inertial chip has to be put in here: IsFeltAsItIsByOtherChips changes its id through the
    // optional, which must not be empty.
    static Board::Settings usual_board() {
        Board::Settings fitted = BusyHub::exact();
        fitted.inertial = InertialChip::Settings{};
        return fitted;
    }
    /// Each begins with a copy of a device that has come to rest.
    static void judge(const Board::Settings& fitted, const zeph::board::Barometer& barometer = {}) {
        Day it(fitted);
        // Set before begin(), so that the device starts with this entry, which has to suit the
        // chip in fitted.
        it.boot.barometer = barometer;
        ASSERT_TRUE(it.begin()) << it.machine.stop_text();
        it.live(5);
        // The sight is set before the story is told, so that what is noticed on the way goes to
        // the complaints of this story.
        const auto live = [&](const chip::Story& story, chip::Sight& complaints) {
            it.sight = &complaints;
            it.tell(story, events);
        };
        EXPECT_EQ((chip::Histories{"WORLD", invent, live, true}.judge({usual_day})), 0u);
    }
};

TEST_F(AnyDay, IsFeltAsItIsByTheUsualChips) { judge(usual_board()); }

TEST_F(AnyDay, IsFeltAsItIsByOtherChips) {
    Board::Settings fitted = usual_board();
    fitted.inertial->id = bmi262_registers::bmi282;
    fitted.compass_602.reset();
    fitted.compass_601 = Magnetometer::Settings{};
    fitted.barometer->floating_layout = true;
    // The 1 goes with floating_layout above: the boot entry has to announce the layout that the
    // chip is fitted with, as EachBarometer does by using one flag for both.
    judge(fitted, {zeph::board::Barometer::triggered, 1, 0, 0, 0});
}

} // namespace
