// Removes the folders "vlk_cfg_*" in which earlier versions of the client handed the core its configuration.
#pragma once

namespace vossik {

// Both touch the disk, so call them on a worker. They give the number of folders removed and never fail.

// In the system's temporary folder.
int sweepLegacyConfigFolders();
// Also in the shared folder that some versions used.
int sweepLegacyConfigFoldersCounted();

} // namespace vossik
