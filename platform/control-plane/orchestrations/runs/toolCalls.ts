import { LOCAL_MCP_AGGREGATE } from "@corvane/client-sdk/realtime/events.ts";
import { isRecord, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import { appendEvent } from "../../events/eventLog.ts";
import type { ControlPlane } from "../../module.ts";
import { notifier } from "../../notifications/services.ts";
import { confirmedVersion } from "../confirmations.ts";
import { hasForeignEdits } from "../history.ts";
import { orchestrationTable, versionTable } from "../store.ts";
import { runGraph, type StoredRun } from "./store.ts";

/** Calls of tools on the starter's computer, which one of their desktops makes. */

/** The version of each orchestration whose tool calls a member has agreed to, besides those that they confirm. */
export const CREATE_TOOL_CONSENTS = `
  CREATE TABLE orchestration_tool_consents (
    orchestration_id TEXT NOT NULL,
    actor_id TEXT NOT NULL,
    workspace_id TEXT NOT NULL REFERENCES workspaces ON DELETE CASCADE,
    definition_version INTEGER NOT NULL,
    PRIMARY KEY (orchestration_id, actor_id)
  ) STRICT, WITHOUT ROWID;
  CREATE INDEX orchestration_tool_consents_of_workspace ON orchestration_tool_consents (workspace_id)`;

/** Whether its starter has drawn what runs, or has confirmed it. */
export function isStartersGraph(plane: ControlPlane, run: StoredRun): boolean {
  const { id, orchestrationId, definitionVersion, startedBy: actorId, graphId, isUnattended } = run;
  // It keeps to confirmed versions anyway.
  if (isUnattended) return true;
  const orchestration = orchestrationTable.find(plane, run, orchestrationId);
  if (!orchestration) return false;
  const version =
    graphId === id
      ? versionTable.list(plane, run, { where: { orchestrationId, definitionVersion } }, 1)[0]
      : versionTable.find(plane, run, graphId);
  if (!version)
    return orchestration.createdBy === actorId && !hasForeignEdits(plane, actorId, orchestrationId);
  return (
    version.publishedBy === actorId ||
    confirmedVersion(plane, { ...run, actorId }, orchestration) === version.id
  );
}

/** A graph that somebody else has drawn reaches the starter's computer only once they have seen what it does there. */
export function mayCallTools(plane: ControlPlane, run: StoredRun): boolean {
  const { orchestrationId, definitionVersion, startedBy } = run;
  const consent = plane.sql.get`SELECT 1 FROM orchestration_tool_consents
    WHERE orchestration_id = ${orchestrationId} AND actor_id = ${startedBy} AND definition_version = ${definitionVersion}`;
  return consent !== undefined || isStartersGraph(plane, run);
}

export function agreeToTools(plane: ControlPlane, run: StoredRun): void {
  const { orchestrationId, startedBy, workspaceId, definitionVersion } = run;
  plane.sql.run`INSERT OR REPLACE INTO orchestration_tool_consents
    VALUES (${orchestrationId}, ${startedBy}, ${workspaceId}, ${definitionVersion})`;
}

const consentKey = ({ id }: StoredRun) => `orchestration-tool:${id}`;

export const askForTools = (plane: ControlPlane, run: StoredRun, tool: string): void =>
  plane.service(notifier).notify({
    workspaceId: run.workspaceId,
    recipientIds: [run.startedBy],
    kind: "EXECUTION",
    source: "AUTOMATION",
    title: (translate) => translate("orchestration.runNotification.tool", { name: run.orchestrationName }),
    body: tool,
    fallbackLocale: run.locale,
    target: { type: "ORCHESTRATION_RUN", id: run.id },
    key: consentKey(run),
    asks: "PERMISSION",
  });

export const endToolQuestion = (plane: ControlPlane, run: StoredRun): void =>
  plane.service(notifier).complete(run.workspaceId, consentKey(run));

/** Every desktop of the starter then asks which calls it can make. */
export function announceCall(plane: ControlPlane, run: StoredRun): void {
  const { tenantId, workspaceId, startedBy: targetUserId, id } = run;
  appendEvent(
    plane,
    { tenantId, workspaceId, targetUserId },
    {
      aggregateType: LOCAL_MCP_AGGREGATE,
      aggregateId: id,
      aggregateVersion: 0,
      eventType: "LocalMcpCallRequested",
      payload: { runId: id },
    },
  );
}

/** The call of a waiting node that has no result yet. */
export const openCall = (wait: ValueRecord = {}): ValueRecord | undefined =>
  isRecord(wait["call"]) && wait["result"] === undefined ? wait["call"] : undefined;

export const hasToolSteps = (plane: ControlPlane, run: StoredRun): boolean =>
  runGraph(plane, run).nodes.some(({ componentKey }) => componentKey === "native.mcp-call");
