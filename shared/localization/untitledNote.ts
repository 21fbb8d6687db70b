import type { Message } from "./messages/define.ts";

/** The name of a new note in each language, by which it is known that nobody has chosen one. */
export const UNTITLED_NOTE = ["未命名", "Untitled", "無題", "제목 없음"] as const satisfies Message;
