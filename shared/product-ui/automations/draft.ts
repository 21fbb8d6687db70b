/*
 * Holds the editable form of an automation and converts it both ways. `newDraft` or `draftOf`
 * makes a draft, the screens change it, and `createForm` or `updateForm` turns it into the flat
 * string fields of a command through `definitionFields`. The form shows days where the record
 * holds exact times, so an update compares the draft with the stored automation and keeps the
 * times whose day is unchanged. Helpers such as `targetOf` override choices that don't fit the
 * chosen executor, without erasing them from the draft.
 */
import type { LocalDirectorySelection } from "@corvane/client-sdk/automations/commands.ts";
import {
  DEFAULT_RELIABILITY,
  RELIABILITY_RANGES,
  type AutomationTrigger,
  type CONCURRENCY_POLICIES,
  type ReliabilityPolicy,
} from "@corvane/client-sdk/automations/definition.ts";
import {
  automationExecutionModeForTarget,
  composeAutomationDescription,
  opensWorkspaceConversation,
  type OwnLoginsUse,
} from "@corvane/client-sdk/automations/profile.ts";
import { defaultAutomationProfile } from "@corvane/client-sdk/automations/profileDefaults.ts";
import { withTypedFolders } from "@corvane/client-sdk/automations/readFolders.ts";
import type { Automation, AutomationTemplate } from "@corvane/client-sdk/automations/records.ts";
import type { ConnectorUse } from "@corvane/client-sdk/connectors/agreedUse.ts";
import type { ActorOption } from "@corvane/client-sdk/quickCreate/actorPage.ts";
import { trimText } from "@corvane/client-sdk/text/trimText.ts";
import { localTimeZone } from "@corvane/client-sdk/automations/schedule.ts";
import { comesDue } from "../components/schedules/ScheduleField.tsx";
import { modelChoiceValue, parseModelChoice } from "../models/modelChoices.tsx";
import type { AutomationForm } from "./context.ts";

/**
 * Counted in code points, since the text is split with `Array.from`.
 */
const MAX_DERIVED_TITLE = 60;
/**
 * Stands for no end. `localDay` reads years from 9999 on as an empty day, so an empty last day
 * survives being saved and opened again.
 */
const NEVER = "9999-12-31T00:00:00.000Z";

/**
 * Taken from the ranges, so a setting added there is also sent by `definitionFields`.
 */
export const RELIABILITY_FIELDS = Object.keys(RELIABILITY_RANGES) as (keyof ReliabilityPolicy)[];

/**
 * These two share the field `place` with the ids of logical runtimes, so no runtime may have
 * either as its id.
 */
export const OWN_COMPUTER = "own";
export const CLOUD = "cloud";

/**
 * Written when `catchesUp` is on, and assumed by `draftOf` when a profile names no policy.
 */
const CATCH_UP = "AUTO_BACKFILL";

export interface AutomationDraft extends ReliabilityPolicy {
  /** Empty takes the beginning of the task. */
  readonly title: string;
  readonly runbook: string;
  /** Undefined for only a model. */
  readonly executor: ActorOption | undefined;
  readonly usesModel: boolean;
  /** A value of `modelChoiceValue`. */
  readonly model: string;
  readonly triggers: readonly AutomationTrigger[];
  readonly target: "task" | "conversation";
  readonly reuseConversation: boolean;
  /** Without a bookmark it is the one that the automation has already. */
  readonly directory: Partial<LocalDirectorySelection> | undefined;
  /** One of the above, or a logical runtime. */
  readonly place: string;
  readonly projectId: string;
  readonly subscriberIds: readonly string[];
  /** Nobody is asked when it runs, so this agrees that others read what these logins open. */
  readonly usesOwnLogins: OwnLoginsUse;
  /** And this to what colleagues' connectors of its executor do. */
  readonly connectorUse: readonly ConnectorUse[];
  readonly concurrencyPolicy: (typeof CONCURRENCY_POLICIES)[number];
  /** As in a date field; empty to begin at once. */
  readonly firstDay: string;
  /** The last day, as in a date field; empty for no end. */
  readonly lastDay: string;
  /** Whether it starts later when it could not on time. */
  readonly catchesUp: boolean;
}

/**
 * `usesModel` is checked first, because a draft can still hold an executor while it is set to use
 * a model.
 */
export const startsFlow = ({ usesModel, executor }: Pick<AutomationDraft, "usesModel" | "executor">) =>
  !usesModel && executor?.type === "ORCHESTRATION";

