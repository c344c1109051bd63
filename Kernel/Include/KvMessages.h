// The names of the library's messages, for formatMessage(). KvMessages.def has their numbers and texts.
#pragma once

#include "KvTypes.h"

enum KvMessage : KvUInt32 {
#define KV_MESSAGE(number, name, text) name = number,
#include "KvMessages.def"
#undef KV_MESSAGE
};
