plugin(objstore objstore LINK objstore-oss)
