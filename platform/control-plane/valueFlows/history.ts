/*
 * Keeps a log of what happens in each flow instance, one row per entry, with the entry itself as
 * JSON and its kind in a column of its own. `addEvent` numbers and dates an event and hands it to
 * `addHistory`, which does the insert; `listHistory` reads one kind back in the order of
 * insertion. The log is also working state: instances.ts learns from the OPERATION entries which
 * operations are done.
 */
import type { JsonRecord } from "@corvane/client-sdk/valueFlows/jsonRecord.ts";
import { newId } from "../ids.ts";
import type { ControlPlane } from "../module.ts";
import type { FlowInstance } from "./store.ts";

/** Apart from the instances, so that their list stays small however much happens in them. */
export const createHistory = `
  CREATE TABLE value_flow_history (
    position INTEGER PRIMARY KEY,
    workspace_id TEXT NOT NULL REFERENCES workspaces ON DELETE CASCADE,
    instance_id TEXT NOT NULL,
    kind TEXT NOT NULL,
    data TEXT NOT NULL
  ) STRICT;
  CREATE INDEX value_flow_history_of_workspace ON value_flow_history (workspace_id);
  CREATE INDEX value_flow_history_of_instance ON value_flow_history (instance_id, kind)`;

/**
 * The keys are stored in the `kind` column, so renaming one leaves its earlier rows unread. The
 * shapes hold at compile time only, as rows are parsed with a cast.
 */
interface Entries {
  readonly EVENT: {
    readonly type: "LAUNCHED" | "OPERATION_COMPLETED" | "STAGE_COMPLETED" | "COMPLETED";
    readonly sequence: number;
    readonly stageIndex: number;
    readonly payload: JsonRecord;
    readonly occurredAt: string;
  };
  readonly OPERATION: {
    readonly operationId: string;
    readonly actorId: string;
    readonly note: string;
    readonly instanceVersion: number;
    readonly completedAt: string;
  };
  readonly EVIDENCE: {
    readonly stageId: string;
    readonly actorId: string;
    readonly evidence: Readonly<Record<string, string>>;
    readonly submittedAt: string;
  };
}

type Entry<Kind extends keyof Entries> = Entries[Kind] & { readonly id: string; readonly instanceId: string };
type Instance = Pick<FlowInstance, "id" | "workspaceId">;

/**
 * Looks by instance id alone, so the caller must first have fetched the instance for the right
 * workspace and owner.
 */
export const listHistory = <Kind extends keyof Entries>(
  { sql }: ControlPlane,
  { id }: Instance,
  kind: Kind,
): Entry<Kind>[] =>
  sql.all`SELECT data FROM value_flow_history WHERE instance_id = ${id} AND kind = ${kind} ORDER BY position`.map(
    ({ data }) => JSON.parse(data as string) as Entry<Kind>,
  );

export function addHistory<Kind extends keyof Entries>(
  { sql }: ControlPlane,
  { id: instanceId, workspaceId }: Instance,
  kind: Kind,
  entry: Entries[Kind],
): void {
  // The ids go into the JSON as well, because `listHistory` reads nothing but `data`.
  const data = JSON.stringify({ id: newId(), instanceId, ...entry });
  sql.run`INSERT INTO value_flow_history (workspace_id, instance_id, kind, data)
    VALUES (${workspaceId}, ${instanceId}, ${kind}, ${data})`;
}

export function addEvent(
  plane: ControlPlane,
  instance: Instance,
  event: Omit<Entries["EVENT"], "sequence" | "occurredAt">,
): void {
  // The number of events so far is the next sequence: LAUNCHED gets 0, the event after it 1. This
  // needs the count and the insert in one transaction, and no event deleted singly.
  const counted = plane.sql.get`SELECT count(*) AS sequence FROM value_flow_history
    WHERE instance_id = ${instance.id} AND kind = 'EVENT'`;
  const occurredAt = new Date(plane.now()).toISOString();
  addHistory(plane, instance, "EVENT", { ...event, sequence: Number(counted?.["sequence"]), occurredAt });
}
