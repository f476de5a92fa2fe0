// Opens a bucket of an S3 store as a device.
#include "storage/device/s3_dev.h"

#include "objstore/s3/s3_helper.h"

s3_dev* s3_dev::create() {
    return S3Helper::initialize() ? new s3_dev : nullptr;
}

s3_dev::~s3_dev() {
    S3Helper::uninitialize();
}

std::unique_ptr<StoreLink> s3_dev::new_link(const OssUserInfo& user, const ObjectPlace& place,
                                            std::shared_ptr<AskingJob> job) {
    return std::make_unique<HelperLink<S3Helper>>(user, place, std::move(job));
}
