// Whatever has happened to a lens, it is where it was last sent, and says so. Each chip's lens goes
// through random orders of all that can happen to it, and its model knows where it really is.
// CAMERA_SEED begins with other orders, and CAMERA_STORIES has more of them.

#include "camera/common/PooledSemaphore.h"
#include "camera/common/SysUtil.h"
#include "camera/common/services/CLensService.h"
#include "camera/drivers/FOCUS/rohm6430x_registers.h"
#include "camera/drivers/FOCUS/test/unstabilised_lens.h"
#include "camera/drivers/FOCUS/transfers.h"
#include "camera/drivers/LensCtrlDrv/CLensCtrlDrv.h"
#include "camera/drivers/LensCtrlDrv/FocusMoves.h"
#include "camera/drivers/LensCtrlDrv/test/measured_module.h"
#include "camera/records/metadata.h"
#include "camera/records/motion.h"
#include "chip/devices/actuator/actuator.h"

#include <cstdlib>

namespace camera::test {
namespace {

namespace chips = chip::actuators;

// An unset variable gives `usual`, but a set one that holds no number gives 0, not `usual`. Base 0
// also takes hexadecimal and octal, so "0x10" is 16 and "010" is 8.
unsigned from_environment(const char* name, unsigned usual) {
    const char* const text = std::getenv(name);
    return text != nullptr ? static_cast<unsigned>(std::strtoul(text, nullptr, 0)) : usual;
}

/// What a module lets its lens do.
enum class Skill { codes, heights, closed_loop };

// At most one of `fitting`, `chip` and `plain` is set, and fit() picks its branch by that; with
// none of them the lens gets the word actuator. The same chip may stand here several times with
// another skill or other controllers, as each pairing takes another path through the driver.
struct Kind {
    const char* name;
    Skill skill = Skill::closed_loop;
    const Fitting* fitting = nullptr;
    const chip::PositionChip* chip = nullptr;  ///< without a fitting
    const chip::ActuatorChip* plain = nullptr; ///< moved by codes alone, which count as its place
    std::uint16_t focus_id = 0;
    // floating() copies these over what the module's record says. A `creep` other than 23 also
    // switches the record's viscoelastic flag on, and an `inner` of 23 means that the chip's own
    // loop isn't used.
    struct {
        std::uint32_t base = 8, inner = 23, creep = 23;
    } controllers = {};
    std::uint32_t sideways_loop = 26; ///< the controller for the chip's own; 26: none
};
const Kind kinds[] = {
    {.name = "AD5840", .skill = Skill::codes, .chip = &chips::ad5840},
    {.name = "AD5841", .skill = Skill::codes, .chip = &chips::ad5841},
    {.name = "AD5842", .fitting = &fittings[0]},
    {.name = "AD5842, by codes", .skill = Skill::codes, .fitting = &fittings[0]},
    {.name = "AD5843", .fitting = &fittings[1]},
    {.name = "AD5843, by codes", .skill = Skill::codes, .fitting = &fittings[1]},
    {.name = "AD5844", .fitting = &fittings[3]},
    {.name = "AD5844 with loops",
     .fitting = &fittings[3],
     .controllers = {8, 21, 23},
     .sideways_loop = 22},
    {.name = "AD5844 with loops, by codes",
     .skill = Skill::codes,
     .fitting = &fittings[3],
     .sideways_loop = 22},
    {.name = "AD5844 that creeps", .fitting = &fittings[3], .controllers = {8, 21, 18}},
    {.name = "AD5844, open",
     .skill = Skill::heights,
     .fitting = &fittings[4],
     .controllers = {23, 23, 23}},
    {.name = "ROHM64303",
     .skill = Skill::codes,
     .chip = &chips::rohm64303,
     .controllers = {23, 23, 23}},
    {.name = "ROHM64305", .chip = &chips::rohm64305},
    {.name = "ROHM64293", .skill = Skill::heights},
    {.name = "SX8750", .skill = Skill::codes, .plain = &chips::sx8750, .focus_id = 0x5843},
    {.name = "AD5820", .skill = Skill::codes, .plain = &chips::ad5820, .focus_id = 3},
    {.name = "DW9718", .skill = Skill::codes, .plain = &chips::dw9718, .focus_id = 132},
};

// The enumerators of Skill are in rising order, so a comparison means "at least": closed_loop
// knows heights too. A new skill has to keep that order, which happen() relies on as well.
bool knows_heights(const Kind& it) { return it.skill >= Skill::heights; }
bool has_loop(const Kind& it) { return it.skill == Skill::closed_loop; }
// The fitting counts because fit() gives a stabiliser to the fitted kinds, while ROHM64305 has a
// loop for its height but gets a null stabiliser.
bool has_both_loops(const Kind& it) { return has_loop(it) && it.fitting != nullptr; }

class Camera;

/// On a board's bus, with whom nobody but its driver speaks.
struct LensPlace : PredictedLens {
    // The functions capture the fixture and reach into its present chip, and the two pointers
    // belong to the fixture's drivers. A Lens is therefore good only from fit() until leave(), and
    // a Camera that uses it must be gone before then.
    struct Lens {
        CAutoFocusDevice* focus;
        COisDevice* stabiliser;
        std::function<Vector3()> place;
        std::function<void(const Vector3&)> turn; ///< in g; z is 1 when it looks up
        std::function<void(bool)> power;
        std::function<void()> overheat = {}; ///< empty: nobody would notice
        chip::LensStops stops;
        unsigned short limits[2] = {}; ///< of the codes, as the host sets them; 0: the driver's
        sApsCalData aps = {};
        sOisCalData ois = {};
    };

