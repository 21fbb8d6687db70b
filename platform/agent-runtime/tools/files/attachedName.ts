/** Attachments have a folder each, below which they have the names that the user knows. */
const UP_TO_ATTACHMENT = /^.*[\\/][\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}[\\/]/i;

export const attachedName = (file: string): string => file.replace(UP_TO_ATTACHMENT, "");
