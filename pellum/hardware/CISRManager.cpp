/*
 * Keeps a fixed set of callback records for each interrupt source, so registering one allocates
 * nothing. Register() goes through Add(), which moves a record from the source's free list to its
 * active list and answers its handle; Unregister() finds the source from the handle and moves the
 * record back. HandleSource() calls what is on the active list and keeps the counts that Stats()
 * prints.
 */
#include "pellum/hardware/CISRManager.h"

#include "arch/processor.h"
#include "pellum/check.h"
#include "pellum/make.h"
#include "pellum/objects/CLogger.h"

CISRManager* CISRManager::instance = nullptr;

namespace {

// A handle is the bank, the source in its bank, and the record's place from 1 on: never 0.
constexpr std::uint32_t handle_of(std::size_t bank, std::size_t source, std::size_t record) {
    // A bank has 32 sources of five records, so eight bits are enough for each of the lower parts:
    // bank 1, source 4, record 2 gives 0x10402.
    return static_cast<std::uint32_t>(bank << 16 | source << 8 | record);
}

} // namespace

CISRManager::CISRManager(const char* name, CObject* parent, std::size_t banks)
    : CObject(name, parent), lines_(banks),
      irqLine_(pellum::create_array<Bank>("irqLine_ != 0", banks)) {
    // Handles are given out once and stay with their records. Each record is pushed in front of
    // the free list, so the fifth is taken first: the first callback of source 3 in bank 0 gets
    // 0x305.
    for (std::size_t bank = 0; bank < banks; ++bank)
        for (std::size_t line = 0; line < perBank; ++line) {
            Source& source = irqLine_[bank].sources[line];
            for (std::size_t i = 0; i < callbacksMax; ++i) {
                source.records[i].handle = handle_of(bank, line, i + 1);
                source.records[i].next = source.free;
                source.free = &source.records[i];
            }
        }
    instance = this;
}

CISRManager::~CISRManager() {
    instance = nullptr;
    delete[] irqLine_;
}

std::uint32_t CISRManager::Register(unsigned source, Callback callback, void* argument) {
    return Add(source, {.callback = callback, .argument = argument});
}
std::uint32_t CISRManager::Register(unsigned source, CallbackWithSource callback, void* argument) {
    return Add(source, {.callback_with_source = callback, .argument = argument});
}

std::uint32_t CISRManager::Add(unsigned source, const Record& wanted) {
    PELLUM_CHECK_TEXT(PRE, "source < lines * ISR_REG_ENTRY", source < lines_ * perBank, return 0);
    Source& entry = irqLine_[source / perBank].sources[source % perBank];
    // HandleSource() walks these lists in interrupt context, so they change only under the mask,
    // which lasts until the return.
    const arch::IrqMask mask;
    Record* const record = entry.free;
    if (record == nullptr) return 0;
    entry.free = record->next;
    // The assignment below overwrites the whole record, its handle included, so the handle is kept
    // aside and put back.
    const std::uint32_t handle = record->handle;
    *record = wanted;
    record->handle = handle;
    record->next = entry.active;
    entry.active = record;
    ++entry.registered;
    return handle;
}

// Handle 0, the answer of a failed Register(), passes the checks as bank 0, source 0, but matches
// no record because places count from 1.
void CISRManager::Unregister(std::uint32_t handle) {
    const std::size_t bank = handle >> 16, line = handle >> 8 & 0xff;
    PELLUM_CHECK_TEXT(PRE, "ISR_ID_GET_BANK(id) < lines", bank < lines_, return );
    PELLUM_CHECK_TEXT(PRE, "ISR_ID_GET_LINE(id) < ISR_REG_ENTRY", line < perBank, return );
    PELLUM_CHECK_TEXT(PRE, "ISR_ID_GET_INDEX(id) < ISR_CALLBACK_MAX",
                      (handle & 0xff) <= callbacksMax, return );
    Source& entry = irqLine_[bank].sources[line];
    const arch::IrqMask mask;
    // The link is the pointer that leads to the record, be it the list's head or a predecessor's
    // next, so the first record needs no case of its own.
    Record** link = &entry.active;
    while (*link != nullptr && (*link)->handle != handle)
        link = &(*link)->next;
    Record* const record = *link;
    if (record == nullptr) return;
    *link = record->next;
    record->handled = 0;
    record->next = entry.free;
    entry.free = record;
    --entry.registered;
}

void CISRManager::HandleSource(unsigned source) {
    Bank& bank = irqLine_[source / perBank];
    Source& line = bank.sources[source % perBank];
    ++bank.count;
    const Record* const entry = line.active;
    PELLUM_CHECK(ASSERT, entry != 0, (void)0);
    // Unregistering puts the record on the free list and so changes its next; read after the call,
    // it would lead the walk into free records.
    for (Record *record = line.active, *next; record != nullptr; record = next) {
        next = record->next; // a callback may unregister itself
        PELLUM_CHECK_TEXT(ASSERT, "entry->callback || entry->callback_with_source",
                          record->callback != nullptr || record->callback_with_source != nullptr);
        const int handled = record->callback != nullptr
                                ? record->callback(record->argument)
                                : record->callback_with_source(record->argument, source);
        if (handled != 0) ++record->handled;
    }
    LogHandled(source);
    ++line.count;
}

int CISRManager::Info() const {
    CObject::Info();
    Stats(CLogger::Print, nullptr, false);
    return 0;
}

void CISRManager::Stats(PellumPrinter printer, const char* title, bool delimit) const {
    if (printer == nullptr) return;
    if (delimit) StringDelimiter(printer, title);
    printer("  Interrupts enabled: %s\n", arch::irq_enabled() ? "YES" : "NO");
    printer("  IRQs lines = %d\n", static_cast<int>(lines_));
    for (std::size_t bank = 0; bank < lines_; ++bank) {
        printer("  Line %d IRQs = %zu\n", static_cast<int>(bank), irqLine_[bank].count);
        for (std::size_t line = 0; line < perBank; ++line) {
            const Source& source = irqLine_[bank].sources[line];
            // A source that has fired stays in the report after its last callback is gone; only
            // those without any history are left out.
            if (source.count == 0 && source.registered == 0) continue;
            printer("    [%02d][%02d] count = %zu - registered callbacks = %zu\n",
                    static_cast<int>(bank), static_cast<int>(line), source.count,
                    source.registered);
        }
    }
    if (delimit) StringDelimiter(printer, nullptr);
}