    // Puts the chip's model on the bus, finds the driver for it and returns the handles of both.
    // The order of the branches matters: a fitting wins, then a plain chip, and a kind without any
    // chip must be caught before `it.chip` is dereferenced further down. Each fit() needs its
    // leave() before the next one.
    Lens fit(const Kind& it) {
        if (it.fitting != nullptr) {
            FloatingLens::attach(*it.fitting, it.fitting->lens());
            return floating(it, driver.get(), driver.get(), *FloatingLens::aps);
        }
        if (it.plain != nullptr) {
            plain.emplace(board.clock(), *it.plain, 3.3);
            plain->set(true);
            wire().connect(it.plain->bus_address, &*plain);
            search(it.focus_id);
            return {.focus = focus.get(),
                    .stabiliser = nullptr,
                    .place =
                        [this] {
                            // The code itself serves as the height, so the stops of -1 and 1025
                            // leave room for codes from 0 to 1024 with the margin of 1 that
                            // judge() keeps.
                            return Vector3{0, 0, double(plain->code())};
                        },
                    .turn = [this](const Vector3& g) { plain->set_gravity(g.z); },
                    .power = [this](bool on) { plain->set(on); },
                    .stops = {-1, 1025}};
        }
        if (it.chip == nullptr) {
            words.emplace(board.clock(), module);
            words->set(true);
            wire().connect(WordActuator::bus_address, &*words);
            search(0x57);
            return {.focus = focus.get(),
                    .stabiliser = nullptr,
                    .place = [this] { return words->lens().place(); },
                    .turn = [this](const Vector3& g) { words->set_gravity(g); },
                    .power = [this](bool on) { words->set(on); },
                    .stops = module.height_stops,
                    .aps = with_optics(record(), module)};
        }
        if (it.chip == &chips::rohm64305) {
            UnstabilisedLens::attach(*it.chip, lens_of(true));
            return floating(it, focus.get(), nullptr,
                            with_optics(*UnstabilisedLens::aps, model->module()));
        }
        const LensModule lens = lens_of(true);
        if (it.chip == &chips::rohm64303) {
            UnstabilisedLens::fit(*it.chip, lens);
            search();
            return floating(it, focus.get(), nullptr,
                            older_focus_record(lens, it.chip->codes_a_milliampere));
        }
        FloatingLens::fit(*it.chip, lens);
        return floating(it, driver.get(), driver.get(), {});
    }
    /// As if it had been focused on infinity, and on a chart.
    static sApsCalData with_optics(sApsCalData it, const LensModule& lens) {
        // The thin lens equation gives the distance of the sharp image. With a focal length of 4
        // mm, a chart at 1000 mm is sharp at 1 / (0.25 - 0.001) = 4.016 mm, so the lens stands 16
        // µm above its place for infinity.
        constexpr double chart = 1000; // mm
        const double focal = lens.focal_millimetres, image = 1 / (1 / focal - 1 / chart);
        // The focal length is stored with 16 fractional bits: 4 mm becomes 262144.
        it.EFL = static_cast<int>(focal * 65536);
        // This offset turns an image distance into a height, both in millimetres: at infinity the
        // image lies at the focal length, and subtracting the offset leaves `infinity`, which is
        // in micrometres and thus divided by 1000.
        it.focusOffsetOverride = static_cast<float>(focal - lens.infinity / 1000);
        it.AFCalDistance[0] = static_cast<float>(chart);
        it.AFCalZPos[0] = static_cast<float>(lens.infinity + 1000 * (image - focal));
        return it;
    }
    // Serves the kinds whose lens is the fixture's `model`, with or without a stabiliser. The
    // record is copied first and its controllers are overwritten afterwards, so the kind's choice
    // wins over the module's memory.
    Lens floating(const Kind& kind, CAutoFocusDevice* lens, COisDevice* stabiliser,
                  const sApsCalData& record) {
        Lens it = {.focus = lens,
                   .stabiliser = stabiliser,
                   .place = [this] { return model->lens().place(); },
                   .turn = [this](const Vector3& g) { model->set_gravity(g); },
                   .power = [this](bool on) { model->set(on); },
                   .stops = model->module().height_stops,
                   .limits = {450, 750},
                   .aps = record};
        // With a loop they only keep the lens off its stops.
        if (kind.skill != Skill::codes) it.limits[0] = 240, it.limits[1] = 850;
        // Other kinds keep the empty function, by which Story::overheat() knows that there is
        // nothing to try.
        if (kind.fitting != nullptr && kind.fitting->chip.has_loops)
            it.overheat = [this] { model->overheat(); };
        it.aps.ApsControllerVersion = kind.controllers.base;
        it.aps.ApsControllerVersionIL = kind.controllers.inner;
        it.aps.ApsControllerVersionParvo = kind.controllers.creep;
        it.aps.ApsViscoElasticEnable = kind.controllers.creep != 23;
        // The driver's calibration fills the whole record, so it has to come before the two
        // versions below, which would otherwise be lost. The base version is replaced just for
        // kinds that name a loop of their own.
        if (stabiliser != nullptr) stabiliser->OisCalibrationDataGet(&it.ois);
        it.ois.controllerVersionIL = kind.sideways_loop;
        if (kind.sideways_loop != 26) it.ois.controllerVersion = kind.sideways_loop;
        return it;
    }
    // Drivers go first, while their chips still answer on the bus. Then the chips are taken off
    // the bus, and only after that are they destroyed, since the bus was given bare pointers to
    // them. `plain` may stay, as the next fit() that needs it replaces it.
    void leave(const Kind& it) {
        focus = nullptr;
        driver = nullptr;
        if (it.plain != nullptr) wire().connect(it.plain->bus_address, nullptr);
        if (words) wire().connect(WordActuator::bus_address, nullptr);
        if (model) model->disconnect(wire());
        words.reset();
        model.reset();
    }

    /// Tries each kind that `suits`, in a camera of its own.
    void with_each(bool (*suits)(const Kind&),
                   const std::function<void(const Kind&, Lens&, Camera&)>& attempt);

    std::optional<chip::Actuator> plain;
};

/// A camera that uses its lens as the firmware's filters do.
class Camera final : FocusMoves::Owner {
  public:
    // Sets up what a host does once per camera, still without power: limits, the mover's settings
    // and standby. An upper limit of 0 leaves the driver's own limits alone. At the end the lens
    // is told its weight, which lies sideways because `gravity_` begins at 0.
    Camera(LensPlace::Lens& lens, CSMBusController* bus)
        : lens_(lens), sensor_(bus, lens.aps, lens.ois),
          loops_("LensDrv0", nullptr, lens.focus, lens.stabiliser, &sensor_, nullptr,
                 {notify_, switched_}, 0, 1000, nullptr),
          moves_(*this, loops_) {
        if (lens.limits[1] != 0) lens.focus->FocusLimitsSet(lens.limits[0], lens.limits[1]);
        moves_.Create(0);
        moves_.SettingsRead(*lens.focus);
        lens.focus->Standby(true);
        lens.turn(weight());
    }

    static constexpr std::uint16_t first = 60; ///< position of a capture

    CLensCtrlDrv& loops() { return loops_; }
    double height() const { return lens_.place().z; }
    eLCAbsolutePositionSystemMode mode() const {
        eLCAbsolutePositionSystemMode it;
        loops_.ApsModeGet(it);
        return it;
    }
    // Heights travel with 8 fractional bits, so a reported 25600 is 100 µm. This is what the
    // controller believes, whereas height() asks the model where the lens really is.
    double told() const {
        sLCApsPosition it;
        loops_.ApsPositionGet(it);
        return it.position / q8;
    }

    /// The lens controller's beat, and the device's motion at every tenth tick.
    void run(int milliseconds) {
        // One round is one tick: motion and frames if due, then the timer, then whatever the
        // timer's work has signalled. `lowest` and `highest` are widened at the end of each round
        // and never narrowed here, so a test sets them itself when the span that interests it
        // begins.
        for (int k = 0; k < milliseconds; ++k) {
            // The count starts anew with every call, so a loop of run(1) brings motion, and a
            // frame if there are frames, at each millisecond instead of at every tenth and
            // thirty-third.
            if (k % 10 == 0) feel();
            if (k % 33 == 0 && has_frames) {
                loops_.TemperatureReadout();
                loops_.ProcessRVSync();
                loops_.ProcessFVSync();
            }
            loops_.TimerEvent();
            // The bus event is handled only once the controller has signalled it. A wait that runs
            // out just means that this tick had nothing to read. The switch of the stabiliser's
            // mode is polled without waiting.
            if (pellum::port::wait(notify_, 1) == PELLUM_OK) loops_.I2CEvent();
            if (pellum::port::wait(switched_, 0) == PELLUM_OK) loops_.OisModeSwitchDone();
            pellum::port::sleep(1);
            lowest = std::min(lowest, height());
            highest = std::max(highest, height());
        }
    }
    // Tilts in 20 steps of 10 ms, so a turn takes 200 ms whatever its size: from -1 to 1 each step
    // is 0.1. If the camera already looks that way, the loop is skipped and no time passes.
    void turn(double z) {
        constexpr int steps = 20;
        for (const double step = (z - gravity_) / steps; std::abs(z - gravity_) > 1e-6;) {
            gravity_ += step;
            lens_.turn(weight());
            run(10);
        }
        // Adding up steps leaves a rounding error, which is why the loop stops within 1e-6. The
        // exact value matters afterwards, as Story uses gravity() as part of a map's key.
        gravity_ = z;
    }
    double gravity() const { return gravity_; }
    bool has_power() const { return hasPower_; }
    /// Held upright, it stands on its side.
    Vector3 weight() const {
        // The vector keeps a length of 1 g: with 0.6 along the axis, 0.8 lies sideways. The
        // maximum guards the root, because the steps of turn() may overshoot 1 by a rounding
        // error.
        return {std::sqrt(std::max(1 - gravity_ * gravity_, 0.0)), 0, gravity_};
    }

