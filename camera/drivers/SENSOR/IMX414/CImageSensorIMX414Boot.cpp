// From the boot ROM to a sensor that streams, and the keys on the way: clock, certificate, patch,
// and a last list. Each ends with two writes that start the next stage.

#include "camera/common/trace.h"
#include "camera/drivers/SENSOR/IMX414/CImageSensorIMX414.h"
#include "camera/drivers/SENSOR/family/stand_ins.h"

#include <algorithm>

using imx::HostSequence;

namespace {

constexpr imx::Field fuse_type{0x1303}, fref0{0xFFC9}, fref1{0xFFCE};
constexpr unsigned unique_id = 0x1310, host_key = 0x1240, sensor_key = 0x1380;
constexpr imx::Write go[] = {{0x1103, 1}, {0x1113, 1}};
constexpr imx::Write clock_list[] = {{0x1210, 0x0C}, {0x1211, 0x00}, go[0], go[1]};

// What the state says: a patch has started; it was accepted without keys, or with them.
constexpr std::uint64_t runs = std::uint64_t{1} << 49, accepted = 0x210, authenticated = 0x213;

} // namespace

constinit CImageSensorIMX414::Key CImageSensorIMX414::defaultHostKey =
    imx::stand_in_key<keySize>(host_key);

// --- who it is -----------------------------------------------------------------------------------

std::optional<imx414::Identity> CImageSensorIMX414::Identify(CSMBusController* bus,
                                                             std::uint16_t device,
                                                             const imx414::Revisions& known) {
    imx414::Identity found;
    const auto read = [&](imx::Field field, const char* failure, std::uint8_t* to) {
        const auto value = imx::read_field(bus, device, field);
        if (!value) CLogger::Error("ERR: ", __FILE__, __LINE__, "%s", failure);
        for (unsigned i = 0; i < field.size; ++i)
            to[i] = imx::Write(0, value.value_or(0), field.size).byte(i);
        return value.has_value();
    };
    if (!read(fuse_type, known.fuseFailure, &found.fuse) ||
        !read(fref0, known.fref0Failure, &found.fref[0]) ||
        !read(fref1, known.fref1Failure, &found.fref[1]))
        return std::nullopt;
    const auto is = [&](std::span<const std::uint8_t> revisions) {
        return std::ranges::find(revisions, found.fref[0]) != revisions.end();
    };
    found.isMv2 = is(known.mv2);
    if (found.fref[1] != known.major || (!found.isMv2 && !is(known.mv3))) {
        CLogger::Error("ERR: ", __FILE__, __LINE__, "%s: unknown fref %02x%02x, no %s\n",
                       known.name, found.fref[0], found.fref[1], "Mv2");
        return std::nullopt;
    }

    constexpr unsigned ms_until_it_knows = 75;
    imx::run_script(bus, device, clock_list);
    imx::run_script(bus, device, {imx::pause(ms_until_it_knows)});
    for (std::uint16_t at = 0; at < found.uniqueId.size(); at += 4)
        if (!read({static_cast<std::uint16_t>(unique_id + at), 4}, known.idFailure,
                  &found.uniqueId[at]))
            return std::nullopt;
    return found;
}

void CImageSensorIMX414::IdentitySet(const imx414::Identity& identity,
                                     const imx414::Revisions& known) {
    std::ranges::copy(identity.uniqueId, nvmData_ + imx414::unique_id_at);
    isMv2_ = identity.isMv2;
    isProvisioned_ = std::ranges::any_of(identity.uniqueId, [](auto byte) { return byte != 0; });
    const auto half = [this](std::size_t at) {
        return static_cast<unsigned long long>(Nvm().big(imx414::unique_id_at + at, 8));
    };
    PELLUM_MESSAGE(debugLevel_, "%s: UID %016llx%016llx\n", known.name, half(0), half(8));
    const char* const variant = isMv2_ ? "Mv2" : "Mv3";
    const char* const keys = isProvisioned_ ? "Provisioned" : "non-Provisioned";
    if (Is514())
        CLogger::Print("IMX514: fref %02x%02x %s fuse %02x %s\n", identity.fref[0],
                       identity.fref[1], variant, identity.fuse, keys);
    else
        CLogger::Print("IMX414ES2: fuse %02x ref %02x%02x %s, %s\n", identity.fuse,
                       identity.fref[0], identity.fref[1], variant, keys);
}

// --- booting -------------------------------------------------------------------------------------

