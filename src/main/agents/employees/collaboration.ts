/*
 * Gives a workbench turn its dealings with digital employees: fetching their context, having their
 * answers judged, previewing and running their orchestrations, and creating new ones. Steps that
 * can take long resolve the target again for each request, because a token may run out meanwhile.
 * Only failures that count as transient are waited out; others reach the caller. A reply gate
 * keeps its latest evaluation and its cancellation between calls, while a started run is followed
 * by asking for its status until it has finished.
 */
import { randomUUID } from "node:crypto";
import type { ReplyEvaluation } from "@corvane/client-sdk/agents/activity.ts";
import type { AgentMutation } from "@corvane/client-sdk/agents/inputs.ts";
import { MAX_EMPLOYEE_BRIEF_LENGTH, MAX_EMPLOYEE_CONTEXT_LENGTH } from "@corvane/client-sdk/agents/limits.ts";
import type { AgentEditorOptions, AgentSurface } from "@corvane/client-sdk/agents/pageData.ts";
import type { InvocationContext } from "@corvane/client-sdk/agents/workers.ts";
import { isTransientReadFailure, retryBackgroundRead } from "@corvane/client-sdk/async/retry.ts";
import { workspaceApi } from "@corvane/client-sdk/controlPlane/workspaceApi.ts";
import { failureCode } from "@corvane/client-sdk/errors/failures.ts";
import type { EmployeeOrchestrationResult } from "@corvane/client-sdk/orchestrations/launches.ts";
import { isFinishedRunStatus } from "@corvane/client-sdk/orchestrations/runInputs.ts";
import { englishOmissions, omissionsForModels } from "@corvane/client-sdk/results/omissions.ts";
import type { OriginAssertion } from "@corvane/client-sdk/runtimeIdentity/records.ts";
import { findComponent } from "@corvane/client-sdk/orchestrations/components/registry.ts";
import { componentNameKey, settingLabel } from "@corvane/client-sdk/orchestrations/components/texts.ts";
import { defaultOfField, describeEntryInput } from "@corvane/client-sdk/orchestrations/entryInput.ts";
import { runFailureText } from "@corvane/client-sdk/orchestrations/failureTexts.ts";
import { valueText } from "@corvane/client-sdk/orchestrations/typedValues.ts";
import { trimText } from "@corvane/client-sdk/text/trimText.ts";
import { isFilledText, isString } from "@corvane/client-sdk/validation/values.ts";
import {
  employeeOrchestrationIntent,
  type EmployeeOrchestrationPreview,
} from "@corvane/client-sdk/workbench/employeeOrchestrations.ts";
import { createTranslator, type Locale } from "@corvane/localization";
import { parse } from "@corvane/client-sdk/validation/parse.ts";
import { filled } from "@corvane/client-sdk/validation/schemas.ts";
import * as z from "zod/mini";
import { sleep } from "../../../shared/async/sleep.ts";
import type { MessageAttachment } from "../../../shared/groupChats/attachments.ts";
import { STOPPED_FOR_GOOD } from "../../agentRuntime/agentSession.ts";
import { downloadAttachment } from "../../groupChats/files.ts";
import { desktopRequestIntentDigest } from "../../runtimeIdentity/digests.ts";
import { requireUuid, type AgentsContext } from "../context.ts";

/**
 * The pause before each status request, the first included, so even a run that ends at once is
 * reported after about a second.
 */
const FOLLOW_INTERVAL_MS = 1000;
/** A whole answer would be lost because the model that judges it is busy. */
const JUDGE_DELAYS_MS = [1000, 3000, 8000, 15_000, 30_000, 60_000, 60_000, 60_000];
/** One that takes minutes would take them each time. */
const isBusy = (failure: unknown) =>
  isTransientReadFailure(failure) && failureCode(failure) !== "CONTROL_PLANE_TIMEOUT";

/** Its steps have come to their end all the same. */
const REJECTED_FLOW = "Somebody who was asked to approve it has refused, so what needed that wasn't done.";

/**
 * Stands in for the text when a completed run has no outputs at all, so the reader learns that
 * nothing was reported.
 */
const NO_RESULT = "It says nothing of what it has done.";

/** An older control plane can't tell what is open to everybody. */
const NOTHING_RECALLED = "What you remember and know isn't available here.";

export type EmployeeJob = Readonly<
  Record<"name" | "roleTitle" | "responsibilities" | "instructions", string>
>;

/**
 * Apart from employeeId, which becomes part of the path, the request is sent to the control plane
 * as it stands.
 */
