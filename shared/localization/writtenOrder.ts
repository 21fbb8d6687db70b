const REORDERING = /[\u202a-\u202e\u2066-\u2069]/g;

/** Without the marks that let a text look different from what it says. */
export const inWrittenOrder = (text: string, mark = ""): string => text.replace(REORDERING, mark);
