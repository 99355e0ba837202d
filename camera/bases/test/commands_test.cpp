// The bytes of every command, against a table that was written down apart from the commands.

#include "camera/bases/CAEBase.h"
#include "camera/bases/CAFBase.h"
#include "camera/bases/CAFilterBase.h"
#include "camera/bases/CAWBBase.h"
#include "camera/bases/CICBase.h"
#include "camera/bases/test/probe.h"
#include "pellum/test/faults.h"
#include "pellum/test/firmware.h"

#include <gmock/gmock.h>
#include <sstream>

namespace {

using pellum::test::Fault;
using pellum::test::fault_name;
using pellum::test::Faults;
using pellum::test::run;

template <typename Filter>
Probe<Filter>* probe;

/// What a method is called with, by the parameter's number from 1 on. Bytes tell where they are
/// from.
class Parameters {
  public:
    explicit Parameters(bool odd) : odd_(odd) {
        for (std::size_t i = 0; i < std::size(memory); ++i)
            for (std::size_t j = 0; j < std::size(memory[i]); ++j)
                memory[i][j] = pattern(i, j);
    }
    static std::uint8_t pattern(std::size_t number, std::size_t place) {
        return static_cast<std::uint8_t>(number * 16 + place);
    }
    template <typename T>
    T get(std::size_t number) {
        T value = {};
        if constexpr (std::is_pointer_v<T>)
            value = reinterpret_cast<T>(memory[number]);
        else if constexpr (std::is_same_v<T, bool>)
            value = (number % 2 == 1) == odd_;
        else if constexpr (std::is_enum_v<T>)
            value = static_cast<T>(number);
        else
            std::memcpy(&value, memory[number], sizeof(value));
        std::memcpy(values[number], &value, sizeof(value));
        return value;
    }

    std::uint8_t values[10][16] = {};
    alignas(8) std::uint8_t memory[10][512];

