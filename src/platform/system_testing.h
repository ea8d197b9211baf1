// Lets tests pose as a phone, off Android.
#pragma once

// Sets a system property for this process; null removes it.
void SetPropertyForTest(const char* name, const char* value);

// Takes the processors' online files from `folder` (cpu0/online, cpu1/online,
// ...) in place of the system's; null: from nowhere.
void SetProcessorFolderForTest(const char* folder);
