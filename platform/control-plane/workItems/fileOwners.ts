/** The `ownerType`s of an item's files; the `ownerId` of both is the item's id. */
export const WORK_ITEM_FILE_OWNER = "WORK_ITEM";
export const COMMENT_FILE_OWNER = "WORK_ITEM_COMMENT";
