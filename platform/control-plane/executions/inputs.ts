import type { FileRecord } from "@corvane/client-sdk/controlPlane/operations/files.ts";
import { NO_FILE_YET } from "@corvane/client-sdk/files/missingFile.ts";
import type { ExecutionRecord } from "@corvane/client-sdk/executions/records.ts";
import type { ExecutionInput } from "@corvane/client-sdk/executions/runnerProtocol.ts";
import { findFile, listFiles } from "../files/fileStore.ts";
import { ApiError, type ControlPlane } from "../module.ts";
import { inOrder, versionsOf } from "./latestFiles.ts";
import { placesOfOutputs } from "./messages.ts";
import { splitByRepository } from "./repositoryFiles.ts";
import { OUTPUT_OWNER } from "./services.ts";

export const isInputOf = ({ sql }: ControlPlane, attemptId: string, fileId: string): boolean =>
  sql.get`SELECT 1 FROM execution_inputs WHERE attempt_id = ${attemptId} AND file_id = ${fileId}` !==
  undefined;

function givenFiles(plane: ControlPlane, attemptId: string): FileRecord[] {
  const rows = plane.sql
    .all`SELECT file_id FROM execution_inputs WHERE attempt_id = ${attemptId} ORDER BY rowid`;
  return rows.map((row) => {
    const file = findFile(plane, row["file_id"] as string);
    if (!file) throw new ApiError(404, "FILE_NOT_FOUND");
    return file;
  });
}

/** Makes the files of those who have worked before it its inputs, in place of what they have changed. */
export function takeOver(plane: ControlPlane, attemptId: string, before: readonly ExecutionRecord[]): void {
  const made = before.flatMap((earlier) => listFiles(plane, earlier, { type: OUTPUT_OWNER, id: earlier.id }));
  const given = givenFiles(plane, attemptId).filter(({ id }) => made.every((file) => file.id !== id));
  for (const versions of versionsOf(plane, inOrder([...given, ...made]))) {
    const latest = versions.at(-1);
    if (!latest || given.includes(latest)) continue;
    for (const { id } of versions.slice(0, -1))
      plane.sql.run`DELETE FROM execution_inputs WHERE attempt_id = ${attemptId} AND file_id = ${id}`;
    plane.sql.run`INSERT OR IGNORE INTO execution_inputs VALUES (${attemptId}, ${latest.id})`;
  }
}

/** What people paste, and many phones send, is always called the same. */
const NAMELESS = /^image\.\w+$/i;

/**
 * Asked what "this" says, an agent would take any of its files for the one that came with the question, and asked for a
 * price, any of two lists of one name for the one that holds.
 */
function attachedNotes(files: readonly FileRecord[], sentIds: readonly string[] | undefined): string[] {
  const sent = files.filter(({ id }) => sentIds?.includes(id));
  if (sent.length > 0 && sent.length === files.length) return [];
  const byName = Map.groupBy(files, ({ fileName }) => fileName);
  const lastOfSeveral = [...byName.values()].flatMap((namesakes) => {
    const last = inOrder(namesakes).at(-1);
    const isVersion = last && namesakes.length > 1 && !NAMELESS.test(last.fileName);
    return isVersion && !sent.includes(last) ? last : [];
  });
  const nameOf = (file: FileRecord) => {
    const namesakes = byName.get(file.fileName) ?? [];
    const place = `number ${namesakes.indexOf(file) + 1} of ${namesakes.length} with that name`;
    return namesakes.length > 1 ? `${file.fileName} (${place})` : file.fileName;
  };
  const note = (start: string, named: readonly FileRecord[]) =>
    named.length > 0 ? [`${start}: ${JSON.stringify(named.map(nameOf))}`] : [];
  const isMissing = sentIds?.length === 0 && files.some(({ ownerType }) => ownerType !== OUTPUT_OWNER);
  return [
    ...(isMissing ? [NO_FILE_YET] : []),
    ...note("Of the attached files, only these came with this request", sent),
    ...note("Of attached files with the same name, these came last", lastOfSeveral),
  ];
}

interface Beginning {
  /** Those who have worked before it. */
  readonly before: readonly ExecutionRecord[];
  /** Those that came with the request, where that is known. */
  readonly sentIds: readonly string[] | undefined;
  /** Its session has begun before, and finds its files where they were. */
  readonly goesOn: boolean;
}

/** What the execution begins with, in the order in which its folder takes it, and what its prompt has to say of that. */
export function inputsOf(
  plane: ControlPlane,
  attemptId: string,
  { before, sentIds, goesOn }: Beginning,
): { readonly inputs: readonly ExecutionInput[]; readonly notes: readonly string[] } {
  const given = givenFiles(plane, attemptId);
  const makers = new Set(given.flatMap((file) => (file.ownerType === OUTPUT_OWNER ? file.ownerId : [])));
  const places = new Map([...makers].map((id) => [id, placesOfOutputs(plane, id)]));
  const placeOf = ({ ownerId, fileName }: FileRecord) => places.get(ownerId)?.get(fileName);
  const { others, ofRepository } = splitByRepository(plane, given, placeOf, goesOn);
  // The first of a name keeps that, so what those before it have made comes first, to be gone on with.
  const isTakenOver = ({ ownerId }: FileRecord) => before.some(({ id }) => id === ownerId);
  const files = [
    ...others.toSorted((one, other) => Number(isTakenOver(other)) - Number(isTakenOver(one))),
    ...ofRepository,
  ];
  for (const file of given)
    if (!files.includes(file))
      plane.sql.run`DELETE FROM execution_inputs WHERE attempt_id = ${attemptId} AND file_id = ${file.id}`;
  const inputs = files.map((file) => {
    const { id, fileName, mediaType, sha256, createdAt } = file;
    return { fileId: id, fileName, mediaType, sha256, place: placeOf(file), createdAt };
  });
  return { inputs, notes: attachedNotes(files, sentIds) };
}
