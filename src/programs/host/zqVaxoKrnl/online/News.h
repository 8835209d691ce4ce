#pragma once
// The online service's news: stored as they come, announced until they are read, shown in the window "News Flash".

namespace zqVaxoKrnl {

class THostForm;
class TOnlineSession;
class TTaskBar;

void AddNews(THostForm &form, TOnlineSession &session, TTaskBar &taskBar);

} // namespace zqVaxoKrnl
