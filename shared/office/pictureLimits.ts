/** Some providers refuse longer pictures, such as those of whole web pages and chats. */
export const MAX_PICTURE_LENGTH = 8000;
