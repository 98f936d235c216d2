// Where the files lie that the product ships for its screens and the core.
#pragma once

namespace vossik {

// Within the folder "data" beside the program.
inline constexpr char assetFolderName[] = "bundle";

} // namespace vossik
