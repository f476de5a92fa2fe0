// A bucket of a store that speaks S3.
#pragma once

#include "storage/device/cloud_dev.h"

class s3_dev : public cloud_dev {
public:
    // Null: the process can't make requests. The caller owns the device until it is built; term() destroys it.
    static s3_dev* create();
    ~s3_dev() override;

protected:
    std::unique_ptr<StoreLink> new_link(const OssUserInfo& user, const ObjectPlace& place,
                                        std::shared_ptr<AskingJob> job) override;

private:
    s3_dev() : cloud_dev("s3_dev") {}
};
