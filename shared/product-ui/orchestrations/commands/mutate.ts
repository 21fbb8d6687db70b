/*
 * Turns a submitted form into requests to the orchestrations API and into one result for the
 * screen. The form's command is looked up first among those of the workspace, then, once an
 * orchestration's id has been read, among those about one orchestration, and is last offered to
 * the graph forms. A command typically reads its fields, sends its requests, reloads the page's
 * data and returns a success text. Problems are mostly thrown, which skips the remaining steps,
 * and mutate turns them into an error result. Nothing is kept between calls: what a command knows
 * comes from the form, the context and the API.
 */
import type {
  LifecycleAction,
  OrchestrationSummary,
  PublishResult,
} from "@corvane/client-sdk/orchestrations/productRecords.ts";
import type { OrchestrationAssertionReport } from "@corvane/client-sdk/orchestrations/runRecords.ts";
import type {
  OrchestrationRunStatus,
  OrchestrationValidation,
} from "@corvane/client-sdk/orchestrations/records.ts";
import { isCount, isOneOf, isString, ownValue } from "@corvane/client-sdk/validation/values.ts";
import type { Locale, Translate } from "@corvane/localization";
import type { OrchestrationsApi } from "../context.ts";
import { jsonRecordField, numberField, optionalText, requiredText } from "./formFields.ts";
import { governanceCommands, loadWebhook, variableCommands } from "./governanceCommands.ts";
import { applyDrafts, submitGraphForm, type GraphFormPorts } from "./graphForms.ts";
import { orchestrationMutationError, type MutationFailure } from "./mutationError.ts";
import { problemMessage } from "./problemMessage.ts";
import { runCommands } from "./runCommands.ts";

/** How a form went, with what the screen needs to go on. */
export interface OrchestrationCommandResult extends Partial<MutationFailure> {
  /**
   * A validation that finds problems counts as an error, too, although no request failed.
   */
  readonly kind: "success" | "error";
  /** Empty where nothing needs saying. */
  readonly message: string;
  /**
   * Set when an orchestration was created from scratch or when a template command returned one; a
   * duplicate doesn't report its id.
   */
  readonly createdOrchestrationId?: string;
  readonly createdOrchestrationName?: string;
  readonly deletedOrchestrationId?: string;
  /**
   * The version in the form plus one, not a number read back from the server.
   */
  readonly deletedOrchestrationVersion?: number;
  /**
   * Comes with both outcomes of validating, but with save-and-publish only when problems kept it
   * from publishing.
   */
  readonly validation?: OrchestrationValidation;
  readonly createdTriggerId?: string;
  /** The webhook's signing secret, which is told only this once. */
  readonly createdTriggerSecret?: string;
  /** Where that webhook is called. */
  readonly webhookUrl?: string | undefined;
  /** Nobody knows whether it was done. */
  readonly isUnanswered?: true;
  readonly runId?: string;
  readonly runStatus?: OrchestrationRunStatus;
  /** The node that runs alone. */
  readonly nodeRunNodeId?: string;
  readonly assertionReport?: OrchestrationAssertionReport;
}

export interface MutationContext {
  readonly api: OrchestrationsApi;
  readonly locale: Locale;
  /** Loads what the page shows. Never fails. */
  readonly reload: () => Promise<void>;
  readonly t: Translate;
}

/**
 * What a command gets: the caller's context together with the form, so that no command needs state
 * of its own.
 */
interface Submission extends MutationContext {
  readonly form: FormData;
}

export type Command = (submission: Submission) => Promise<OrchestrationCommandResult>;
/**
 * Like Command, but for one orchestration, whose id has already been read from the form and is
 * required.
 */
export type OwnCommand = (submission: Submission, id: string) => Promise<OrchestrationCommandResult>;

const success = (
  message: string,
  rest: Partial<OrchestrationCommandResult> = {},
): OrchestrationCommandResult => ({
  kind: "success",
  message,
  ...rest,
});

/**
 * All texts under one name, in the form's order. A form can hold files as well, and those are left
 * out.
 */
const texts = (form: FormData, key: string) => form.getAll(key).filter(isString);

