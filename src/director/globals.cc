// The director's few global variables.
#include "director/director.h"

char* configfile;
char* runjob;
void* start_heap;
Shared<int32_t> FDConnectTimeout;
Shared<int32_t> SDConnectTimeout;
