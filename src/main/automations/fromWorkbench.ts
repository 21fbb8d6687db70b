/*
 * Creates a scheduled automation from what an agent asks for in a conversation, and lists the
 * connectors that its executor would use. Creation checks the input and the local store first,
 * then settles executor, directory and profile, creates the automation, authorizes its runs and
 * saves the directory binding. Bad input thus fails before anything is created. One idempotency
 * key goes to the quick executor, the new directory and the automation, so a repeated request
 * presents the same key to each.
 */
import {
  automationIdentifier,
  ensurePublishedAutomationExecutorWithClient,
  ensureQuickAutomationExecutorWithClient,
  loadAutomationCreationOptionsWithClient,
  loadAutomationExecutors,
  loadAutomationExecutorWithClient,
} from "@corvane/client-sdk/automations/client.ts";
import { AUTOMATION_LIMITS } from "@corvane/client-sdk/automations/definition.ts";
import {
  automationExecutionModeForTarget,
  automationWorkspaceConversationEnabled,
  composeAutomationDescription,
} from "@corvane/client-sdk/automations/profile.ts";
import { defaultAutomationProfile } from "@corvane/client-sdk/automations/profileDefaults.ts";
import { endOfOnlyTime } from "@corvane/client-sdk/automations/schedule.ts";
import type { AutomationExecutorOption } from "@corvane/client-sdk/automations/records.ts";
import type { ConnectorUse, OfferedConnectorUse } from "@corvane/client-sdk/connectors/agreedUse.ts";
import { createTranslator } from "@corvane/localization/translator.ts";
import { authorizeOwnRuns } from "./commands.ts";
import { boundedRequired, materializeDefinition, TRIGGER_INVALID, validateTrigger } from "./definition.ts";
import {
  MAX_BOOKMARK_LENGTH,
  requiredLocalDirectoryPath,
  type AutomationDirectories,
} from "./directories.ts";
import type { AutomationScope } from "./scope.ts";

/** By id, by name or none, for only a model. */
export interface ChosenExecutor {
  /**
   * Kind and id belong together, and one without the other is refused. If both are there, they win
   * over a name.
   */
  readonly executorKind?: "AGENT" | "SQUAD" | undefined;
  readonly executorId?: string | undefined;
  readonly executorName?: string | undefined;
}

/**
 * The agent chooses the words and the times; directory and bookmark are the conversation's own. Without them, an
 * automation that opens conversations gets a directory for itself.
 */
export interface WorkbenchAutomationInput extends ChosenExecutor {
  readonly title: string;
  readonly runbook: string;
  readonly schedule: string;
  readonly timezone: string;
  /** Only at the first of its times. */
  readonly once?: boolean | undefined;
  readonly idempotencyKey: string;
  readonly executionEnvironment?: "local" | "cloud" | undefined;
  /**
   * Ignored for cloud runs. Otherwise a path needs its bookmark, and a bookmark without a path has
   * no effect.
   */
  readonly localDirectoryPath?: string | undefined;
  readonly localDirectoryBookmark?: string | undefined;
  /**
   * Only a wish: cloud runs turn it off, and the executor's kind has a say as well.
   */
  readonly showInWorkspace: boolean;
  /**
   * Takes effect only if the automation really opens conversations in the workspace.
   */
  readonly reuseConversation?: boolean | undefined;
  /** What its user has agreed to of colleagues' connectors. */
  readonly connectorUse?: readonly ConnectorUse[] | undefined;
  /** The folders that its runs may read besides their own, as its user has agreed to. */
  readonly readFolders?: readonly string[] | undefined;
}

export interface WorkbenchAutomationResult {
  readonly id: string;
  readonly title: string;
  /** It exists, but can't run yet. */
  readonly authorizationRequired?: true;
}

const MAX_NAME_LENGTH = 160;
const MAX_EXECUTOR_DESCRIPTION = 2000;
/**
 * Options from other sources can't be found by name, though kind and id may still point to them.
 */
const NAMED_SOURCES: readonly string[] = ["AGENT", "DIGITAL_EMPLOYEE", "SQUAD"];

