// motion-trainer > alwayson/motion/activity/classifier_model.cpp
//
// Trains the activity classifier on the scenes: Fisher's discriminants are the projection, and each
// class gets the Gaussian of its projected examples.

#include "alwayson/motion/core/eigen.h"
#include "alwayson/motion/trainer/scenes.h"

#include <cstdio>
#include <memory>

namespace {

using Model = VQClassifierModel;
using Types = VQMotionClassifierUmbel2;
constexpr std::size_t features = std::tuple_size_v<VQFeatures>, dimensions = Model::dimensions;
constexpr std::uint64_t people = 400;

template <std::size_t N>
using Point = std::array<double, N>;
template <std::size_t N>
using Square = VQSquareMatrix<double, N>;

// There may be fewer rows than N, so this serves both the square whitening matrix and the narrower
// projection.
template <std::size_t rows, std::size_t N>
Point<rows> times(const std::array<Point<N>, rows>& matrix, const Point<N>& point) {
    Point<rows> result{};
    for (std::size_t i = 0; i < rows; ++i)
        for (std::size_t j = 0; j < N; ++j)
            result[i] += matrix[i][j] * point[j];
    return result;
}

// A negative weight takes a product away again, which is how Cloud removes its mean.
template <std::size_t N>
void add_outer(Square<N>& sum, const Point<N>& v, double weight) {
    for (std::size_t i = 0; i < N; ++i)
        for (std::size_t j = 0; j < N; ++j)
            sum[i][j] += weight * v[i] * v[j];
}

/// Applies a function to a symmetric matrix by way of its eigenvalues.
template <std::size_t N, typename Function>
Square<N> spectral(const Square<N>& matrix, Function function) {
    // Rebuilds the matrix as a sum of the eigenvectors' outer products, each weighted by the
    // function of its eigenvalue; this needs orthonormal vectors. Under 1 / sqrt an eigenvalue of
    // 4 gets the weight 0.5, and one of 0 would get infinity.
    Square<N> result{};
    for (const auto& [value, vector] : VQ_eigenpairs(matrix, 50))
        add_outer(result, vector, function(value));
    return result;
}

template <std::size_t N>
struct Cloud {
    explicit Cloud(const std::vector<Point<N>>& points) {
        const double weight = 1.0 / static_cast<double>(points.size());
        for (const Point<N>& point : points)
            for (std::size_t i = 0; i < N; ++i)
                mean[i] += weight * point[i];
        for (const Point<N>& point : points)
            add_outer(covariance, point, weight);
        // The mean square less the squared mean: for the points 1 and 3 that is 5 - 4 = 1. The
        // mean has to be complete by now.
        add_outer(covariance, mean, -1);
    }
    /// The geometric mean of the variances along its axes.
    double variance() const {
        // Averaged logarithms give the N-th root of the product, so variances of 1 and 4 give 2.
        // Scaling the points by s scales the result by s squared, which train() relies on.
        double logarithm = 0;
        for (const auto& pair : VQ_eigenpairs(covariance, 50))
            logarithm += std::log(pair.value) / N;
        return std::exp(logarithm);
    }