std::uint64_t CImageSensorIMX414::GetSensorState() {
    std::uint8_t states[12], accepted[8] = {};
    Read(0x1300, states);
    Read(0x1330, std::span(accepted).first(Is514() ? 8 : 4));
    if (Is514())
        PELLUM_MESSAGE(debugLevel_,
                       "IMX514: security state %02x, op mode %02x, err code %02x, syscfg %02x "
                       "%02x%02x%02x%02x\n",
                       states[3], states[7], states[11], accepted[7], accepted[0], accepted[1],
                       accepted[2], accepted[3]);
    else
        PELLUM_MESSAGE(debugLevel_,
                       "IMX414: security state %02x, op mode %02x, err code %02x, syscfg "
                       "%02x%02x\n",
                       states[3], states[7], states[11], accepted[2], accepted[3]);
    const std::uint8_t word[] = {states[3],   states[7],   states[11],  accepted[7],
                                 accepted[0], accepted[1], accepted[2], accepted[3]};
    return imx::Nvm(word).big(0, sizeof(word));
}

void CImageSensorIMX414::SegmentSend(imx::PairList list) {
    constexpr std::uint32_t tick = 1'000'000; // ns
    if (list.count == 0) return;
    sendSensorConfig(list.count, list.pairs);
    const std::uint64_t time = kind_.listTime + std::uint64_t{kind_.entryTime} * list.count;
    Send({imx::pause(static_cast<unsigned>(time / tick))});
}

int CImageSensorIMX414::BootSequence(unsigned int flags) {
    if (Bus()->IsDummy()) {
        isLocked_ = false;
        return 1;
    }
    const unsigned long long started = Microseconds();
    const CScopedLock lock(mutexBoot_);
    const bool boots = Run(flags);
    TracePoint(KTRACE_EVENT_PLESSA_BOOTSEQ_DONE);
    const auto state = static_cast<unsigned long long>(GetSensorState());
    if (Is514())
        CLogger::Print("IMX514 bootseq syscfg %016llx %llu ~ %llu\n", state, started,
                       Microseconds() - started);
    else
        CLogger::Print("IMX414 bootseq syscfg %016llx\n", state);
    isStreaming_ = false;
    isLocked_ = !boots;
    if (!boots) StatusRegistersDump();
    return boots;
}

imx::RegisterList CImageSensorIMX414::OwnCertificate() const {
    constexpr unsigned window = 0x6000;
    imx::RegisterList list(window, CertificateSize());
    if (list.count() != 0) list.end_with(go);
    return list;
}

bool CImageSensorIMX414::Run(unsigned int flags) {
    const auto state = [this] { return static_cast<unsigned long long>(GetSensorState()); };
    if (!hostSequence_) {
        const unsigned long long now = state();
        if (isProvisioned_) {
            PELLUM_ERROR(debugLevel_, "%s: no boot sequence available! %016llx\n", kind_.name, now);
            return false;
        }
        if (!Is514()) {
            if ((now & runs) == 0) return Reset() == 0;
            CLogger::Print("IMX414 %s: sensor already boot up.  %016llx\n", "BootSequence", now);
            return true;
        }
    }
    TracePoint(KTRACE_EVENT_PLESSA_BOOTSEQ_START);
    const std::uint64_t wanted = isProvisioned_ ? authenticated : accepted;
    const unsigned long long before = state();
    PELLUM_MESSAGE(debugLevel_, "%s %p %x %016llx\n", "BootSequence", hostSequence_.memory(), flags,
                   before);
    if ((before & wanted) == wanted) return true;
    // One that has lost its power by itself may have got half a boot since, or a frame's settings.
    if (std::exchange(hasBootBegun_, true)) HWReset();

    SegmentSend(imx::RegisterList(std::size(clock_list)).add(clock_list));
    Send({imx::pause(kind_.clockTime)});
    PELLUM_MESSAGE(debugLevel_, "clk syscfg %016llx\n", state());
    SegmentSend(hostSequence_ ? hostSequence_.Get(HostSequence::certificate)
                              : imx::PairList(OwnCertificate()));
    PELLUM_MESSAGE(debugLevel_, "cert syscfg %016llx\n", state());
    if (hostSequence_) SegmentSend(hostSequence_.Get(HostSequence::patch));
    PELLUM_MESSAGE(debugLevel_, "patch syscfg %016llx\n", state());
    if (hostSequence_) SegmentSend(hostSequence_.Get(HostSequence::last));
    if (!isProvisioned_) {
        if (Is514()) Send({imx::pause(20)});
        return true;
    }

    constexpr int polls = 101;
    bool boots = false;
    for (int poll = 0; poll < polls && !boots; ++poll) {
        Send({imx::pause(10)});
        const unsigned long long now = state();
        PELLUM_MESSAGE(debugLevel_, "polling syscfg %016llx\n", now);
        boots = (now & authenticated) == authenticated;
    }
    if (!boots) PELLUM_ERROR(debugLevel_, "%s timeout! %016llx\n", kind_.name, state());
    PublicKeyExchange(flags);
    return boots;
}

