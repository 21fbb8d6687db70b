import type { Message } from "../../sessions/messages.ts";
import type { Session } from "../../sessions/session.ts";

/** The lines from `from` to before `to`, which is infinite at the file's end. */
export interface ReadPart {
  readonly from: number;
  readonly to: number;
}

export interface PartlyRead {
  readonly version: string;
  readonly parts: readonly ReadPart[];
}

/** What one call has shown of a file, or written into it. */
export interface ShownPart {
  readonly call: string | undefined;
  readonly file: string;
  readonly version: string;
  readonly part: ReadPart;
}

const WHOLE: ReadPart = { from: 1, to: Infinity };

/** The first line that is missing before the file's end. */
export function endOfRead(parts: readonly ReadPart[]): number {
  let end = 1;
  for (const { from, to } of parts) if (from <= end) end = Math.max(end, to);
  return end;
}

/** A file is known once all of one version has been read, in however many parts and in whatever order. */
export function addReadPart(
  { knownFiles, partlyReadFiles }: Pick<Session, "knownFiles" | "partlyReadFiles">,
  file: string,
  version: string,
  part: ReadPart,
): void {
  if (knownFiles.get(file) === version) return;
  const earlier = partlyReadFiles.get(file);
  const parts = [...(earlier?.version === version ? earlier.parts : []), part].toSorted(
    (one, other) => one.from - other.from,
  );
  if (endOfRead(parts) < Infinity) {
    partlyReadFiles.set(file, { version, parts });
    return;
  }
  knownFiles.set(file, version);
  partlyReadFiles.delete(file);
}

/** The same for what the model has read: after a summary, it still has only what the latest calls have shown. */
export function noteShown(session: Session, file: string, version: string, part: ReadPart): void {
  session.shownParts.push({ call: session.conversation.runningCall, file, version, part });
  addReadPart(session, file, version, part);
}

/** Whoever has written all of a file needn't read it. Who has changed a passage knows as much of it as before. */
export function noteWritten(session: Session, file: string, version: string, changed?: string): void {
  session.knownFiles.set(file, version);
  session.partlyReadFiles.delete(file);
  if (changed === undefined)
    session.shownParts.push({ call: session.conversation.runningCall, file, version, part: WHOLE });
  else
    session.shownParts = session.shownParts.map((each) =>
      each.file === file && each.version === changed ? { ...each, version } : each,
    );
}

export function forgetFile(session: Session, file: string): void {
  session.knownFiles.delete(file);
  session.partlyReadFiles.delete(file);
  session.shownParts = session.shownParts.filter((each) => each.file !== file);
}

/** Whoever has only a summary of a list would replace it with the few lines that they remember. */
export function keepShownIn(session: Session, messages: readonly Message[]): void {
  const calls = new Set(messages.map((message) => (message.role === "tool" ? message.id : undefined)));
  session.shownParts = session.shownParts.filter(({ call }) => call !== undefined && calls.has(call));
  const { knownFiles, partlyReadFiles } = session;
  for (const [file, version] of knownFiles) partlyReadFiles.set(file, { version, parts: [] });
  for (const [file, { version }] of partlyReadFiles) partlyReadFiles.set(file, { version, parts: [] });
  knownFiles.clear();
  for (const { file, version, part } of session.shownParts) addReadPart(session, file, version, part);
}
