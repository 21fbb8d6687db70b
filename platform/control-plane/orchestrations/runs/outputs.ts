import { isRecord, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import { executionQueue, OUTPUT_OWNER } from "../../executions/services.ts";
import { findFile } from "../../files/fileStore.ts";
import type { ControlPlane } from "../../module.ts";
import { fragment } from "../../storage/fragments.ts";
import { RUN_EXECUTION_SOURCE } from "./component.ts";
import { fileIdsIn } from "./components/files.ts";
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
    run.isPartial ? { is_partial: true } : {},
    ...states.map(({ outputs: { text, data, files, out } }): ValueRecord => {
      if (text !== undefined) return { text, files, ...(isRecord(data) && data) };
      return isRecord(out) ? out : { text: out };
    }),
  ) as ValueRecord;
}

const FILE_LINK = /attachment:\/\/([\da-f-]{36})/gi;

/** Whoever started the run may read what its steps have made; a text may name the files of others, too. */
function isMadeBy(plane: ControlPlane, run: StoredRun, fileId: string): boolean {
  const { ownerType, ownerId = "" } = findFile(plane, fileId) ?? {};
  if (ownerType !== OUTPUT_OWNER) return ownerType === RUN_FILE_OWNER && ownerId === run.orchestrationId;
  const execution = plane.service(executionQueue).find(ownerId);
  return execution?.source.type === RUN_EXECUTION_SOURCE && execution.requesterId === run.startedBy;
}

/** The files that the results name, as files or in a text. */
export function filesOfResult(plane: ControlPlane, run: StoredRun): string[] {
  const outputs = runOutputs(plane, run);
  const linked = [...JSON.stringify(outputs).matchAll(FILE_LINK)].map(([, id = ""]) => id.toLowerCase());
  return [...new Set([...fileIdsIn(outputs["files"]), ...linked])].filter((id) => isMadeBy(plane, run, id));
}
