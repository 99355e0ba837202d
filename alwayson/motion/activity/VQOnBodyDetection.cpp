/*
 * Decides on each pass whether the device is on the body and publishes the answer. Window data
 * arrives through consume(), which only stores the two band powers and the variability; the pass
 * notice then makes decide() turn the latest values into a score, a vote and a record. configure()
 * must have accepted a model first: until then consume() returns early and a default record is
 * published.
 */
#include "alwayson/motion/activity/VQOnBodyDetection.h"

void VQOnBodyDetection::start(RunLoop* loop, VQModuleHost&) {
    fActivity.windows().addConsumer(*this);
    fParameters.subscribe<&VQOnBodyDetection::configure>(this, loop);
    fPass.subscribe<&VQOnBodyDetection::passed>(this, loop);
    fParameters.activate();
    fPass.activate();
}

void VQOnBodyDetection::configure() {
    fModel = fParameters.read();
    fEnabled = fModel.typeCode != 0;
    if (!fEnabled) return;
    fVotes.clear();
    // A length the ring can't hold leaves the former one in use. Before the first usable one it is
    // 0, which keeps detection off.
    if (fModel.voteLength >= 1 && fModel.voteLength <= fVotes.capacity)
        fVoteLength = fModel.voteLength;
    const auto is_band = [](vq::OnBodyDetectionParams::Band band) {
        return band.first <= band.last && band.last < std::tuple_size_v<VQSpectrum>;
    };
    fEnabled = fVoteLength != 0 && is_band(fModel.bandA) && is_band(fModel.bandB);
}

void VQOnBodyDetection::consume(const VQWindowSet& source, const VQSpectra& spectra) {
    constexpr std::uint8_t type_without_y = 19;
    if (!fEnabled || source.kind != 100) return;
    const auto power_of = [&](vq::OnBodyDetectionParams::Band band) {
        const float y = VQ_sum_of_bins(spectra.axes[1], band.first, band.last);
        return (VQ_sum_of_bins(spectra.sum, band.first, band.last) -
                (fModel.typeCode == type_without_y ? y : 0)) /
               8;
    };
    fPowerA = power_of(fModel.bandA);
    fPowerB = power_of(fModel.bandB);

    VQStatistics<float> elevations;
    for (const VQVector a : source)
        elevations.add(std::atan2(a.x, std::sqrt(a.y * a.y + a.z * a.z)));
    // The floor avoids a division by zero when the mean elevation is zero.
    fVariability = std::sqrt(elevations.variance()) / std::max(std::fabs(elevations.mean()), 1e-6f);
}

float VQOnBodyDetection::score() const {
    const std::uint8_t type = fModel.typeCode;
    // True for types 8 to 14, 16, 17 and 21 to 25.
    const bool trusts_b = type >= 8 && type <= 25 && type != 15 && (type < 18 || type > 20);
    if (fPowerA > fModel.upperLimitA) return 1;
    if (fPowerA < fModel.lowerLimitA) return 0;
    if (fPowerB > fModel.limitB && trusts_b) return 1;
    const float a = 100 * fPowerA, b = 100 * fPowerB, terms[] = {1, a, b, a * b, a * a, b * b};
    float exponent = 0;
    for (std::size_t i = 0; i < std::size(terms); ++i)
        exponent += fModel.coefficients[i] * terms[i];
    return 1 / (1 + std::exp(-exponent)); // which, unlike g / (g + 1), has both its limits
}

VQOnBodyRecord VQOnBodyDetection::decide() {
    const float on = score();
    const bool vote = on > fModel.voteThreshold, is_sure = on > fModel.decisionThreshold;
    if (fModel.useVariability) fVariabilities.push(fVariability);
    if (fVotes.size() == fVoteLength) fVotes.pop();
    fVotes.push(vote);
    // From a fresh start with a vote length of 5, the first five passes are undecided and the
    // sixth is the first to be judged.
    if (fWarmUp < fVotes.size()) {
        ++fWarmUp;
        return {VQOnBodyRecord::undecided, is_sure};
    }

    std::size_t ayes = 0;
    for (const bool each : fVotes)
        ayes += each;
    // With hysteresis a single aye keeps the device on the body. Without it, five votes need three
    // ayes and four need two.
    if (ayes < (fModel.useHysteresis ? 1 : (fVoteLength + 1) / 2))
        return {VQOnBodyRecord::off_body, 1 - on > fModel.decisionThreshold};
    if (fModel.useVariability && fVariabilities.mean() > fModel.variabilityLimit)
        return {VQOnBodyRecord::off_body, true};
    // Under hysteresis old ayes may carry the result, so it counts as sure only if the present
    // vote agrees.
    return {VQOnBodyRecord::on_body, is_sure && (vote || !fModel.useHysteresis)};
}