int CImageSensorIMX414::SecureBootSeqSet(void* blob, unsigned int size) {
    if (blob == nullptr) return 1;
    const CScopedLock lock(mutexBoot_);
    if (hostSequence_) {
        PELLUM_ERROR(debugLevel_, "boot sequence already uploaded.\n");
        return 1;
    }
    if (!isProvisioned_)
        PELLUM_WARNING(debugLevel_, "attempt to secure boot a non-provisioned sensor!\n");
    if (!hostSequence_.Take({static_cast<const std::uint8_t*>(blob), size}, keySize + std::size(go),
                            true))
        return 1;
    constexpr auto patch = HostSequence::patch;
    if (!isProvisioned_ || hostSequence_.Get(patch).count < 2) return 0;
    hostSequence_.Drop(patch, go[1].address);
    hostSequence_.Drop(patch, go[0].address);
    const Key& key = hostKey_ ? *hostKey_ : defaultHostKey;
    for (unsigned i = 0; i < keySize; ++i)
        hostSequence_.Add(patch, {{host_key + i, key[i]}});
    hostSequence_.Add(patch, go);
    return 0;
}

// --- keys ----------------------------------------------------------------------------------------

int CImageSensorIMX414::PublicKeySet(unsigned char* hostKey, unsigned int size, unsigned long long,
                                     unsigned char* kdfKeys, unsigned int sizeKeys) {
    if (kdfKeys != nullptr && sizeKeys != 0) {
        PELLUM_ERROR(debugLevel_, "%s: %u bytes of key material are refused\n", NameGet(),
                     sizeKeys);
        return 1;
    }
    if (hostKey != nullptr && size == keySize)
        std::copy_n(hostKey, keySize, hostKey_.emplace().begin());
    return 0;
}

void CImageSensorIMX414::PublicKeyExchange(unsigned int flags) {
    if ((flags & without_keys) != 0) return;
    PELLUM_MESSAGE(debugLevel_, "PublicKeyExg %d %d %016llx\n", hostKey_.has_value(),
                   isProvisioned_, static_cast<unsigned long long>(GetSensorState()));
    std::array<std::uint8_t, 2 * keySize> key;
    const std::span halves(key);
    if (Read(sensor_key, halves.first(keySize)) && Read(sensor_key + keySize, halves.last(keySize)))
        sensorKey_ = key;
}

unsigned int CImageSensorIMX414::PublicKeyGet(unsigned char* buffer, unsigned int size,
                                              unsigned char* status, unsigned int sizeStatus) {
    if (status != nullptr) std::fill_n(status, sizeStatus, 0);
    if (buffer == nullptr || size == 0) return 0;
    if (size < keySize || !sensorKey_) {
        std::fill_n(buffer, size, 0);
        PELLUM_ERROR(debugLevel_, "PublicKeyGet: Not Available. %d %d %d\n", size, isProvisioned_,
                     sensorKey_.has_value());
        return 0;
    }
    const unsigned int length = size < 2 * keySize ? keySize : 2 * keySize;
    std::copy_n(sensorKey_->begin(), length, buffer);
    return length;
}

// --- debugging -----------------------------------------------------------------------------------

void CImageSensorIMX414::StatusRegistersDump() {
    constexpr unsigned status = 0x1300, status_size = 61;
    const auto level = std::exchange(debugLevel_, 255);
    GetSensorState();
    debugLevel_ = level;
    std::uint8_t dump[2 * keySize] = {};
    Read(status, std::span(dump).first(status_size));
    CLogger::Print("\nstatus dump:\n");
    RegistersPrint(status, std::span(dump).first(64));
    Read(sensor_key, std::span(dump).first(keySize));
    Read(sensor_key + keySize, std::span(dump).last(keySize));
    RegistersPrint(sensor_key, dump);
}