    // Power has to come first, as Start() talks to the chip. The lens is sent to the capture's
    // position only if its device reports that it was reset, and go() then sends it even when
    // `target_` is 60 already.
    void start() {
        lens_.power(hasPower_ = true);
        loops_.Start(false);
        if (lens_.focus->ResetStatusGet() == 1) go(first);
    }
    // The lens is lowered to 0 before its power goes, and the controller is stopped before that.
    // With `runs_` false, move() merely sleeps through its delays, so no timer event reaches a
    // stopped controller. `target_` keeps its old value, since move() is called directly and not
    // through go().
    void stop() {
        loops_.Stop();
        runs_ = false;
        move(0, true);
        moves_.Reset();
        lens_.focus->Standby(true);
        lens_.power(hasPower_ = false);
        pellum::port::sleep(100);
        runs_ = true;
    }
    /// Whether it is sent: nobody does that with a lens that says that it is there already.
    bool go(std::uint16_t position) {
        // All three must agree before a move is left out. After a height, a distance or a raw code
        // the device should no longer claim the old position, and then the same position is sent
        // again.
        if (position == target_ && lens_.focus->ResetStatusGet() != 1 &&
            lens_.focus->CurrentPositionGet() == position)
            return false;
        move(target_ = position, false);
        return true;
    }

    double lowest = 1e9, highest = -1e9;
    bool has_frames = true;
    std::function<void()> meanwhile; ///< once, when the next move has begun

  private:
    // Plays the part of the firmware's timer: FocusMoves asks for steps and delays through the
    // Owner functions below, and each delay is waited out here until the move is over. The call
    // therefore returns only when the last step has been sent, though the lens may still be
    // swinging.
    void move(std::uint16_t position, bool last) {
        moves_.Start(*lens_.focus, position, last);
        while (moves_.Active()) {
            // The function is taken out before it is called, so it runs once even if it starts a
            // move itself. If a move is over at once, the function stays for the next one.
            if (const auto act = std::exchange(meanwhile, {})) act();
            // Nanoseconds become whole milliseconds and never fewer than asked for: 2,500,000
            // gives 3, and 1,000,000 gives 2.
            const int wait = static_cast<int>(delay_ / 1'000'000) + 1;
            runs_ ? run(wait) : pellum::port::sleep(wait);
            moves_.DelayDone();
        }
    }
    bool FocusStep(std::uint16_t position, std::uint16_t fraction, bool fine) override {
        loops_.MoveToPosition(position, fraction, fine);
        return true;
    }
    // Only notes the time; move() does the waiting, so the mover is never called back from inside
    // its own call.
    void FocusDelay(std::uint32_t nanoseconds) override { delay_ = nanoseconds; }
    void FocusArrived() override {}

    void feel() {
        // A shake of up to 0.2 degrees, as half its angle in radians, which is what a quaternion
        // holds for small turns: at most 0.00175. The sine of a whole number of radians doesn't
        // repeat, so no two samples are alike.
        const double shake = 0.2 * std::sin(static_cast<double>(++felt_)) * std::numbers::pi / 360;
        sMotionDataMeta it = {};
        it.kind = MOTION_DATA_PROCESSED;
        it.attitude = it.predictedAttitude = {1, shake, -shake, 0};
        // Held by a hand, it is another one each time.
        it.gravity = {static_cast<float>(weight().x), 0, static_cast<float>(weight().z + shake)};
        it.acceleration = it.gravity;
        it.accelerationFlag = 1;
        it.zephTime = IspTimeCodeGet() / 6;
        loops_.MotionDataProcess(&it, true, true);
    }

    // The order of the members counts: the semaphores and the sensor must exist before `loops_`,
    // which is given them, and `loops_` before `moves_`. They are destroyed in reverse, so the
    // controller ends before what it uses.
    LensPlace::Lens& lens_;
    CLensService service_{"Lenses", nullptr, 0, 0};
    PooledSemaphore notify_, switched_;
    MeasuredModule sensor_;
    CLensCtrlDrv loops_;
    FocusMoves moves_;
    std::uint32_t delay_ = 0;
    std::uint16_t target_ = 0;
    unsigned felt_ = 0;
    double gravity_ = 0;
    bool runs_ = true, hasPower_ = false;
};

// The inner block ends the camera before leave() takes its drivers and its chip away. A `return`
// inside `attempt` skips only the kind at hand.
void LensPlace::with_each(bool (*suits)(const Kind&),
                          const std::function<void(const Kind&, Lens&, Camera&)>& attempt) {
    with_lens([&] {
        for (const Kind& kind : kinds) {
            if (!suits(kind)) continue;
            Lens lens = fit(kind);
            {
                Camera camera(lens, bus);
                attempt(kind, lens, camera);
            }
            leave(kind);
        }
    });
}

/// One order of events, and where each should leave the lens.
class Story {
  public:
    // The seed alone decides the order of events, for the dice are drawn in the same sequence each
    // time. An event that draws one number more or less changes all that follows it in the story.
    Story(const Kind& kind, LensPlace::Lens& lens, Camera& camera, unsigned seed)
        : kind_(kind), lens_(lens), camera_(camera), dice_(seed) {}

    /// Empty: all is well.
    std::string run(int events) {
        // The camera is tilted before it has power, so a story begins either on its side or
        // looking up.
        camera_.turn(few(2));
        camera_.start();
        went_to(Camera::first);
        std::string fault = judge();
        for (int i = 0; i < events && fault.empty(); ++i) {
            // Events compare with this height afterwards: turn() for the sag, choose() for a lens
            // that should stay, overheat() for the place it should keep.
            before_ = camera_.height();
            is_rough_ = !closes(); // the model's chip doesn't soften its steps
            camera_.lowest = camera_.highest = before_;
            isTold_ = false;
            happen();
            // Events return while the lens may still move, so judging waits for it to settle. The
            // extremes go on being recorded during this wait, and a strike on a stop is noticed
            // even if it happens late.
            camera_.run(settling);
            fault = judge();
        }
        return fault.empty() ? "" : fault + " after" + told_;
    }

  private:
    static constexpr int settling = 400;

    // An event is drawn for kinds whose skill is at least this one, so the functions themselves
    // needn't ask whether a kind has heights or a loop.
    struct Event {
        Skill skill; ///< that it takes
        void (Story::*happen)();
    };

    // A plain remainder, unlike the standard distributions, gives the same numbers with every
    // library, so a seed from one machine repeats its story on another.
    unsigned few(unsigned count) { return dice_() % count; }
    void say(const std::string& what) { told_ += " " + what; }
    // These modes are judged by `closed_` and by the stops. Those of opens() are judged by
    // `open_`, and in all others the lens is held by its code, which judge() compares with
    // `held_`.
    bool closes() const {
        return camera_.mode() == LC_APS_MODE_CLOSED_LOOP || camera_.mode() == LC_APS_MODE_DISTANCE;
    }
    eLCOpticalImageStabilizationMode stabiliser() const {
        eLCOpticalImageStabilizationMode it;
        camera_.loops().OisModeGet(it);
        return it;
    }
    bool opens() const {
        return camera_.mode() == LC_APS_MODE_GCOL || camera_.mode() == LC_APS_MODE_VELOCITY;
    }

