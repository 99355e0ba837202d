#include "camera/drivers/NVMParser/legacy/CNVMParserY37V1.h"

#include "camera/drivers/NVMParser/blocks/optics.h"
#include "camera/drivers/NVMParser/blocks/optics_dump.h"
#include "camera/drivers/NVMParser/layout/printing.h"
#include "pellum/objects/CLogger.h"

#include <limits>

namespace nvm::y37 {

namespace {

constexpr std::size_t tele_extrinsic_place = 1056, distortion_place = 1440;

constexpr Row extrinsic[] = {{0, as(7, 24), EXTRINSIC(y37.transX)}};

constexpr Row body[] = {
    {0, as(7, 24), DISTORTION(c3.error_reprojection_mean).run(2)},
    {12, as(1, 14, 2.8f), DISTORTION(c3.radius)},
    {14, as(1, 14), DISTORTION(c3.oc_x).run(4)},
    {494, s16be.times(0x1p-22f), DISTORTION(c3.aps_model_linear_m)},
    {496, s16be.times(0x1p-12f), DISTORTION(c3.aps_model_linear_b)},
};

/// The terms of a polynomial, from order 2 on; only the approximations have the last.
constexpr Encoding terms[] = {as(8, 23), as(7, 24), as(6, 25), as(5, 26),
                              as(2, 29), as(1, 46), as(1, 46), as(7, 24)};
constexpr struct {
    std::uint16_t offset;
    Field field;
} polynomials[] = {
    {22, DISTORTION(c3.base_inverse)},
    {54, DISTORTION(c3.dynamic_inverse)},
    {86, DISTORTION(c3.base)},
    {118, DISTORTION(c3.dynamic)},
    {350, DISTORTION(c3.base_approx_inverse_coef)},
    {386, DISTORTION(c3.dynamic_approx_inverse_coef)},
    {422, DISTORTION(c3.base_approx_coef)},
    {458, DISTORTION(c3.dynamic_approx_coef)},
};

constexpr const char* item_names[] = {"CameraProject", "ProjectVersion", "IntegratorPlantCode",
                                      "CameraBuild",   "ConfigNumber",   "IRCF",
                                      "Substrate",     "Sensor",         "Actuator",
                                      "Lens",          "Driver",         "GaldrinSensor",
                                      "APS",           "Flex",           "Stiffener",
                                      "PPPYWW",        "DSSSS",          "EEEERX"};

void read_distortion(Bytes block, bool wide, sDistortionCalData& record) {
    // Focal lengths are stored as their difference from the lens's nominal one.
    const Encoding focal = as(1, 30, wide ? 4.0f : 6.6f);
    const Row focal_length[] = {{8, focal, DISTORTION(c3.efl)}};
    const ChartRow chart[] = {
        {{150, as(1, 14), CHART(mag_oc_x).run(2)}, 4},
        {{170, focal, CHART(focus_pfl)}, 20},
        {{320, as(15, 16), CHART(focus_pfl_zestimate[2])}, 4},
        {{340, qs(8, 8), CHART(focus_sensor_temp[2])}, 2},
    };
    ParseDistCalData({DISTORTION_Y37, {body, focal_length}, chart, 5}, block, record);

    for (const auto& polynomial : polynomials) {
        Row row = {polynomial.offset, {}, {}};
        for (unsigned term = 0; term < polynomial.field.count; ++term) {
            row.encoding = terms[term];
            row.field = polynomial.field.slice(term, 1);
            decode({&row, 1}, block, record);
            row.offset += row.encoding.bytes;
        }
    }

    constexpr double unknown = std::numeric_limits<double>::quiet_NaN();
    for (sDistortionChartC3& each : record.c3.charts) {
        for (unsigned position = 0; position < 5; ++position)
            each.focus_dac[position] = unknown;
        if (wide) each.galdrin_h1 = each.galdrin_h2 = each.galdrin_b1 = each.galdrin_b2 = unknown;
    }
}

} // namespace

} // namespace nvm::y37

CNVMParserY37V1::CNVMParserY37V1(const char* name, CObject* parent, std::span<std::uint8_t> image)
    : CNVMParserV1(name, parent, image) {
    ParseExtBaseCalData();
    ParseDistCalData();
}

CNVMParserY37V1::Status CNVMParserY37V1::Called(const char* operation) const {
    PELLUM_MESSAGE(debugLevel_, "%s %s\n", operation, NameGet());
    return 0;
}

void CNVMParserY37V1::ParseExtBaseCalData() {
    using namespace nvm::y37;
    Called(__func__);
    ExtBaseCalData.version = EXTRINSIC_Y37;
    if (IsWide()) return;
    if (const auto block = Locate(Image(), tele_extrinsic_place, length(extrinsic), "pExtCalTele"))
        decode(extrinsic, block, ExtBaseCalData);
}

void CNVMParserY37V1::ParseDistCalData() {
    using namespace nvm::y37;
    Called(__func__);
    if (const auto block = Locate(Image(), distortion_place, length(body), "pDistCalY37"))
        read_distortion(block, IsWide(), DistCalData);
}

std::uint32_t CNVMParserY37V1::GetRevision() const {
    PELLUM_MESSAGE(debugLevel_, "%s %s %02x\n", "GetRevision", NameGet(), Image()[0]);
    return Image()[0];
}

std::uint32_t CNVMParserY37V1::GetBuildInfo(Item item) const {
    const nvm::BuildPlace& place = nvm::y37_build_info[item];
    if (item != Item::Sensor)
        PELLUM_MESSAGE(debugLevel_, "GetBuildInfo%s %s%s%0*x\n",
                       nvm::y37::item_names[static_cast<std::size_t>(item)], NameGet(),
                       item == Item::Actuator ? "" : " ", place.bytes == 1 ? 2 : 8,
                       static_cast<unsigned>(Image().big(place.offset, place.bytes)));
    return nvm::y37_build_info.read(Image(), item);
}

int CNVMParserY37V1::Info() const {
    const PellumPrinter print = Outputter();
    print("CNVMParserY37V1\n");
    print("Camera Project                          0x%02X\n", Image()[1]);
    print("Camera Version                          0x%02X\n", Image()[2]);
    print("Camera Build                            0x%02X\n", Image()[4]);
    return print("Camera Config                           0x%02X\n", Image()[5]);
}

std::uint64_t CNVMParserY37V1::SpecialFn(std::uint64_t a, std::uint64_t b, std::uint64_t c,
                                         std::uint64_t) {
    const nvm::DumpStyle style{Outputter(), IsWide(), c == nvm::raw_dump_code};
    if (a == 0 && b == 0) nvm::ShowY37ExtBaseData(style, ExtBaseCalData);
    if (a == 0 && b == 1) nvm::ShowY37DistortionData(style, DistCalData);
    return 0;
}
