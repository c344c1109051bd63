/*
 * Defines the empty buffer, initialized before any dynamic initializer runs.
 */
#include "KvArray.h"

constinit KvArrayBuffer KvArrayBuffer::g_empty_array_buffer{{1}, 8, 0, 0};
