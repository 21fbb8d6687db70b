import type { FileRecord } from "@corvane/client-sdk/controlPlane/operations/files.ts";
import type {
  OrchestrationEntryInput,
  OrchestrationEntryInputs,
} from "@corvane/client-sdk/messages/orchestrationInputs.ts";
import type { RunFailureCode } from "@corvane/client-sdk/orchestrations/failureTexts.ts";
import type { OrchestrationEntryForm } from "@corvane/client-sdk/orchestrations/entryForm.ts";
import type {
  ExecutableOrchestration,
  OrchestrationRunSummary,
} from "@corvane/client-sdk/orchestrations/runRecords.ts";
import { startsBlock, textBetween } from "@corvane/client-sdk/text/textBetween.ts";
import type { TextKind } from "@corvane/client-sdk/text/textKind.ts";
import { ownValue } from "@corvane/client-sdk/validation/values.ts";
import type { WorkOrchestrationRun } from "@corvane/client-sdk/workItems/collaboration.ts";
import type { MissedTimes } from "@corvane/client-sdk/schedules/missedTimes.ts";
import { createTranslator } from "@corvane/localization";
import type { Locale } from "@corvane/localization/locales.ts";
import { actAs } from "../executions/queue.ts";
import type { WorkerProfile } from "../executions/services.ts";
import { findFile, mayReadFile } from "../files/fileStore.ts";
import { ApiError, type ControlPlane, type WorkspaceCaller } from "../module.ts";
import { serviceKey } from "../services.ts";
import type { WorkspaceScope } from "../storage/records.ts";

export { confirmPresent, pruneConfirmations, unattendedStarts } from "./confirmations.ts";
export { toolServersOf } from "./toolSteps.ts";

export interface OrchestrationStart {
  readonly orchestrationId: string;
  readonly entryInput: OrchestrationEntryInput;
  readonly inputKind?: TextKind | undefined;
  /** The files that `bodyFileReferences` counts. */
  readonly fileIds: readonly string[];
  /** What asked for the run, such as a message in a chat. */
  readonly source: {
    readonly type: "GROUP_CHAT" | "TASK_COMMENT" | "WORK_ITEM" | "TRIGGER_DELIVERY" | "API" | "MANUAL";
    readonly id: string;
  };
  /** What the request is about, such as the task whose comment it is. Steps that name nothing get it with the form. */
  readonly about?: string | undefined;
  /** What a webhook's caller sent, for the graph's entry. */
  readonly payload?: unknown;
  /** What of the input its starter has typed, where that is known. */
  readonly userText?: string | undefined;
  /** Nobody has asked for it at the moment, so it and those that it calls keep to versions that the caller has confirmed. */
  readonly isUnattended?: boolean;
  /** The schedule's; its starter's by default. */
  readonly timeZone?: string | undefined;
  /** When its schedule was due. */
  readonly dueAt?: string | undefined;
  /** Only the desktop on which an employee starts it says it, with "API". All else follows from the source. */
  readonly isReadByOthers?: boolean | undefined;
  /** Another program has ordered it, and doesn't ask again. */
  readonly isOrder?: boolean;
  /** The run begins at the graph's webhook, if it has one. */
  readonly isWebhook?: boolean;
  /** The desktop that asked for it, where the run's agents then work. */
  readonly runtimeId?: string | undefined;
  /** Somebody has chosen it by name, so they wait for it while it is off. */
  readonly isRuntimeChosen?: boolean | undefined;
  /** The conversation that asked for it, which follows its runs. */
  readonly workbenchSessionId?: string | undefined;
}

export interface MissedStart extends WorkspaceScope {
  readonly triggerId: string;
  readonly orchestrationId: string;
  readonly runAsActorId: string;
  readonly locale: Locale;
  readonly times: MissedTimes;
  /** A code, unless nobody was there to start it. */
  readonly reason?: string;
}

export interface StoppedStarts extends WorkspaceScope {
  readonly orchestrationId: string;
  /** One schedule's, or those of calls. All that start by themselves if absent. */
  readonly of?: { readonly scheduleId: string } | "calls";
  readonly code: RunFailureCode;
}

/** How other domains start orchestrations. */
export interface OrchestrationLauncher {
  /** Those that the caller may start now, by name. */
  list(caller: WorkspaceCaller): readonly ExecutableOrchestration[];
  /** Throws unless the caller may start it. Without a version it is the active one's. */
  entryForm(caller: WorkspaceCaller, orchestrationId: string, snapshotId?: string): OrchestrationEntryForm;
  /** The same of the version that may start by itself in the caller's name. */
  unattendedForm(caller: WorkspaceCaller, orchestrationId: string): OrchestrationEntryForm;
  /** Everybody who may work for one that starts by itself in the caller's name, as far as its steps name them. */
  unattendedWorkers(caller: WorkspaceCaller, orchestrationId: string): WorkerProfile[];
  /**
   * Throws unless what may start by itself, or the version that is given, has a form that needs nobody to fill it in.
   */
  requireDefaults(
    caller: WorkspaceCaller,
    orchestrationId: string,
    start?: { readonly snapshotId?: string | undefined; readonly givesText?: boolean },
  ): void;
  /** Call it inside the transaction of the write that asks for the run. Checks as `entryForm` does. */
  start(caller: WorkspaceCaller, start: OrchestrationStart): { readonly runId: string };
  /** Whether a failed run can go on by itself where it failed, without doing something outside twice. */
  canRetry(scope: WorkspaceScope, runId: string): boolean;
  /** Throws unless it can. */
  retry(caller: WorkspaceCaller, runId: string): { readonly runId: string };
  /** At which step a run has failed, why, and what to do, in its starter's language. */
  whyFailed(run: FinishedRun): string;
  /** The members who keep a run waiting. */
  awaitedMembers(runId: string): string[];
  /** Lists the times at which a trigger should have started it, and nothing ran. */
  recordMissed(trigger: MissedStart): void;
  /** Whether a run may have changed something. */
  hasActed(runId: string): boolean;
  /** Ends what a trigger that is off now, or whatever starts a flow by itself, has left waiting. */
  endWaiting(stopped: StoppedStarts): void;
  /** Ends the runs that a source has asked for, or those of one orchestration, or one of them. */
  cancel(scope: WorkspaceScope, sourceId: string, orchestrationId?: string, runId?: string): void;
}

