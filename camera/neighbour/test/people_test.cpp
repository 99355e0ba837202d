// Any people before a camera: they come and go, pass each other, turn away and shut their eyes, in
// any light. Afterwards the host is told of each who is there, once and at the right place.
//
// A printed card stands for a face: neural-fw's networks know no other.

#include "camera/filters/AICam/wire.h"
#include "camera/neighbour/test/Accelerator.h"
#include "camera/test/worlds/App.h"
#include "chip/devices/scene/shot.h"
#include "chip/native/events.h"

#include <set>

namespace camera::test {
namespace {

using chip::Area;

// The first three fields are set by position in braces, which leaves eyes open and the face
// forward.
struct Person {
    float x = 0, y = 0, metres = 1;
    bool has_eyes_open = true, is_turned_away = false;

    Area area() const {
        // Size falls with distance: 0.16 of the view's unit at 1 m, 0.32 at 0.5 m.
        constexpr float width = 0.16f; // metres
        return Area::around(x, y, width / metres, width / metres);
    }
    chip::Surfaces surfaces() const {
        const Area it = area();
        // The back of a head covers the same area as the face would, so it still hides whoever is
        // behind.
        if (is_turned_away) return {{it, {0.1f, 0.07f, 0.05f}, metres, 0, 0.2f}};
        return chip::subjects::face_card(x, y, it.right - it.left, metres, has_eyes_open);
    }
};

/// How much of what either covers both do.
float common_part(const Area& a, const Area& b) {
    // Areas that don't meet give a negative side, which is taken as zero.
    const auto size = [](const Area& it) {
        return std::max(it.right - it.left, 0.f) * std::max(it.bottom - it.top, 0.f);
    };
    const float both = size({std::max(a.left, b.left), std::max(a.top, b.top),
                             std::min(a.right, b.right), std::min(a.bottom, b.bottom)});
    // The common part over the union. Two squares of side 0.2, shifted by 0.05, share 0.03 of
    // 0.05, which is 0.6; shifted by 0.1 they reach only a third and fail the 0.4 that is_right()
    // asks for.
    return both / (size(a) + size(b) - both);
}

/// Greys of all kinds, as a room has them. Before a dark wall a face would be washed out, and the
/// networks know no such one.
chip::Surfaces room_behind(float metres) {
    constexpr int greys = 20;
    constexpr float darkest = 0.06f, brightest = 0.3f, width = 0.08f;
    chip::Surfaces all = chip::subjects::wall(metres);
    // Twenty stripes stand side by side, centred from -0.8 to 0.72. As 7 and 20 have no common
    // factor, 7 * i % 20 takes each shade once and keeps similar greys apart: stripe 1 gets step
    // 7, about 0.105. The last step, 19, stays just under the brightest.
    for (int i = 0; i < greys; ++i)
        all.push_back({.area = Area::around(width * float(i - greys / 2), 0, width, 2),
                       .colour = chip::grey(
                           darkest * std::pow(brightest / darkest, float(7 * i % greys) / greys)),
                       .metres = metres,
                       .coarse = 0.2f,
                       .fine = 0.2f});
    return all;
}

/// Pictures have coarse cells: as fine as the networks need them.
void show_faces(Device& it, double zoom = 1) {
    // Zoom shows a smaller part of the frame, so cells become finer with it: 264 at a zoom of 2.
    const chip::Detail cells{unsigned(132 * zoom)};
    it.system.board.front_end().set_detail(cells);
    it.system.board.isp().set_detail(cells);
}

/// People, the camera that sees them, and what its host is told.
class Company {
  public:
    // half_ is worked out by a method that reads app_ and camera_, so both must stay declared
    // before it.
    Company(App& app, chip::Sight& complaints)
        : app_(app), complaints_(complaints), camera_(app.cameras[0]), half_(half_of_view()) {
        app.device.on_frame = [this](std::uint16_t, const Device::Frame& it) {
            // Whoever stands first has his nose in the middle.
            constexpr std::uint8_t white = 250;
            const chip::PreviewStream::Picture& picture = *it.picture;
            // Each frame overwrites this, so look() goes by the last one of its second.
            are_washed_out_ = picture.ycc(picture.width / 2, picture.height / 2)[0] > white;
        };
        app.device.on_delivery = [this](std::uint16_t, const auto& it) { hear(it); };
    }

    std::vector<Person> people;
    chip::Surfaces behind = room_behind(3);

