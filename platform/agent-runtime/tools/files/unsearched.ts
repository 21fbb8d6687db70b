/** They hold texts, but not as a text file does. */
export const DOCUMENT = /\.(?:pdf|do[ct][xm]?|xl[st][xmb]?|p(?:pt|ot|ps)[xm]?|od[pst]|rtf|wps|et|dps|msg)$/i;

/** Texts whose words are encoded, most of all those with accents and Chinese ones. */
export const MAIL = /\.(?:eml|mht|mhtml)$/i;

/** Programs leave such files beside people's own. */
const LEFT_BY_PROGRAMS = /(?:^|[\\/])(?:[.~][^\\/]*|thumbs\.db)$/i;

/** Of a binary file. People look for an invoice among photos and in archives, too. */
export const mayHoldWords = (file: string): boolean => !LEFT_BY_PROGRAMS.test(file);

export const WITHOUT_TEXT = "Pictures, archives and the like aren't searched, and may hold it, too";

const NAMED_FILE = /^content-(?:type|disposition):.*?name(?:\*0)?=(?:"([^"\n]+)|([^;"\n]+))/gim;

/** Of a mail as it is read, with its headers. */
export const hasDocuments = (mail: string): boolean =>
  Array.from(mail.matchAll(NAMED_FILE)).some(([, quoted, name = ""]) => DOCUMENT.test(quoted ?? name));

export const IN_MAILS = "Documents attached to mails aren't searched, and may hold it, too";

const MAX_NAMED = 10;

/** Names what could not be searched: whoever looks for something must not take it for absent. */
export function unsearchedNote(
  files: ReadonlySet<string>,
  what = "Not searched, but perhaps readable one by one",
): string[] {
  if (files.size === 0) return [];
  const names = [...files].slice(0, MAX_NAMED).join(", ");
  const more = files.size > MAX_NAMED ? ` and ${files.size - MAX_NAMED} more` : "";
  return [`(${what}: ${names}${more})`];
}
