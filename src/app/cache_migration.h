// Caches that lie among the viewer's data, where earlier versions kept them.
#pragma once

namespace qv::app {

// Moves them to the folder for what can be made again. A cache that cannot be moved, or has a newer one in
// its place, stays where it is.
void move_old_caches();

}  // namespace qv::app
