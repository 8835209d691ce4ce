#pragma once
// For programs that set the suite up, which need no Qt to call it. Texts are UTF-8.

extern "C" {
// Deletes every file below the folder, and with `remove` the folders too. No link is followed. 1: all of it is gone; 0: not, or
// there is no such folder.
int ClearDir(const char *folder, int remove);
char *MimeEncodeString(const char *text); // Base64; the caller free()s it
}
