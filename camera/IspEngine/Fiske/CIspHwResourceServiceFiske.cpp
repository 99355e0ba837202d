#include "camera/IspEngine/Fiske/CIspHwResourceServiceFiske.h"

#include "camera/IspEngine/registers/map.h"
#include "camera/drivers/FE/CConfigDrv.h"

class CIspHwResourceServiceFiske::Lock {
  public:
    explicit Lock(CIspHwResourceService& service) : service_(service) { service_.lock(); }
    ~Lock() { service_.unlock(); }

  private:
    CIspHwResourceService& service_;
};

CIspHwResourceServiceFiske::CIspHwResourceServiceFiske(const char* name, CObject* parent,
                                                       int priority, bool twoBanks)
    : CIspHwResourceService(name, parent, priority),
      chosenHW_("FiskeQisp", this, ISPHWFISKESectionId_MaxNbr, twoBanks ? 2 : 1),
      intBuf_(name, this, 100), signal_(AcquireTaskSignal("sema != (SEMA)0")) {
    srcUser.fill(InvalidUserHandler);
    Spawn(4096, 1, &signal_, true);
    Setup();
    Start();
    CConfigDrv* const pDrv = CConfigDrv::Instance(nullptr);
    interruptId_ = pDrv->InterruptRegister(INTERRUPT_SRC_SOURCE_DONE, SourceDoneISR2, this);
    pDrv->Unmask(INTERRUPT_SRC_SOURCE_DONE);
}

CIspHwResourceServiceFiske::~CIspHwResourceServiceFiske() {
    Stop();
    CConfigDrv* const pDrv = CConfigDrv::Instance(nullptr);
    pDrv->InterruptUnregister(interruptId_);
    pDrv->Mask(INTERRUPT_SRC_SOURCE_DONE);
    for (std::size_t i = 0; i < users.size(); ++i)
        PELLUM_CHECK(ASSERT, !users[i].isUsed);
}

// --- users --------------------------------------------------------------------------------------

int CIspHwResourceServiceFiske::RegisterOneUser(const _sUserRegInfo& info) {
    const Lock locked(*this);
    const std::size_t index = freeUsers_.Get();
    if (index == CIndexPool::invalidIndex) return InvalidUserHandler;
    User& user = users[index];
    user.isUsed = true;
    user.isPending = user.notifyPending = false;
    user.info = info;
    return static_cast<int>(index);
}

void CIspHwResourceServiceFiske::UnRegisterOneUser(int user) {
    const Lock locked(*this);
    Registered(user).isUsed = false;
    std::ranges::replace(srcUser, user, InvalidUserHandler);
    freeUsers_.Return(user);
}

CIspHwResourceServiceFiske::User& CIspHwResourceServiceFiske::Registered(int user) {
    PELLUM_CHECK_TEXT(ASSERT, "user < maxUserNbr", static_cast<std::size_t>(user) < maxUserNbr);
    PELLUM_CHECK_TEXT(ASSERT, "NULL != pUser", users[user].isUsed);
    return users[user];
}

void CIspHwResourceServiceFiske::LogUser(int user, const char* event) const {
    const std::uint32_t name = users[user].info.name;
    PELLUM_MESSAGE(debugLevel_, "User %c%c%c%c %zu %s\n", name >> 24, name >> 16 & 0xFF,
                   name >> 8 & 0xFF, name & 0xFF, static_cast<std::size_t>(user), event);
}

// --- data sources -------------------------------------------------------------------------------

void CIspHwResourceServiceFiske::ClaimSource(int user, eDataSource src) {
    PELLUM_CHECK(ASSERT, src >= DATA_SOURCE_VELMO_START && src < DATA_SOURCE_VELMO_TOTAL);
    Registered(user);
    PELLUM_CHECK(ASSERT, InvalidUserHandler == srcUser[src - DATA_SOURCE_VELMO_START] ||
                             user == srcUser[src - DATA_SOURCE_VELMO_START]);
    srcUser[src - DATA_SOURCE_VELMO_START] = user;
}

void CIspHwResourceServiceFiske::SourceGo(int user, eDataSource src, eRegisterBank bank) {
    constexpr eRegisterBank noSecondBank{255};
    const Lock locked(*this);
    ClaimSource(user, src);
    CConfigDrv::Instance(nullptr)->SourceGo(src, bank, noSecondBank);
}

void CIspHwResourceServiceFiske::DataDestinationConfig(int user, eDataSource src,
                                                       eDataDestination dst, eRegisterBank bank) {
    const Lock locked(*this);
    ClaimSource(user, src);
    CConfigDrv::Instance(nullptr)->DataDestinationConfig(src, dst, bank);
}

int CIspHwResourceServiceFiske::SourceDoneISR2(void* service, unsigned int status,
                                               eQispInterruptSource source) {
    auto& self = *static_cast<CIspHwResourceServiceFiske*>(service);
    self.intBuf_.Put({source, status, 0, 0});
    pellum::port::signal(self.signal_);
    return 0;
}

int CIspHwResourceServiceFiske::SignalProcessor(SEMA semaphore) {
    if (semaphore != signal_) return 0;
    for (sInterruptBufferNode node; intBuf_.Get(&node);) {
        const Lock locked(*this);
        PELLUM_MESSAGE(debugLevel_, "Got a source Done Handler for %d and irq 0x%x\n", node.source,
                       node.status);
        for (std::uint32_t bit = 0; bit < isp::source_count; ++bit)
            if ((node.status >> bit & 1) != 0) SourceDone(node, bit);
    }
    return 0;
}

