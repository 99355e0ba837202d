/*
 * Puts a host and its firmware through random actions and keeps a model of where each tag is. A
 * tag goes from at_host_ to its pool's list in in_pool_, then to held_, and back to at_host_ by
 * way of expect(). An action changes the model and makes the same move on the rig, and expect()
 * compares what the rig gave back with what the model foretells. The first difference clears
 * right_, and that ends the loops in run().
 */
#pragma once
// Lends, takes, shows and releases at random, and knows after each step what the host must have
// got. It needs neither a test framework nor a certain host, so it runs against an image, too.

#include "pellum/lending/wire.h"

#include <algorithm>
#include <optional>
#include <span>
#include <vector>

namespace pellum::test {

class RandomWalk {
  public:
    /// Pools 0 to 2 have 16 descriptors each. A buffer's tag is its number.
    static constexpr std::uint32_t pools = 3, buffers_a_pool = 16, buffers = pools * buffers_a_pool;
    using Tags = std::vector<std::uint32_t>;
    struct Return {
        std::optional<std::uint32_t> pin;
        Tags tags;
        bool operator==(const Return&) const = default;
    };

    /// Host and firmware. Each step is over when it comes back.
    struct Rig {
        virtual ~Rig() = default;
        virtual void lend(const Tags& tags) = 0;
        virtual std::optional<std::uint32_t> take(std::uint32_t pool) = 0;
        virtual void show(std::uint32_t pin, const Tags& tags) = 0;
        virtual void release(std::uint32_t tag) = 0;
        virtual std::size_t in_flight(std::uint32_t pool) = 0;
        std::vector<Return> returns; ///< since the walk has looked
    };
    // Tags are numbered pool by pool, so tag 37 is in pool 37 / 16 = 2.
    static constexpr std::uint32_t pool_of(std::uint32_t tag) { return tag / buffers_a_pool; }

    RandomWalk(Rig& rig, std::uint64_t seed) : rig_(rig), state_(seed) {
        for (std::uint32_t tag = 0; tag < buffers; ++tag)
            at_host_.push_back(tag);
    }

    /// Whether all was right, and the host has all buffers in the end.
    bool run(std::size_t steps) {
        constexpr void (RandomWalk::*actions[])() = {&RandomWalk::lend,    &RandomWalk::take,
                                                     &RandomWalk::take,    &RandomWalk::show,
                                                     &RandomWalk::release, &RandomWalk::release};
        // An action that finds nothing to do doesn't count as a step, and the loop draws another.
        // take() counts even on an empty pool, so the walk can't get stuck.
        while (right_ && steps_ < steps)
            (this->*actions[random(std::size(actions))])();
        while (right_ && at_host_.size() < buffers) {
            take();
            release();
        }
        for (std::uint32_t pool = 0; pool < pools; ++pool)
            right_ = right_ && rig_.in_flight(pool) == 0;
        return right_;
    }
    std::size_t steps() const { return steps_; }
    std::size_t groups() const { return groups_delivered_; }

  private:
    struct Group {
        std::uint32_t pin;
        Tags tags;
    };
    static bool has(const Tags& tags, std::uint32_t tag) {
        return std::ranges::count(tags, tag) != 0;
    }

    std::uint32_t random(std::size_t below) {
        // Wraps at 2^64, and the same seed gives the same walk again. The low bits of such a
        // generator repeat after few steps, so the lowest 33 are dropped. below must not be 0.
        state_ = state_ * 6364136223846793005 + 1442695040888963407;
        return static_cast<std::uint32_t>((state_ >> 33) % below);
    }
    /// Takes some out.
    Tags draw(Tags& from, std::size_t count) {
        Tags drawn;
        while (drawn.size() < count && !from.empty()) {
            std::swap(from[random(from.size())], from.back());
            drawn.push_back(from.back());
            from.pop_back();
        }
        return drawn;
    }
    std::vector<Group>::iterator group_of(std::uint32_t tag) {
        return std::ranges::find_if(groups_, [=](const Group& it) { return has(it.tags, tag); });
    }
    void expect(const std::vector<Return>& returns) {
        ++steps_;
        right_ = right_ && rig_.returns == returns;
        rig_.returns.clear();
        for (const Return& it : returns)
            at_host_.insert(at_host_.end(), it.tags.begin(), it.tags.end());
    }

    void lend() {
        const Tags tags = draw(at_host_, random(2) == 0 ? 1 : 1 + random(8));
        if (tags.empty()) return;
        for (const std::uint32_t tag : tags)
            in_pool_[pool_of(tag)].push_back(tag);
        rig_.lend(tags);
        expect({});
    }

    void take() {
        const std::uint32_t pool = random(pools);
        Tags& free = in_pool_[pool];
        const std::optional<std::uint32_t> tag = rig_.take(pool);
        // A pool is a queue: the tag lent first must come first, and an empty pool must give none.
        right_ = right_ && (free.empty() ? !tag : tag == free.front());
        if (!free.empty()) {
            held_.push_back(free.front());
            free.erase(free.begin());
        }
        expect({});
    }

    void show() {
        // Works on a copy, because a shown buffer stays held and can be shown again.
        Tags candidates = held_, unlisted;
        const Tags tags = draw(candidates, 1 + random(5));
        auto group = groups_.end();
        // The first group found among the tags takes the unlisted ones; a tag listed elsewhere
        // stays where it is.
        for (const std::uint32_t tag : tags) {
            if (group_of(tag) == groups_.end()) unlisted.push_back(tag);
            if (group == groups_.end()) group = group_of(tag);
        }
        if (tags.empty()) return;
        // With 6 tags in the group and 3 unlisted, 9 is more than 8, so the three open a new
        // group.
        if (group != groups_.end() &&
            group->tags.size() + unlisted.size() > PELLUM_INTERPROC_BUFF_TOT)
            group = groups_.end(); // no room: they get a message of their own
        const std::uint32_t pin = random(100);
        if (group == groups_.end()) group = groups_.insert(group, {pin, {}});
        group->tags.insert(group->tags.end(), unlisted.begin(), unlisted.end());
        rig_.show(pin, tags);
        expect({});
    }

    void release() {
        if (held_.empty()) return;
        const std::uint32_t tag = draw(held_, 1).front();
        rig_.release(tag);
        const auto group = group_of(tag);
        if (group == groups_.end()) return expect({{std::nullopt, {tag}}});
        // The released tag has left held_ already, so this asks after the others. While one is
        // held, the whole group stays out.
        if (std::ranges::any_of(group->tags, [this](std::uint32_t it) { return has(held_, it); }))
            return expect({});
        expect({{group->pin, group->tags}});
        groups_.erase(group);
        ++groups_delivered_;
    }

    Rig& rig_;
    std::uint64_t state_;
    // A tag is in one of these lists at most. One that was shown and released before its
    // companions is in none, and only its group still has it.
    Tags at_host_, in_pool_[pools], held_;
    std::vector<Group> groups_;
    std::size_t steps_ = 0, groups_delivered_ = 0;
    bool right_ = true;
};

} // namespace pellum::test
