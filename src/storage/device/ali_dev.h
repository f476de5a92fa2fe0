// A bucket of an OSS store.
#pragma once

#include "storage/device/cloud_dev.h"

class ali_dev : public cloud_dev {
public:
    // Null: the process can't make requests. The caller owns the device until it is built; term() destroys it.
    static ali_dev* create();
    ~ali_dev() override;

protected:
    std::unique_ptr<StoreLink> new_link(const OssUserInfo& user, const ObjectPlace& place,
                                        std::shared_ptr<AskingJob> job) override;

private:
    ali_dev() : cloud_dev("ali_dev") {}
};
