#pragma once

#include <functional>
#include <string>
#include <thread>

#include "platform/threads/Thread.h"

/// Starts a thread that has its name and its policy before anything else happens there. Without a policy it is a normal
/// thread, also when one of the application's urgent threads has come here first.
std::thread StartThread(std::string name, std::function<void()> run, const ThreadPolicy& policy = {});