void CImageSensorIMX414::SegmentsPrint() {
    const auto print = [this](const char* title, imx::PairList list) {
        CLogger::Print("\n%s: %d\n", title, static_cast<int>(list.count));
        for (std::size_t i = 0; i < list.count; ++i) {
            CLogger::Print("  %04x: %x\n", list.pairs[2 * i], list.pairs[2 * i + 1]);
            Send({imx::pause(1)});
        }
    };
    const auto given = [this](HostSequence::Section section) {
        return hostSequence_ ? hostSequence_.Get(section) : imx::PairList();
    };
    print("Clk", imx::RegisterList(std::size(clock_list)).add(clock_list));
    print("Cert",
          hostSequence_ ? given(HostSequence::certificate) : imx::PairList(OwnCertificate()));
    print("Patch", given(HostSequence::patch));
    print("vtPatch", given(HostSequence::last));
    CLogger::Print("\ndone.\n");
}

void CImageSensorIMX414::KeysPrint() {
    std::uint8_t key[2 * keySize];
    PublicKeyGet(key, sizeof(key), nullptr, 0);
    const PellumPrinter print = Outputter();
    const auto line = [&](const char* start, const std::uint8_t* it, const char* between) {
        print("%s", start);
        for (int i = 0; i < 16; ++i)
            print("%s%02x", between, it[i]);
        print("\n");
    };
    line("    UID: ", nvmData_ + imx414::unique_id_at, "");
    print("%s: AkG Keys:\n", kind_.name);
    for (unsigned at = 0; at < sizeof(key); at += 16) {
        print("    0x%04x:", at);
        line("", key + at, " ");
    }
}

std::uint64_t CImageSensorIMX414::SpecialFn(std::uint64_t code, std::uint64_t, std::uint64_t,
                                            std::uint64_t) {
    if (code == 0) SegmentsPrint();
    if (code == 1) CLogger::Print("%s: FrmCnt: %02x\n", kind_.name, GetFrameCount());
    if (code == 2) KeysPrint();
    if (code == 3) StatusRegistersDump();
    return 0;
}

// --- the later silicon ---------------------------------------------------------------------------

namespace {

constexpr std::uint8_t es2_mv2[] = {0x1A, 0x22, 0x2A, 0x32}, es2_mv3[] = {0xEA, 0xF2};

} // namespace

constinit const imx414::Revisions CImageSensorIMX414ES2::revisions = {
    .name = "IMX414ES2",
    .fuseFailure = "IMX414ES2: ERROR read fuse type\n",
    .fref0Failure = "IMX414ES2: ERROR read frev0\n",
    .fref1Failure = "IMX414ES2: ERROR read frev1\n",
    .idFailure = "IMX414ES2: ERROR read uID\n",
    .major = 1,
    .mv2 = es2_mv2,
    .mv3 = es2_mv3};

CImageSensorIMX414ES2::CImageSensorIMX414ES2(const char* name, CObject* parent,
                                             CSMBusController* bus,
                                             const sSensorModuleDeviceData* module,
                                             const imx414::Identity& identity)
    : CImageSensorIMX414(name, parent, bus, module), fuse_(identity.fuse) {
    constexpr std::uint16_t registers = 80;
    sets_ = sSensorRegCfgPtrs::alike(Modes(), 0, configTot_, registers);
    IdentitySet(identity, revisions);
}

int CImageSensorIMX414ES2::Reset() {
    HWReset();
    if (fuse_ != 4 && fuse_ != 8) {
        PELLUM_ERROR(debugLevel_, "unrecognized fuse type %x\n", fuse_);
        return 1;
    }
    PatchSend(fuse_ == 8 ? 2161 : 2090);
    return 0;
}

void CImageSensorIMX414ES2::ModeLoad(unsigned int set) {
    if (BootSequence(0) == 0) return;
    PrintConfigVersion("IMX414 ES2 Sensor", moduleInfo_->CameraBuild, 0x00'01'02, set);
    ListSend(set);
    const std::uint8_t divider = kind_.pumps[chargePumpFreqConfig_].divider;
    Burst({{0x060D, divider}, {0x0611, divider}});
}

int CImageSensorIMX414ES2::TestPatternSet(unsigned int index, bool enable) {
    constexpr unsigned first_of_link = 7;
    CLogger::Print("IMX414 ES2: TestPatternSet idx %d - %d\n", index, enable);
    if (!enable || index < first_of_link || index >= numTestPatterns_) {
        pendingPattern_ = noPattern;
        return CImageSensorIMX414::TestPatternSet(index, enable);
    }
    if (!isStreaming_) {
        pendingPattern_ = index;
        return 0;
    }
    return Send({imx::pause(320), {0x099C, index == first_of_link ? 1 : 2}});
}
