#pragma once
// What is agreed between the loader and the library that installs a downloaded update.
//
// Before Patchengine changes anything it copies the libraries that its process has loaded to Updates/Libraries. While that copy is
// there, the program that people start loads it in place of the installation's, which may be half old and half new.
#include <QString>

namespace Patchcommon {

// `LoaderMode` under the core key.
enum TLoaderMode { lmNormal, lmDownload, lmUpdate, lmUpdating, lmRolledBack, lmCritical };
TLoaderMode GetLoaderMode();
void SetLoaderMode(TLoaderMode mode);

// The results of `int InitUpdateEngine()` in Patchengine, which installs in lmUpdate, and resumes or rolls back in lmUpdating.
enum TEngineResult { UpdateInstalled = 6518, UpdatePending = 6520, UpdateRolledBack = 6521, UpdateFailed = 6528 };

// The copy is good for nothing but lmUpdating. In any other mode the loader removes it and starts anew.
bool RunsFromLibraryCopy();
void MakeLibraryCopy();
void RemoveLibraryCopy();
QString InstallationOfLibraryCopy(); // empty without a copy

} // namespace Patchcommon
