#pragma once

// A resource function's answers for the callbacks that deliver headers: each prints its record as a
// line. Null for other names.
void* header_printer(const char* callback_name);
