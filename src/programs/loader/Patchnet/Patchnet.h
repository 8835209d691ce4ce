#pragma once
// Downloads an update of the program into Updates, in a window of its own. It installs nothing but newer parts of the updater.

namespace Patchnet {

enum TResult {
    Failed = 0, // the user has been told
    Downloaded = 6518,
    Left = 6520, // cancelled, or to a new loader that has been started
    UpToDate = 6529,
    Again = 8192 // with the new Patchnet.$$$
};

} // namespace Patchnet

extern "C" {
int InitUpdateNet(); // a TResult
int CheckNet();      // see contracts/UpdaterTest.h
}
