/*
 * Carries out the autopilot commands of the desktop against the control plane. `runCommand` checks
 * the automation's id and picks the handler for the command's type, which answers with a
 * translated message and, for some commands, a destination, a conversation or a webhook
 * credential. CREATE and UPDATE share one path: local checks, then an executor with a release,
 * then the cloud record, then `finishSave` for what belongs to this desktop. What can refuse a
 * save therefore comes before the cloud write where possible, and trouble in `finishSave` with the
 * folder or the authorization only changes the notice.
 */
import {
  automationIdentifier,
  ensurePublishedAutomationExecutorWithClient,
  ensureQuickAutomationExecutorWithClient,
  loadAutomationExecutorWithClient,
} from "@corvane/client-sdk/automations/client.ts";
import type {
  AutomationWebhookCredential,
  AutomationWorkspaceConversation,
  AutopilotCommand,
  AutopilotCommandResult,
  AutopilotCommandType,
  QuickExecutorInput,
} from "@corvane/client-sdk/automations/commands.ts";
import {
  AUTOMATION_LIMITS,
  type AutomationDefinition,
  type AutomationDefinitionPatch,
} from "@corvane/client-sdk/automations/definition.ts";
import { automationFailureText } from "@corvane/client-sdk/automations/failures.ts";
import {
  extractAutomationProfile,
  opensWorkspaceConversation,
} from "@corvane/client-sdk/automations/profile.ts";
import type { AutomationRun } from "@corvane/client-sdk/automations/runs.ts";
import type { AutomationWebhookSecrets } from "@corvane/client-sdk/controlPlane/operations/automations.ts";
import { createRetryKeys } from "@corvane/client-sdk/controlPlane/retryKeys.ts";
import { isCount } from "@corvane/client-sdk/validation/values.ts";
import type { Translate } from "@corvane/localization/translator.ts";
import {
  bounded,
  boundedRequired,
  materializeDefinition,
  materializePatch,
  requireUuid,
  validateDefinition,
} from "./definition.ts";
import type { AutomationDirectories } from "./directories.ts";
import type { AutomationScope } from "./scope.ts";

/**
 * Bounds the token, the signing secret and the time of issue alike.
 */
const MAX_SECRET_LENGTH = 200;

/** Another try after a lost response starts no second run. */
const startOnce = createRetryKeys();

/**
 * `baseUrl` ends up in the webhook endpoint. `waitForConversation` may resolve to undefined, and
 * TRIGGER then answers without a conversation.
 */
export interface CommandContext {
  readonly scope: AutomationScope;
  readonly translate: Translate;
  readonly baseUrl: string;
  readonly directories: AutomationDirectories;
  readonly waitForConversation: (run: AutomationRun) => Promise<AutomationWorkspaceConversation | undefined>;
}

/**
 * Mapped over the command types, so a new type doesn't compile until it has a handler, and a
 * handler sees the fields of its own command. The result comes without its `kind`.
 */
type Handlers = {
  readonly [Type in AutopilotCommandType]: (
    context: CommandContext,
    command: AutopilotCommand<Type>,
  ) => Promise<Omit<AutopilotCommandResult, "kind">>;
};

/**
 * An entity tag includes its quotes: version 7 becomes `"7"`. Anything that isn't a count throws
 * before a request goes out.
 */
const entityTag = (version: unknown): string => {
  if (!isCount(version)) throw new Error("DESKTOP_AUTOPILOT_VERSION_INVALID");
  return `"${version}"`;
};

/**
 * With an id this leads to the automation, without one to the list, where DELETE ends.
 */
const routeOf = (workspaceSlug: string, automationId?: string) =>
  `/${workspaceSlug}/autopilots${automationId === undefined ? "" : `/${automationId}`}`;

/** Whether the runs may act in the caller's name now. */
export const authorizeOwnRuns = ({ api }: AutomationScope, automationId: string): Promise<boolean> =>
  api.authorizeAutomationRunsV1(automationId).then(
    () => true,
    () => false,
  );

