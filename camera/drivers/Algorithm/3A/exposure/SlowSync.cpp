#include "camera/drivers/Algorithm/3A/exposure/SlowSync.h"

namespace aaa::exposure {

namespace {

/// How much of the flash each tile gets, by the kind of board. Placeholders: no flash has been
/// measured, so all get the same.
constexpr auto even_coverage = [] {
    Map<float> coverage;
    for (auto& row : coverage)
        row.fill(1);
    return coverage;
}();
constexpr const Map<float>&flashCoverageA = even_coverage, &flashCoverageB = even_coverage;

/// The brightest of a tile and its neighbours. At the border only those along it count.
u32 brightest_around(const TileMap& luma, Grid grid, u32 y, u32 x) {
    const u32 rows = y > 0 && y + 1 < grid.numTilesY, columns = x > 0 && x + 1 < grid.numTilesX;
    u32 brightest = 0;
    for (u32 row = y - rows; row <= y + rows; ++row)
        for (u32 column = x - columns; column <= x + columns; ++column)
            brightest = std::max(brightest, luma[row][column]);
    return brightest;
}

/// The mean change by tile. Changes cancel within blocks of 4 x 4, so that a shaking hand makes
/// none.
float change_of(const Map<float>& before, const Map<float>& now, Grid grid) {
    float blocks[grid_side / 4][grid_side / 4] = {}, sum = 0;
    grid.each([&](u32 y, u32 x) { blocks[y / 4][x / 4] += before[y][x] - now[y][x]; });
    for (const auto& row : blocks)
        for (const float block : row)
            sum += std::abs(block);
    return sum / float(grid.count());
}

float near_to(float value, float before, float share) {
    return bounded(value, (1 - share) * before, (1 + share) * before);
}

} // namespace

/// Finds the times and the gain for one evaluation.
class SlowSync::Planner {
  public:
    Planner(SlowSync& owner, const Request& request)
        : out(owner), ask(request), terms(owner.terms), lux(request.lux),
          ms(float(lux.pixelClock) / 1000), flash(terms.flash * ask.ratio),
          salientFlash(terms.salientFlash * ask.ratio), low(float(ask.target)),
          high(float(ask.highTarget)) {
        if (high * 1.4f < brightest) {
            Aim(1.4f);
        } else if (high < brightest) {
            low = std::trunc(brightest / high * low);
            high = brightest;
        }
    }

    Decision Decide(bool salient) {
        const float roomTime = std::min(Solve(lux.eit(low, terms.ambient)), 250 * ms);
        out.ssGainA = out.ssGainB = -1;
        if (!salient) {
            out.ssGainB = no_salient_tile;
            out.published = {-1, -1, -1, -1};
            return RoomIsTooBright() ? GiveUp() : Plain();
        }
        // The dimmer the subject, the brighter it is aimed.
        const float dim = (9 - (terms.salientAmbient + terms.salientFlash)) / 6;
        Aim(1 + 0.4f * bounded(dim, 0, 1));
        out.published = terms;
        out.ssExcessA = terms.ambient * high - terms.salientAmbient * low;
        out.ssExcessB = (terms.salientFlash * low - terms.flash * high) * ask.ratio;
        out.ssDarkFactor = DarkFactor();
        const float brightRoom = terms.ambient <= 256    ? 0
                                 : terms.ambient >= 1024 ? 1
                                                         : logarithm2(terms.ambient / 256) / 2;
        const bool tooBright = brightRoom == 1 || RoomIsTooBright();
        if (tooBright || out.ssDarkFactor == 1 || out.ssExcessA >= out.ssExcessB ||
            out.ssExcessB < 0) {
            out.ssGainA = 0;
            out.ssGainB = scene_unsuited;
            return tooBright ? GiveUp() : Plain();
        }

        // The share of the exposure during which the flash shines.
        const float least = quotient(16 * ms, roomTime);
        const float balance = out.ssExcessA > 0 ? out.ssExcessA / out.ssExcessB : least;
        out.ssBlendFactor =
            out.ssDarkFactor + (brightRoom + balance * (1 - brightRoom)) * (1 - out.ssDarkFactor);
        const bool found = out.ssExcessA >= 0 && least < out.ssBlendFactor
                               ? Blended(std::min(out.ssBlendFactor, 1.0f))
                               : ShortFlash(roomTime);
        return found ? Finalised() : Plain();
    }

    Fallback fallback;
    float Target() const { return high; }

  private:
    static constexpr float brightest = 180, highGain = 16;