/**
 * Pairs ids with versions by position: ids "a", "b" and versions "3", "7" give a at 3 and b at 7.
 * An empty selection, more than `most` items, lists of unequal length or a version that isn't a
 * count throws before any request is sent.
 */
function selectedItems({ form, t }: Submission, most: number) {
  const ids = texts(form, "orchestrationId");
  const versions = texts(form, "version").map(Number);
  const isValid =
    ids.length >= 1 && ids.length <= most && ids.length === versions.length && versions.every(isCount);
  if (!isValid) throw new Error(t("orchestration.server.invalidRequestParameter"));
  // The lengths are known to be equal here, so the fallback to 0 is there for the types only.
  return ids.map((id, index) => ({ id, expectedVersion: versions[index] ?? 0 }));
}

/**
 * Makes a command that sends the whole selection in one request, unlike purge-batch, which sends
 * one for each item. The message's count is the number of items selected.
 */
const lifecycleBatch =
  (action: LifecycleAction, message: "enabled" | "disabled" | "deleted"): Command =>
  async (submission) => {
    const items = selectedItems(submission, 100);
    await submission.api.applyLifecycleBatch(action, items);
    await submission.reload();
    return success(submission.t(`orchestration.batch.${message}`, { count: items.length }));
  };

/**
 * The caller names two of the fields because the form of save-template carries the orchestration's
 * own name and description beside those of the template.
 */
const templateInput = (form: FormData, nameField: string, descriptionField: string) => ({
  name: requiredText(form, nameField),
  description: optionalText(form, descriptionField),
  category: requiredText(form, "category"),
  visibleToWorkspace: optionalText(form, "visibility") === "WORKSPACE",
});

/**
 * Makes a command out of a request that returns an orchestration. Its fields are read before the
 * request is sent, so a missing one stops it early, and the id and name reported are those of the
 * answer, not of the form.
 */
const madeFromTemplate =
  (
    create: (
      submission: Submission,
      templateVersionId: string,
      name: string,
      description: string,
    ) => Promise<OrchestrationSummary>,
    message: "created" | "updated",
  ): Command =>
  async (submission) => {
    const { form, reload, t } = submission;
    const created = await create(
      submission,
      requiredText(form, "templateVersionId"),
      requiredText(form, "name"),
      optionalText(form, "description"),
    );
    await reload();
    return success(t(`orchestration.templates.${message}`), {
      createdOrchestrationId: created.id,
      createdOrchestrationName: created.name,
    });
  };

/**
 * The choices for a single component. The form for several components takes only the first two.
 */
const AVAILABILITIES = ["AVAILABLE", "DISABLED", "HIDDEN"] as const;

