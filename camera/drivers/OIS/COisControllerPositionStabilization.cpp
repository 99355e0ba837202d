/*
 * Looks up the matrices of the controllers that need no fitting, by version and axis. The table is
 * constant, so the references handed out stay valid for the whole run.
 */
#include "camera/drivers/OIS/COisControllerPositionStabilization.h"

#include "camera/drivers/OIS/controller_tables.h"

namespace {

using Row = COisControllerPositionStabilization::Row;

// The first five versions share one set of matrices between the axes; the last four have one for
// each.
constexpr Row fixed_controllers[COisControllerPositionStabilization::versions][2] = {
    {{"LQGv14", &ois::LQGv14}, {"LQGv14", &ois::LQGv14}},
    {{"LQGv15", &ois::LQGv15}, {"LQGv15", &ois::LQGv15}},
    {{"LQGv16", &ois::LQGv16}, {"LQGv16", &ois::LQGv16}},
    {{"LQGv17", &ois::LQGv17}, {"LQGv17", &ois::LQGv17}},
    {{"LQGv18", &ois::LQGv18}, {"LQGv18", &ois::LQGv18}},
    {{"LQIvM3p05X", &ois::LQIvM3p05X}, {"LQIvM3p05Y", &ois::LQIvM3p05Y}},
    {{"LQIvA3p11X", &ois::LQIvA3p11X}, {"LQIvA3p11Y", &ois::LQIvA3p11Y}},
    {{"LQIvA5p0X", &ois::LQIvA5p0X}, {"LQIvA5p0Y", &ois::LQIvA5p0Y}},
    {{"LQIvM4p1X", &ois::LQIvM4p1X}, {"LQIvM4p1Y", &ois::LQIvM4p1Y}},
};

} // namespace

// The axis isn't checked and has to be 0 or 1.
const Row& COisControllerPositionStabilization::Find(unsigned version, unsigned axis) {
    return fixed_controllers[version < versions ? version : 0][axis];
}
