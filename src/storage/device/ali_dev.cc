// Opens a bucket of an OSS store as a device.
#include "storage/device/ali_dev.h"

#include "objstore/oss/oss_helper.h"

ali_dev* ali_dev::create() {
    return OssHelper::initialize() ? new ali_dev : nullptr;
}

ali_dev::~ali_dev() {
    OssHelper::uninitialize();
}

std::unique_ptr<StoreLink> ali_dev::new_link(const OssUserInfo& user, const ObjectPlace& place,
                                             std::shared_ptr<AskingJob> job) {
    return std::make_unique<HelperLink<OssHelper>>(user, place, std::move(job));
}
