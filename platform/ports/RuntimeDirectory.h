#pragma once

/// Opens the folder for the sockets of this user's processes, which is made on first use: SONORIX_RUNTIME_DIR,
/// else $XDG_RUNTIME_DIR/sonorix, else /run/user/<user>/sonorix where the user has logged in, else /tmp/sonorix-<user>.
/// -1 when it cannot be had or belongs to another user.
int OpenRuntimeDirectory();