    void Aim(float factor) {
        low = std::trunc(std::min(low * factor, brightest));
        high = std::trunc(std::min(high * factor, brightest));
    }
    float Solve(float eit) const {
        EITUpdateParams scratch = {};
        out.s.solver.ByTable(saturate<u64>(eit), table_long, scratch,
                             {.noMaxExposure = true, .noEITClamp = true});
        return float(scratch.exposure);
    }
    /// Whether the shortest exposure around a flash is too long even without its light.
    bool RoomIsTooBright() const {
        return lux.eit(high, (ask.leastGap + 16 * ms) * terms.ambient) < 1;
    }
    float GainForSubject() const {
        return lux.eit(high, salientFlash * window + terms.salientAmbient * exposure);
    }
    bool Refuse(Refusal reason) {
        out.ssGainB = reason;
        return false;
    }

    /// Towards 1 in a dark room that the flash lights evenly: nothing is gained by waiting.
    float DarkFactor() const {
        if (terms.ambient >= 15 || terms.flash <= 10 || ask.face) return 0;
        const float contrast = std::max(terms.salientFlash / terms.flash - 1, 1.0f);
        return bounded((terms.flash / contrast - 10) / 10, 0, 1) *
               std::min((15 - terms.ambient) / 5, 1.0f);
    }

    bool Blended(float share) {
        const float eit = lux.eit(low, terms.ambient + flash * share);
        exposure = Solve(eit);
        window = share * exposure;
        gain = quotient(eit, exposure);
        if (window <= ask.longestWindow && gain >= highGain) {
            gain = highGain;
            window = salientFlash != 0
                         ? (lux.eit(high, gain) - terms.salientAmbient * exposure) / salientFlash
                         : INFINITY;
        }
        if (window > ask.longestWindow) {
            window = ask.longestWindow;
            gain = GainForSubject();
        }
        // In a dim room the flash gets more than its balance, most of which the subject takes.
        gain = std::min(gain, 1.2f * GainForSubject());
        if (window < ms) return Refuse(window_too_short);
        if (exposure - window >= ask.leastGap) return true;
        out.ssGainA = 0;
        return Refuse(no_gap_when_blended);
    }

    bool ShortFlash(float roomTime) {
        exposure = roomTime;
        window = std::min(16 * ms, ask.longestWindow);
        const float forSubject = GainForSubject();
        const float forAll = lux.eit(low, flash * window + terms.ambient * exposure);
        out.ssGainA = forSubject * 1000;
        out.ssGainB = forAll * 1000;
        gain = std::min(0.75f * forSubject + 0.25f * forAll, 1.2f * forSubject);
        // The brightness that is left for one light when the other has given its part.
        const auto rest = [&](float luxTicks) {
            return high - std::trunc(lux.brightness(luxTicks));
        };
        if (gain < 1) {
            window *= gain;
            exposure *= gain;
            gain = 1;
            if (window < ms) {
                window = ms;
                exposure = lux.eit(rest(salientFlash * window), terms.salientAmbient);
            }
        } else if (gain > highGain) {
            gain = highGain;
            window = lux.eit(rest(terms.salientAmbient * exposure * gain), salientFlash) / gain;
            if (window > ask.longestWindow) return Refuse(window_too_long);
        }
        return exposure - window >= ask.leastGap || Refuse(no_gap);
    }

    Decision GiveUp() {
        fallback = {high, terms.salientAmbient + salientFlash};
        return {};
    }
    /// The flash shines for as much of the exposure as it can.
    Decision Plain() {
        GiveUp();
        exposure = Solve(lux.eit(high, fallback.mainLux));
        window = std::min(exposure, ask.longestWindow);
        exposure = std::max(exposure, window + ask.leastGap);
        gain = GainForSubject();
        return window >= ms ? Finalised() : Decision{};
    }
    Decision Finalised() const {
        const float flashTime = bounded(window, ms, ask.longestWindow);
        return {true, flashTime, std::max(std::min(exposure, 250 * ms), flashTime + ask.leastGap),
                saturate<s32>(bounded(gain, 1, greatestGain) * unity + 0.5f)};
    }