void CIspHwResourceServiceFiske::SourceDone(const sInterruptBufferNode& node, std::uint32_t bit) {
    const int owner = std::exchange(srcUser[bit], InvalidUserHandler);
    if (owner == InvalidUserHandler) {
        PELLUM_MESSAGE(debugLevel_, "No User is listening to this source %d\n", bit);
        return;
    }
    const _sUserRegInfo& info = Registered(owner).info;
    if (info.pIntBuf == nullptr || info.doneSema == 0) return;
    info.pIntBuf->Put({node.source, 1u << bit, node.data, 0});
    pellum::port::signal(info.doneSema);
}

// --- sections and banks -------------------------------------------------------------------------

struct ReservationTexts {
    const char *waiting, *waited, *release;
};

bool CIspHwResourceServiceFiske::Take(const ReservationTexts& texts, int user, bool pleaseWait,
                                      bool pleaseNotify, auto attempt) {
    PELLUM_CHECK(ASSERT, false == pleaseWait || false == pleaseNotify);
    const Lock locked(*this);
    User& it = Registered(user);
    if (it.isPending) return false;
    while (it.isUsed) {
        if (const CScopedLock state(chosenHW_.mutex); attempt()) return true;
        it.notifyPending |= pleaseNotify;
        if (!pleaseWait) break;
        it.isPending = true;
        unlock();
        LogUser(user, texts.waiting);
        pellum::port::wait(it.sema, PELLUM_FOR_EVER);
        LogUser(user, texts.waited);
        lock();
        it.isPending = false;
    }
    return false;
}

void CIspHwResourceServiceFiske::Return(const ReservationTexts& texts, int user, auto giveBack) {
    const Lock locked(*this);
    const User* const pUser = &Registered(user);
    PELLUM_CHECK(ASSERT, !pUser->isPending);
    LogUser(user, texts.release);
    {
        const CScopedLock state(chosenHW_.mutex);
        giveBack();
    }
    for (User& it : users) {
        if (!it.isUsed) continue;
        if (std::exchange(it.isPending, false)) pellum::port::signal(it.sema);
        if (it.info.notifySema != 0 && std::exchange(it.notifyPending, false))
            pellum::port::signal(it.info.notifySema);
    }
}

namespace {
constexpr ReservationTexts section_texts = {"start waiting Section ", "Section waited out",
                                            "Release Section"};
constexpr ReservationTexts bank_texts = {"start waiting Section Bank", "waited out Section Bank",
                                         "Release Section Bank"};
} // namespace

bool CIspHwResourceServiceFiske::TakeHWSections(const std::uint8_t* sections, unsigned int count,
                                                int user, bool pleaseWait, bool pleaseNotify) {
    const std::span wanted(sections, count);
    return Take(section_texts, user, pleaseWait, pleaseNotify, [&] {
        for (const std::uint8_t sectionId : wanted) {
            PELLUM_CHECK_TEXT(ASSERT, "IsSectionPowerOn(sectionId)",
                              chosenHW_.IsSectionPowerOn(sectionId));
            if (!chosenHW_.CheckSectionIdle(sectionId)) return false;
        }
        for (const std::uint8_t sectionId : wanted)
            chosenHW_.TakeSection(sectionId, user);
        return true;
    });
}

void CIspHwResourceServiceFiske::ReturnHWSections(const std::uint8_t* sections, unsigned int count,
                                                  int user) {
    Return(section_texts, user, [&] {
        for (const std::uint8_t sectionId : std::span(sections, count))
            chosenHW_.ReturnSection(sectionId);
    });
}

bool CIspHwResourceServiceFiske::TakeHWSecBank(const std::uint8_t* sections, unsigned int count,
                                               std::uint8_t* banks, int user, bool pleaseWait,
                                               bool pleaseNotify) {
    const std::span wanted(sections, count);
    return Take(bank_texts, user, pleaseWait, pleaseNotify, [&] {
        for (std::uint8_t bankId = 0; bankId < chosenHW_.nbrOfBanks; ++bankId) {
            const auto isFree = [&](std::uint8_t sectionId) {
                return chosenHW_.CheckSectionBankAvalible(sectionId, bankId);
            };
            if (!std::ranges::all_of(wanted, isFree)) continue;
            std::fill_n(banks, count, bankId);
            for (const std::uint8_t sectionId : wanted)
                chosenHW_.TakeSectionBank(sectionId, bankId, user);
            return true;
        }
        return false;
    });
}

bool CIspHwResourceServiceFiske::KeepHWSecBank(std::uint8_t section, std::uint8_t bank, int user) {
    return Take(bank_texts, user, false, false, [&] {
        for (std::uint8_t other = 0; other < chosenHW_.nbrOfBanks; ++other)
            if (chosenHW_.IsSectionBankOf(section, other, user)) return false;
        if (!chosenHW_.CheckSectionBankAvalible(section, bank)) return false;
        chosenHW_.TakeSectionBank(section, bank, user);
        return true;
    });
}

void CIspHwResourceServiceFiske::ReturnHWSecBank(const std::uint8_t* sections, unsigned int count,
                                                 const std::uint8_t* banks, int user) {
    Return(bank_texts, user, [&] {
        for (unsigned int i = 0; i < count; ++i)
            chosenHW_.ReturnSectionBank(sections[i], banks[i]);
    });
}

const std::uint32_t* CIspHwResourceServiceFiske::PowerOffOneDomain(std::uint8_t domain,
                                                                   std::uint32_t& count) {
    const Lock locked(*this);
    return chosenHW_.PowerOffOneDomain(domain, count);
}