    // Numbers beyond the last person wrap around: 4 among three people is the one at index 1. The
    // pointer holds only until people changes in size.
    Person* any(double number) {
        return people.empty() ? nullptr : &people[std::size_t(number) % people.size()];
    }
    void show() {
        // A copy is sorted, farthest first, so that nearer people come after those they hide.
        // people keeps its order, since events pick by index and line_up() puts the first in the
        // middle.
        std::vector<Person> sorted = people;
        std::ranges::stable_sort(sorted, std::greater{}, &Person::metres);
        chip::Surfaces all = behind;
        for (const Person& it : sorted)
            all = all + it.surfaces();
        app_.device.system.board.scene().surfaces = all;
    }
    /// They walk there in so many milliseconds.
    void walk(const std::vector<Person>& there, double milliseconds) {
        constexpr unsigned step = 33;
        const std::vector<Person> from = people;
        // Time is rounded to whole steps, with at least one: 100 ms gives four steps, 132 ms in
        // all. The list of places must have an entry for each of the people, in the same order.
        const int steps = 1 + int(milliseconds / step);
        for (int i = 1; i <= steps; ++i) {
            const float part = float(i) / float(steps);
            for (std::size_t n = 0; n < people.size(); ++n) {
                people[n].x = std::lerp(from[n].x, there[n].x, part);
                people[n].y = std::lerp(from[n].y, there[n].y, part);
                // Distance is interpolated by its inverse, so that the size in the picture changes
                // evenly. Halfway from 1 m to 0.5 m a person is at 0.67 m and 0.24 wide, midway
                // between 0.16 and 0.32.
                people[n].metres = 1 / std::lerp(1 / from[n].metres, 1 / there[n].metres, part);
            }
            pass(step);
        }
    }
    void pass(double milliseconds) {
        show();
        app_.device.pass(unsigned(milliseconds));
    }
    void cover(bool is) { app_.device.system.board.scene().optics[camera_].covered = is; }
    void light(double lux, double kelvin) {
        app_.device.system.board.scene().light = {.lux = lux, .kelvin = kelvin};
    }
    // The factor is kept for line_up(), which must place people within the smaller view.
    void look_closer(double factor) {
        app_.zoom(factor), zoom_ = float(factor);
        show_faces(app_.device, factor);
    }

    /// They stand side by side, in the middle of what the preview shows.
    void line_up() {
        constexpr float xs[] = {0, -0.36f, 0.36f, -0.36f, 0.36f},
                        ys[] = {0, -0.2f, -0.2f, 0.2f, 0.2f};
        // A story can bring more people than there are places; those beyond five are dropped, and
        // look() then expects only the rest.
        if (people.size() > std::size(xs)) people.resize(std::size(xs));
        // Offsets shrink and distance grows with zoom, so the preview looks the same: at 2, a face
        // at 1.5 m is 0.107 wide and shown twice as large, like one at 0.75 m without zoom. Whole
        // persons are replaced, so eyes are open and nobody is turned away.
        for (std::size_t i = 0; i < people.size(); ++i)
            people[i] = {xs[i] / zoom_, ys[i] / zoom_, 0.75f * zoom_};
    }
    /// Complains of what the host is told in the next second. The networks know no face that is
    /// washed out, and then exposure doesn't go by it.
    void look() {
        constexpr unsigned a_second = 1000;
        // What was heard during the story and the rest after it doesn't count.
        lists_.clear();
        pass(a_second);
        complain_if(lists_.size() < 10, "lists", lists_.size());
        if (are_washed_out_ && !people.empty()) return;
        std::size_t wrong = 0;
        std::set<std::uint32_t> names;
        for (const List& list : lists_) {
            wrong += !is_right(list);
            for (const Face& it : list)
                names.insert(it.name);
        }
        // Up to half of the lists may be wrong: of 10, five pass and six are a complaint.
        complain_if(2 * wrong > lists_.size(), "lists with other faces than there are", wrong);
        // Names are gathered over the whole second, so a person who is renamed on the way counts
        // twice: three people would give four names. They are compared only if no list was wrong,
        // as a stray face would add a name of its own.
        complain_if(wrong == 0 && names.size() != people.size(), "names for them", names.size());
    }

  private:
    struct Face {
        Area area;
        std::uint32_t name;
    };
    using List = std::vector<Face>;

