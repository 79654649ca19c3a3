#include "services/MediaServerProcess.h"

#include <iostream>
#include <sstream>

#include "Sonorix/MediaServer.h"

/// Takes "interrupt PROCESS" and "resume PROCESS".
PEER(MediaServer) {
  std::cout << MediaServerStart(nullptr) << std::endl;
  for (std::string line; std::getline(std::cin, line);) {
    std::istringstream words(line);
    std::string command;
    SInt32 process;
    words >> command >> process;
    MediaServerInterruptSession(process, command == "interrupt");
  }
  return 0;
}
