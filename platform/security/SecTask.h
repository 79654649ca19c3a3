#pragma once

#include <memory>

#include "Quillon/QLBase.h"
#include "platform/ports/Message.h"

inline constexpr const char* kEntitlement_SpeexCodec = "quorvel.halvane.allow-speex-codec";
inline constexpr const char* kEntitlement_AMREncoding = "quorvel.halvane.allow-amr-encode";
inline constexpr const char* kEntitlement_AMRDecoding = "quorvel.halvane.allow-amr-decode";
inline constexpr const char* kEntitlement_ProtectedContent = "quorvel.halvane.allow-protected-content-hardware-decode";

/// The program that sent a message.
class SecTask;

/// Null when the process is gone, or its program cannot be told.
std::shared_ptr<const SecTask> SecTaskCreateWithAuditToken(const audit_token_t& token);

/// What the program has been granted under the name: a value that the caller releases, or null. Only a true boolean
/// is a permission.
QLTypeRef SecTaskCopyValueForEntitlement(const std::shared_ptr<const SecTask>& task, const char* name);