export interface EmployeeOrchestrationRequest {
  readonly employeeId: string;
  readonly orchestrationId: string;
  /**
   * A preview returns such an id along with the steps, and passing it on here sends it with the
   * start.
   */
  readonly snapshotId?: string;
  readonly sessionId: string;
  readonly messageId: string;
  readonly input: string;
  readonly fields?: Readonly<Record<string, string>>;
  /** Whether others than the user read the result, or an outside service gets it. */
  readonly isReadByOthers: boolean;
}

/**
 * Carries id and length only. The content is downloaded when load is called, so files that nobody
 * opens cost nothing.
 */
export interface OrchestrationResultFile {
  readonly id: string;
  readonly length: number;
  readonly load: () => Promise<MessageAttachment>;
}

/**
 * A gate belongs to one employee and one query. Its verify may be called for several answers, and
 * each completed evaluation replaces the one before.
 */
export interface EmployeeReplyGate {
  /** The evaluation is the receipt; a rejected answer gets none. */
  verify(
    answer: string,
    evidence: string,
    model?: unknown,
    purpose?: ReplyEvaluation["purpose"],
  ): Promise<ReplyEvaluation | undefined>;
  /** The latest evaluation, which says why an answer was rejected. */
  readonly lastEvaluation: ReplyEvaluation | undefined;
  /**
   * Final for this gate: the signal stays aborted, so a later verify starts with it as well.
   * Another query needs a new gate.
   */
  cancel(): void;
}

/**
 * The part of the worker service that creating an employee needs: the options to choose a model
 * from, and the creation itself.
 */
interface Workers {
  readonly loadEditorOptions: (workspaceId: string, surface: AgentSurface) => Promise<AgentEditorOptions>;
  readonly create: (workspaceId: string, mutation: AgentMutation) => Promise<string>;
}

/** A worker names its model without the provider, so the name must not be ambiguous. */
function firstUniqueModel({ modelProviders }: AgentEditorOptions): string {
  // Disabled providers go first, so they can't make a name ambiguous. Names are made unique within
  // a provider, so one that lists a model twice doesn't count as two.
  const candidates = modelProviders
    .filter(({ enabled }) => enabled)
    .flatMap(({ provider, models }) =>
      [...new Set(models.map((model) => model.trim()).filter(Boolean))].map((model) => ({ provider, model })),
    );
  // If one provider offers a and b and another b and c, b is dropped and a and c remain. Sorting
  // by provider and then by model, in a fixed locale, makes the choice the same whatever order the
  // options came in.
  const [first] = [...Map.groupBy(candidates, ({ model }) => model).values()]
    .flatMap((same) => (same.length === 1 ? same : []))
    .toSorted(
      (one, other) =>
        one.provider.localeCompare(other.provider, "en-US") || one.model.localeCompare(other.model, "en-US"),
    );
  if (!first) throw new Error("WORKBENCH_DIGITAL_EMPLOYEE_MODEL_REQUIRED");
  return first.model;
}