/** Flows run on the control plane, whose runs no conversation follows. */
export const targetOf = (draft: AutomationDraft): AutomationDraft["target"] =>
  startsFlow(draft) ? "task" : draft.target;

/** Their owner's conversations use these logins anyway. */
export const mayUseOwnLogins = (draft: AutomationDraft): boolean => targetOf(draft) === "task";

/**
 * The default is 9:00 from Monday to Friday in the local time zone. It also applies when undefined
 * is passed, as `newDraft` does for a template without a schedule.
 */
export const newSchedule = (schedule = "0 9 * * 1-5"): AutomationTrigger => ({
  kind: "SCHEDULE",
  enabled: true,
  schedule,
  timezone: localTimeZone(),
});

/**
 * This settles the usual policy that `changeTriggers` follows. Adding a webhook to a draft with a
 * schedule and SKIP moves it to QUEUE, and removing the webhook moves it back. A policy that
 * differs from the usual one before the change is kept.
 */
const isCalled = (triggers: AutomationDraft["triggers"]): boolean =>
  triggers.some(({ kind }) => kind === "WEBHOOK" || kind === "API");

/** What a call brings would be lost with a run that is skipped. */
const usualPolicy = (triggers: AutomationDraft["triggers"]) => (isCalled(triggers) ? "QUEUE" : "SKIP");

/** Whatever else its user has chosen for runs that overlap stays. */
export const changeTriggers = (
  { concurrencyPolicy, triggers: before }: AutomationDraft,
  triggers: AutomationDraft["triggers"],
): Partial<AutomationDraft> => ({
  triggers,
  ...(concurrencyPolicy === usualPolicy(before) && { concurrencyPolicy: usualPolicy(triggers) }),
});

/**
 * The SKIP below is the usual policy for a single schedule. Were it another, `changeTriggers`
 * would take it for the user's choice and leave it when a webhook is added.
 */
export const newDraft = (template?: AutomationTemplate): AutomationDraft => ({
  title: template?.title ?? "",
  runbook: template?.runbook ?? "",
  executor: undefined,
  usesModel: true,
  model: "",
  triggers: [newSchedule(template?.schedule)],
  target: "task",
  reuseConversation: false,
  directory: undefined,
  place: OWN_COMPUTER,
  projectId: "",
  subscriberIds: [],
  usesOwnLogins: false,
  connectorUse: [],
  concurrencyPolicy: "SKIP",
  firstDay: "",
  lastDay: "",
  catchesUp: true,
  ...DEFAULT_RELIABILITY,
});

/** In the form of a date field. */
function localDay(time: string): string {
  // The day is that of the local calendar: 2027-01-02T20:00:00Z is "2027-01-03" in Tokyo. An empty
  // or unreadable time gives an invalid date and so an empty day.
  const date = new Date(time);
  if (Number.isNaN(date.getTime()) || date.getFullYear() >= 9999) return "";
  const two = (value: number) => String(value).padStart(2, "0");
  // Months count from 0, hence the 1. The padding matters beyond looks, as `areTriggersValid`
  // compares days as strings.
  return `${date.getFullYear()}-${two(date.getMonth() + 1)}-${two(date.getDate())}`;
}

/**
 * A beginning that has passed shows as empty. So does a missing one, since parsing "" gives NaN,
 * which is not greater than the present time.
 */
const firstDayOf = ({ validFrom = "" }: Automation): string =>
  Date.parse(validFrom) > Date.now() ? localDay(validFrom) : "";

/**
 * The source "AUTOMATION" marks one that runs on a model alone, so it has no executor in the
 * draft. The directory gets its path without a bookmark, which tells `definitionFields` that no
 * folder was newly picked.
 */
