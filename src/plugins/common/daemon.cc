// Short forms of the file daemon's functions, for all plug-ins.
#include "plugins/common/daemon.h"

bFuncs* daemon_functions;
bInfo* daemon_info;

int get_job_number(bpContext* context, bVariable variable) {
    int number = 0;
    return daemon_functions->getDozuzeValue(context, variable, &number) == bRC_OK ? number : 0;
}

std::string get_job_text(bpContext* context, bVariable variable) {
    const char* text = nullptr;
    return daemon_functions->getDozuzeValue(context, variable, &text) == bRC_OK && text ? text : "";
}

bool is_job_stopped(bpContext* context) {
    int status = get_job_number(context, bVarJobStatus);
    return status == 'A' || status == 'E' || status == 'f';
}