/** What somebody replies to stands apart, since only they give instructions: "Translate this" needs it. */
export function repliedToText(
  { locale }: Pick<WorkspaceCaller, "locale">,
  from: string,
  text: string,
  kind: TextKind,
): string {
  if (!text) return "";
  const said = textBetween(text, kind);
  const quoted = [from, startsBlock(said) ? `\n${said}` : said].filter(Boolean).join(":\n");
  return `${createTranslator(locale)("runs.repliedTo")}:\n${quoted.replace(/^/gm, "> ")}`;
}

/** What a text asks of the orchestrations that it mentions: each takes its own input, or else the text. */
export function startMentioned(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  orchestrationIds: readonly string[],
  {
    text,
    inputs = {},
    ...start
  }: Omit<OrchestrationStart, "orchestrationId" | "entryInput"> & {
    readonly text: string;
    readonly inputs?: OrchestrationEntryInputs | undefined;
  },
): { readonly runId: string; readonly orchestrationId: string }[] {
  if (orchestrationIds.length === 0) return [];
  const launcher = requireLauncher(plane);
  return orchestrationIds.map((orchestrationId) => {
    const given = ownValue(inputs, orchestrationId);
    const entryInput = given ?? {
      snapshotId: launcher.entryForm(caller, orchestrationId).snapshotId,
      input: text,
      fields: {},
    };
    return { ...launcher.start(caller, { ...start, orchestrationId, entryInput }), orchestrationId };
  });
}

export interface VariableValue {
  readonly value: string;
  /** It must show in no record, event or log. */
  readonly isSecret: boolean;
  /** It serves only as the whole address of a database step: nobody is to read the password in it. */
  readonly isConnection: boolean;
}

/** What `{{workspace.NAME}}` or `secret://NAME` stands for in a run; undefined when there is no such variable. */
export const orchestrationVariables =
  serviceKey<(scope: WorkspaceScope, orchestrationId: string, name: string) => VariableValue | undefined>(
    "orchestration variables",
  );

/** Provided by the module that runs orchestrations. */
export const orchestrationLauncher = serviceKey<OrchestrationLauncher>("orchestration launcher");

/**
 * The runs that a work item, a comment or a message has asked for, the newest first. It checks no access: call it for
 * what the caller may see.
 */
export const orchestrationRunsOfSource = serviceKey<
  (scope: WorkspaceScope, sourceId: string) => readonly WorkOrchestrationRun[]
>("orchestration runs of a source");

/** The work items whose approvers an orchestration needs as well as this one's. */
export const jointApprovals =
  serviceKey<(item: { readonly id: string; readonly originId?: string | undefined }) => readonly string[]>(
    "joint approvals",
  );

export interface FinishedRun extends OrchestrationRunSummary, WorkspaceScope {
  /** Its starter's language. */
  readonly locale: Locale;
}

/** The files that a finished run's results name, of those that its steps have made. */
export const orchestrationRunFiles =
  serviceKey<(run: FinishedRun) => readonly string[]>("orchestration run files");

/** The same for an answer to its starter, as far as they may read them. */
export function filesForStarter(plane: ControlPlane, run: FinishedRun): FileRecord[] {
  const { startedBy: actorId, workspaceId, locale } = run;
  const caller = actAs(plane, { actorId, workspaceId, locale });
  const ids = plane
    .service(orchestrationRunFiles)(run)
    .filter((id) => mayReadFile(plane, caller, id));
  return ids.flatMap((id) => findFile(plane, id) ?? []);
}

/** Whoever else tells of a run's end names this occasion, so that nobody is told twice. */
export const orchestrationEndKey = (runId: string): string => `orchestration-run:${runId}`;

/** Called in the transaction that ends a run. */
export const orchestrationRunObservers = serviceKey<(run: FinishedRun) => void>(
  "orchestration run observers",
);

/** Called in the transaction in which a run begins, waits, goes on or pauses, or what it waits for changes. */
export const orchestrationRunFollowers = serviceKey<(run: FinishedRun) => void>(
  "orchestration run followers",
);

export interface StoppedOrchestration {
  readonly id: string;
  readonly name: string;
  readonly isDeleted: boolean;
}

/** Called in the transaction in which the caller switches an orchestration off, or puts it into the trash. */
export const orchestrationStopObservers = serviceKey<
  (caller: WorkspaceCaller, orchestration: StoppedOrchestration) => void
>("orchestration stop observers");

/** Called in the transaction that removes an orchestration for good. */
export const orchestrationRemovalObservers = serviceKey<
  (scope: WorkspaceScope, orchestrationId: string) => void
>("orchestration removal observers");

export const orchestrationNotFound = () => new ApiError(422, "ORCHESTRATION_DEFINITION_NOT_FOUND");

/** Without a module that runs orchestrations there are none to be found. */
export function requireLauncher(plane: ControlPlane): OrchestrationLauncher {
  const [launcher] = plane.services(orchestrationLauncher);
  if (!launcher) throw orchestrationNotFound();
  return launcher;
}
