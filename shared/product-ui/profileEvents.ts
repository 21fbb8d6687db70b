/** Raised on the window after a profile was saved: whatever is shown of it has to be read again. */
export const PRODUCT_PROFILE_UPDATED_EVENT = "corvane:profile-updated";
/** The same for the pictures beside messages. */
export const PRODUCT_WORK_MESSAGE_AVATARS_UPDATED_EVENT = "corvane:work-message-avatars-updated";