/** These need no orchestration, or read which by themselves. */
const workspaceCommands: Readonly<Record<string, Command>> = {
  ...governanceCommands,
  async create({ api, form, reload, t }) {
    const { id } = await api.create(requiredText(form, "name"), optionalText(form, "description"));
    await reload();
    return success(t("orchestration.server.created"), { createdOrchestrationId: id });
  },
  async "apply-template"({ api, locale, form, reload, t }) {
    const id = requiredText(form, "orchestrationId");
    // Loaded afresh, because both the check for emptiness and the viewport that is kept must come
    // from the stored graph, not from what the page showed.
    const { definition } = await api.loadProductDetail(id, locale);
    // Replacing the graph would discard existing nodes, so it must be empty and still at the
    // version that the form saw. With version 3 in the form and 4 stored, even an empty graph is
    // refused.
    if (definition.nodes.length > 0 || definition.version !== numberField(form, "version"))
      throw new Error(t("orchestration.canvas.templateRequiresEmpty"));
    const { nodes, edges } = jsonRecordField(form, "templateGraph");
    // Parsed JSON can hold anything under these names. Only the lists themselves are checked here,
    // not what is in them.
    if (!Array.isArray(nodes) || !Array.isArray(edges))
      throw new Error(t("orchestration.server.invalidRequestParameter"));
    await api.apply(id, { type: "REPLACE_GRAPH", nodes, edges, viewport: definition.viewport });
    await reload();
    return success(t("orchestration.canvas.templateApplied"));
  },
  "use-template": madeFromTemplate(
    ({ api }, versionId, name, description) => api.createFromTemplate(versionId, "", name, description),
    "created",
  ),
  "edit-system-template": madeFromTemplate(
    ({ api }, templateId, name, description) => api.editSystemTemplate(templateId, name, description),
    "updated",
  ),
  async "restore-system-template"({ api, form, reload, t }) {
    await api.restoreSystemTemplate(requiredText(form, "templateId"));
    await reload();
    return success(t("orchestration.templates.refreshed"));
  },
  async "update-template"({ api, form, reload, t }) {
    const id = requiredText(form, "templateId");
    await api.updateTemplate(id, numberField(form, "version"), templateInput(form, "name", "description"));
    await reload();
    return success(t("orchestration.templates.updated"));
  },
  async "refresh-template"({ api, locale, form, reload, t }) {
    await api.refreshTemplate(
      requiredText(form, "templateId"),
      numberField(form, "version"),
      numberField(form, "sourceDefinitionVersion"),
      locale,
    );
    await reload();
    return success(t("orchestration.templates.refreshed"));
  },
  async "delete-template"({ api, form, reload, t }) {
    await api.deleteTemplate(requiredText(form, "templateId"), numberField(form, "version"));
    await reload();
    return success(t("orchestration.templates.deleted"));
  },
  async "set-component-policy"({ api, form, reload, t }) {
    const availability = optionalText(form, "availability");
    if (!isOneOf(availability, AVAILABILITIES)) throw new Error(t("orchestration.components.invalidPolicy"));
    await api.setComponentPolicy(
      requiredText(form, "componentKey"),
      availability,
      optionalText(form, "reason"),
    );
    await reload();
    return success(t("orchestration.components.policySaved"));
  },
  async "set-component-policies"({ api, form, reload, t }) {
    const keys = texts(form, "componentKey");
    // Unknown values are dropped here, which would shift the pairing with the keys; the comparison
    // with the unfiltered count below catches that. One key with "HIDDEN" and "DISABLED" leaves
    // one value for one key, but two were sent, so the form is refused.
    const availabilities = texts(form, "availability").filter((value) =>
      isOneOf(value, ["AVAILABLE", "DISABLED"] as const),
    );
    const isValid =
      keys.length > 0 &&
      keys.length === availabilities.length &&
      availabilities.length === texts(form, "availability").length;
    if (!isValid) throw new Error(t("orchestration.components.invalidPolicy"));
    // The policies are set one after another in the form's order, each with an empty reason. The
    // first refusal ends the loop and leaves the earlier ones set.
    for (const [index, key] of keys.entries())
      await api.setComponentPolicy(key, availabilities[index] === "DISABLED" ? "DISABLED" : "AVAILABLE", "");
    await reload();
    return success(t("orchestration.components.policySaved"));
  },
  async "clear-component-policy"({ api, form, reload, t }) {
    await api.clearComponentPolicy(requiredText(form, "componentKey"));
    await reload();
    return success(t("orchestration.components.policyReset"));
  },
  async "purge-batch"(submission) {
    const { api, form, reload, t } = submission;
    // The number of items isn't limited here, as each one is a request of its own.
    const items = selectedItems(submission, Infinity);
    // One command serves both buttons of the selection: only the exact value "restore" restores,
    // and anything else, a missing field included, deletes for good.
    const isRestoring = optionalText(form, "batchAction") === "restore";
    // Waiting for each request before the next makes the first refusal end the loop. Items before
    // it are done, those after it aren't touched, and the reload is skipped.
    for (const { id, expectedVersion } of items)
      await (isRestoring ? api.restore(id, expectedVersion) : api.purge(id, expectedVersion));
    await reload();
    const count = items.length;
    return success(
      isRestoring
        ? t("orchestration.trash.restoredSelected", { count })
        : t("orchestration.trash.purgedSelected", { count }),
    );
  },
  "enable-batch": lifecycleBatch("ENABLE", "enabled"),
  "disable-batch": lifecycleBatch("DISABLE", "disabled"),
  "delete-batch": lifecycleBatch("DELETE", "deleted"),
};