    void happen() {
        // An entry that stands here more than once is drawn more often: choose() has three of the
        // 18 places. For a kind that knows only codes, 10 places remain.
        static constexpr Event events[] = {
            {Skill::codes, &Story::go},
            {Skill::codes, &Story::go},
            {Skill::codes, &Story::turn},
            {Skill::codes, &Story::turn},
            {Skill::codes, &Story::rest},
            {Skill::codes, &Story::stop},
            {Skill::codes, &Story::sleep},
            {Skill::codes, &Story::burst},
            {Skill::heights, &Story::choose},
            {Skill::heights, &Story::choose},
            {Skill::heights, &Story::choose},
            {Skill::heights, &Story::go_to_height},
            {Skill::heights, &Story::go_to_distance},
            {Skill::closed_loop, &Story::be_measured},
            {Skill::closed_loop, &Story::get_a_code},
            {Skill::closed_loop, &Story::overheat},
            {Skill::codes, &Story::go_aside},
            {Skill::codes, &Story::go_aside},
        };
        const Event* it;
        // Draws again until the kind has the skill. This ends, because the table has events that
        // need codes alone and every kind has that skill.
        do
            it = &events[few(std::size(events))];
        while (it->skill > kind_.skill);
        (this->*it->happen)();
    }

    // --- what can happen ---
    void go() {
        // One of 60, 95, 130, 165 and 200. If the camera says that it is there already, nothing is
        // sent and the expectations stay as they were.
        const auto position = static_cast<std::uint16_t>(few(5) * 35 + 60);
        say("go(" + std::to_string(position) + ")");
        if (camera_.go(position)) went_to(position);
    }
    /// A code has no height that everybody agrees on, but the same one each time.
    void went_to(std::uint16_t position) {
        // For a kind with heights both targets are worked out, whatever the mode, because a later
        // choose() may close or open the loop without sending the lens anew, and the two use
        // different ends.
        isTold_ = true;
        if (kind_.skill != Skill::codes) {
            closed_ = height_at(position, true);
            open_ = height_at(position, false);
        }
        // In modes that go by codes the first height reached for a position and a tilt is
        // remembered. Each later visit finds that entry, which try_emplace leaves untouched, so
        // judge() compares with the first visit and slow drifts can't hide.
        if (!closes() && !opens()) {
            camera_.run(settling);
            const auto [place, isNew] =
                places_.try_emplace({position, camera_.gravity()}, camera_.height());
            held_ = place->second;
        }
    }
    // A position runs linearly from the lower end at 0 to the upper end at 255. With ends of 60
    // and 315 µm, which are 15360 and 80640 in the driver's fixed point, position 60 gives (15360
    // + 65280 * 60 / 255) / 256 = 120 µm.
    double height_at(std::uint16_t position, bool isClosed) const {
        int top = 0, bottom = 0;
        isClosed ? lens_.focus->APSGetLinearEnds(&top, &bottom)
                 : lens_.focus->APSGetGCOLLinearEnds(&top, &bottom);
        return (bottom + (top - bottom) * position / 255) / q8;
    }
    /// Without a loop it waits for one.
    void go_to_height() {
        // From 60 to 210 µm in steps of 30. Both targets take it, as a height means the same place
        // with a closed and an open loop.
        const double height = 60 + few(6) * 30;
        say("height(" + std::to_string(int(height)) + ")");
        camera_.loops().ApsPositionSet(fixed(height));
        closed_ = open_ = height;
        isTold_ = true;
    }
    void go_to_distance() {
        // 30, 60, 120 or 240, which is kept because judge() asks for its height again in distance
        // mode.
        distance_ = 30 << few(4);
        say("distance(" + std::to_string(distance_) + ")");
        EXPECT_EQ(camera_.loops().ApsDistanceSet(distance_ << 8), 0);
        closed_ = open_ = height_of(distance_);
        isTold_ = true;
    }
    double height_of(int distance) {
        // The driver takes the reciprocal of the distance with 24 fractional bits: 30 becomes
        // 559240. A distance of 0 isn't allowed.
        return lens_.focus->APSGetPositionFromObjectDistance((1 << 24) / distance) / q8;
    }
    // Raw codes are tried only where nothing else holds the lens. They lie 0 to 350 above the
    // driver's zero code, and since no height is known for them, clearing `held_` makes the next
    // judgement accept where the lens comes to rest.
    void get_a_code() {
        if (closes() || opens()) return;
        const int code = lens_.focus->APSGetZeroCode() + 50 * static_cast<int>(few(8));
        say("code(" + std::to_string(code) + ")");
        camera_.loops().ApsActuatorSet(static_cast<std::int16_t>(code));
        held_.reset();
    }
    /// Only a module that was measured goes where it is told.
    void go_aside() {
        // Kinds without a stabiliser return before any dice are drawn or words said, so their draw
        // counts as an event in which nothing happens.
        if (lens_.stabiliser == nullptr || kind_.fitting == nullptr || isHot_) return;
        CLensCtrlDrv& loops = camera_.loops();
        constexpr eLCOpticalImageStabilizationMode modes[] = {
            LC_OIS_MODE_OFF,  LC_OIS_MODE_OFF,  LC_OIS_MODE_CENTRED,
            LC_OIS_MODE_REST, LC_OIS_MODE_HELD, LC_OIS_MODE_VIDEO};
        const auto mode = modes[few(std::size(modes))];
        say("aside(" + std::to_string(mode) + ")");
        loops.OisModeSet(mode);
        // Each mode leaves its own expectation: centred means 0, 0, and video follows the hand, so
        // nothing is expected. Held has none yet either; judge() adopts the place it finds there
        // and holds later events to it.
        if (mode == LC_OIS_MODE_CENTRED) aside_ = {0, 0, 0};
        if (mode == LC_OIS_MODE_VIDEO || mode == LC_OIS_MODE_HELD) aside_.reset();
        if (mode != LC_OIS_MODE_REST) return;
        // As far as the coils take it upwards, too.
        aside_ = {double(few(30)) - 15, double(few(30)) - 15, 0};
        loops.OisPositionSet(fixed(aside_->x), fixed(aside_->y));
    }
    // Judges twice, once here and once in run(). The first judgement demands that the hot lens has
    // kept its place, and the later ones, while it stays hot, only that the driver reports where
    // it is.
    void overheat() {
        if (!lens_.overheat || isHot_ || (!closes() && !opens())) return;
        say("heat");
        lens_.overheat();
        isHot_ = true;
        aside_.reset();
        camera_.run(settling);
        // The lens is expected where it was before it got hot, and no longer where it was sent.
        open_ = before_;
        // A fault found here would be lost once recovery has moved the lens, so it is stored, and
        // judge() returns it first from then on.
        fault_ = judge();
        // Half of the lenses stay hot into the next events, until stop() or sleep() takes their
        // power away.
        if (few(2) == 0) return;
        say("recovers");
        is_rough_ = true;
        camera_.loops().RecoverFromSafeMode();
        camera_.run(settling);
        isHot_ = false;
    }
    void turn() {
        constexpr double sag = 45; // by its weight
        // The cast comes before the subtraction, since an unsigned 0 - 1 would be 4294967295 and
        // not -1.
        const double z = static_cast<int>(few(3)) - 1, old = camera_.gravity();
        say("turn(" + std::to_string(int(z)) + ")");
        camera_.turn(z);
        // A loop has to make up for the weight, so there the usual judgement with its unchanged
        // target is the test. Without one the lens may sag 45 µm for each g, plus 5: from -1 to 1
        // that allows 95.
        if (closes() || opens()) return;
        if (std::abs(camera_.height() - before_) > sag * std::abs(z - old) + 5)
            fault_ = "it leaves its place";
        held_.reset();
    }
    void choose() {
        constexpr eLCAbsolutePositionSystemMode by_heights[] = {
            LC_APS_MODE_OFF, LC_APS_MODE_DISTANCE, LC_APS_MODE_GCOL, LC_APS_MODE_AUTO};
        // A lens with sensors gets any mode by its number; one that merely knows heights draws
        // from the four listed above.
        const auto mode = kind_.skill == Skill::closed_loop
                              ? eLCAbsolutePositionSystemMode{few(LC_APS_MODE_TOT)}
                              : by_heights[few(std::size(by_heights))];
        say("mode(" + std::to_string(mode) + ")");
        const auto old = camera_.mode();
        camera_.loops().ApsModeSet(mode);
        if (mode == LC_APS_MODE_AUTO) {
            is_rough_ = true; // it looks for its stop
            // The search needs time of its own before the mode is looked at. When choose() is
            // called between two streams there is no power, and the controller mustn't be run
            // then.
            if (camera_.has_power()) camera_.run(200);
        }
        // A loop keeps its targets, and an unchanged mode keeps what was expected before. What
        // remains is a change to a mode that goes by codes, and the lens must stay where the event
        // found it.
        if (closes() || opens() || camera_.mode() == old) return;
        held_ = before_;
        // There the lens waits for a code.
        if (mode == LC_APS_MODE_CODE || mode == LC_APS_MODE_CODE_TOO) held_.reset();
    }
    // The power stays on and no expectation is touched: after the pause the lens has to return by
    // itself to wherever it was last sent.
    void rest() {
        say("standby");
        is_rough_ = true; // a reset lets the lens go
        camera_.loops().Stop();
        pellum::port::sleep(100);
        camera_.loops().Start(false);
    }
    // Losing its power cools the chip. What is chosen before the restart must survive it, while
    // the lens itself is expected at the position of a capture again.
    void stop() {
        say("stop");
        is_rough_ = true;
        isHot_ = false;
        camera_.stop();
        if (few(2) == 0) choose_without_power();
        camera_.start();
        went_to(Camera::first);
    }
    /// Hosts may do that between two streams.
    void choose_without_power() {
        // The dice are cast only for kinds with heights; the others always try the stabiliser.
        if (kind_.skill != Skill::codes && few(2) == 0)
            choose();
        else
            go_aside();
    }
    void sleep() {
        say("sleep");
        camera_.stop();
        camera_.loops().Suspend();
        // Suspend() is expected to make the controller forget its distance, so the story goes back
        // to the 100 that it began with.
        distance_ = 100;
        isHot_ = false;
        camera_.start();
        went_to(Camera::first);
    }
    void burst() {
        const unsigned end = few(3);
        say(end == 0 ? "burst" : end == 1 ? "cut-burst" : "burst+mode");
        // However the burst ends, by a last frame that asks for the switch or by a stop in its
        // middle, the stabiliser must be back in the mode it had here.
        const auto before = stabiliser();
        camera_.loops().OisModeSwitchEnter(LC_OIS_MODE_STILL);
        camera_.run(100);
        if (end == 0) {
            const auto last = std::make_unique<sMetaData>();
            last->lens.oisModeSwitch = 1;
            camera_.loops().NewFrame(last.get());
            camera_.loops().NewFrame(nullptr);
        } else {
            rest();
        }
        if (stabiliser() != before) fault_ = "the stabiliser stays in the still's mode";
    }
    // The measurement moves the lens about, so stops may be touched, and without a loop its new
    // place is taken as found. The targets of a loop stay as they were: it must go back there.
    void be_measured() {
        say("measured");
        is_rough_ = true;
        sLCAfIdentCalibration result;
        camera_.loops().AfIdentCalibration(result);
        held_.reset();
    }

