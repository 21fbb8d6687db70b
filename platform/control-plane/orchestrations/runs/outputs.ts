import { linkedFileIds } from "@corvane/client-sdk/text/fileLinks.ts";
import { isRecord, isString, parseJson, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import { findFile } from "../../files/fileStore.ts";
import type { ControlPlane } from "../../module.ts";
import { fragment } from "../../storage/fragments.ts";
import { fileIdsIn, isMadeByAgent } from "./components/files.ts";
import { loadNodes, RUN_FILE_OWNER, runGraph, type StoredRun } from "./store.ts";

/** What the run gives to whoever has asked for it: `text`, the named variables and `files` of its output nodes. */
export function runOutputs(plane: ControlPlane, run: StoredRun): ValueRecord {
  const { nodes } = runGraph(plane, run);
  const idsOf = (key: string) => nodes.filter(({ componentKey }) => componentKey === key).map(({ id }) => id);
  const outputs = idsOf("native.output");
  const ids = outputs.length > 0 ? outputs : idsOf("native.end");
  const states = loadNodes(
    plane,
    run.id,
    fragment`frame = '' AND node_id IN (SELECT value FROM json_each(${JSON.stringify(ids)}))`,
  )
    .filter(({ status }) => status === "COMPLETED")
    .toSorted((one, other) => (one.endedAt ?? "").localeCompare(other.endedAt ?? ""));
  return Object.assign(
    run.omissions?.length ? { is_partial: true } : {},
    ...states.map(({ outputs: { text, data, files, out } }): ValueRecord => {
      if (text !== undefined) return { text, files, ...(isRecord(data) && data) };
      return isRecord(out) ? out : { text: out };
    }),
  ) as ValueRecord;
}

function isMadeBy(plane: ControlPlane, run: StoredRun, fileId: string): boolean {
  const file = findFile(plane, fileId);
  const isFetched = file?.ownerType === RUN_FILE_OWNER && file.ownerId === run.orchestrationId;
  return isFetched || isMadeByAgent(plane, run, file);
}

/** The files that the results name, as files or in a text. */
export function filesOfResult(plane: ControlPlane, run: StoredRun): string[] {
  const outputs = runOutputs(plane, run);
  // A text that only names a step's files is a list of them.
  const { files, text } = outputs;
  const listed = isString(text) ? parseJson(text) : undefined;
  const named = [files, listed].flatMap((each) => fileIdsIn(each));
  const made = [...new Set([...named, ...linkedFileIds(JSON.stringify(outputs))])].filter((id) =>
    isMadeBy(plane, run, id),
  );
  return run.resultFileId ? [run.resultFileId, ...made] : made;
}
