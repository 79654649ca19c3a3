#include "platform/threads/StartThread.h"

#include <utility>

std::thread StartThread(std::string name, std::function<void()> run, const ThreadPolicy& policy) {
  return std::thread([name = std::move(name), run = std::move(run), policy] {
    BeginOwnThread(name.c_str());
    SetThreadPolicy(CurrentThread(), policy);
    run();
  });
}
