/** Rules for a wiki's files and their names, which the host, its index and the screens share. */

import { UNTITLED_NOTE } from "@corvane/localization/untitledNote.ts";

/** Pages get and send whole notes; tens of megabytes of text would hold up both for seconds. */
export const MAX_NOTE_BYTES = 16 * 1024 * 1024;

export const isMarkdownPath = (path: string): boolean => /\.(?:md|markdown)$/i.test(path);

export const parentOfWikiPath = (path: string): string => path.slice(0, Math.max(0, path.lastIndexOf("/")));

export const joinWikiPath = (parentPath: string, name: string): string =>
  parentPath === "" ? name : `${parentPath}/${name}`;

export const nameOfWikiPath = (path: string): string => path.slice(path.lastIndexOf("/") + 1);

/** A dot that begins the name begins no extension. */
export const stemOfWikiName = (name: string): string => {
  const dot = name.lastIndexOf(".");
  return dot > 0 ? name.slice(0, dot) : name;
};

const UNTITLED = new RegExp(`^(?:${UNTITLED_NOTE.join("|")})(?: \\d+)?$`);

/** Whether this is what a note is called until somebody gives it a title. */
export const isUntitled = (title: string): boolean => UNTITLED.test(title);

export const isUntitledNotePath = (path: string): boolean =>
  isMarkdownPath(path) && isUntitled(stemOfWikiName(nameOfWikiPath(path)));
