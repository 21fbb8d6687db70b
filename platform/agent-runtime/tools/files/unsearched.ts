import { existsSync } from "node:fs";
import { failureCode } from "@corvane/client-sdk/errors/failures.ts";

/** They hold texts, but not as a text file does. */
export const DOCUMENT = /\.(?:pdf|do[ct][xm]?|xl[st][xmb]?|p(?:pt|ot|ps)[xm]?|od[pst]|rtf|wps|et|dps|msg)$/i;

/** Texts whose words are encoded, most of all those with accents and Chinese ones, and Outlook's own files. */
export const MAIL = /\.(?:eml|mht|mhtml|msg)$/i;

/** Programs leave such files beside people's own, and systems such folders on each drive. */
const LEFT_BY_PROGRAMS =
  /(?:^|[\\/])(?:[.~][^\\/]*|thumbs\.db|system volume information|\$recycle\.bin|lost\+found)$/i;

/** Of a binary file, or a folder that can't be read. People look for an invoice among photos and in archives, too. */
export const mayHoldWords = (file: string): boolean => !LEFT_BY_PROGRAMS.test(file);

export const WITHOUT_TEXT = "Pictures, archives and the like aren't searched, and may hold it, too";

export const CLOSED = "These can't be read, and may hold it, too";

/** Others delete folders while one looks through them. A drive that has dropped out is missing, too, but with all that is on it. */
export const isDeleted = (failure: unknown, root: string): boolean =>
  failureCode(failure) === "ENOENT" && existsSync(root);

const NAMED_FILE = /^content-(?:type|disposition):.*?name(?:\*0)?=(?:"([^"\n]+)|([^;"\n]+))/gim;

/** Of a mail as it is read, with its headers. */
export const hasDocuments = (mail: string): boolean =>
  Array.from(mail.matchAll(NAMED_FILE)).some(([, quoted, name = ""]) => DOCUMENT.test(quoted ?? name));

export const IN_MAILS = "Documents attached to mails aren't searched, and may hold it, too";

export const SCANS = "Some pages have no text and may be scans, which aren't searched";
export const UNSEARCHED = "Not searched, but perhaps readable one by one";

const MAX_NAMED = 10;

/** Names what could not be searched: whoever looks for something must not take it for absent. */
export function unsearchedNote(files: ReadonlySet<string>, what: string): string[] {
  if (files.size === 0) return [];
  const names = [...files].slice(0, MAX_NAMED).join(", ");
  const more = files.size > MAX_NAMED ? ` and ${files.size - MAX_NAMED} more` : "";
  return [`(${what}: ${names}${more})`];
}
