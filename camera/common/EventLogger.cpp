#include "camera/common/EventLogger.h"

#include "camera/common/SysUtil.h"
#include "pellum/objects/CLogger.h"
#include "pellum/port/port.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace {

/// The host empties the log meanwhile, which would otherwise overflow.
void let_the_log_drain() { pellum::port::sleep(2); }

constexpr auto microseconds = ClockToMicroSecondConvert;

} // namespace

EventLogger::EventLogger(const char* name, CObject* parent, std::uint32_t eventsPerPage,
                         std::uint32_t pages, bool resetOnResume)
    : CObject(name, parent), eventsPerPage_(eventsPerPage), capacity_(pages),
      resetOnResume_(resetOnResume) {
    PELLUM_CHECK(PRE, pages > 0);
    EventLogger** const place = std::ranges::find(mEventLoggerList, nullptr);
    PELLUM_CHECK(ASSERT, place != std::end(mEventLoggerList));
    *place = this;
    mEventLoggerCnt =
        std::max(mEventLoggerCnt, static_cast<std::int32_t>(place - mEventLoggerList) + 1);
}

EventLogger::~EventLogger() { *std::ranges::find(mEventLoggerList, this) = nullptr; }

// --- the list ------------------------------------------------------------------------------------

EventLogger* EventLogger::Listed(std::uint32_t index) {
    return index < std::size(mEventLoggerList) ? mEventLoggerList[index] : nullptr;
}

void EventLogger::ReportAll() {
    mbAllPaused = true;
    for (const EventLogger* const logger : std::span(mEventLoggerList, mEventLoggerCnt)) {
        if (logger == nullptr || logger->received_ == 0) continue;
        let_the_log_drain();
        logger->Report();
    }
    mbAllPaused = false;
}

void EventLogger::ShowEventLoggerList() { CLogger::Print("EventLogger is not enabled!\n"); }
void EventLogger::ShowEventLoggerInfo(std::uint32_t) { ShowEventLoggerList(); }

// --- states --------------------------------------------------------------------------------------

int EventLogger::Say(const char* format) const {
    Outputter()(format, NameGet());
    return 0;
}

int EventLogger::Start() {
    if (state_ != State::stopped) return Say("%s is already started\n");
    mpEventBuf = HeapArray<Event>(std::size_t{capacity_} * eventsPerPage_, "mpEventBuf");
    mpPageBuf = HeapArray<sPageInfo>(capacity_, "mpPageBuf");
    mpEventNameTable = HeapArray<Name>(eventsPerPage_, "mpEventNameTable");
    mpEventPageIdTable = HeapArray<std::uint32_t>(eventsPerPage_, "mpEventPageIdTable");
    state_ = State::running;
    Reset();
    return Say("%s started\n");
}

int EventLogger::Stop() {
    if (state_ == State::stopped) return Say("%s is not started yet\n");
    state_ = State::stopped;
    mpEventBuf = {};
    mpPageBuf = {};
    mpEventNameTable = {};
    mpEventPageIdTable = {};
    return Say("%s stopped\n");
}

int EventLogger::Pause() {
    if (state_ != State::running) return Say("%s is not started yet\n");
    state_ = State::paused;
    return Say("%s Paused\n");
}

int EventLogger::Resume() {
    if (state_ != State::paused) return Say("%s is already running yet\n");
    state_ = State::running;
    if (resetOnResume_) Reset();
    return Say("%s Resumed\n");
}

void EventLogger::Reset() {
    if (state_ != State::running) return;
    for (std::size_t page = 0; page < capacity_; ++page)
        mpPageBuf[page] = {&mpEventBuf[page * eventsPerPage_], noPage, 0};
    std::fill_n(mpEventNameTable.get(), eventsPerPage_, Name{});
    std::fill_n(mpEventPageIdTable.get(), eventsPerPage_, 0);
    position_ = received_ = worstProcTime_ = 0;
}

// --- pages ---------------------------------------------------------------------------------------

EventLogger::sPageInfo& EventLogger::PageBack(std::uint32_t age) const {
    return mpPageBuf[(position_ + capacity_ - 1 - age) % capacity_];
}

void EventLogger::Record(std::uint32_t pageId, std::uint32_t eventId, const char* name,
                         std::uint32_t timestamp) {
    if (state_ != State::running || mbAllPaused || eventId >= eventsPerPage_) return;
    if (received_ == 0 || PageBack(0).id != pageId) {
        position_ = (position_ + 1) % capacity_;
        ++received_;
        PageBack(0) = {PageBack(0).events, pageId, 0};
    }
    // By the pages' running count, since their ids may come again.
    if (std::exchange(mpEventPageIdTable[eventId], received_) == received_) return;
    sPageInfo& page = PageBack(0);
    page.events[page.count++] = {eventId, timestamp};
    std::strncpy(mpEventNameTable[eventId].text, name, sizeof(Name) - 1);
    worstProcTime_ = std::max(worstProcTime_, microseconds(page.Last() - page.First()));
}

void EventLogger::Report() const {
    const PellumPrinter print = Outputter();
    if (received_ == 0 || state_ == State::stopped) {
        print("No event is recorded yet!\n\n");
        return;
    }
    if (received_ == 1) return PrintPartialPageInfo(PageBack(0), PageBack(0));

    print("\n");
    print("::ReportStart %s (%s):\n", NameGet(), Parent() != nullptr ? Parent()->NameGet() : "");
    const std::uint32_t complete = std::min(received_, capacity_) - 1;
    const sPageInfo* previous = &PageBack(complete);
    std::uint64_t processing = 0, deltas = 0;
    for (std::uint32_t age = complete; age > 0; --age) {
        const Times times = PrintPageInfo(PageBack(age), *previous);
        processing += times.processing;
        deltas += times.outFrameDelta;
        previous = &PageBack(age);
    }
    PrintPartialPageInfo(PageBack(0), *previous);
    print("::ReportEnd Processing Time Stat: %d Recvd, AveProcTime=%d us, AveOutFrmDelta=%d us, "
          "WorstProcTime=%d us\n\n",
          received_, complete > 0 ? static_cast<int>(processing / complete) : 0,
          complete > 1 ? static_cast<int>(deltas / (complete - 1)) : 0, worstProcTime_);
}

EventLogger::Times EventLogger::PrintPageInfo(const sPageInfo& page,
                                              const sPageInfo& previous) const {
    const Times times = {microseconds(page.Last() - page.First()),
                         microseconds(page.Last() - previous.Last())};
    Outputter()("pageId=%#x %s @%d us procTime=%d us, inFrmDelta=%d us, outFrmDelta=%d us\n",
                page.id, NameOf(page.events[0]), microseconds(page.First()), times.processing,
                microseconds(page.First() - previous.First()), times.outFrameDelta);
    PrintLaterEvents(page);
    let_the_log_drain();
    return times;
}

void EventLogger::PrintPartialPageInfo(const sPageInfo& page, const sPageInfo& previous) const {
    Outputter()("pageId=%#x %s @%d us, inFrmDelta=%d us\n", page.id, NameOf(page.events[0]),
                microseconds(page.First()), microseconds(page.First() - previous.First()));
    PrintLaterEvents(page);
}

void EventLogger::PrintLaterEvents(const sPageInfo& page) const {
    for (std::uint32_t i = 1; i < page.count; ++i) {
        const std::uint32_t time = page.events[i].timestamp;
        Outputter()("\t %s @%d us delta=%d us, diff=%d us\n", NameOf(page.events[i]),
                    microseconds(time), microseconds(time - page.events[i - 1].timestamp),
                    microseconds(time - page.First()));
    }
}
