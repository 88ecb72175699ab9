#include "src/windows/rz/drive_scripts.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace qv::windows {
namespace {

using platform::Point;
using testing::ElementsAre;

TEST(DriveScripts, WhatDoesNotReadKeepsItsDefault) {
    EXPECT_EQ(parse_rz_drive("steps=4.5,first=IN,coalesce=false,dx, dy=1,ms=-1,"), RzDriveSettings());
    EXPECT_EQ(parse_rz_drive("edge=all,ms=9,ms=+8,first=in,steps=-3,at=.5,coalesce=0"),
              (RzDriveSettings{
                  .edge = "all", .ms = 8, .at = 0.5, .steps = -3, .first_in = true, .coalesce = false}));
    EXPECT_THAT(parse_nc_drive("at=1;hit;press:r,3:4"),
                ElementsAre(NcStep{"at", "1"}, NcStep{"hit", ""}, NcStep{"press", "r,3:4"}));
    EXPECT_FALSE(parse_pointer_sweep("100:300"));
    EXPECT_EQ(parse_pointer_sweep("100:300:x:50:1000:3000:16000").value().x_after(1250), 250);
}

TEST(DriveScripts, VisitTheirPoints) {
    std::uint32_t random = 1;
    EXPECT_THAT(rz_drive_offsets({.steps = 2, .dx = -8, .reps = 1}, edge_named("tr"), random),
                ElementsAre(Point{8, -5}, Point{16, -10}, Point{8, -5}, Point{0, 0}));
    EXPECT_EQ(grid_points("", {640, 360}, 1).size(), 204);
    const GridPoint last = grid_points("c", {640, 360}, 1).at(47);
    EXPECT_EQ(last.label, "bottomright 12,3");
    EXPECT_EQ(last.position, Point(627, 356));
}

}  // namespace
}  // namespace qv::windows
