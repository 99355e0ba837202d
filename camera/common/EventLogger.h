#pragma once
// When the events of each frame happened. A frame has a page, and the logger a ring of them; its
// report tells how long each page took and how far apart they came in and went out.
//
// The firmware as it is shipped builds none, so that the commands for them find an empty list.

#include "camera/common/HeapArray.h"
#include "pellum/objects/CObject.h"

#include <span>

class EventLogger final : public CObject {
  public:
    /// Events have the numbers below `eventsPerPage`. A new logger is stopped, and in the list.
    EventLogger(const char* name, CObject* parent, std::uint32_t eventsPerPage, std::uint32_t pages,
                bool resetOnResume);
    ~EventLogger() override;

    // Each says what it has done, or why not, and answers 0. Only a stopped logger has no buffers.
    int Start();
    int Stop();
    int Pause();
    int Resume();
    void Reset(); ///< while it runs

    /// While it runs, for one task. An event opens a page when its own isn't the newest; a page
    /// takes each event once.
    void Record(std::uint32_t pageId, std::uint32_t eventId, const char* name,
                std::uint32_t timestamp);
    void Report() const;

    static EventLogger* Listed(std::uint32_t index); ///< null: there is none
    static void ReportAll();
    static void ShowEventLoggerList();
    static void ShowEventLoggerInfo(std::uint32_t index);

  private:
    enum class State : std::uint32_t { stopped, running, paused };
    static constexpr std::uint32_t noPage = 0xFFFFFFFF;
    struct Event {
        std::uint32_t id;
        std::uint32_t timestamp; ///< the low word of a time code
    };
    struct sPageInfo {
        Event* events;
        std::uint32_t id;
        std::uint32_t count;
        std::uint32_t First() const { return events[0].timestamp; }
        std::uint32_t Last() const { return events[count - 1].timestamp; }
    };
    struct Name {
        char text[32];
    };
    struct Times {
        std::uint32_t processing, outFrameDelta; ///< microseconds
    };

    int Say(const char* format) const;
    sPageInfo& PageBack(std::uint32_t age) const; ///< 0: the newest
    Times PrintPageInfo(const sPageInfo& page, const sPageInfo& previous) const;
    void PrintPartialPageInfo(const sPageInfo& page, const sPageInfo& previous) const;
    void PrintLaterEvents(const sPageInfo& page) const;
    const char* NameOf(const Event& event) const { return mpEventNameTable[event.id].text; }

    HeapArray<Event> mpEventBuf;
    HeapArray<sPageInfo> mpPageBuf;
    HeapArray<std::uint32_t> mpEventPageIdTable; ///< by event, the last page that had it
    HeapArray<Name> mpEventNameTable;
    const std::uint32_t eventsPerPage_;
    const std::uint32_t capacity_;
    std::uint32_t position_ = 0; ///< of the next page
    std::uint32_t received_ = 0; ///< pages
    std::uint32_t worstProcTime_ = 0;
    const bool resetOnResume_;
    State state_ = State::stopped;

    static inline EventLogger* mEventLoggerList[16] = {};
    static inline std::int32_t mEventLoggerCnt = 0;
    static inline bool mbAllPaused = false; ///< reports are slow: pages shall stay as they are
};