    bool is_right(const List& list) const {
        constexpr float same = 0.4f;
        // Equal counts are needed besides the overlap: a person reported twice would pass the
        // overlap alone.
        return list.size() == people.size() &&
               std::ranges::all_of(people, [&](const Person& person) {
                   return std::ranges::any_of(list, [&](const Face& face) {
                       return common_part(person.area(), face.area) > same;
                   });
               });
    }
    void complain_if(bool wrong, const std::string& what, std::size_t count) {
        if (!wrong) return;
        complaints_.note(std::string(camera_names[camera_]) + ": " + what,
                         std::to_string(count) + " with " + std::to_string(people.size()) +
                             " people, in " + std::to_string(lists_.size()) + " lists");
    }
    void hear(const chip::CameraHost::Delivery& delivery) {
        const std::span<const std::byte> bytes = delivery.of(CISP_POOL_FD);
        if (!delivery.pin || bytes.size() < sizeof(sCIspKestoResults)) return;
        const auto& it = *reinterpret_cast<const sCIspKestoResults*>(bytes.data());
        // A delivery without faces still leaves an empty list, which is the right answer when
        // nobody is there.
        List& list = lists_.emplace_back();
        for (const sCIspKestoFace& face : std::span(it.faces).first(it.numFaces))
            list.push_back({in_view(face.normalized[0]), face.id});
    }
    Area in_view(const sCIspKestoNormalized& it) const {
        const auto place = [](int thousandths, float half) {
            // Thousandths of the frame become places about its middle: 0 is one edge, 500 the
            // middle and 1000 the other edge. With a half of 0.6, 750 lies at 0.3.
            return (float(thousandths) / 500 - 1) * half;
        };
        return {place(it.x, half_.x), place(it.y, half_.y), place(it.x + it.width, half_.x),
                place(it.y + it.height, half_.y)};
    }
    chip::Shot::Point half_of_view() const {
        const chip::SensorFrame& frame = app_.device.system.cameras[camera_].frame();
        const chip::Shot shot(app_.device.system.board.scene(), frame);
        // The scale is measured between two points of the view. If 0.1 lands 80 pixels aside in a
        // frame 1000 wide, half the frame is 0.1 * 500 / 80 = 0.625.
        const auto middle = shot.locate(0, 0), aside = shot.locate(0.1f, 0.1f);
        return {0.1f * float(frame.width) / 2 / (aside.x - middle.x),
                0.1f * float(frame.height) / 2 / (aside.y - middle.y)};
    }