export function draftOf(automation: Automation): AutomationDraft {
  const { executor, profile, executionLocation, executionLogicalRuntimeId } = automation;
  const { source, id, name } = executor;
  // Either sign is enough, and it outranks a logical runtime id that the automation may also have.
  const isCloud = profile?.executionEnvironment === "cloud" || executionLocation === "SERVER";
  const { modelProvider, modelId, localDirectoryPath } = profile ?? {};
  return {
    title: automation.title,
    runbook: automation.runbook,
    executor: source === "AUTOMATION" ? undefined : { type: source, id, name },
    usesModel: source === "AUTOMATION",
    model: modelProvider && modelId ? modelChoiceValue(modelProvider, modelId) : "",
    triggers: automation.triggers,
    target: opensWorkspaceConversation(profile) ? "conversation" : "task",
    reuseConversation: profile?.reuseConversation === true,
    directory: localDirectoryPath ? { path: localDirectoryPath } : undefined,
    place: isCloud ? CLOUD : (executionLogicalRuntimeId ?? OWN_COMPUTER),
    projectId: automation.projectId ?? "",
    subscriberIds: automation.subscriberIds,
    usesOwnLogins: profile?.usesOwnLogins ?? false,
    connectorUse: automation.connectorUse ?? [],
    concurrencyPolicy: automation.concurrencyPolicy,
    firstDay: firstDayOf(automation),
    lastDay: localDay(automation.expiresAt ?? ""),
    catchesUp: (profile?.backfillPolicy ?? CATCH_UP) === CATCH_UP,
    ...(automation.reliabilityPolicy ?? DEFAULT_RELIABILITY),
  };
}

/**
 * A date and time without an offset is read as local, so the end is the last second of that local
 * day. In Tokyo "2027-01-02" gives 2027-01-02T14:59:59.000Z.
 */
const endOf = (lastDay: string): string => (lastDay ? new Date(`${lastDay}T23:59:59`).toISOString() : NEVER);

/**
 * Local midnight of the first day, or the present moment when none is given.
 */
const beginningOf = (firstDay: string): string =>
  (firstDay ? new Date(`${firstDay}T00:00:00`) : new Date()).toISOString();

const dueOf = ({ schedule = "", timezone = "" }: AutomationTrigger) => ({ schedule, timezone });

/** Whether it still comes due once by its last day. What isn't scheduled always can. */
export const isDueBy = (lastDay: string, trigger: AutomationTrigger): boolean =>
  trigger.kind !== "SCHEDULE" || comesDue(dueOf(trigger), endOf(lastDay));

/**
 * Days in year-month-day form sort as strings in the order of time, and an empty first day sorts
 * before any other. A single schedule that can't come due by the last day makes the whole draft
 * invalid.
 */
export const areTriggersValid = ({ triggers, firstDay, lastDay }: AutomationDraft): boolean =>
  triggers.length > 0 &&
  (lastDay === "" || firstDay <= lastDay) &&
  triggers.every((trigger) => isDueBy(lastDay, trigger));

/**
 * A typed title wins, then the executor's name if the task is blank, then the first text of the
 * task. The pattern skips leading "#" and white space and stops at the line's end: "## Weekly
 * report" above more text gives "Weekly report". Cutting an array of code points keeps an emoji's
 * surrogate pair whole. The result is empty when nothing is filled in.
 */
