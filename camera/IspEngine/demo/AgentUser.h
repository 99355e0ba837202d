/*
 * Buffers go round in a loop: Link() takes an empty one from a pool and counts it as out, Post()
 * sends buffers or a request down one of two pipes bound to the agent's inputs, and each return to
 * the pool lowers the count. Await() sleeps until the count is zero, so it comes after the posts
 * whose buffers it waits for.
 */
#pragma once
// Takes the controller's and the time machine's place in front of the agent, for the demonstration,
// the benchmark and the tests.

#include "camera/IspEngine/agent/CIspEngineAgentFiske.h"
#include "camera/IspEngine/agent/requests.h"
#include "camera/bases/HeldBuffer.h"
#include "camera/bases/post.h"
#include "camera/common/PooledSemaphore.h"
#include "camera/records/frame_info.h"

#include <atomic>

class AgentUser {
  public:
    struct Plane {
        void* block;
        std::size_t size, stride = 0;
    };

    AgentUser() {
        agent.BindInput(0, 0, CISPENGINEAGENT_INPUT_STRIP, &strips_);
        agent.BindInput(0, 0, CISPENGINEAGENT_INPUT_GENERIC, &lists_);
        agent.Start();
        agent.ChannelStart(0);
    }
    ~AgentUser() {
        // Stopping comes before the unbinding, so that the agent no longer runs when its pipes are
        // taken away.
        agent.ChannelStop(0);
        agent.Stop();
        for (const std::size_t pin : {CISPENGINEAGENT_INPUT_STRIP, CISPENGINEAGENT_INPUT_GENERIC})
            agent.BindInput(0, 0, pin, nullptr);
    }

    /// As the controller wraps the host's memory.
    HeldBuffer Link(std::initializer_list<Plane> planes) { return HeldBuffer(links_.Link(planes)); }

    // These only post; Await() waits until all linked buffers are back.
    void Post(std::initializer_list<CBuffer*> stripJob) {
        sFrameExtraInfo info = {};
        info.kind = FRAME_KIND_GENERAL_PROCESS;
        camera::post_buffers(&strips_, sequence_, stripJob, info);
    }
    void Post(const sGeneralProcessGPInfo& info) {
        // The carrier is from requests_, not links_, so Await() doesn't count it.
        const HeldBuffer carrier(requests_.Carry(info));
        camera::post_buffers(&lists_, sequence_, {carrier.get()});
    }
    void Await() {
        // A signal can be left over from a round that had already ended when Await() looked, so
        // waking proves nothing and the count is read again.
        while (links_.out != 0)
            pellum::port::wait(links_.back, PELLUM_FOR_EVER);
    }

  private:
    struct Links final : CBufferPool {
        Links() : CBufferPool("Links", nullptr, false, 64) {}
        ~Links() override { DeleteAll(); }
        // Takes two planes at most, as the arrays hold no more.
        CBuffer* Link(std::initializer_list<Plane> planes) {
            const void* blocks[2];
            std::size_t sizes[2], strides[2], count = 0;
            for (const Plane& it : planes) {
                blocks[count] = it.block;
                sizes[count] = it.size;
                strides[count++] = it.stride;
            }
            CBuffer* const buffer = EmptyGet(0);
            buffer->Link(0, count, blocks, sizes, strides, sizes);
            ++out;
            return buffer;
        }
        void Return(CBuffer* buffer) override {
            // The buffer is back in the pool before the count falls, so whoever sees zero finds
            // all of them there.
            EmptyReturn(buffer);
            if (--out == 0) pellum::port::signal(back);
        }
        std::atomic<std::size_t> out = 0;
        PooledSemaphore back;
    };

    Links links_;
    CRequestPool<sGeneralProcessGPInfo> requests_{"Requests", nullptr, 8};
    CPipe strips_{"Strips", nullptr, 8}, lists_{"Lists", nullptr, 8};
    std::size_t sequence_ = 0;

  public:
    // Declared last, so it is built after the pools and pipes that it is bound to, and destroyed
    // before them.
    CIspEngineAgentFiske agent{"UserAgent", nullptr, 60, 96, 1};
};
