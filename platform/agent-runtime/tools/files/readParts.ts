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
  let readTo = 1;
  for (const { from, to } of parts) if (from <= readTo) readTo = Math.max(readTo, to);
  if (readTo < Infinity) {
    partlyReadFiles.set(file, { version, parts });
    return;
  }
  knownFiles.set(file, version);
  partlyReadFiles.delete(file);
}
