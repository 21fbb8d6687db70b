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