/**
 * Ties the graph forms' requests to one orchestration and locale, so that they needn't know
 * either.
 */
const graphPorts = ({ api, locale, reload }: MutationContext, id: string): GraphFormPorts => ({
  apply: (command) => api.apply(id, command),
  // Asks the server at every call, so names saved a moment ago are included.
  loadVariableNames: async () => (await api.loadProductDetail(id, locale)).variables.map(({ name }) => name),
  saveVariable: (variable) => api.saveVariable(id, variable, locale),
  reload,
});

/**
 * Writes name and description first and then the drafts that the form carries. If the drafts fail,
 * the first write has been made already. It doesn't reload; that is left to the callers, which may
 * have more steps to do.
 */
async function saveBasics(submission: Submission, id: string): Promise<void> {
  const { api, form } = submission;
  // The values the form started from, sent along only if it has them. Otherwise this is false,
  // which the call below turns into undefined.
  const seen = form.has("seenName") && {
    name: optionalText(form, "seenName"),
    description: optionalText(form, "seenDescription"),
  };
  await api.update(id, requiredText(form, "name"), optionalText(form, "description"), seen || undefined);
  await applyDrafts(form, graphPorts(submission, id));
}

/**
 * Publishes without reloading, so that callers can reload once after all their steps. A webhook
 * without a secret adds only its trigger's id; with a secret, the secret and the address are added
 * as well.
 */
async function publish(submission: Submission, id: string): Promise<OrchestrationCommandResult> {
  const { webhook }: PublishResult = await submission.api.publish(id);
  return success(submission.t("orchestration.server.published"), {
    ...(webhook && { createdTriggerId: webhook.triggerId }),
    ...(webhook?.secret && {
      createdTriggerSecret: webhook.secret,
      // The trigger's menu has the address, too, so a failure is no reason to withhold the secret.
      webhookUrl: (await loadWebhook(submission, id, webhook.triggerId).catch(() => undefined))?.webhookUrl,
    }),
  });
}

/** The step that failed, and why. */
const named = (step: string, failure: unknown, t: Translate): OrchestrationCommandResult => ({
  kind: "error",
  message: `${step}：${problemMessage(failure, t("orchestration.server.operationFailed"))}`,
});

/**
 * Makes a command from a write that needs the version in the form. The message is the key's
 * ending: "server.restored" is looked up as "orchestration.server.restored". Enabling uses this,
 * too, but sends a batch of one item.
 */
const versioned =
  (
    write: (api: MutationContext["api"], id: string, version: number) => Promise<unknown>,
    message: "server.restored" | "server.purged" | "lifecycle.disabledNotice" | "lifecycle.enabledNotice",
  ): OwnCommand =>
  async ({ api, form, reload, t }, id) => {
    await write(api, id, numberField(form, "version"));
    await reload();
    return success(t(`orchestration.${message}`));
  };

