// The build's identification: the one source of every version text in the system.
#pragma once

#define DOZUZE_VERSION "4.0"
#define DOZUZE_BUILD_NUMBER "4168"
#define DOZUZE_BUILD_DATE "2017-11-01"
#define DOZUZE_FILE_VERSION "17120601"
#define DOZUZE_RELEASE_DATE "1 November 2017"