    SlowSync& out;
    const Request& ask;
    const Terms& terms;
    const LuxScale lux;
    const float ms, flash, salientFlash; ///< the two are the main flash's
    float low, high;                     ///< the targets of the frame and of the subject
    float window = 0, exposure = 0, gain = 1;
};

void SlowSync::NoteWeakTile(float off) {
    ++ssWeakCount;
    ssWeakMaxLux = std::max(ssWeakMaxLux, off);
    if (ssWeakMinLux < 0 || off < ssWeakMinLux) ssWeakMinLux = off;
}

bool SlowSync::Weigh(const FlashMaps& maps, const TileMap& offLuma) {
    struct Sums {
        float weight = 0, ambient = 0, flash = 0;
        void add(float share, float off, float added) {
            weight += share;
            ambient += off * share;
            flash += added * share;
        }
    } all, salient;
    const Map<float>& coverage = s.board.flash_cover_is_other ? flashCoverageB : flashCoverageA;
    const Grid grid = s.meter.grid;
    ssWeakMaxLux = 0;
    ssWeakMinLux = -1;
    ssWeakCount = 0;
    grid.each([&](u32 y, u32 x) {
        const float off = maps.off[y][x], added = std::max(maps.pre[y][x] - off, 0.0f);
        const float weight = float(s.weights.centerWeightFDAE[y][x]);
        if (added * coverage[y][x] < std::max(0.1f * off, 8.0f)) NoteWeakTile(off);
        // Beside a lamp, a change says little about the flash.
        const float glare = std::max(float(brightest_around(offLuma, grid, y, x)) - 850, 0.0f);
        salient.add(weight * (added / (glare * 0.02f + 1)) / (off + 5), off, added);
        all.add(weight, off, added);
    });
    terms.ambient = quotient(all.ambient, all.weight);
    terms.flash = quotient(all.flash, all.weight);
    terms.salientAmbient = salient.weight > 0 ? salient.ambient / salient.weight : terms.ambient;
    terms.salientFlash = quotient(salient.flash, salient.weight);
    return salient.weight > 0;
}

void SlowSync::BlendFace(const Request& request) {
    ssFaceOff = request.face ? request.faceOff : -1;
    ssFacePre = request.face ? request.facePre : -1;
    if (!request.face) return;
    const float off = request.faceOff, added = std::max(request.facePre - off, 0.0f);
    const auto mixed = [&](float face, float scene) {
        return face * request.faceWeight + (1 - request.faceWeight) * scene;
    };
    terms = {mixed(off, terms.ambient), mixed(added, terms.flash),
             bounded(mixed(off, terms.salientAmbient), 0.7f * off, 1.4f * off),
             mixed(added, terms.salientFlash)};
    if (added > 0) terms.salientFlash = bounded(terms.salientFlash, 0.7f * added, 1.4f * added);
}

bool SlowSync::SmoothTerms(const Request& request, const FlashMaps& maps, const Terms& before) {
    constexpr u64 memory = 72'000'000; // time codes: twelve seconds
    if (ssFirst || request.now - ssLastTime >= memory || (request.face && !ssHadFace)) return false;
    const Grid grid = s.meter.grid;
    ssChangeOff = change_of(previous_.off, maps.off, grid) / std::max(before.ambient, 1.0f);
    ssChangePre =
        change_of(previous_.pre, maps.pre, grid) / std::max(before.ambient + before.flash, 1.0f);
    if (ssChangeOff > 0.15f || ssChangePre > 0.15f) return false;

    const float room = std::max(ssChangeOff, 0.1f);
    const float both =
        std::max(std::sqrt(ssChangeOff * ssChangeOff + ssChangePre * ssChangePre), 0.1f);
    terms = {near_to(terms.ambient, before.ambient, room), near_to(terms.flash, before.flash, both),
             near_to(terms.salientAmbient, before.salientAmbient, room),
             near_to(terms.salientFlash, before.salientFlash, both)};
    return true;
}

/// Pictures of one scene, taken one after the other, should look alike.
void SlowSync::SmoothDecision(const Decision& before, float leastGap) {
    if (decision.active != before.active) {
        decision = before;
    } else if (decision.active) {
        const float share = std::max(ssChangeOff, 0.1f);
        decision.gain = saturate<s32>(near_to(float(decision.gain), float(before.gain), share));
        decision.window = near_to(decision.window, before.window, share);
        decision.exposure = std::max(near_to(decision.exposure, before.exposure, share),
                                     decision.window + leastGap);
    }
}

SlowSync::Fallback SlowSync::GetSlowSyncParameters(const Request& request, const FlashMaps& maps,
                                                   const TileMap& offLuma) {
    const Terms termsBefore = terms;
    const bool salient = Weigh(maps, offLuma);
    BlendFace(request);
    const bool smooth = SmoothTerms(request, maps, termsBefore);
    if (!smooth) ssHadFace = request.face;
    previous_ = maps;
    ssLastTime = request.now;
    ssFirst = false;

    Planner planner(*this, request);
    decision = planner.Decide(salient);
    if (smooth) SmoothDecision(lastDecision_, request.leastGap);
    lastDecision_ = decision;

    const float luxTicks = terms.salientFlash * request.ratio * decision.window +
                           terms.salientAmbient * decision.exposure;
    ssPredicted = decision.active
                      ? std::trunc(request.lux.brightness(luxTicks * float(decision.gain) / unity))
                      : planner.Target();
    return planner.fallback;
}

} // namespace aaa::exposure