/**
 * NFKC folds compatibility forms, so full-width letters equal plain ones. Both the wanted name and
 * each candidate have to pass through here, or equal names would miss each other.
 */
export const normalizeExecutorName = (name: string): string =>
  name.normalize("NFKC").trim().toLocaleLowerCase();

/** Only listed workers and squads can be meant by a name. */
export function resolveNamedAutomationExecutor(
  candidates: readonly AutomationExecutorOption[],
  requested: string,
): AutomationExecutorOption {
  const wanted = normalizeExecutorName(requested);
  const found = candidates.filter(
    ({ source, name }) => NAMED_SOURCES.includes(source) && normalizeExecutorName(name) === wanted,
  );
  const [only] = found;
  if (!only) throw new Error(`DESKTOP_AUTOPILOT_EXECUTOR_NOT_FOUND:${requested}`);
  // Equal names aren't settled by their order. The error lists the choices instead, for example
  // AGENT:Reports(Editor)|SQUAD:Reports, so that the caller can tell them apart.
  if (found.length === 1) return only;
  const choices = found.map(
    ({ source, name, roleTitle }) => `${source}:${name}${roleTitle ? `(${roleTitle})` : ""}`,
  );
  throw new Error(`DESKTOP_AUTOPILOT_EXECUTOR_AMBIGUOUS:${choices.join("|")}`);
}

/**
 * Undefined means that nobody was chosen, and creation then falls back to a model. A kind with an
 * id is returned without looking it up among the candidates; only a name needs them.
 */
function chooseExecutor(
  candidates: readonly AutomationExecutorOption[],
  { executorKind: kind, executorId: id, executorName }: ChosenExecutor,
): Pick<AutomationExecutorOption, "kind" | "id"> | undefined {
  // The two sides differ if just one value is absent: AGENT without an id compares false with true
  // and is refused.
  if ((kind === undefined) !== (id === undefined)) throw new Error("DESKTOP_AUTOPILOT_EXECUTOR_INVALID");
  if (kind && id) return { kind, id };
  return executorName === undefined ? undefined : resolveNamedAutomationExecutor(candidates, executorName);
}

/** What the automation would use of colleagues' connectors, for its user to agree to. */
export async function listConnectorsFromWorkbench(
  { api }: AutomationScope,
  executor: ChosenExecutor,
): Promise<readonly OfferedConnectorUse[]> {
  // The executors are loaded only if a name has to be resolved. With nobody chosen there is
  // nothing to ask for, and the list stays empty.
  const isNamed = executor.executorId === undefined && executor.executorName !== undefined;
  const chosen = chooseExecutor(isNamed ? await loadAutomationExecutors(api) : [], executor);
  return chosen ? api.listAutomationConnectorsV1(chosen.kind, chosen.id) : [];
}