/** With an executor that is only a model. */
async function quickDefinition(
  { scope, translate }: CommandContext,
  definition: AutomationDefinition,
  { modelProvider, modelId, idempotencyKey, ...named }: QuickExecutorInput,
): Promise<AutomationDefinition> {
  // Bounded first, because the title also goes into the generated name and description.
  const title = boundedRequired(named.title, AUTOMATION_LIMITS.title);
  const { kind, id } = await ensureQuickAutomationExecutorWithClient(scope.api, {
    modelProvider: boundedRequired(modelProvider, 80),
    modelId: boundedRequired(modelId, 200),
    idempotencyKey: boundedRequired(idempotencyKey, AUTOMATION_LIMITS.idempotencyKey),
    generatedName: translate("automation.quickAgent.generatedName", { title }),
    generatedDescription: translate("automation.quickAgent.generatedDescription", { title }),
  });
  // Replaces whatever executor the definition came with.
  return { ...definition, executorKind: kind, executorId: id };
}

/**
 * The kind and id in the result are those that come back with the release, not necessarily those
 * passed in. A patch stays a patch: only its executor fields are replaced.
 */
async function publishedDefinition<Definition extends AutomationDefinition | AutomationDefinitionPatch>(
  { scope: { api }, translate }: CommandContext,
  definition: Definition,
  isCurrent = false,
): Promise<Definition> {
  const { executorKind, executorId } = definition;
  if (!executorKind || !executorId) throw new Error("DESKTOP_AUTOPILOT_EXECUTOR_INVALID");
  const executor = await loadAutomationExecutorWithClient(api, executorKind, executorId, isCurrent);
  const summary = translate("automation.existingAgent.releaseSummary");
  const { kind, id } = await ensurePublishedAutomationExecutorWithClient(api, executor, summary);
  return { ...definition, executorKind: kind, executorId: id };
}

/** A patch without an executor keeps the present one. */
async function publishedPatch(
  context: CommandContext,
  automationId: string,
  patch: AutomationDefinitionPatch,
): Promise<{ readonly complete: AutomationDefinitionPatch; readonly wasEnabled?: boolean }> {
  // A patch with just one of the two fields also passes unchanged. `wasEnabled` then stays
  // undefined, which UPDATE takes as false.
  if (!patch.executorKind || !patch.executorId) return { complete: patch };
  // One read answers two questions: whether the patch names the present executor, and whether the
  // automation was on before the save.
  const { executorKind, executorId, enabled } = await context.scope.api.getAutomationV1(automationId);
  // Only the patch's id is lower-cased, so the comparison relies on lower-case ids in the record.
  const isCurrent = executorKind === patch.executorKind && executorId === patch.executorId.toLowerCase();
  return { complete: await publishedDefinition(context, patch, isCurrent), wasEnabled: enabled };
}

function webhookCredential(
  { baseUrl }: CommandContext,
  { token, signingSecret, issuedAt }: AutomationWebhookSecrets,
): AutomationWebhookCredential {
  // One slash at the end of the base address is dropped, so that the path doesn't begin with two.
  return {
    token: boundedRequired(token, MAX_SECRET_LENGTH),
    signingSecret: boundedRequired(signingSecret, MAX_SECRET_LENGTH),
    issuedAt: boundedRequired(issuedAt, MAX_SECRET_LENGTH),
    endpoint: `${baseUrl.replace(/\/$/, "")}/v1/automation-webhooks`,
  };
}

/** The cloud's record is there by then, so a failure must not read as if it weren't. */
async function finishSave(
  { scope, translate, directories }: CommandContext,
  {
    id,
    enabled,
    executorKind,
  }: { readonly id: string; readonly enabled: boolean; readonly executorKind: string },
  localDirectory: AutopilotCommand<"CREATE">["localDirectory"],
  notice: "created" | "saved",
  wasEnabled: boolean,
): Promise<string> {
  // Stays true when no folder was chosen. A folder that couldn't be stored leads to the same
  // notice as a missing authorization.
  let isReady = true;
  if (localDirectory) {
    isReady = await directories.saveWorkspaceConversationBinding(scope, id, localDirectory).then(
      () => true,
      (failure: unknown) => {
        console.error("AUTOMATION_WORKSPACE_BINDING_NOT_SAVED", failure);
        return false;
      },
    );
  }
  // One that its creator has switched off waits for no release.
  if (wasEnabled && !enabled && executorKind === "SQUAD")
    return translate(`automation.notice.${notice}ReleasePending`);
  // The authorization stands first so that it's requested even when the folder wasn't stored. The
  // other way round, `&&` would skip it.
  const isAuthorized = (await authorizeOwnRuns(scope, id)) && isReady;
  return translate(`automation.notice.${notice}${isAuthorized ? "" : "AuthorizationRequired"}`);
}