    // --- where the lens should be ---
    std::string judge() {
        // The checks go from the bluntest to the finest: a strike on a stop, the place sideways,
        // the height, the logical position and at last what the driver says. The first that fails
        // names the fault, and a fault that an event stored itself comes before them all.
        if (!fault_.empty()) return fault_;
        const double height = camera_.height();
        // Within 5 µm the answer is empty, which counts as no fault; otherwise the text tells both
        // heights and the mode.
        const auto differs = [&](const char* what, double other) {
            return std::abs(height - other) < 5
                       ? ""
                       : "it is at " + std::to_string(height) + ", " + what +
                             std::to_string(other) + ", mode " + std::to_string(camera_.mode());
        };
        // Only a loop is held to this, and only after an event that doesn't let the lens go or
        // search for its stop. The margin of 1 µm counts a lens that almost touches as a strike.
        if (!is_rough_ && closes() &&
            (camera_.lowest < lens_.stops.low + 1 || camera_.highest > lens_.stops.high - 1))
            return "it strikes a stop: " + std::to_string(camera_.lowest) + " to " +
                   std::to_string(camera_.highest);
        const Vector3 place = lens_.place();
        if (stabiliser() == LC_OIS_MODE_OFF) aside_.reset(); // its last code holds it
        if (aside_ && std::hypot(place.x - aside_->x, place.y - aside_->y) > 3)
            return "it is aside by " + std::to_string(place.x) + ", " + std::to_string(place.y) +
                   ", not " + std::to_string(aside_->x) + ", " + std::to_string(aside_->y);
        float x = 0, y = 0;
        // The check is left out when the service has no place to report, which a result other than
        // 0 tells.
        if (aside_ && kind_.fitting != nullptr &&
            CLensService::instance->GetLatestXY(0, &x, &y) == 0 &&
            std::hypot(place.x - x, place.y - y) > 3)
            return "it says that it is aside by " + std::to_string(x) + ", " + std::to_string(y);
        // From here on the lens has to stay at this place sideways, until another mode is chosen.
        // A hot chip can't promise that.
        if (stabiliser() == LC_OIS_MODE_HELD && !isHot_) aside_ = place;
        if (!closes() && !opens()) {
            // Without an expectation the first judgement can't fail: it adopts the height, and the
            // following ones compare with it.
            if (!held_) held_ = height;
            return differs("was left at ", *held_);
        }
        // Kept up to date while a loop holds the lens, so a later event that leaves it to its code
        // has a place to compare with.
        held_ = height;
        // The exchange happens only while the lens is hot. The first judgement after the heat goes
        // on to compare with the target, and from the second on only the driver's word counts.
        if (isHot_ && std::exchange(wasHot_, true)) return differs("says ", camera_.told());
        wasHot_ = isHot_;
        // Asked for afresh each time, as the height that belongs to a distance can shift with the
        // lens's temperature.
        if (camera_.mode() == LC_APS_MODE_DISTANCE) closed_ = open_ = height_of(distance_);
        const double target = closes() ? closed_ : open_;
        const std::string misplaced = differs("was sent to ", target);
        if (!misplaced.empty()) return misplaced;
        // Heights beyond the ends have no position, so the target is first brought into the range
        // from 0 to 255: with ends of 60 and 315 µm, a target of 330 should be reported as
        // position 255. The clamp needs the lower end to be below the upper one.
        const double said = height_at(lens_.focus->CurrentPositionGet(), closes()),
                     nearest = std::clamp(target, height_at(0, closes()), height_at(255, closes()));
        // A position that is asked for in distance mode changes nothing.
        if (isTold_ && !isHot_ && camera_.mode() != LC_APS_MODE_DISTANCE &&
            std::abs(said - nearest) > 2)
            return "its position is that of " + std::to_string(said) + ", not " +
                   std::to_string(nearest);
        return differs("says ", camera_.told());
    }