  private:
    const bool odd_;
};

template <auto method>
struct Caller;
template <typename Filter, typename Result, typename... Types, Result (Filter::*method)(Types...)>
struct Caller<method> {
    static Sent& filter() { return *probe<Filter>; }
    static std::int64_t call(Parameters& parameters) {
        return call(parameters, std::index_sequence_for<Types...>());
    }
    template <std::size_t... index>
    static std::int64_t call(Parameters& parameters, std::index_sequence<index...>) {
        return static_cast<std::int64_t>(
            (probe<Filter>->*method)(parameters.get<Types>(index + 1)...));
    }
};

struct Row {
    const char* name;
    Sent& (*filter)();
    std::int64_t (*call)(Parameters& parameters);
    std::uint32_t opcode;
    std::size_t size;
    std::size_t now; ///< the parameter that says so; 0: it always runs at once
    // Places of the payload and what comes there: "20=2/4" four bytes of the second parameter,
    // "20=*2+16/4" of what it points to, "20=&2+16" an address, "20=0/4" zeros.
    const char* arguments;
    const char* answers; ///< "2=20/4": what comes back to where the second parameter points
    const char* result;  ///< "24": a place that tells of failures, too
};

#define CALL(method) #method, Caller < &method> ::filter, Caller < &method> ::call
const Row rows[] = {
#include "camera/bases/test/commands.inc"
};

std::vector<std::string> words(const char* text) {
    std::istringstream stream(text);
    return {std::istream_iterator<std::string>(stream), {}};
}

/// Checks one argument that was sent.
void check_argument(const std::string& word, const Sent& sent, const Parameters& parameters,
                    const char* name) {
    unsigned place = 0, number = 0, offset = 0, size = 0;
    if (std::sscanf(word.c_str(), "%u=&%u+%u", &place, &number, &offset) >= 2) {
        EXPECT_EQ(sent.at<const std::uint8_t*>(place), parameters.memory[number] + offset)
            << name << ", " << word;
        return;
    }
    const bool value = std::sscanf(word.c_str(), "%u=%u/%u", &place, &number, &size) == 3;
    const bool target =
        std::sscanf(word.c_str(), "%u=*%u/%u", &place, &number, &size) == 3 ||
        std::sscanf(word.c_str(), "%u=*%u+%u/%u", &place, &number, &offset, &size) == 4;
    ASSERT_TRUE(value || target) << word;
    for (unsigned i = 0; i < size; ++i)
        EXPECT_EQ(sent.at<std::uint8_t>(place + i),
                  value ? parameters.values[number][i] : Parameters::pattern(number, offset + i))
            << name << ", " << word << ", byte " << i;
}

/// What every pointer's target should hold after the call.
std::vector<std::uint8_t> expected_memory(const Row& row, std::size_t number) {
    std::vector<std::uint8_t> memory(sizeof(Parameters::memory[0]));
    for (std::size_t i = 0; i < memory.size(); ++i)
        memory[i] = Parameters::pattern(number, i);
    for (const std::string& word : words(row.answers)) {
        unsigned to = 0, place = 0, size = 0;
        EXPECT_EQ(std::sscanf(word.c_str(), "%u=%u/%u", &to, &place, &size), 3) << word;
        for (unsigned i = 0; to == number && i < size; ++i)
            memory[i] = Sent::answer(place + i);
    }
    return memory;
}

void check(const Row& row, bool odd) {
    Parameters parameters(odd);
    Sent& sent = row.filter();
    sent.result = -1;
    EXPECT_EQ(row.call(parameters), -1) << row.name;
    for (std::size_t i = 0; i < std::size(parameters.memory); ++i)
        EXPECT_EQ(parameters.memory[i][0], Parameters::pattern(i, 0))
            << row.name << " has failed and changes parameter " << i;

    sent.result = 0;
    const std::int64_t result = row.call(parameters);
    const pellumMsg& message = sent.command.message;
    EXPECT_EQ(message.header & ~0xffff00u, 0x4000000u | row.size) << row.name;
    EXPECT_EQ(sent.at<std::uint32_t>(0), row.opcode) << row.name;
    EXPECT_EQ(std::memcmp(&message.command.arguments, parameters.values[1], 8), 0) << row.name;
    EXPECT_EQ(sent.at<std::uint8_t>(12), row.now == 0 ? 1 : parameters.values[row.now][0])
        << row.name;
    EXPECT_EQ(sent.timeout, PELLUM_FOR_EVER) << row.name;
    for (const std::string& word : words(row.arguments))
        check_argument(word, sent, parameters, row.name);

    for (std::size_t i = 0; i < std::size(parameters.memory); ++i)
        EXPECT_TRUE(std::ranges::equal(parameters.memory[i], expected_memory(row, i)))
            << row.name << ", parameter " << i;
    std::int32_t status = 0;
    if (const auto place = static_cast<std::size_t>(std::atoi(row.result)))
        for (std::size_t i = 0; i < sizeof(status); ++i)
            reinterpret_cast<std::uint8_t*>(&status)[i] = Sent::answer(place + i);
    EXPECT_EQ(result, status) << row.name;
}

/// All filters, as probes.
void with_filters(const std::function<void()>& body) {
    Probe<CAEBase> ae("AE", nullptr, 64, 4);
    Probe<CAFBase> af("AF", nullptr, 64, 4);
    Probe<CAWBBase> awb("AWB", nullptr, 64, 4);
    Probe<CICBase> ic("IC", nullptr, 64, 2, 2, 1);
    Probe<CAMFBase> mf("MF", nullptr, 64, 4, 4, 1, 1, 1, 1, 1);
    probe<CAMFBase> = &mf;
    probe<CAEBase> = &ae;
    probe<CAFBase> = &af;
    probe<CAWBBase> = &awb;
    probe<CICBase> = &ic;
    body();
}

TEST(Commands, AreWhatTheTableSays) {
    run([] {
        with_filters([] {
            for (const Row& row : rows)
                for (const bool odd : {false, true})
                    check(row, odd);
        });
    });
}

// Filters may start their commands in other ways.
struct OnlyChannel {
    std::uint64_t channel;
};
using ToLens = camera::Command<OnlyChannel, std::uint16_t, std::uint32_t>;
static_assert(ToLens::layout.place[0] == 8 && ToLens::layout.place[1] == 12 && ToLens::size == 16);

/// A part of the payload, by its width.
struct Part {
    std::size_t place;
    std::size_t width;
    std::uint64_t value;
};

void expect_sent(const Sent& sent, std::uint32_t opcode, std::size_t size,
                 std::initializer_list<Part> parts) {
    EXPECT_EQ(sent.at<std::uint32_t>(0), opcode);
    EXPECT_EQ(sent.command.message.size(), size) << opcode;
    for (const Part& part : parts)
        EXPECT_EQ(sent.at<std::uint64_t>(part.place) << (64 - 8 * part.width),
                  part.value << (64 - 8 * part.width))
            << opcode << ", at " << part.place;
}

TEST(Commands, WithoutAChannelStartWithTheFlag) {
    run([] {
        Probe<CAFilterBase> filter("FILTER", nullptr, 64, 1, 1, 1);
        EXPECT_EQ(filter.Reset(true), 0);
        expect_sent(filter, 0, 5, {{4, 1, 1}});
        EXPECT_EQ(filter.UpdateSuspend(false), 0);
        expect_sent(filter, 1, 5, {{4, 1, 0}});
        EXPECT_EQ(filter.UpdateResume(true), 0);
        expect_sent(filter, 2, 5, {{4, 1, 1}});
        EXPECT_EQ(filter.PropertyWrite(0x11223344, 0x55667788, 7), 0);
        expect_sent(filter, 3, 16, {{4, 1, 1}, {8, 4, 0x11223344}, {12, 4, 0x55667788}});
        EXPECT_EQ(filter.timeout, 7);
        std::uint32_t value = 0;
        EXPECT_EQ(filter.PropertyRead(0x11223344, &value), 0);
        expect_sent(filter, 4, 16, {{4, 1, 1}, {8, 4, 0x11223344}});
        EXPECT_EQ(value & 0xff, Sent::answer(12));
        EXPECT_EQ(filter.ProcessFreqSet(0x1234, false), 0);
        expect_sent(filter, 5, 8, {{4, 1, 0}, {6, 2, 0x1234}});

        with_filters([] {
            CICBase& ic = *probe<CICBase>;
            const Sent& sent = *probe<CICBase>;
            ic.StatusLEDBrightnessManSet(0x0140);
            expect_sent(sent, 156, 8, {{4, 1, 1}, {6, 2, 0x0140}});
            std::uint16_t brightness;
            ic.StatusLEDBrightnessManGet(&brightness);
            expect_sent(sent, 157, 20, {{4, 1, 1}, {12, 8, std::uintptr_t(&brightness)}});
            ic.StatusLEDDebugSet(1, 0x1122, 0x3344);
            expect_sent(sent, 158, 10, {{4, 1, 1}, {5, 1, 1}, {6, 2, 0x1122}, {8, 2, 0x3344}});
            auto* const info = reinterpret_cast<sCICNVStorageInfo*>(&brightness);
            ic.NVStorageInfoGet(info);
            expect_sent(sent, 159, 20, {{4, 1, 1}, {12, 8, std::uintptr_t(info)}});
        });
    });
}

TEST(Commands, OutOfTheOrdinary) {
    run([] {
        with_filters([] {
            CAEBase& ae = *probe<CAEBase>;
            const Sent& ae_sent = *probe<CAEBase>;
            const std::uint8_t groups[] = {3, 5};
            ae.MultiCamSessionSet(1, 2, groups);
            expect_sent(ae_sent, 75, 28, {{4, 8, 1}, {12, 1, 1}, {20, 6, 0xffffffff0503}});
            ae.MultiCamSessionSet(1, 2, nullptr);
            expect_sent(ae_sent, 75, 28, {{20, 6, 0xffffffffffff}});
            probe<CAWBBase>->MultiCamSessionSet(1, 1, groups);
            expect_sent(*probe<CAWBBase>, 29, 28, {{4, 8, 1}, {12, 1, 1}, {20, 6, 0xffffffffff03}});
            ae.StageDetectEnableSet(1, 0x80);
            expect_sent(ae_sent, 69, 28, {{20, 1, 1}});
            const sCAEExpGainEntry table[EXP_GAIN_LUT_MAX_COUNT] = {};
            ae.ExpGainTableSet(1, eCAETableType(14), 16, table, 9, false);
            expect_sent(
                ae_sent, 60, 36,
                {{12, 1, 1}, {20, 4, 14}, {24, 2, 16}, {26, 1, 9}, {28, 8, std::uintptr_t(table)}});
            probe<CAFBase>->PropertyWrite(1, 2, 3, 4);
            expect_sent(*probe<CAFBase>, 3, 28, {{4, 8, 1}, {12, 1, 1}, {20, 4, 2}, {24, 4, 3}});
            EXPECT_EQ(probe<CAFBase>->timeout, 4);
            probe<CAMFBase>->PropertyWrite(1, 2, 3, 4);
            expect_sent(*probe<CAMFBase>, 3, 28, {{4, 8, 1}, {12, 1, 1}, {20, 4, 2}, {24, 4, 3}});
            EXPECT_EQ(probe<CAMFBase>->timeout, 4);

            CICBase& ic = *probe<CICBase>;
            const Sent& sent = *probe<CICBase>;
            ic.SensorEnableSideband(2, 3, 4);
            expect_sent(sent, 137, 28, {{12, 1, 1}, {20, 1, 3}});
            ic.SensorEnableSideband(2, 3, 0);
            expect_sent(sent, 137, 28, {{12, 1, 0}, {20, 1, 3}});
            constexpr struct {
                std::uint32_t format;
                bool compressed;
                std::uint32_t sent;
            } compressions[] = {{1, false, 0}, {1, true, 1}, {2, true, 2}};
            for (const auto& [format, compressed, word] : compressions) {
                ic.SensorInterfaceConfig(2, eFEPixelFormat(format), eFEPixelPackType(1), true,
                                         compressed);
                expect_sent(sent, 42, 36, {{20, 4, format}, {24, 4, 1}, {28, 4, word}, {32, 1, 1}});
            }
            EXPECT_EQ(ic.MetaDataSizeGet(2), 0u);
            expect_sent(sent, 87, 28, {{4, 8, 2}, {12, 1, 1}});
            char params;
            ic.MultiCamZoomUpdate(4, reinterpret_cast<sMultiCamZoomCmdParam*>(&params));
            expect_sent(sent, 96, 36,
                        {{4, 8, 0}, {12, 1, 1}, {20, 1, 4}, {28, 8, std::uintptr_t(&params)}});
            std::uint8_t properties[12] = {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12};
            sAWBReflowParam reflow[12] = {{1, 2}, {3, 4}, {5, 6}};
            ic.UBCaptureFramePropertySet(2, properties, reflow, 2);
            expect_sent(sent, 202, 60, {{20, 8, 0x0201}, {32, 8, 0x04030201}, {56, 1, 2}});
            ic.UBCaptureFramePropertySet(2, properties, nullptr, 12);
            expect_sent(sent, 202, 60, {{24, 8, 0x0c0b0a0908070605}, {32, 8, 0}, {56, 1, 12}});
            std::uint32_t size[] = {5, 0xdeadbeef}; // only the first is the size
            ic.DeviceNVMGet(2, CIC_DEVICE_SENSOR, properties, 4, size);
            expect_sent(sent, 28, 52, {{36, 8, 4}, {44, 8, 5}});
            EXPECT_EQ(size[1], 0xdeadbeef);

            ic.PostStreamingStart(2);
            expect_sent(sent, 195, 20, {{4, 8, 2}, {12, 1, 1}});
            EXPECT_EQ(sent.timeout, 0);
            ic.CaptureStop(2, 9);
            expect_sent(sent, 9, 20, {{4, 8, 2}, {12, 1, 1}});
            EXPECT_EQ(sent.timeout, 9);
            pellum::test::log().clear();
            probe<CICBase>->result = -1;
            EXPECT_EQ(ic.CaptureStop(2, 9), -1);
            EXPECT_THAT(pellum::test::log(), testing::HasSubstr("]: Stop timed out!\n"));
        });
    });
}

template <typename Filter>
void with(void (*ask)(Filter&)) {
    with_filters([=] { ask(*probe<Filter>); });
}

const Fault commands_faults[] = {
    {"NoPlaceForAnAnswer", "bias != 0",
     [] { with<CAEBase>([](CAEBase& ae) { ae.ExposureBiasGet(0, nullptr); }); }},
    {"TooLongATable", "count <= EXP_GAIN_LUT_MAX_COUNT",
     [] { with<CAEBase>([](CAEBase& ae) { ae.ExpGainTableSet(0, {}, 17, nullptr, 0, true); }); }},
    {"NoSuchTable", "tableType < CAE_TABLE_TOT",
     [] {
         with<CAEBase>(
             [](CAEBase& ae) { ae.ExpGainTableSet(0, CAE_TABLE_TOT, 1, nullptr, 0, true); });
     }},
    {"TooManyCameras", "maxNumCh <= CAWB_MAX_CAM_TOT",
     [] { with<CAWBBase>([](CAWBBase& awb) { awb.MultiCamSessionSet(0, 7, nullptr); }); }},
    {"NoSuchDevice", "device < CIC_DEVICE_TOT && size",
     [] {
         with<CICBase>(
             [](CICBase& ic) { ic.DeviceNVMGet(2, CIC_DEVICE_TOT, nullptr, 0, nullptr); });
     }},
    {"TooManyFrames", "count <= AE_BRACKETING_CAPTURE_MAX",
     [] {
         with<CICBase>([](CICBase& ic) { ic.UBCaptureFramePropertySet(2, nullptr, nullptr, 13); });
     }},
    {"SomebodyElsesChannel", "ChannelInMF(ch)",
     [] {
         CAWBBase awb("AWB", nullptr, 64, 2);
         awb.CurrentCCTGet(2, nullptr);
     }},
    {"SomebodyElsesSlave", "ChannelInMF(slave_ch)",
     [] {
         CAEBase ae("AE", nullptr, 64, 2);
         ae.UpdateSuspendAutoResume(0, 1, 2, true);
     }},
};
INSTANTIATE_TEST_SUITE_P(Commands, Faults, testing::ValuesIn(commands_faults), fault_name);

} // namespace
