#include "ConverterServerRig.h"

#include <iostream>
#include <sstream>

#include "Sonorix/AudioQueueServer.h"
#include "Sonorix/MediaServer.h"
#include "server/converters/AudioConverterServer.h"

ConverterServerRig::ConverterServerRig() {
  setenv("SONORIX_RUNTIME_DIR", (mFolder / "run").c_str(), 1);
  setenv("SONORIX_DEVICE", "null", 1);
  setenv("SONORIX_ENTITLEMENTS", (mFolder / "grants").c_str(), 1);
  Grant("<key>quorvel.halvane.allow-amr-decode</key><true/><key>quorvel.halvane.allow-amr-encode</key><true/>");
  RegisterCodecs();
  StartServer();
}

void ConverterServerRig::Grant(const std::string& entitlements) {
  const std::string text = "<plist version=\"1.0\"><dict><key>*</key><dict>" + entitlements + "</dict></dict></plist>";
  WriteWholeFile(mFolder / "grants", {reinterpret_cast<const UInt8*>(text.data()), text.size()});
}

void RegisterCodecs() {
  for (const OSType software : {OSType{kFormatID_AMR}, OSType{kFormatID_AAC}, kBothFormat}) {
    ToyCodec::RegisterAs(software, kComponentManufacturer_Quorvel);
  }
  for (const OSType hardware : {OSType{kFormatID_AAC}, kBothFormat, kHardwareFormat}) {
    ToyCodec::RegisterAs(hardware, kComponentManufacturer_Hardware);
  }
}

void ConverterServerRig::StartServer() {
  server.emplace("ConverterServer");
  ASSERT_EQ(server->Hear(), "ready");
}

/// Reads commands: "interrupt PROCESS COMMAND", "stop" and "count", for the converters and the hardware codecs in use.
PEER(ConverterServer) {
  RegisterCodecs();
  if (MediaServerStart(nullptr) != 0) return 1;
  std::cout << "ready" << std::endl;
  for (std::string line; std::getline(std::cin, line);) {
    std::istringstream words(line);
    std::string command;
    words >> command;
    if (command == "interrupt") {
      SInt32 process, interruption;
      words >> process >> interruption;
      std::cout << SonorixServerHandleInterruption(process, interruption, nullptr) << std::endl;
    } else if (command == "stop") {
      MediaServerStop();
      std::cout << "stopped" << std::endl;
    } else {
      std::cout << AudioConverterServer::Instance()->GetClients().size() << " " << ToyCodec::sAcquired << std::endl;
    }
  }
  return 0;
}