    // Both have to start at zero, because the constructor only adds to them.
    Point<N> mean{};
    Square<N> covariance{};
};

using Examples = std::vector<Point<features>>;
using Projection = std::array<Point<features>, dimensions>;

Examples examples_of(std::uint32_t code, std::uint64_t first_seed, std::uint64_t count) {
    Examples examples;
    for (std::uint64_t seed = first_seed; seed < first_seed + count; ++seed) {
        // The motion is asked to last 40 seconds from second 1, longer than the 32 that are read
        // below, so the windows don't run into its end.
        const chip::Surroundings world = VQ_scene(code, 40, seed);
        VQIdealAccelerometer sensor(world);
        const auto windows = std::make_unique<VQAccelWindows>();
        VQSpectralFeatures described;
        windows->addConsumer(described);
        // The call of add has to stay first in the condition: every chunk must reach the windows,
        // also before second 14, when results aren't kept yet. One seed can give several examples.
        while (sensor.now() < 32)
            if (windows->add(sensor.next()) && sensor.now() > 14)
                std::ranges::copy(described.features(), examples.emplace_back().begin());
    }
    return examples;
}

// Looks for the directions in which the class means lie far apart compared with the spread inside
// the classes. Each class counts the same, however many examples it has.
Projection discriminants(const std::vector<Examples>& classes) {
    Square<features> within{};
    std::vector<Point<features>> means;
    for (const Examples& examples : classes) {
        const Cloud cloud(examples);
        means.push_back(cloud.mean);
        // A feature that is an exact sum of others would make an eigenvalue zero and the whitening
        // infinite. One percent more on the diagonal prevents that as long as the features vary.
        for (std::size_t i = 0; i < features; ++i)
            for (std::size_t j = 0; j < features; ++j)
                within[i][j] +=
                    cloud.covariance[i][j] * (i == j ? 1.01 : 1); // some are sums of others
    }
    // In whitened space the summed spread is the same in all directions, so the means can be
    // compared by plain distance.
    const auto whitening = spectral(within, [](double value) { return 1 / std::sqrt(value); });
    for (Point<features>& mean : means)
        mean = times(whitening, mean);
    // Only the first axes are used below, so this counts on the eigenpairs coming with the largest
    // value first.
    const auto axes = VQ_eigenpairs(Cloud(means).covariance, 50);
    Projection projection;
    // The whitening is symmetric, so applying it to the axis lets the row work directly on raw
    // features.
    for (std::size_t i = 0; i < dimensions; ++i)
        projection[i] = times(whitening, axes[i].vector);
    return projection;
}

Cloud<dimensions> projected(const Projection& projection, const Examples& examples) {
    std::vector<Point<dimensions>> points;
    for (const Point<features>& example : examples)
        points.push_back(times(projection, example));
    return Cloud(points);
}

/// The variance of a Gaussian that has the class's constant.
double stated_variance(std::size_t index) {
    // Solves constant = (2 pi variance)^(-dimensions / 2) for the variance. With two dimensions, a
    // constant of 0.5 would give 2 / (2 pi), about 0.318.
    return std::pow(Types::classes[index].constant, -2.0 / dimensions) / (2 * std::numbers::pi);
}

Model train(const std::vector<Examples>& classes) {
    // The classes' constants are given, and with them the thresholds for driving. So the projection
    // is scaled until a vehicle's examples fill somewhat less than the volume that its constant
    // means.
    Projection projection = discriminants(classes);
    // This index is used for the examples as well as the constants, so the classes must come in
    // the order of Types::classes.
    constexpr std::size_t vehicle = Types::indexOfClass(Types::kTypeDrivingStowed);
    constexpr double margin = 6; // of the variances, for people who weren't in the training
    // The root is taken because variances grow with the square of the scale. A stated variance of
    // 12 and a projected one of 0.5 give sqrt(12 / 6 / 0.5) = 2; the examples then have 2, and the
    // margin widens that to 12 again.
    const double scale = std::sqrt(stated_variance(vehicle) / margin /
                                   projected(projection, classes[vehicle]).variance());
    Model model;
    // The assignment also scales the double copy, which the Gaussians below are measured with, so
    // this loop has to run before them.
    for (std::size_t i = 0; i < dimensions; ++i)
        for (std::size_t j = 0; j < features; ++j)
            model.projection[i][j] = static_cast<float>(projection[i][j] *= scale);

    for (std::size_t k = 0; k < classes.size(); ++k) {
        const Cloud cloud = projected(projection, classes[k]);
        // The inverse covariance, with each variance widened by the margin first.
        const auto precision =
            spectral(cloud.covariance, [&](double value) { return 1 / (margin * value); });
        std::ranges::copy(cloud.mean, model.gaussians[k].mean.begin());
        for (std::size_t i = 0; i < dimensions; ++i)
            std::ranges::copy(precision[i], model.gaussians[k].precision[i].begin());
    }
    return model;
}

/// On people that it hasn't seen, pass by pass.
void print_confusion(const Model& model) {
    for (const Types::Class& truth : Types::classes) {
        std::array<unsigned, Model::classes> counts{};
        for (const Point<features>& example : examples_of(truth.code, 1, 50)) {
            VQFeatures narrowed;
            std::ranges::copy(example, narrowed.begin());
            const Types::PerClass likelihoods = Types::likelihoods(model, narrowed);
            // Columns are in the order of the classes, like the rows; on a tie the earlier class
            // gets the count.
            ++counts[std::ranges::max_element(likelihoods) - likelihoods.begin()];
        }
        // The table goes to stderr because stdout carries the generated source.
        std::fprintf(stderr, "%#8x:", truth.code);
        for (const unsigned count : counts)
            std::fprintf(stderr, " %4u", count);
        std::fprintf(stderr, "\n");
    }
}

// The # keeps the decimal point: 1 becomes 1.00000f, while 1f would not compile.
void print(float value) { std::printf("%#.6gf", value); }
// Declared early because the overload for a Gaussian calls it, and that overload in turn has to be
// visible to the definition below.
template <typename Element, std::size_t N>
void print(const std::array<Element, N>& values);
void print(const Model::Gaussian& gaussian) {
    std::printf("{"), print(gaussian.mean), std::printf(", "), print(gaussian.precision),
        std::printf("}");
}
template <typename Element, std::size_t N>
void print(const std::array<Element, N>& values) {
    // The outer brace is for std::array, the inner one for the array it wraps.
    std::printf("{{");
    // The last element is told by its address, so equal values don't close the list early.
    for (const Element& value : values)
        print(value), std::printf(&value != &values.back() ? ", " : "}}");
}

} // namespace

int main() {
    std::vector<Examples> classes;
    // The position in this vector becomes the class's index in the model.
    for (const Types::Class& each : Types::classes)
        classes.push_back(examples_of(each.code, VQ_first_training_seed, people));
    const Model model = train(classes);
    print_confusion(model);
    std::printf(
        "// Made by motion-trainer. A placeholder: it has only ever seen synthetic motions.\n\n"
        "#include \"alwayson/motion/activity/VQMotionClassifierUmbel2.h\"\n\n"
        "const VQClassifierModel VQ_classifier_model{");
    // The values are written without names, so their order has to match the order of the model's
    // members.
    print(model.projection), std::printf(", "), print(model.gaussians), std::printf("};\n");
}