/** Those about one orchestration. */
const ownCommands: Readonly<Record<string, OwnCommand>> = {
  ...runCommands,
  ...variableCommands,
  async "activate-published-version"({ api, locale, form, reload, t }, id) {
    await api.activatePublishedVersion(id, requiredText(form, "snapshotId"), locale);
    await reload();
    return success(t("orchestration.versions.activated"));
  },
  async delete({ api, form, reload, t }, id) {
    const version = numberField(form, "version");
    await api.delete(id, version);
    await reload();
    return success(t("orchestration.server.deleted"), {
      deletedOrchestrationId: id,
      deletedOrchestrationVersion: version + 1,
    });
  },
  async duplicate({ api, locale, reload, t }, id) {
    // Its configurations can be written back; those of `detail` hold masks.
    const { name, description, nodes, edges, viewport } = (await api.loadProductDetail(id, locale))
      .definition;
    // The copy has to exist before its graph can be written, because `apply` needs the new id.
    const copy = await api.create(t("orchestration.duplicateName", { name }), description);
    await api.apply(copy.id, { type: "REPLACE_GRAPH", nodes, edges, viewport });
    await reload();
    return success(t("orchestration.duplicated"));
  },
  disable: versioned((api, id, version) => api.disable(id, version), "lifecycle.disabledNotice"),
  enable: versioned(
    (api, id, expectedVersion) => api.applyLifecycleBatch("ENABLE", [{ id, expectedVersion }]),
    "lifecycle.enabledNotice",
  ),
  restore: versioned((api, id, version) => api.restore(id, version), "server.restored"),
  purge: versioned((api, id, version) => api.purge(id, version), "server.purged"),
  async "save-template"(submission, id) {
    const { api, locale, form, reload, t } = submission;
    if (form.has("draftConfigs"))
      try {
        // Saves the editor's open drafts first, as the template is made from the stored
        // orchestration and would lack them otherwise.
        await saveBasics(submission, id);
      } catch (failure) {
        // Returned rather than thrown so that the message can name the step. Such a result carries
        // only the message, none of the flags that mutate's error handling adds.
        return named(t("orchestration.templates.sourceSaveFailed"), failure, t);
      }
    // Must come after the save, which can change the version that createTemplate is given. A
    // failure of this request belongs to neither named step and goes to mutate.
    const { definition } = await api.loadProductDetail(id, locale);
    try {
      // Read inside the try, so a missing template name is told as a failure to create the
      // template.
      const input = templateInput(form, "templateName", "templateDescription");
      await api.createTemplate(id, definition.version, input, locale);
    } catch (failure) {
      return named(t("orchestration.templates.createFailed"), failure, t);
    }
    await reload();
    return success(t("orchestration.templates.saved"));
  },
  async update(submission, id) {
    await saveBasics(submission, id);
    await submission.reload();
    return success(submission.t("orchestration.server.saved"));
  },
  async "save-and-publish"(submission, id) {
    const { api, reload, t } = submission;
    await saveBasics(submission, id);
    // Has to follow the save, because the server validates what is stored and is sent nothing but
    // the id.
    const validation = await api.validate(id);
    const result = validation.valid ? await publish(submission, id) : undefined;
    // Also needed when nothing was published, since the save has changed what the page shows.
    await reload();
    return (
      result ?? {
        kind: "error",
        message: t("orchestration.server.validationIssues", { count: validation.errors.length }),
        validation,
      }
    );
  },
  // Nothing is written, so there is no reload.
  async validate({ api, t }, id) {
    const validation = await api.validate(id);
    const message = validation.valid
      ? t("orchestration.server.validationPassed")
      : t("orchestration.server.validationIssues", { count: validation.errors.length });
    return { kind: validation.valid ? "success" : "error", message, validation };
  },
  async publish(submission, id) {
    // This calls the function above, not the method itself: a method's name isn't a variable in
    // its own body.
    const result = await publish(submission, id);
    await submission.reload();
    return result;
  },
};

async function run(submission: Submission): Promise<OrchestrationCommandResult> {
  const { form, t } = submission;
  const name = requiredText(form, "command");
  // Looks only at the table's own entries, so an inherited name such as "constructor" isn't taken
  // for a command.
  const command = ownValue(workspaceCommands, name);
  // Has to come before the id is read, since a form such as that of "create" has no orchestration
  // yet. A name in both tables would run the workspace's command.
  if (command) return command(submission);
  const id = requiredText(form, "orchestrationId");
  const ownCommand = ownValue(ownCommands, name);
  if (ownCommand) return ownCommand(submission, id);
  // Gives nothing for a name that the graph forms don't know either, and only then is the
  // operation called unknown.
  const edited = await submitGraphForm(name, form, graphPorts(submission, id), t);
  return edited ?? { kind: "error", message: t("orchestration.server.unknownOperation") };
}

/** Does what a form asks, step by step. Never fails: the result says what went wrong. */
export async function mutate(context: MutationContext, form: FormData): Promise<OrchestrationCommandResult> {
  try {
    // The await is needed: if the promise were returned as it is, its rejection would pass this
    // catch by and reach the caller.
    return await run({ ...context, form });
  } catch (failure) {
    return { kind: "error", ...orchestrationMutationError(failure, form, context.t) };
  }
}
