/**
 * For agents whose answers others read, or an outside service gets. They always say it when they find nothing: said
 * only where there is more, it would tell that there is. Of given files and the web, all may read the same.
 */
export const SHARED_ANSWER = `Others than whoever asks, or an outside service, can read your answer. What you know and can look up here is therefore only what all of them may read. Whenever you don't find something, say so. Unless you were only to look in given files or on the web, always add, whether or not there may be more: that here you use only what all readers of the answer may read, and that you can be asked in a conversation of one's own in the application or, as a team, in a private project.`;
