// A daemon whose data goes nowhere. Included by one file of a test program.
#pragma once
#include <gtest/gtest.h>

#include "storage/daemon/catalog_requests.h"
#include "storage/volume/movers.h"
#include "support/sd_harness.h"

// In place of the movers: every data message becomes one attribute record, and nothing reaches a device.
bool do_append_data(SD_JCR* jcr) {
    BSOCK* fd = jcr->file_bsock;
    fd->fsend("3000 OK data\n");
    DCR* dcr = new DCR;
    dcr->jcr = jcr;
    while (fd->recv() > 0) {
        DEV_RECORD record{};
        record.VolSessionId = jcr->VolSessionId;
        record.VolSessionTime = 0x01020304;
        record.FileIndex = static_cast<int32_t>(++jcr->JobFiles);
        record.Stream = STREAM_UNIX_ATTRIBUTES;
        record.data = fd->msg;
        record.data_len = static_cast<uint32_t>(fd->msglen);
        jcr->JobBytes += record.data_len;
        EXPECT_TRUE(dir_update_file_attributes(dcr, &record) || jcr->is_job_canceled());
    }
    delete dcr;
    if (fd->is_stop()) return false;
    jcr->setJobStatus(JS_TERMINATED);
    fd->fsend("3000 OK append data\n");
    do_client_commands(jcr);
    return true;
}
// One record for whoever reads.
bool do_read_data(SD_JCR* jcr) {
    BSOCK* fd = jcr->file_bsock;
    return fd->fsend("3000 OK data\n") && fd->fsend("a record") && fd->signal(BNET_EOD);
}