/** What a workbench turn needs of digital employees. */
export const employeeCollaboration = (
  { client, baseUrl, fetchImpl, target, runtimeIdentity, requireReaders }: AgentsContext,
  workers: Workers,
) => ({
  /** Retrieved anew for each delegation, so a revoked source never survives and no member sees another's. */
  async prepareDigitalEmployeeContext(
    workspaceId: string,
    employeeId: string,
    brief: string,
    invocation: InvocationContext | undefined,
    isReadByOthers: boolean,
  ) {
    const { path, bearer } = await target(workspaceId, employeeId);
    if (brief.trim() === "") throw new Error("DESKTOP_EMPLOYEE_CONTEXT_REQUEST_INVALID");
    // The brief is cut to the limit and not refused. The fresh run id serves to recognize the
    // answer below.
    const request = { runId: randomUUID(), taskBrief: brief.slice(0, MAX_EMPLOYEE_BRIEF_LENGTH), invocation };
    // If others read the result, the employee may draw only on what is open to everybody and not
    // on what this user alone may see.
    const prepare = isReadByOthers
      ? client.prepareOpenDigitalEmployeeContextV1
      : client.prepareWorkbenchDigitalEmployeeContextV1;
    const response = await prepare(...path, request, bearer).catch((failure: unknown) => {
      // Only a missing route means that the control plane can't do this. A denial or a timeout
      // must not pass for an employee without memories.
      if (failureCode(failure) !== "ROUTE_NOT_FOUND") throw failure;
      return undefined;
    });
    if (!response) return NOTHING_RECALLED;
    requireUuid(response.snapshotId);
    // The answer has to repeat the run id of this request, and its text must be filled and within
    // the limit. Otherwise nothing of it is used.
    const expected = z.object({
      runId: z.literal(request.runId),
      renderedContext: filled(MAX_EMPLOYEE_CONTEXT_LENGTH),
    });
    return parse(expected, response, "DESKTOP_EMPLOYEE_CONTEXT_RESPONSE_INVALID").renderedContext;
  },

  async createEmployeeReplyGate(
    workspaceId: string,
    { employeeId, query }: { readonly employeeId: string; readonly query: string },
    invocation?: InvocationContext,
  ): Promise<EmployeeReplyGate> {
    // The scope itself isn't kept. If it can't be resolved, that shows now and not only when a
    // finished answer is to be judged.
    await target(workspaceId, employeeId);
    const cancelled = new AbortController();
    let last: ReplyEvaluation | undefined;
    return {
      // A getter, because the variable changes with each verify. A plain property would keep the
      // undefined of the start.
      get lastEvaluation() {
        return last;
      },
      async verify(answer, evidence, _model, purpose = "FINAL_REPLY") {
        const request = { query, answer, evidence, purpose, invocation };
        const { signal } = cancelled;
        const judge = async () => {
          // A turn can outlast an access token.
          const { path, bearer } = await target(workspaceId, employeeId);
          return client.evaluateEmployeeReplyV1(...path, request, bearer, { signal });
        };
        // A message goes out without its evaluation, too, so it doesn't wait for one.
        const delaysMs = purpose === "FINAL_REPLY" ? JUDGE_DELAYS_MS : [];
        // The waits for a final reply add up to 237 seconds, and other purposes get none. If
        // judging fails in the end, the error is thrown and the previous evaluation stays in
        // place.
        last = await retryBackgroundRead(judge, signal, isBusy, delaysMs);
        // A rejected answer gives undefined, but its evaluation has been stored just before, so
        // the caller can still read the reason from lastEvaluation.
        return last.passed ? last : undefined;
      },
      cancel: () => cancelled.abort(new Error("EMPLOYEE_REPLY_EVALUATION_STALE")),
    };
  },

  async previewEmployeeOrchestration(
    workspaceId: string,
    { employeeId, orchestrationId }: Pick<EmployeeOrchestrationRequest, "employeeId" | "orchestrationId">,
    locale: Locale,
  ): Promise<EmployeeOrchestrationPreview> {
    const { tenantId, bearer } = await target(workspaceId, employeeId);
    const described = await client.describeOrchestrationStepsV1(
      tenantId,
      workspaceId,
      orchestrationId,
      bearer,
    );
    const t = createTranslator(locale);
    // Each heading starts with the step's position. Two steps of the same kind thus become "1 · …"
    // and "2 · …" and don't overwrite each other when the pairs are made into an object.
    const contents = described.steps.map(({ componentKey, config }, index) => {
      const component = findComponent(componentKey);
      // Settings without a value are left out, and so is a label that merely repeats the
      // component's name. Values other than text are shown as JSON.
      const settings = Object.entries(config).flatMap(([name, value]) =>
        value === "" || value === null || (name === "label" && value === component?.name)
          ? []
          : `${settingLabel(t, locale, componentKey, name)}: ${isString(value) ? value : JSON.stringify(value)}`,
      );
      // A component that isn't registered here is shown by its key, so its step doesn't vanish
      // from the preview.
      const kind = component ? t(componentNameKey(component)) : componentKey;
      return [`${index + 1} · ${kind}`, settings.join("\n")];
    });
    const { name, snapshotId, steps } = described;
    const { fields, filesRequired } = describeEntryInput(steps);
    // A required field with a default can be left alone, so only those without one have to be
    // asked for.
    const required = fields.filter((field) => field["required"] === true && defaultOfField(field) === "");
    const isFile = ({ type }: (typeof fields)[number]) => type === "attachment";
    // Attachments can't be typed in and are reported through requiresFiles alone. A required month
    // and a required attachment give one field, the month, and requiresFiles as true.
    return {
      name,
      snapshotId,
      contents: Object.fromEntries(contents),
      requiredFields: required
        .filter((field) => !isFile(field))
        .map(({ name: key, label, type }) => ({
          name: valueText(key),
          label: valueText(label),
          type: valueText(type),
        })),
      requiresFiles: filesRequired === true || required.some(isFile),
    };
  },

  /**
   * Resolves once the run has ended, also while the network is away. Only the start holds up the host's other work.
   * The run goes on without whoever no longer waits for it, unless its user has stopped them.
   */
  async startEmployeeOrchestrationFromWorkbench(
    workspaceId: string,
    { employeeId, ...request }: EmployeeOrchestrationRequest,
    signal?: AbortSignal,
  ): Promise<EmployeeOrchestrationResult & { readonly files: readonly OrchestrationResultFile[] }> {
    const { path, bearer, ...scope } = await target(workspaceId, employeeId);
    // Has to come before the start: if the check fails, no run exists yet that would have to be
    // stopped.
    if (request.isReadByOthers) await requireReaders({ ...scope, bearer }, employeeId);
    // Works with and without an assertion, and the key is left out of the body when there is none.
    const start = (originAssertion?: OriginAssertion) =>
      client.startEmployeeOrchestrationV1(
        ...path,
        { ...request, ...(originAssertion && { originAssertion }) },
        bearer,
      );
    // Covers the same values that are sent at the start, plus the employee. If a field is added to
    // one of the two, the other has to be checked, or the assertion speaks of a different request.
    const intent = employeeOrchestrationIntent(desktopRequestIntentDigest, workspaceId, {
      ...request,
      employeeId,
    });
    const { runId } = await (runtimeIdentity
      ? runtimeIdentity.withOriginAssertion(workspaceId, intent, start)
      : start());
    // Asks for the state of the run or, once the user has stopped it, cancels it. After a
    // successful cancel it throws the signal's reason, which is how the loop below ends.
    const ask = async (isStopped: boolean) => {
      // A run can outlast an access token.
      const current = await target(workspaceId, employeeId);
      const own = [current.tenantId, workspaceId, runId] as const;
      if (!isStopped) return client.getOrchestrationRunV1(...own, current.bearer);
      await client.cancelOrchestrationRunV1(...own, { reason: "" }, current.bearer);
      throw signal?.reason;
    };
    for (;;) {
      // An aborted signal isn't handed to sleep any more. If cancelling has to be tried again, the
      // attempts stay a full interval apart.
      await sleep(FOLLOW_INTERVAL_MS, signal?.aborted ? undefined : signal);
      // The reason decides: this one value cancels the run itself, while any other abort ends only
      // the waiting.
      const isStopped = signal?.reason === STOPPED_FOR_GOOD;
      if (!isStopped) signal?.throwIfAborted();
      // A transient failure yields undefined and the loop asks again, with no limit on the
      // attempts. That holds for cancelling too, so a stop isn't lost while the network is away.
      const run = await ask(isStopped).catch((failure: unknown) => {
        if (!isTransientReadFailure(failure)) throw failure;
      });
      if (!run || !isFinishedRunStatus(run.status)) continue;
      const { status, errorMessage, outputs = {}, isRejected, omissions } = run;
      const { text } = outputs;
      // Text is preferred, then all outputs as JSON, then the fixed sentence. Outputs of {total:
      // 5} without a text give {"total":5}. A refusal comes first and notes on omissions last, and
      // empty parts are dropped when they are joined.
      const result = [
        isRejected ? REJECTED_FLOW : "",
        isFilledText(text) ? text : Object.keys(outputs).length > 0 ? JSON.stringify(outputs) : NO_RESULT,
        omissionsForModels(englishOmissions(omissions)),
      ];
      const files = (run.files ?? []).map((file) => ({
        id: file.id,
        length: file.length,
        // The target is resolved at the time of the download, which may be long after the run has
        // ended.
        load: async () => {
          const api = workspaceApi(client, await target(workspaceId));
          return downloadAttachment({ baseUrl, fetchImpl }, { api }, file);
        },
      }));
      const isCompleted = status === "COMPLETED";
      // Only a completed run hands over its outputs as the result. For other endings it is the
      // text of the failure, if there is one, while the files are passed on in each case.
      return {
        runId,
        status,
        result: isCompleted
          ? result.filter(Boolean).join("\n\n")
          : errorMessage
            ? runFailureText(errorMessage, createTranslator("en-US"))
            : "",
        files,
      };
    }
  },

  /** The workbench's model supplies only the job; everything else is the host's choice. */
  async createDigitalEmployeeFromWorkbench(workspaceId: string, job: EmployeeJob) {
    // Comes first, so without an unambiguous model the call fails before anything has been
    // created.
    const model = firstUniqueModel(await workers.loadEditorOptions(workspaceId, "digitalEmployees"));
    // Trimmed once and used for both the creation and the return value, so the caller is told what
    // was actually submitted.
    const profile = {
      name: job.name.trim(),
      roleTitle: job.roleTitle.trim(),
      responsibilities: trimText(job.responsibilities),
    };
    // The responsibilities are sent whole, and their first 2000 characters serve as the
    // description too.
    const id = await workers.create(workspaceId, {
      ...profile,
      provider: "CV_AGENT",
      model,
      workerKind: "DIGITAL_EMPLOYEE",
      delegationPolicy: "DIRECT_REPORTS",
      description: profile.responsibilities.slice(0, 2000),
      instructions: trimText(job.instructions),
      visibility: "WORKSPACE",
      concurrencyLimit: 64,
    });
    return { id, ...profile };
  },
});