const handlers: Handlers = {
  // The definition is validated twice. The first pass gets false as its second argument when a
  // quick executor is still to be made; the second sees the definition with its executor.
  async CREATE(context, { definition, localDirectory, quickExecutor, workspaceSlug }) {
    const { scope, directories } = context;
    validateDefinition(definition, !quickExecutor);
    const profile = extractAutomationProfile(definition.description);
    // No automation exists yet, hence the undefined id.
    await directories.requireWorkspaceConversationBinding(scope, undefined, profile, localDirectory);
    // The folder is stored only after the cloud record exists, so an unreadable store has to stop
    // the command here.
    if (localDirectory) await directories.requireReadableStore(scope);
    const complete = quickExecutor
      ? await quickDefinition(context, definition, quickExecutor)
      : await publishedDefinition(context, definition);
    validateDefinition(complete);
    const created = await scope.api.createAutomationV1(materializeDefinition(complete));
    // The route and the stored folder both depend on this id.
    const id = automationIdentifier(created.id);
    if (id === undefined) throw new Error("DESKTOP_AUTOPILOT_ID_MISSING");
    // True stands for `wasEnabled`: a new SQUAD automation that comes back switched off gets the
    // notice about its pending release.
    return {
      message: await finishSave(context, { ...created, id }, localDirectory, "created", true),
      destination: routeOf(workspaceSlug, id),
    };
  },

  // Same order as CREATE. The tag is made first, so a bad version stops the command before any
  // request.
  async UPDATE(context, { automationId: id, version, patch, localDirectory }) {
    const { scope, directories } = context;
    const tag = entityTag(version);
    validateDefinition(patch, false);
    const profile = extractAutomationProfile(patch.description);
    await directories.requireWorkspaceConversationBinding(scope, id, profile, localDirectory);
    if (localDirectory) await directories.requireReadableStore(scope);
    // A patch that changes only the title has no `wasEnabled`. It counts as false, so `finishSave`
    // goes on to the authorization even if the automation is a SQUAD that is switched off.
    const { complete, wasEnabled = false } = await publishedPatch(context, id, patch);
    const updated = await scope.api.updateAutomationV1(id, tag, materializePatch(complete));
    return { message: await finishSave(context, updated, localDirectory, "saved", wasEnabled) };
  },

  async SET_ENABLED({ scope, translate, directories }, { automationId, version, enabled }) {
    const tag = entityTag(version);
    // Only switching on needs the folder. Switching off must work without it, or an automation
    // whose folder is gone couldn't be stopped.
    if (enabled) await directories.requireExistingWorkspaceConversationBinding(scope, automationId);
    await scope.api.setAutomationEnabledV1(automationId, tag, { enabled });
    return { message: translate(`automation.notice.${enabled ? "enabled" : "disabled"}`) };
  },

  async AUTHORIZE_RUN({ scope, translate }, { automationId }) {
    // Called directly, unlike in `finishSave`: here the authorization is the whole command, so its
    // failure must reach the caller.
    await scope.api.authorizeAutomationRunsV1(automationId);
    return { message: translate("automation.runAuthorization.authorized") };
  },

  async TRIGGER({ scope, translate, directories, waitForConversation }, { automationId, payload }) {
    // The bounded text is both what is sent and part of the key below.
    const text = bounded(payload, AUTOMATION_LIMITS.triggerPayload);
    // Comes before the start, so that no run begins whose conversation would have no folder. The
    // profile decides below whether to wait for one.
    const { profile } = await directories.requireExistingWorkspaceConversationBinding(scope, automationId);
    // A failure here ends the command before a run exists.
    await scope.api.authorizeAutomationRunsV1(automationId);
    // Automation and text together identify the start, so the same automation with another text
    // gets its own key. As JSON, the two parts can't run into each other.
    const run = await startOnce(JSON.stringify([automationId, text]), (key) =>
      scope.api.triggerAutomationV1(automationId, {
        input: { kind: "MANUAL", payload: text },
        idempotencyKey: `desktop-manual-${key}`,
      }),
    );
    // Has to precede the wait, since a run that failed at once would bring no conversation.
    requireStarted(run, translate);
    const conversation = opensWorkspaceConversation(profile) ? await waitForConversation(run) : undefined;
    return {
      message: translate("automation.notice.triggered"),
      ...(conversation && {
        workspaceConversation: { sessionId: conversation.sessionId, title: conversation.title },
      }),
    };
  },

  async RETRY({ scope, translate }, { runId, mode }) {
    // The mode belongs to the key: retrying one run as ORIGINAL and then in the other mode makes
    // two separate starts.
    const run = await startOnce(JSON.stringify([requireUuid(runId), mode]), (key) =>
      scope.api.retryAutomationRunV1(runId, { mode, idempotencyKey: `desktop-retry-${key}` }),
    );
    requireStarted(run, translate);
    return {
      message: translate(`automation.notice.retried${mode === "ORIGINAL" ? "Original" : "Current"}`),
    };
  },

  async ISSUE_WEBHOOK(context, { automationId }) {
    const secrets = await context.scope.api.issueAutomationWebhookCredentialV1(automationId);
    return {
      message: context.translate("automation.webhook.issued"),
      webhookCredential: webhookCredential(context, secrets),
    };
  },

  async ROTATE_WEBHOOK(context, { automationId }) {
    const secrets = await context.scope.api.rotateAutomationWebhookCredentialV1(automationId);
    return {
      message: context.translate("automation.webhook.rotated"),
      webhookCredential: webhookCredential(context, secrets),
    };
  },

  async REPLAY_WEBHOOK({ scope, translate }, { automationId, deliveryId }) {
    // `runCommand` has checked the automation's id but not the delivery's.
    await scope.api.replayAutomationWebhookDeliveryV1(automationId, requireUuid(deliveryId));
    return { message: translate("automation.webhook.replaySubmitted") };
  },

  async DELETE({ scope, translate, directories }, { automationId, version, workspaceSlug }) {
    // The cloud goes first. If it refuses, the folder is still bound to an automation that still
    // exists; once it has agreed, a folder that can't be forgotten is merely logged.
    await scope.api.deleteAutomationV1(automationId, entityTag(version));
    await directories
      .forget(scope, automationId)
      .catch((failure: unknown) => console.error("AUTOMATION_WORKSPACE_BINDING_NOT_REMOVED", failure));
    return { message: translate("automation.notice.deleted"), destination: routeOf(workspaceSlug) };
  },
};

/** A run that failed or was skipped at once hasn't started, whatever the response's status. */
class RunNotStarted extends Error {}

/**
 * Both conditions count: a failed or skipped run without failure details passes as started.
 */
function requireStarted({ status, failure }: AutomationRun, translate: Translate): void {
  if ((status === "FAILED" || status === "SKIPPED") && failure)
    throw new RunNotStarted(automationFailureText(failure, translate));
}

/**
 * The text is already translated. Any other failure gives undefined and is left to the caller.
 */
export const notStartedText = (failure: unknown): string | undefined =>
  failure instanceof RunNotStarted ? failure.message : undefined;

export function runCommand(context: CommandContext, command: AutopilotCommand) {
  // CREATE has no id yet. This function isn't async, so an error thrown here leaves it at once
  // instead of as a rejected promise.
  if (command.type !== "CREATE") requireUuid(command.automationId);
  // TypeScript can't tell that the handler and the command share one type. The lookup by
  // `command.type` guarantees it.
  const handle = handlers[command.type] as (
    context: CommandContext,
    command: AutopilotCommand,
  ) => Promise<Omit<AutopilotCommandResult, "kind">>;
  return handle(context, command);
}