const titleOf = ({ title, runbook, executor }: AutomationDraft): string =>
  title.trim() ||
  (runbook.trim() === "" && executor?.name) ||
  Array.from(/[^#\s].*/.exec(runbook)?.[0] ?? "")
    .slice(0, MAX_DERIVED_TITLE)
    .join("");

/**
 * Filters are dropped if blank but not trimmed otherwise. A trigger without a list keeps
 * undefined.
 */
const withoutBlankFilters = (trigger: AutomationTrigger): AutomationTrigger => ({
  ...trigger,
  eventFilters: trigger.eventFilters?.filter((text) => text.trim() !== ""),
});

/**
 * The cloud shares the default location here; what sets it apart is `executionEnvironment` in the
 * profile. A conversation ignores the chosen place.
 */
function placeFields(draft: AutomationDraft): Record<string, string> {
  const { place } = draft;
  if (targetOf(draft) === "conversation" || place === OWN_COMPUTER || place === CLOUD)
    return { executionLocation: "PRINCIPAL_DEFAULT" };
  return { executionLocation: "LOGICAL_RUNTIME", executionLogicalRuntimeId: place };
}

/** The definition, on top of what the form doesn't show of `automation`. */
function definitionFields(
  draft: AutomationDraft,
  automation: Automation | undefined,
): Record<string, string> {
  const { runbook, directory, place, firstDay, lastDay } = draft;
  const target = targetOf(draft);
  const isConversation = target === "conversation";
  // The stored model and folder are taken out of the profile below and put back from the draft
  // alone. Otherwise one that the user has removed would live on in the saved profile.
  const { provider, model } = parseModelChoice(draft.model);
  const {
    modelProvider: _provider,
    modelId: _model,
    localDirectoryPath: _path,
    ...profile
  } = automation?.profile ?? defaultAutomationProfile();
  // Choices that don't fit the target are switched off here: own logins and the cloud need a task,
  // while the folder and reuse need a conversation. The draft itself still holds them, so
  // switching the target back brings them back.
  const description = composeAutomationDescription(trimText(runbook), {
    ...withTypedFolders(profile, automation?.runbook ?? "", runbook),
    ...(draft.usesModel && model && { modelProvider: provider, modelId: model }),
    ...(isConversation && directory?.path && { localDirectoryPath: directory.path }),
    showInWorkspace: isConversation,
    reuseConversation: isConversation && draft.reuseConversation,
    usesOwnLogins: mayUseOwnLogins(draft) && draft.usesOwnLogins,
    executionEnvironment: !isConversation && place === CLOUD ? "cloud" : "local",
    backfillPolicy: draft.catchesUp ? CATCH_UP : "SKIP",
  });
  // The stored mode stays while the target is the same, as the form can't show a finer difference
  // between modes. A flow gets the mode derived from its target.
  const keepsTarget = automation && draftOf(automation).target === target && !startsFlow(draft);
  // Without this, changing just the title would move a beginning at 15:30 to midnight, or one
  // already past to the present moment.
  const keepsBeginning = automation?.validFrom && firstDayOf(automation) === firstDay;
  // Likewise an end in the middle of its day keeps its hour until the user picks another day.
  const keepsEnd = automation?.expiresAt && localDay(automation.expiresAt) === lastDay;
  // A command's fields are strings, so lists travel as JSON and numbers as text. Connector use is
  // emptied for a model, which has no executor. The separate folder fields need a bookmark, so a
  // folder that came from `draftOf` is sent in the description alone.
  return {
    title: titleOf(draft),
    description,
    mode: keepsTarget ? automation.mode : automationExecutionModeForTarget(target),
    concurrencyPolicy: draft.concurrencyPolicy,
    ...Object.fromEntries(RELIABILITY_FIELDS.map((name) => [name, String(draft[name])])),
    validFrom: (keepsBeginning && automation.validFrom) || beginningOf(firstDay),
    expiresAt: keepsEnd ? (automation.expiresAt ?? NEVER) : endOf(lastDay),
    ...placeFields(draft),
    projectId: draft.projectId,
    subscriberIds: JSON.stringify(draft.subscriberIds),
    connectorUse: JSON.stringify(draft.usesModel ? [] : draft.connectorUse),
    triggers: JSON.stringify(draft.triggers.map(withoutBlankFilters)),
    ...(isConversation &&
      directory?.path &&
      directory.bookmark && {
        localDirectoryPath: directory.path,
        localDirectoryBookmark: directory.bookmark,
      }),
  };
}

/**
 * With no executor chosen this adds no fields at all, not empty ones.
 */
const executorFields = ({ executor }: AutomationDraft): Record<string, string> =>
  executor
    ? {
        executorKind: executorKindOf(executor),
        executorId: executor.id,
      }
    : {};

/**
 * Squads and flows keep their kind, and other types are sent as AGENT.
 */
export const executorKindOf = ({ type }: Pick<ActorOption, "type">) =>
  type === "SQUAD" || type === "ORCHESTRATION" ? type : "AGENT";

/**
 * The key comes from the caller, who decides which attempts count as the same creation. A model
 * also gets the runbook as typed, while the description holds the trimmed one.
 */
export function createForm(draft: AutomationDraft, idempotencyKey: string): AutomationForm {
  const { provider, model } = parseModelChoice(draft.model);
  return {
    command: "create",
    idempotencyKey,
    ...definitionFields(draft, undefined),
    ...(draft.usesModel
      ? { executorMode: "QUICK", runbook: draft.runbook, modelProvider: provider, modelId: model }
      : { executorMode: "EXISTING", ...executorFields(draft) }),
  };
}

export function updateForm(draft: AutomationDraft, automation: Automation): AutomationForm {
  // Compares ids alone. If nothing is chosen the ids differ, but `executorFields` then adds
  // nothing, so the stored executor isn't overwritten.
  const isSame = draft.executor?.id === automation.executorId;
  return {
    command: "update",
    automationId: automation.id,
    version: String(automation.version),
    ...definitionFields(draft, automation),
    // An executor that is gone must not keep its user from changing anything else.
    ...(!draft.usesModel && !isSame && executorFields(draft)),
  };
}