export async function createAutomationFromWorkbench(
  scope: AutomationScope,
  directories: AutomationDirectories,
  input: WorkbenchAutomationInput,
): Promise<WorkbenchAutomationResult> {
  const { api } = scope;
  const title = boundedRequired(input.title, AUTOMATION_LIMITS.title);
  const runbook = boundedRequired(input.runbook, AUTOMATION_LIMITS.runbook);
  const schedule = boundedRequired(input.schedule, AUTOMATION_LIMITS.schedule);
  const timezone = boundedRequired(input.timezone, AUTOMATION_LIMITS.schedule);
  const idempotencyKey = boundedRequired(input.idempotencyKey, AUTOMATION_LIMITS.idempotencyKey);
  const isCloud = input.executionEnvironment === "cloud";
  // False for a cloud run or without a path, which lets the choice of directory below fall through
  // to a new one.
  const given = !isCloud &&
    input.localDirectoryPath !== undefined && {
      path: requiredLocalDirectoryPath(input.localDirectoryPath),
      bookmark: boundedRequired(input.localDirectoryBookmark, MAX_BOOKMARK_LENGTH),
    };
  const executorName =
    input.executorName === undefined ? undefined : boundedRequired(input.executorName, MAX_NAME_LENGTH);
  // The text is already trimmed, so the split counts real fields: "0 9 * * 1" has five, while a
  // form with seconds has six and is refused.
  if (schedule.split(/\s+/).length !== 5) throw new Error(TRIGGER_INVALID);
  const trigger = { kind: "SCHEDULE", schedule, timezone, enabled: true } as const;
  validateTrigger(trigger);
  // Cloud runs get no local binding, so a damaged store needn't stop them.
  if (!isCloud) await directories.requireReadableStore(scope);

  const options = await loadAutomationCreationOptionsWithClient(api, scope, executorName !== undefined);
  // The checked name has to come after the spread, or the untrimmed one from the input would be
  // used.
  const chosen = chooseExecutor(options.executors, { ...input, executorName });
  // Without a chosen executor the first model on offer is taken; if there is none either, the
  // request ends here.
  const model = chosen ? undefined : options.models[0];
  if (!chosen && !model) throw new Error("AUTOMATION_MODEL_REQUIRED");
  // Both branches yield an executor with a kind and an id. Cutting the runbook at 2,000 UTF-16
  // units can split a surrogate pair; toWellFormed replaces the lone half, so the description
  // remains valid Unicode.
  const executor = chosen
    ? await ensurePublishedAutomationExecutorWithClient(
        api,
        await loadAutomationExecutorWithClient(api, chosen.kind, chosen.id),
        createTranslator(scope.state.locale)("automation.existingAgent.releaseSummary"),
      )
    : await ensureQuickAutomationExecutorWithClient(api, {
        modelProvider: model?.provider ?? "",
        modelId: model?.model ?? "",
        idempotencyKey,
        generatedName: title,
        generatedDescription: runbook.slice(0, MAX_EXECUTOR_DESCRIPTION).toWellFormed(),
      });

  // Depends on the executor's kind, so it can't be decided before the executor is known.
  const showInWorkspace =
    !isCloud && automationWorkspaceConversationEnabled(executor.kind, input.showInWorkspace);
  // A given directory is kept even if no conversation is opened, but a new one is made only for
  // conversations. In the remaining case this is false, and the profile gets no path.
  const localDirectory =
    given || (showInWorkspace && (await directories.createOwnDirectory(scope, idempotencyKey)));
  // The defaults come first because later fields replace them. Spreading undefined or false adds
  // nothing, so an absent model or directory leaves the defaults alone.
  const profile = {
    ...defaultAutomationProfile(),
    ...(model && { modelProvider: model.provider, modelId: model.model }),
    ...(localDirectory && { localDirectoryPath: localDirectory.path }),
    showInWorkspace,
    reuseConversation: showInWorkspace && input.reuseConversation === true,
    executionEnvironment: isCloud ? ("cloud" as const) : ("local" as const),
    readFolders: input.readFolders ?? [],
  };
  // The profile travels inside the description. An automation for a single time is an ordinary
  // schedule with an expiry derived from it. Connector agreements go along only with a chosen
  // executor, not with one built from a model.
  const created = await api.createAutomationV1(
    materializeDefinition({
      title,
      description: composeAutomationDescription(runbook, profile),
      mode: automationExecutionModeForTarget(showInWorkspace ? "conversation" : "task"),
      concurrencyPolicy: "SKIP",
      executorKind: executor.kind,
      executorId: executor.id,
      subscriberIds: [],
      triggers: [trigger],
      expiresAt: input.once ? endOfOnlyTime(schedule, timezone) : undefined,
      connectorUse: chosen && input.connectorUse,
      idempotencyKey,
    }),
  );
  const id = automationIdentifier(created.id);
  if (id === undefined) throw new Error("DESKTOP_AUTOPILOT_ID_MISSING");
  // A failure from here on would have the agent create it again.
  let isReady = await authorizeOwnRuns(scope, id);
  // The binding needs the new automation's id, so it can't be saved earlier. If saving fails, the
  // automation stays and the result reports authorizationRequired.
  if (localDirectory) {
    try {
      await directories.saveWorkspaceConversationBinding(scope, id, localDirectory);
    } catch (failure) {
      console.error("AUTOMATION_WORKSPACE_BINDING_NOT_SAVED", failure);
      isReady = false;
    }
  }
  return { id, title, ...(!isReady && { authorizationRequired: true }) };
}