    App& app_;
    chip::Sight& complaints_;
    const std::uint16_t camera_;
    const chip::Shot::Point half_; ///< of the sensor's frame, in the view
    float zoom_ = 1;
    bool are_washed_out_ = false;
    std::vector<List> lists_;
};

using chip::Numbers;
using enum chip::Range::Spread;
// The number for someone is taken modulo the people present, so it fits a company of any size. The
// distances make faces from 0.57 down to 0.15 wide.
const chip::Range someone = {0, 4, whole}, across = {-0.5, 0.5}, down = {-0.3, 0.3},
                  near_or_far = {0.28, 1.05, by_ratio}, a_moment = {100, 1600, by_ratio};

const chip::Event<Company> company_events[] = {
    {"come",
     4,
     {across, down, near_or_far, a_moment},
     [](Company& it, Numbers n) {
         constexpr float outside = 1.2f;
         // Copied before the newcomer is added, then both lists get one more entry, so that they
         // match for walk(). The newcomer enters from the side on which he will stand.
         std::vector<Person> there = it.people;
         there.push_back({float(n[0]), float(n[1]), float(n[2])});
         it.people.push_back({n[0] < 0 ? -outside : outside, float(n[1]), float(n[2])});
         it.walk(there, n[3]);
     }},
    {"go",
     1,
     {someone, a_moment},
     [](Company& it, Numbers n) {
         if (it.people.empty()) return;
         const std::size_t who = std::size_t(n[0]) % it.people.size();
         std::vector<Person> there = it.people;
         there[who].x = there[who].x < 0 ? -1.2f : 1.2f;
         it.walk(there, n[1]);
         // Erased only after walking out of view. walk() keeps the order, so the index still means
         // the same person.
         it.people.erase(it.people.begin() + long(who));
     }},
    {"walk",
     2,
     {someone, across, down, near_or_far, a_moment},
     [](Company& it, Numbers n) {
         if (it.people.empty()) return;
         std::vector<Person> there = it.people;
         there[std::size_t(n[0]) % there.size()] = {float(n[1]), float(n[2]), float(n[3])};
         it.walk(there, n[4]);
     }},
    {"change_places",
     2,
     {a_moment},
     [](Company& it, Numbers n) {
         std::vector<Person> there = it.people;
         // Each takes the place of the next and the last that of the first. Only places are handed
         // on, as walk() copies nothing else; one person alone just stays for that time.
         if (there.size() > 1) std::ranges::rotate(there, there.begin() + 1);
         it.walk(there, n[0]);
     }},
    {"turn_away",
     1,
     {someone, a_moment},
     [](Company& it, Numbers n) {
         if (Person* const who = it.any(n[0])) who->is_turned_away = true;
         it.pass(n[1]);
         // Passing time doesn't change the list, so the same number finds the same person again.
         if (Person* const who = it.any(n[0])) who->is_turned_away = false;
     }},
    {"shut_eyes",
     1,
     {someone, a_moment},
     [](Company& it, Numbers n) {
         if (Person* const who = it.any(n[0])) who->has_eyes_open = false;
         it.pass(n[1]);
         if (Person* const who = it.any(n[0])) who->has_eyes_open = true;
     }},
    {"light",
     2,
     {{10, 20000, by_ratio}, {2800, 6500}},
     [](Company& it, Numbers n) { it.light(n[0], n[1]); }},
    {"hand",
     1,
     {a_moment},
     [](Company& it, Numbers n) {
         it.cover(true);
         it.pass(n[0]);
         it.cover(false);
     }},
    {"zoom", 1, {{1, 3}}, [](Company& it, Numbers n) { it.look_closer(n[0]); }},
    {"behind",
     1,
     {{1.5, 6, by_ratio}},
     [](Company& it, Numbers n) { it.behind = room_behind(float(n[0])); }},
    {"wait", 2, {a_moment}, [](Company& it, Numbers n) { it.pass(n[0]); }},
};

struct AnyPerson : testing::Test {
    void judge(std::uint16_t camera, std::initializer_list<const char*> usual) {
        constexpr unsigned settled = 500, at_rest = 2000; // milliseconds
        Device device;
        // The detector sees what the preview shows. In another shape than the frame's, faces are
        // stretched, and the networks know only square ones.
        device.width = 1056, device.height = 756;
        if (camera == front) device.width = 976, device.height = 592;
        show_faces(device);
        App app(device, {camera});
        device.system.board.scene().surfaces = room_behind(3);
        ASSERT_TRUE(app.start() && find_faces(device, camera));
        device.pass(settled);
        const auto invent = [](std::mt19937& random) {
            return chip::invent_story<Company>(company_events, random, 2 + random() % 8);
        };
        // The device and the app serve each story in turn, while Company is new each time. The
        // story may end in any light and order; then there are 300 lux, people in line and two
        // seconds of rest before look() listens.
        const auto live = [&](const chip::Story& story, chip::Sight& complaints) {
            neighbour::Accelerator accelerator(device);
            Company company(app, complaints);
            chip::tell<Company>(company, company_events, story);
            company.light(300, 5000);
            company.line_up();
            company.pass(at_rest);
            company.look();
        };
        EXPECT_EQ((chip::Histories{"WORLD", invent, live, true}.judge(usual)), 0u);
    }
    // hear() reads the results from the four buffers lent here. The chain ends at the first
    // refusal, which fails the test before a story is told.
    static bool find_faces(Device& it, std::uint16_t camera) {
        return it.camera.ask<CISP_CMD_CH_FACE_DETECTION_ENABLE>(camera, {.value = 1}) &&
               it.camera.ask<CISP_CMD_CH_FACE_DETECTION_START>(camera) &&
               it.camera.ask<CISP_CMD_VEMRA_CH_AE_METERING_MODE_SET>(
                   camera, {.value = METERING_MODE_FACES}) &&
               it.camera.lend(camera, CISP_POOL_FD, 4, {sizeof(sCIspKestoResults)});
    }
};

TEST_F(AnyPerson, IsFoundByTheFrontCamera) {
    // After changing places the first person is at -0.3 and 0.6 m, the second at 0.3 and 0.8 m.
    // The hand then hides both for 300 ms before line_up() puts the first in the middle, where
    // both must be found again.
    judge(front, {"come 0.3 0 0.8 300, come -0.3 0.1 0.6 300, change_places 500, hand 300"});
}
TEST_F(AnyPerson, IsFoundByTheWideCamera) {
    // Index 0 is the only person here, turned away for 400 ms in warm light. In the judged second
    // there must be one face with one name.
    judge(wide, {"come 0.1 0.1 0.5 200, light 2000 3000, turn_away 0 400"});
}

} // namespace
} // namespace camera::test
