#include "encoder/control/CMIRELPriorityQueue.h"

#include <deque>
#include <gtest/gtest.h>
#include <sstream>

namespace {

class PriorityQueue : public testing::Test {
  protected:
    void add(std::uint32_t client, std::int32_t priority = 0) {
        std::uint32_t index;
        ASSERT_TRUE(queue.AddClient(client, &index, MIREL_CODEC_AVC));
        queue.SetClientPriority(client, priority);
        queue.SetClientUseFirmwareRC(client, true);
    }

    bool send(std::uint32_t client, char type, std::uint32_t number, std::uint32_t level = 0,
              PassSelector pass = PASS_ONLY) {
        EncodeCommand& command = commands.emplace_back();
        command.Picture().sFrameInfo.frameNumber = number;
        command.Picture().sFrameInfo.frameType = type == 'B' ? FRAME_TYPE_B : FRAME_TYPE_P;
        command.Picture().passSelector = pass;
        const CMIRELPriorityQueue::FrameInfo info = {.virtualTemporalId = level};
        return queue.Enqueue(client, arrival++, CMIREL_CMD_AVC_ENCODE, 0, &command, &info);
    }

    /// All that is ready. A frame that has been turned is a "p".
    std::string served() {
        std::string text;
        for (sCmdInformation next; queue.Peek(&next) && queue.Dequeue(&next);) {
            text += text.empty() ? "" : " ";
            if (!IsEncodeCommand(next.id)) {
                text += "S";
                continue;
            }
            const auto& info = next.Encode().Picture().sFrameInfo;
            text += next.bConverted && info.frameType == FRAME_TYPE_P ? 'p' : "IPB"[info.frameType];
            text += std::to_string(info.frameNumber);
        }
        return text;
    }

    CMIRELPriorityQueue queue;
    std::deque<EncodeCommand> commands;
    std::uint32_t arrival = 0;
};

/// "B2/1" has virtual temporal id 1; C completes, D tells of a dropped frame, S is a STOP.
TEST_F(PriorityQueue, PutsFramesIntoCodingOrder) {
    const std::pair<const char*, const char*> cases[] = {
        {"P0 B1 B2", "P0"},
        {"P0 B1 B2 P3 B4 P5", "P0 P3 B1 B2 P5 B4"},
        {"P0 B1/2 B2/1 B3/2 P4", "P0 P4 B2 B1 B3"},
        {"P0 B1 B2 C2", "P0 p2 B1"},
        {"P0 B1 B2 C1", "P0 p1"},
        {"P0 B1 B2 P3 - C1 B4 B5 P6", "B1 B2 P6 B4 B5"}, // B1 no longer waits
        {"P0 B1/2 B2/1 B3/2 S0", "P0 p3 B2 B1 S"},
        {"P0 B1 B2 P3 - D3", "p2 B1"},
        {"P0 B1 P2 B3 P4 - D2 B5 P6", "p1 P4 B3 P6 B5"},
        {"P4294967294 B4294967295 B0 P1", "P4294967294 P1 B4294967295 B0"},
    };
    for (const auto& [steps, expected] : cases) {
        add(1);
        std::istringstream words(steps);
        for (std::string word; words >> word;) {
            sCmdInformation taken;
            if (word == "-") { // the first two are in the hardware
                ASSERT_TRUE(queue.Dequeue(&taken) && queue.Dequeue(&taken));
                continue;
            }
            const auto number = static_cast<std::uint32_t>(std::stoul(word.substr(1)));
            const std::uint32_t level = word.find('/') != word.npos ? word.back() - '0' : 0;
            if (word[0] == 'C') queue.Complete(1, number, 0);
            if (word[0] == 'D') queue.ReplaceDropped(1, number, 0);
            if (word[0] == 'S') queue.Enqueue(1, arrival++, CMIREL_CMD_STOP, 0, nullptr, nullptr);
            if (word[0] == 'P' || word[0] == 'B') send(1, word[0], number, level);
        }
        EXPECT_EQ(served(), expected) << steps;
        queue.RemoveClient(1);
    }
}

TEST_F(PriorityQueue, ACommandEndsTheWaitOfBothPasses) {
    add(1);
    for (const std::uint32_t number : {0, 1, 2})
        send(1, number ? 'B' : 'P', number, 0, PASS_SECOND);
    queue.Enqueue(1, arrival++, CMIREL_CMD_STOP, 0, nullptr, nullptr);
    EXPECT_EQ(served(), "P0 p2 B1 S");
}

TEST_F(PriorityQueue, ServesByPriorityThenByArrivalAcrossItsWrap) {
    add(1, 5), add(2, 5), add(3, 7), add(4, -1);
    arrival = 0xFFFFFFFE;
    for (std::uint32_t number = 0; const std::uint32_t client : {4, 2, 1, 2, 3})
        send(client, 'P', number++);
    EXPECT_EQ(served(), "P4 P1 P2 P3 P0");
}

TEST_F(PriorityQueue, WhatIsNoFrameWaitsForMoreUrgentFramesAndForItsClients) {
    add(1, 7), add(2);
    send(2, 'P', 1, 0, PASS_SECOND);
    queue.Enqueue(2, arrival++, CMIREL_CMD_STOP, 0, nullptr, nullptr);
    send(1, 'P', 0);
    EXPECT_EQ(served(), "P0 P1 S");
}

TEST_F(PriorityQueue, EachPassHolds64) {
    add(1);
    for (std::uint32_t number = 0; number < 64; ++number)
        ASSERT_TRUE(send(1, 'P', number));
    EXPECT_FALSE(send(1, 'P', 64));
    EXPECT_TRUE(send(1, 'P', 64, 0, PASS_SECOND));
}

} // namespace
