#pragma once
// A day of the device. The world does what it likes with it, while a plain host uses all that the
// hub offers, and sleeps now and then. What the hub tells is compared with what is true.

#include "alwayson/test/busy_hub.h"
#include "chip/native/events.h"
#include "chip/surroundings/activities.h"

inline constexpr double for_good = 1e9; ///< seconds

inline double degrees_between(const chip::Vector3& a, const chip::Vector3& b) {
    return std::atan2(a.cross(b).length(), a.dot(b)) / chip::degree;
}

class Day : public BusyHub {
  public:
    explicit Day(const chip::hub::Board::Settings& fitted);
    /// The host starts the hub and all its clients.
    bool begin();
    /// Lives a story, and then an evening on which all is put down. Complains about what is wrong.
    void tell(const chip::Story& story, std::span<const chip::Event<Day>> events);

    void live(double seconds);
    /// Until nothing moves any more, and then so long.
    void rest(double seconds) { live(std::max(moves_until_ - now(), 0.0) + seconds); }

    // --- what happens; it goes on while time passes ---
    /// For whatever explains that something is off: see there.
    void happens(const std::string& event, double seconds = 0);
    void moves(double seconds, bool isRough = false);
    /// Until gravity points there, in the device's axes.
    void turn_to(const chip::Vector3& wanted, double seconds);
    void raise(double seconds, std::uint64_t seed);
    void walk(unsigned steps, const chip::Gait& gait, double rise);
    /// With nothing else before and behind it, so that its steps and floors can be counted.
    void count_walk(unsigned steps, const chip::Gait& gait, unsigned floors);
    /// In a holder, once round a bend of so many degrees.
    void drive(double seconds, double bend, std::uint64_t seed);
    void drop(double height);
    void tap();
    void charge();
    void say(bool isPhrase);
    void call_from_modem();

    // --- what the host does ---
    /// Tidily, but that the accelerometer may go on.
    void sleep(bool records = false);
    void wake();
    void film(bool on);
    /// With the projector, for so many seconds.
    void find_face(double seconds);

    /// Where gravity points to, in the device's axes.
    chip::Vector3 down(double time) const {
        return world.pose(time).attitude.inverse()(chip::z_axis * -1);
    }

    chip::Sight* sight = nullptr;

  private:
    struct Latest {
        double time = 0;
        chip::hub::Bytes payload{};
        unsigned count = 0;
    };

    void switch_all(bool on, std::string_view spared = {});
    zeph::motion::StepReport pedometer();
    void take(const chip::hub::Report& report);
    void hear_wake_requests();
    void look_at_film();
    void look();
    void end();

    /// Complains when it is off by more than `most`, unless something explains that.
    void judge(const std::string& what, double off, double most, double time);
    void judge(const std::string& what, double off, double most) { judge(what, off, most, now()); }
    void complain(const std::string& what, double off, double most, double time);
    bool is_explained(const std::string& what, double time) const;
    void comes(const std::string& what) { due_.erase(what); }

    std::map<std::string, double> happened_; ///< when each event was over
    std::map<std::string, double> due_;      ///< what has to come by then
    std::map<std::string, Latest> latest_;
    std::optional<Latest> recording_; ///< the last acceleration before it
    bool is_asleep_ = false, films_ = false, knows_its_glass_ = false;
    double moves_until_ = 0, drives_until_ = 0, next_fix_ = 0;
    std::function<double(double time)> course_; ///< the vehicle's
    double lit_since_ = 0, lit_until_ = 0;      ///< the projector
    zeph::motion::StabilisationRecord last_record_{};
};