    const Kind& kind_;
    LensPlace::Lens& lens_;
    Camera& camera_;
    std::mt19937 dice_;
    std::string told_, fault_;
    double before_ = 0, closed_ = 0, open_ = 0;
    int distance_ = 100;
    std::optional<double> held_; ///< where nothing but its coil's code holds it
    // The tilt is compared exactly, which works because Camera::turn() ends on the very number it
    // was given.
    std::map<std::pair<int, double>, double> places_;
    std::optional<Vector3> aside_; ///< where the stabiliser holds it
    bool isHot_ = false, wasHot_ = false;
    bool isTold_ = false;   ///< the last event has set the lens's logical position
    bool is_rough_ = false; ///< a stop may be touched
};

// Every story gets a freshly fitted lens, so nothing carries over from one to the next. A failure
// prints the sum `seed + i`; given as CAMERA_SEED, it makes the failing story the first of its
// kind.
TEST_F(LensPlace, LensIsWhereItWasSent) {
    constexpr int events = 25;
    const unsigned seed = from_environment("CAMERA_SEED", 1),
                   stories = from_environment("CAMERA_STORIES", 2);
    // The limit grows with the number of stories, as each takes at least 25 times 400 ms of the
    // machine's time per kind.
    machine.limit_time(std::chrono::hours(stories));
    with_lens([&] {
        for (const Kind& kind : kinds)
            for (unsigned i = 0; i < stories; ++i) {
                Lens lens = fit(kind);
                ASSERT_NE(lens.focus, nullptr) << kind.name;
                {
                    Camera camera(lens, bus);
                    EXPECT_EQ(Story(kind, lens, camera, seed + i).run(events), "")
                        << kind.name << ", CAMERA_SEED=" << seed + i;
                }
                leave(kind);
            }
    });
}

TEST_F(LensPlace, ALensThatHasNoClosedLoopMovesInEveryMode) {
    with_lens([&] {
        // A copy of each kind, since its base controller is changed below and the table is
        // constant.
        for (Kind kind : kinds) {
            if (kind.fitting != nullptr || kind.skill == Skill::closed_loop) continue;
            kind.controllers.base = 8; // whatever its module's memory says
            Lens lens = fit(kind);
            {
                Camera camera(lens, bus);
                camera.start();
                for (unsigned mode = 0; mode < LC_APS_MODE_TOT; ++mode) {
                    camera.loops().ApsModeSet(eLCAbsolutePositionSystemMode{mode});
                    camera.go(60);
                    camera.run(300);
                    const double low = camera.height();
                    camera.go(200);
                    camera.run(300);
                    // For a plain chip the height is its code, for the others it is in
                    // micrometres; either way, going from 60 to 200 has to raise it by more than
                    // 50.
                    EXPECT_GT(camera.height(), low + 50) << kind.name << ", mode " << mode;
                    sLCApsPosition sensors;
                    camera.loops().ApsPositionGet(sensors);
                    // The sensor's reading is there exactly when the device has sensors and the
                    // mode is LC_APS_MODE_CODE or one that follows it, so this relies on the order
                    // of the modes.
                    EXPECT_EQ(sensors.west != 0, lens.focus->HasAps() && mode >= LC_APS_MODE_CODE)
                        << kind.name << ", mode " << mode;
                }
            }
            leave(kind);
        }
    });
}

TEST_F(LensPlace, ALensWithoutSensorsTakesRawCodesAndBeginsOffItsStop) {
    const auto is_blind = [](const Kind& it) {
        return it.skill == Skill::heights && it.fitting == nullptr;
    };
    with_each(is_blind, [&](const Kind& kind, Lens& lens, Camera& camera) {
        CLensCtrlDrv& loops = camera.loops();
        // The mode is chosen before the start, so the lens begins under it. The lowest point is
        // reset only after that has settled, which leaves the change to raw codes as the one thing
        // watched.
        loops.ApsModeSet(LC_APS_MODE_GCOL);
        camera.start();
        camera.run(300);
        camera.lowest = camera.height();
        loops.ApsModeSet(LC_APS_MODE_CODE);
        camera.run(300);
        EXPECT_GT(camera.lowest, lens.stops.low + 1) << kind.name;
        const double before = camera.height();
        loops.ApsActuatorSet(static_cast<std::int16_t>(lens.focus->APSGetZeroCode() + 250));
        camera.run(300);
        EXPECT_GT(camera.height(), before + 50) << kind.name;
    });
}

/// Its driver can't say where the stop is, so the search for it only lowers the lens a little.
TEST_F(LensPlace, TheSearchForTheStopDoesntThrowTheLensOfASecondCameraOntoIt) {
    with_lens([&] {
        const Kind kind = {.name = "ROHM64305", .chip = &chips::rohm64305};
        Lens lens = fit(kind);
        {
            Camera camera(lens, bus);
            camera.start();
            // The way up at the start begins near the stop and mustn't count, so the record begins
            // here.
            camera.lowest = camera.height();
            camera.loops().ApsModeSet(LC_APS_MODE_AUTO);
            camera.run(200);
            EXPECT_GT(camera.lowest, lens.stops.low + 1);
            // Cleared first, so that a search which reports nothing shows up as not done.
            sLCApsStartupCalStats found = {};
            camera.loops().ApsStartupCalStatsGet(found);
            EXPECT_EQ(std::pair(found.done, found.status), std::pair(std::uint8_t{1}, 0u));
        }
        leave(kind);
    });
}

TEST_F(LensPlace, ALoopDoesntThrowItsLensTooFarAfterTheSearchForTheStop) {
    with_each(has_loop, [&](const Kind& kind, Lens&, Camera& camera) {
        camera.turn(1);
        camera.start();
        camera.loops().ApsModeSet(LC_APS_MODE_CLOSED_LOOP);
        camera.loops().ApsPositionSet(fixed(220));
        camera.run(400);
        // The loop has settled at 220 by now. What is watched is the search that the next mode
        // begins and the return from it, which may overshoot by less than 10 µm.
        camera.highest = camera.height();
        camera.loops().ApsModeSet(LC_APS_MODE_AUTO);
        camera.run(300);
        EXPECT_LT(camera.highest, 230) << kind.name;
    });
}

TEST_F(LensPlace, LoopsThatAreChosenBetweenTwoStreamsHaveTheirSensors) {
    with_each(has_both_loops, [&](const Kind& kind, Lens& lens, Camera& camera) {
        camera.start();
        // The stabiliser is used and switched off again first, so that its sensors have a state
        // which the next stream could wrongly inherit.
        for (const auto mode : {LC_OIS_MODE_CENTRED, LC_OIS_MODE_OFF}) {
            camera.loops().OisModeSet(mode);
            camera.run(250);
        }
        camera.stop();
        // Everything is asked for while the chip has no power, and must take effect at the next
        // start: 10 µm aside, with the height where the controller says it is.
        camera.loops().ApsModeSet(LC_APS_MODE_CLOSED_LOOP);
        camera.loops().OisModeSet(LC_OIS_MODE_REST);
        camera.loops().OisPositionSet(fixed(10), 0);
        camera.start();
        camera.run(300);
        EXPECT_NEAR(lens.place().x, 10, 3) << kind.name;
        EXPECT_NEAR(lens.place().z, camera.told(), 5) << kind.name;
    });
}

TEST_F(LensPlace, AChipDampsItsLensAsTheHostWantsExceptInALoop) {
    with_lens([&] {
        // There are two ways to know: a chip listed in the kind shows it in its control register,
        // where any value but `on` means damping. Otherwise the driver tells it, since it takes
        // big steps, above 100, only if the chip softens them.
        const auto damps = [&](const Kind& kind) {
            using namespace focus::rohm6430x;
            if (kind.chip != nullptr) return focus::read(*bus, address, control, 2) != on;
            CAutoFocusSoftwareSlewRateConfigGet steps = {};
            this->focus->SoftwareSlewRateControlConfigGet(&steps, false);
            return steps.maxStep > 100; // it softens them itself
        };
        for (const Kind& kind : kinds) {
            if (kind.fitting != nullptr || kind.skill == Skill::codes) continue;
            Lens lens = fit(kind);
            {
                Camera camera(lens, bus);
                camera.start();
                EXPECT_TRUE(damps(kind)) << kind.name;
                // The host's wish is checked after a restart, so it has to outlast the loss of
                // power.
                lens.focus->FocusISRCEnableSet(false);
                camera.stop();
                camera.start();
                EXPECT_FALSE(damps(kind)) << kind.name << ", which the host doesn't want";
                lens.focus->FocusISRCEnableSet(true);
                camera.loops().ApsModeSet(LC_APS_MODE_VELOCITY);
                // In this mode a lens with sensors is in a loop, where damping would get in the
                // way; one without sensors has no loop and stays damped.
                EXPECT_EQ(damps(kind), !lens.focus->HasAps()) << kind.name;
                camera.stop();
                // The sleep must also end the mode chosen above, or a lens with sensors would
                // still be without its damping after the start.
                camera.loops().Suspend();
                camera.start();
                EXPECT_TRUE(damps(kind)) << kind.name << ", after a sleep";
            }
            leave(kind);
        }
    });
}

TEST_F(LensPlace, ALoopHoldsItsLensWhenItsTargetBecomesADistance) {
    with_each(has_loop, [&](const Kind& kind, Lens& lens, Camera& camera) {
        camera.turn(-1);
        camera.start();
        camera.loops().ApsModeSet(LC_APS_MODE_CLOSED_LOOP);
        camera.run(50); // the lens's temperature counts
        camera.loops().ApsDistanceSet(100 << 8);
        camera.run(300);
        const double height = camera.height();
        camera.lowest = camera.highest = height;
        const int told = lens.focus->CurrentPositionGet();
        // The same distance is set again in each mode, so neither the logical position nor the
        // lens has a reason to change. The extremes cover both changes and would show even a short
        // jerk.
        for (const auto mode : {LC_APS_MODE_DISTANCE, LC_APS_MODE_CLOSED_LOOP}) {
            camera.loops().ApsModeSet(mode);
            camera.loops().ApsDistanceSet(100 << 8);
            EXPECT_EQ(lens.focus->CurrentPositionGet(), told) << kind.name;
            camera.run(50);
        }
        EXPECT_NEAR(camera.lowest, height, 2) << kind.name;
        EXPECT_NEAR(camera.highest, height, 2) << kind.name;
    });
}

/// Its sensors count otherwise then.
TEST_F(LensPlace, ALensDoesntSeemToJumpWhenTheChipsOwnLoopClosesOrOpens) {
    with_each(has_loop, [&](const Kind& kind, Lens&, Camera& camera) {
        if (kind.controllers.inner == 23) return; // its chip has none
        CLensCtrlDrv& loops = camera.loops();
        camera.start();
        loops.ApsModeSet(LC_APS_MODE_AUTO);
        camera.run(300); // with the search for the stop
        loops.ApsModeSet(LC_APS_MODE_GCOL);
        camera.run(100);
        loops.ApsModeSet(LC_APS_MODE_AUTO);
        camera.run(30); // it swings farther than that while it is measured
        EXPECT_EQ(loops.InnerLoopState(), CLensCtrlDrv::INNER_LOOP_SETTLING) << kind.name;
        double most = 0;
        for (int i = 0; i < 70; ++i) {
            // Taken before the tick, because what the controller says after it comes from a
            // measurement made at its beginning. Comparing with the later height would count the
            // lens's own motion as an error.
            const double measured = camera.height();
            camera.run(1);
            most = std::max(most, std::abs(camera.told() - measured));
        }
        EXPECT_LT(most, 5) << kind.name << ", closing";
        EXPECT_EQ(loops.InnerLoopState(), CLensCtrlDrv::INNER_LOOP_CLOSED) << kind.name;

        loops.ApsPositionSet(fixed(200));
        camera.run(100);
        // The tick is played by hand, as run() would finish it in one go. The measurement begins
        // with the loop closed and is read with it open, and must still be converted as what it
        // was when it began.
        loops.TimerEvent();
        loops.ApsModeSet(LC_APS_MODE_GCOL); // while the chip measures
        pellum::port::sleep(1);
        loops.I2CEvent();
        EXPECT_NEAR(camera.told(), camera.height(), 5) << kind.name << ", opening";
    });
}

TEST_F(LensPlace, ADistanceThatIsSetBeforeTheLoopIsTheSamePlaceAsLater) {
    with_lens([&] {
        for (const Kind& kind : kinds) {
            if (kind.skill < Skill::heights) continue;
            Lens lens = fit(kind);
            // Has to be set before the camera is made, since its sensor gets the record in the
            // constructor. Without a coefficient the temperature would change nothing, and the
            // test would pass for no reason.
            lens.aps.EFL_Model_Temp_COE = 1; // µm a degree
            {
                Camera camera(lens, bus);
                camera.start();
                camera.loops().ApsDistanceSet(100 << 8); // nothing has measured a temperature yet
                camera.loops().ApsModeSet(LC_APS_MODE_GCOL);
                camera.run(300);
                const double first = camera.height();
                camera.loops().ApsDistanceSet(100 << 8);
                camera.run(300);
                EXPECT_NEAR(first, camera.height(), 2) << kind.name;
            }
            leave(kind);
        }
    });
}

TEST_F(LensPlace, ADistanceIsExactBeforeTheFirstFrame) {
    with_lens([&] {
        for (const Kind& kind : kinds) {
            if (kind.skill < Skill::heights) continue;
            Lens lens = fit(kind);
            lens.aps.EFL_Model_Temp_COE = 1; // µm a degree
            {
                Camera camera(lens, bus);
                // Without frames run() never reads the temperature, so the distance is set while
                // none is known. Once frames come, the lens must correct itself without being
                // asked again.
                camera.has_frames = false;
                camera.loops().ApsModeSet(LC_APS_MODE_GCOL);
                camera.start();
                camera.run(100);
                camera.loops().ApsDistanceSet(100 << 8);
                camera.has_frames = true;
                camera.run(1000);
                const double first = camera.height();
                camera.loops().ApsDistanceSet(100 << 8);
                camera.run(300);
                EXPECT_NEAR(first, camera.height(), 2) << kind.name;
            }
            leave(kind);
        }
    });
}

TEST_F(LensPlace, APositionTakesTheLensBackFromAHeightAndADistance) {
    machine.limit_time(std::chrono::hours(1));
    with_each(has_loop, [&](const Kind& kind, Lens&, Camera& camera) {
        camera.start();
        CLensCtrlDrv& loops = camera.loops();
        const std::pair<const char*, std::function<void()>> movers[] = {
            {"a distance",
             [&] {
                 loops.ApsModeSet(LC_APS_MODE_DISTANCE);
                 loops.ApsDistanceSet(30 << 8);
             }},
            {"a height",
             [&] {
                 loops.ApsModeSet(LC_APS_MODE_GCOL);
                 loops.ApsPositionSet(fixed(180));
             }},
        };
        for (const auto mode :
             {LC_APS_MODE_OFF, LC_APS_MODE_CLOSED_LOOP, LC_APS_MODE_CODE, LC_APS_MODE_GCOL}) {
            // After a mover the camera's target is still 100, so the position is sent again only
            // if the device no longer claims to be there. That makes this a test of what the
            // device reports, too.
            const auto go = [&] {
                loops.ApsModeSet(mode);
                camera.go(100);
                camera.run(300);
                return camera.height();
            };
            // The round before ended at 100, so without this the first go() could be left out and
            // `place` would be whatever that round had left.
            camera.go(60);
            const double place = go();
            for (const auto& [name, move] : movers) {
                move();
                camera.run(100);
                EXPECT_NEAR(go(), place, 3) << kind.name << ", " << mode << ", " << name;
            }
        }
    });
}

TEST_F(LensPlace, WhatIsAskedForDuringAMoveCounts) {
    with_each(has_loop, [&](const Kind& kind, Lens& lens, Camera& camera) {
        camera.start();
        CLensCtrlDrv& loops = camera.loops();
        // Goes through a whole move, during which `meanwhile` is called once. The result is then
        // the height that the later request led to, and not that of the position.
        const auto place = [&](std::uint16_t position) {
            camera.go(position);
            camera.run(300);
            return camera.height();
        };
        loops.ApsModeSet(LC_APS_MODE_CODE);
        const auto code = static_cast<std::int16_t>(lens.focus->APSGetZeroCode() + 250);
        loops.ApsActuatorSet(code);
        camera.run(300);
        const double by_code = camera.height();
        place(60);
        camera.meanwhile = [&] { loops.ApsActuatorSet(code); };
        EXPECT_NEAR(place(100), by_code, 3) << kind.name;

        loops.ApsModeSet(LC_APS_MODE_GCOL);
        camera.meanwhile = [&] { loops.ApsPositionSet(fixed(180)); };
        EXPECT_NEAR(place(60), 180, 5) << kind.name;
        const double there = place(100);
        // Moves the lens away, so that the next move to 100 is a real one and has delays in which
        // the mode can change.
        place(200);
        loops.ApsModeSet(LC_APS_MODE_CODE);
        camera.meanwhile = [&] { loops.ApsModeSet(LC_APS_MODE_GCOL); };
        EXPECT_NEAR(place(100), there, 3) << kind.name;
    });
}

TEST_F(LensPlace, TheHostHoldsALensInEveryMode) {
    with_each(has_loop, [&](const Kind& kind, Lens& lens, Camera& camera) {
        camera.start();
        const auto code = [&] {
            std::int16_t it = 0;
            camera.loops().ApsActuatorGet(it);
            return it;
        };
        for (unsigned mode = 0; mode < LC_APS_MODE_TOT; ++mode) {
            camera.loops().ApsModeSet(eLCAbsolutePositionSystemMode{mode});
            // Going by way of 60 makes sure that the move to 100 is sent, and that the lens comes
            // from the same side before and after it was held.
            camera.go(60);
            camera.go(100);
            camera.run(300);
            const double place = camera.height();
            lens.focus->FocusEnable(false, 560);
            const int held = code();
            // For a whole second the code may change by 1 at most: while the host holds the lens,
            // no mode's controller may drive it.
            camera.run(1000);
            EXPECT_NEAR(code(), held, 1) << kind.name << ", mode " << mode;
            lens.focus->FocusEnable(true, 0);
            camera.go(60);
            camera.go(100);
            camera.run(300);
            EXPECT_NEAR(camera.height(), place, 3) << kind.name << ", mode " << mode;
        }
    });
}

/// A lens that faces down may have codes that would press it onto its stop once it looks up.
TEST_F(LensPlace, GravityLimitsACodeAlikeInAllModesThatGoByCodes) {
    with_each(has_both_loops, [&](const Kind& kind, Lens&, Camera& camera) {
        camera.start();
        const auto code = [&](eLCAbsolutePositionSystemMode mode) {
            camera.loops().ApsModeSet(mode);
            camera.turn(-1);
            // Without this stop the second call could find the lens at 0 already and send nothing.
            // The lens goes down to 0 while it faces down and is turned only then, so the limit
            // has to act during the turn.
            camera.go(60);
            camera.go(0);
            camera.turn(1);
            std::int16_t it = 0;
            camera.loops().ApsActuatorGet(it);
            return it;
        };
        EXPECT_EQ(code(LC_APS_MODE_CODE), code(LC_APS_MODE_OFF)) << kind.name;
    });
}

TEST_F(LensPlace, ALensStaysWhereItIsWhenItIsHeldSoftly) {
    with_each(knows_heights, [&](const Kind& kind, Lens&, Camera& camera) {
        camera.start();
        camera.loops().ApsModeSet(LC_APS_MODE_HELD);
        camera.run(50); // a new record's first samples have no current
        for (const int height : {120, 180}) {
            camera.loops().ApsModeSet(LC_APS_MODE_GCOL);
            camera.loops().ApsPositionSet(height << 8);
            camera.run(300);
            // Each mode starts from where the one before left the lens, and the extremes are reset
            // before each change, so a jerk is blamed on the mode that caused it.
            for (const auto mode : {LC_APS_MODE_HELD, LC_APS_MODE_VELOCITY, LC_APS_MODE_GCOL}) {
                const double before = camera.height();
                camera.lowest = camera.highest = before;
                camera.loops().ApsModeSet(mode);
                camera.run(50);
                EXPECT_NEAR(camera.lowest, before, 5) << kind.name << ' ' << mode;
                EXPECT_NEAR(camera.highest, before, 5) << kind.name << ' ' << mode;
            }
        }
    });
}

/// The recording's stabiliser takes out what the lens moves, so it must see all of that, and
/// nothing else.
TEST_F(LensPlace, ALensThatIsTakenIsFollowedByTheMillisecond) {
    machine.limit_time(std::chrono::hours(10));
    with_lens([&] {
        for (const Kind& kind : kinds)
            for (const auto focus : {LC_APS_MODE_OFF, LC_APS_MODE_CLOSED_LOOP}) {
                if (kind.fitting == nullptr) continue;
                Lens lens = fit(kind);
                {
                    Camera camera(lens, bus); // held upright
                    // How far the reported place is from the real one, sideways. A service without
                    // a report counts as no error.
                    const auto error = [](const Vector3& place) {
                        float x = 0, y = 0;
                        return CLensService::instance->GetLatestXY(0, &x, &y) == 0
                                   ? std::hypot(place.x - x, place.y - y)
                                   : 0; // nobody says anything
                    };
                    lens.stabiliser->SetOISBias(false);
                    camera.start();
                    camera.loops().ApsModeSet(focus);
                    camera.run(50);
                    EXPECT_LT(error(lens.place()), 3) << kind.name << ", before, " << focus;
                    camera.loops().OisModeSet(LC_OIS_MODE_CENTRED);
                    double most = 0;
                    // The way to the centre is followed tick by tick. The real place is taken
                    // before each tick, as the report speaks of the moment when the measurement
                    // began.
                    for (int i = 0; i < 250; ++i) {
                        const Vector3 measured = lens.place();
                        camera.run(1);
                        most = std::max(most, error(measured));
                    }
                    EXPECT_LT(most, 5) << kind.name << ", focus " << focus;
                    // Switching off and on again before the stop leaves the stabiliser with a
                    // past, and the next capture has to report the true place in spite of it.
                    for (const auto mode : {LC_OIS_MODE_OFF, LC_OIS_MODE_CENTRED}) {
                        camera.loops().OisModeSet(mode);
                        camera.run(50);
                    }
                    camera.stop();
                    camera.start();
                    camera.run(300);
                    EXPECT_LT(error(lens.place()), 3) << kind.name << ", in the next capture";
                }
                leave(kind);
            }
    });
}

} // namespace
} // namespace camera::test
