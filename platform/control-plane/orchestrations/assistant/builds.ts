/*
 * Runs the assistant's builds in the background and keeps one record for a caller and an
 * orchestration, under the id that `ownId` makes of both. `build` and `repair` end in `#start`,
 * which writes a GENERATING record and launches `#generate`; that asks the model, checks the
 * answer with `outcomeSchema` and stores what `#told` makes of it. The record and the `#jobs` map
 * belong together: a GENERATING record without a job counts as interrupted. `graphDiff` and
 * `configurationDiff` use the same schema through `#ask`, but store nothing.
 */
import {
  ORCHESTRATION_CONTRACT_DIGEST,
  type AssistantIssue,
  type ConfigurationDiff,
  type ConfigurationDiffRequest,
  type GraphDiff,
  type GraphDiffRequest,
  type OrchestrationBuildBindings,
  type OrchestrationBuildRepair,
  type OrchestrationBuildRequest,
  type OrchestrationBuildResponse,
} from "@corvane/client-sdk/orchestrations/assistant/build.ts";
import {
  validateClarificationAnswers,
  type ClarificationQuestion,
} from "@corvane/client-sdk/orchestrations/assistant/clarifications.ts";
import { firstWithRoom } from "@corvane/client-sdk/text/earlierTexts.ts";
import { boundedString, list, trimmed } from "@corvane/client-sdk/validation/schemas.ts";
import type { Schema } from "@corvane/client-sdk/validation/parse.ts";
import * as z from "zod/mini";
import { newId } from "../../ids.ts";
import { askModel, MODEL_REQUIRED } from "../../models/askModel.ts";
import { findOffering, mayUse, type Offering } from "../../models/offerings.ts";
import { resolvePurpose } from "../../models/purposes.ts";
import { ApiError, unlessRefused, type ControlPlane, type WorkspaceCaller } from "../../module.ts";
import { serviceKey } from "../../services.ts";
import { requireEditor, requirePresent } from "../access.ts";
import { workspacePolicy } from "../governance/policy.ts";
import { loadGraph, VERSION_CONFLICT } from "../store.ts";
import { graphErrors, restrictedComponents } from "../validation.ts";
import { buildInstruction, describeComponents, diffInstruction } from "./instructions.ts";
import { changeFields, describeGraph, proposalOf, type Proposal, type ProposalContext } from "./proposal.ts";
import { assistantResources, toldResources } from "./resources.ts";
import { deleteOldSources, storeSources, textsOfSources } from "./sources.ts";
import { buildTable, ownId, type StoredBuild } from "./store.ts";

/**
 * Handed to `askModel` for builds and diffs alike. An answer that `outcomeSchema` refuses uses up
 * one of these.
 */
const MAX_ATTEMPTS = 4;
/**
 * Exchanges older than the last eight keep what was asked and lose what was answered.
 */
const MAX_WHOLE_EXCHANGES = 8;
const MAX_ISSUES = 100;
const MAX_SETTINGS_LENGTH = 80_000;

/**
 * Asks for the editor's right first and for the workspace's policy second. `resume` asks for the
 * right alone, so a conversation can still be read after the assistant has been switched off.
 */
export function requireAssistant(plane: ControlPlane, caller: WorkspaceCaller): void {
  requireEditor(plane, caller);
  if (!workspacePolicy(plane, caller).assistantEnabled)
    throw new ApiError(403, "ORCHESTRATION_ASSISTANT_DISABLED");
}

/** The first that the workspace allows the assistant, or else its own choice. */
export function findAssistantModel(plane: ControlPlane, caller: WorkspaceCaller): Offering | undefined {
  const { assistantAllowedModels: allowed } = workspacePolicy(plane, caller);
  // An empty list restricts nothing, so the model set for the purpose is taken.
  if (allowed.length === 0) return unlessRefused(() => resolvePurpose(plane, caller, "WORKSPACE_UTILITY"));
  // Once the list has entries there is no falling back: if none of them is found and usable by
  // this caller, the result is undefined, even where the purpose would have given a model.
  for (const { provider, model } of allowed) {
    const offering = findOffering(plane, caller, "CHAT", provider, model);
    if (offering && mayUse(offering, caller)) return offering;
  }
  return undefined;
}

/**
 * For callers that can't go on without a model. `build` calls it before it stores anything, so a
 * missing model is refused at once instead of ending as a failed record.
 */
export function assistantModel(plane: ControlPlane, caller: WorkspaceCaller): Offering {
  const model = findAssistantModel(plane, caller);
  if (!model) throw new ApiError(409, MODEL_REQUIRED);
  return model;
}

/**
 * Guards against working on a graph that has changed since the caller loaded it. The error carries
 * the current version, so the caller can tell how far behind it is.
 */
function requireVersion(plane: ControlPlane, caller: WorkspaceCaller, id: string, expected: number): void {
  const { version } = requirePresent(plane, caller, id);
  if (version !== expected) throw new ApiError(409, VERSION_CONFLICT, { version });
}

/**
 * The lazy wrapper puts off `changeFields` until the schema is first used. Defaults let the model
 * leave out what its kind of answer doesn't need. `answer` has none, because its mere presence
 * marks a reply to a question.
 */
const answerSchema = z.lazy(() =>
  z.object({
    summary: z._default(boundedString(4000), ""),
    questions: z._default(
      list(
        z.object({
          text: trimmed(1000),
          options: z._default(list(trimmed(300), 8), []),
          allowCustom: z._default(z.boolean(), true),
        }),
        5,
      ),
      [],
    ),
    answer: z.optional(trimmed(10_000)),
    isConfigurationCheck: z.optional(z.boolean()),
    plan: z._default(list(trimmed(500), 100), []),
    ...changeFields(),
  }),
);
type Answer = z.output<typeof answerSchema>;

/**
 * `proposal` is missing when the model has asked, answered or planned instead of changing
 * something.
 */
type Outcome = { readonly answer: Answer; readonly proposal?: Proposal };

/**
 * A summary alone is no change; at least one of the five lists must have an entry.
 */
const isChange = ({ add, change, remove, connect, disconnect }: Answer) =>
  [add, change, remove, connect, disconnect].some(({ length }) => length > 0);

/** Accepts only what can be offered. What the registry refuses goes back to the model, in its own words. */
const outcomeSchema = (
  context: ProposalContext,
  onDraft: (answer: Answer) => void,
  refuse: (proposal: Proposal) => string | undefined = () => undefined,
): Schema<Outcome> =>
  z.pipe(
    answerSchema,
    z.transform((answer: Answer, zod): Outcome => {
      // The pushed issue is what makes parsing fail. `z.NEVER` merely satisfies the return type.
      const reject = (message: string) => {
        zod.issues.push({ code: "custom", message, input: "" });
        return z.NEVER;
      };
      // Questions and answers win over changes in the same response: no proposal is made of those.
      // `#told` looks at the fields in the same order, and the two must stay in step.
      if (answer.questions.length > 0 || answer.answer !== undefined) return { answer };
      // A plan counts just when it comes without changes. With changes, the response is treated as
      // a proposal and its plan is left aside.
      if (answer.plan.length > 0 && !isChange(answer)) return { answer };
      if (!isChange(answer)) return reject("It changes nothing, asks nothing and answers nothing.");
      // Runs before the check, once for each attempt that brings a change, so the progress shown
      // may be of a draft that is refused a moment later.
      onDraft(answer);
      const { proposal, problems } = proposalOf(context, answer);
      const refusal = refuse(proposal);
      const all = refusal === undefined ? problems : [...problems, refusal];
      if (all.length === 0) return { answer, proposal };
      // Several problems go back together, so that one further attempt can settle them all, but no
      // more than 30: of 45 problems, the model hears the first 30.
      for (const message of all.slice(0, 30)) reject(message);
      return z.NEVER;
    }),
  );

/** The user's words, with the questions that they answer. */
function askedText(
  { prompt, answers = [] }: Pick<OrchestrationBuildRequest, "prompt" | "answers">,
  questions: readonly ClarificationQuestion[],
): string {
  // With the question "How often?", the chosen option "Daily" and the prompt " Thanks ", the
  // result is "How often? Daily", then "Thanks" on a line of its own. An option's text wins over
  // free text, and an empty prompt adds no line.
  const told = answers.map(({ questionId, optionId, text }) => {
    const question = questions.find(({ id }) => id === questionId);
    const option = question?.options.find(({ id }) => id === optionId);
    return `${question?.text ?? ""} ${option?.text ?? text}`;
  });
  return [...told, prompt.trim()].filter(Boolean).join("\n");
}

/**
 * Stands in for the answer where a new request follows a build that is still GENERATING or has
 * FAILED, since `#generate` adds an exchange just when it succeeds.
 */
const UNANSWERED = "(This was stopped or has failed, so nothing has come of it yet.)";

/** What the user has said at first holds on, while old answers are long and stand in the workflow. */
function withExchange(exchanges: StoredBuild["exchanges"], last: StoredBuild["exchanges"][number]) {
  // With ten exchanges `whole` is 2, so those at index 0 and 1 lose their answers; with eight or
  // fewer it is 0 or less and nothing is cut. The slice then drops the oldest ones for lack of
  // room, measured by the texts asked and not by the answers.
  const all = [...exchanges, last];
  const whole = all.length - MAX_WHOLE_EXCHANGES;
  return all
    .map(({ asked, answered }, index) => (index < whole ? { asked } : { asked, answered }))
    .slice(firstWithRoom(all.map(({ asked }) => asked)));
}

/** "No, Li first" goes on from what was asked before, also where that has no answer. */
const saidBefore = ({ exchanges, response, told }: StoredBuild): StoredBuild["exchanges"] =>
  told.request && ["GENERATING", "FAILED"].includes(response.status)
    ? withExchange(exchanges, { asked: told.request, answered: UNANSWERED })
    : exchanges;

/**
 * An error at path "model" of node "a7" becomes the path "nodeConfigurations.a7.model". One
 * without a path names the node alone, and one without a node belongs to the graph as a whole.
 * What goes beyond the first hundred is left out.
 */
const issuesOf = (errors: ReturnType<typeof graphErrors>): AssistantIssue[] =>
  errors.slice(0, MAX_ISSUES).map(({ code, nodeId, path }) => {
    if (nodeId === undefined) return { code, path: "graph" };
    return path === undefined ? { code, nodeId } : { code, path: `nodeConfigurations.${nodeId}.${path}` };
  });

/**
 * A generation under way: `controller` ends it, and `done` settles once it is over, however it
 * went.
 */
interface Job {
  readonly controller: AbortController;
  readonly done: Promise<void>;
}

/** What pages are told of a failure; anything else stays in the log. */
const failureCode = (failure: unknown) =>
  failure instanceof Error && /^[A-Z][A-Z0-9_]+$/.test(failure.message)
    ? failure.message
    : "ORCHESTRATION_BUILD_FAILED";

export class AssistantBuilds {
  readonly #plane: ControlPlane;
  /**
   * Keyed by the id of the record. It lives in this process alone, so after a restart it is empty
   * while records may still say GENERATING; `#present` and `#needsStart` rely on that difference.
   */
  readonly #jobs = new Map<string, Job>();

  constructor(plane: ControlPlane) {
    this.#plane = plane;
  }

  /** Answers once there is a result. The build goes on when the caller leaves. */
  async build(
    caller: WorkspaceCaller,
    orchestrationId: string,
    request: OrchestrationBuildRequest,
  ): Promise<OrchestrationBuildResponse> {
    const plane = this.#plane;
    requireAssistant(plane, caller);
    const id = ownId(caller, orchestrationId);
    const former = buildTable.find(plane, caller, id);
    const isRetry = request.action === "RETRY_RECOVERY";
    // A repeated call with the same `clientRequestId` joins the running job, or gets the stored
    // result, instead of paying for a second generation. It goes on just where `#needsStart` finds
    // that nothing is running and there is a reason to begin again.
    if (
      former &&
      former.request.clientRequestId === request.clientRequestId &&
      !this.#needsStart(former, isRetry)
    )
      return this.#result(caller, id);
    // Without a record the left side is undefined, which differs from the id too, so a retry needs
    // a record of exactly this request.
    if (isRetry && former?.request.clientRequestId !== request.clientRequestId)
      throw new ApiError(404, "ORCHESTRATION_BUILD_NOT_FOUND");
    // Version and model are checked before files are stored, so a refusal here leaves nothing
    // behind.
    requireVersion(plane, caller, orchestrationId, request.expectedVersion);
    assistantModel(plane, caller);
    // A retry takes the stored request, files, exchanges and texts again; from the new call it
    // uses the version alone. `former` can't be missing here, as the check above has thrown, so
    // testing it serves the type.
    if (isRetry && former)
      return this.#start(caller, {
        ...former,
        request: { ...former.request, expectedVersion: request.expectedVersion },
      });

    // The uploaded files are split off, so that the record holds the request without their
    // contents and refers to them by id.
    const { sources = [], ...asked } = request;
    // Questions are open just while the last response is CLARIFYING. Otherwise answers are
    // validated against an empty list.
    const questions = former?.response.status === "CLARIFYING" ? former.response.questions : [];
    if (asked.answers) {
      try {
        validateClarificationAnswers(questions, asked.answers);
      } catch {
        throw new ApiError(422, "ORCHESTRATION_CLARIFICATION_ANSWERS_INVALID");
      }
    }
    deleteOldSources(plane, caller);
    const uploaded = await storeSources(plane, caller, sources);
    // Reading the files takes its time.
    requireVersion(plane, caller, orchestrationId, request.expectedVersion);
    // Files of earlier requests stay with the conversation, oldest first and without duplicates.
    // The last ten are kept: with eight old and four new ones, the two oldest drop out.
    const sourceIds = [
      ...new Set([...(former?.sourceIds ?? []), ...uploaded.map(({ id: source }) => source)]),
    ];
    // `saidBefore` and `#aboutFormer` have to read the former record here, because `#start`
    // overwrites it.
    return this.#start(caller, {
      orchestrationId,
      request: asked,
      sourceIds: sourceIds.slice(-10),
      exchanges: former ? saidBefore(former) : [],
      told: {
        request: askedText(asked, questions),
        ...(former && this.#aboutFormer(former, asked.planId)),
      },
    });
  }

  /** Makes the last proposal anew for the graph as it is now. */
  repair(
    caller: WorkspaceCaller,
    orchestrationId: string,
    { planId, reason, expectedVersion, clientRequestId, locale }: OrchestrationBuildRepair,
  ): Promise<OrchestrationBuildResponse> {
    requireAssistant(this.#plane, caller);
    // A plan that has been replaced since the caller saw it is refused, so a repair can't touch a
    // newer conversation.
    const former = this.#require(caller, orchestrationId, planId);
    if (former.request.clientRequestId === clientRequestId) return this.#result(caller, former.id);
    requireVersion(this.#plane, caller, orchestrationId, expectedVersion);
    // The user has said nothing new, so the request and exchanges stay as they are. The model sees
    // the same wish again, with a remark that says why it must answer anew.
    return this.#start(caller, {
      ...former,
      request: { ...former.request, clientRequestId, locale, expectedVersion },
      told: {
        ...former.told,
        remark: `Your last proposal couldn't be applied to the workflow as it is now. Make it anew. ${reason}`,
      },
    });
  }

  /**
   * Reads the record as it stands and doesn't wait for a running job, so it suits asking again and
   * again for progress. Undefined means that there is no conversation yet. With `progressOnly` the
   * commands are left out, while the other fields stay.
   */
  resume(
    caller: WorkspaceCaller,
    orchestrationId: string,
    progressOnly: boolean,
  ): OrchestrationBuildResponse | undefined {
    requireEditor(this.#plane, caller);
    const stored = buildTable.find(this.#plane, caller, ownId(caller, orchestrationId));
    if (!stored) return undefined;
    const response = this.#present(stored);
    return progressOnly ? { ...response, commands: [] } : response;
  }

  /** Fills in what the user has chosen. */
  bind(
    caller: WorkspaceCaller,
    orchestrationId: string,
    { planId, proposalRevision, choices }: OrchestrationBuildBindings,
  ): OrchestrationBuildResponse {
    const plane = this.#plane;
    requireAssistant(plane, caller);
    const { id, response } = this.#require(caller, orchestrationId, planId);
    // Each binding raises the revision, so choices made on an older state of the proposal are
    // refused instead of overwriting newer ones.
    if (response.proposalRevision !== proposalRevision)
      throw new ApiError(409, "ORCHESTRATION_BUILD_STALE", { proposalRevision: response.proposalRevision });
    const { resources } = assistantResources(plane, caller, orchestrationId);
    const chosen = new Map(
      choices.map(({ slotId, value }) => {
        // A slot must be among the required ones and stand for a resource, and the value must be
        // empty or the id of an existing resource of that type. One bad choice refuses the whole
        // call, before anything is written.
        const slot = response.requiredBindings.find((each) => each.slotId === slotId);
        const isKnown =
          slot?.resource !== undefined &&
          (value === "" || resources.some(({ type, id: own }) => type === slot.resource && own === value));
        if (!isKnown) throw new ApiError(422, "ORCHESTRATION_BUILD_BINDINGS_INVALID");
        return [slotId, value] as const;
      }),
    );
    // A slot id is the node's id, a dot and the setting: "a7.agent" with the value "x" sets
    // `agent` to "x" on node "a7". The dot in the prefix keeps node "a" from taking what belongs
    // to "a7".
    const withChoices = (nodeId: string, config: Readonly<Record<string, unknown>>) => {
      const own = Array.from(chosen).flatMap(([slotId, value]) =>
        slotId.startsWith(`${nodeId}.`) ? [[slotId.slice(nodeId.length + 1), value] as const] : [],
      );
      return { ...config, ...Object.fromEntries(own) };
    };
    // Commands that neither add nor update a node have no settings to fill and pass unchanged.
    const commands = response.commands.map((command) => {
      if (command.type === "ADD_NODE") {
        const { node } = command;
        return { ...command, node: { ...node, config: withChoices(node.id, node.config) } };
      }
      return command.type === "UPDATE_NODE"
        ? { ...command, config: withChoices(command.nodeId, command.config) }
        : command;
    });
    // The required slots stay listed, so a choice can be made again later, with the new revision.
    // Revision 1 becomes 2 here.
    const next = { ...response, commands, proposalRevision: proposalRevision + 1 };
    const write = { id, tag: null, eventType: "OrchestrationProposalBound" };
    return buildTable.update(plane, caller, write, { response: next }).response;
  }

  /** A change of its own, outside any conversation. */
  async graphDiff(
    caller: WorkspaceCaller,
    orchestrationId: string,
    { expectedVersion, nodeIds, prompt, repair }: GraphDiffRequest,
  ): Promise<GraphDiff> {
    // The wish to repair travels as part of the request's text; the rest of the way is the same as
    // for an ordinary change.
    const request = repair ? `${prompt}\nAlso repair what keeps the workflow from running.` : prompt;
    const { answer, proposal } = await this.#ask(caller, orchestrationId, expectedVersion, nodeIds, request);
    const { commands, requiredBindings } = proposal;
    return { baseVersion: expectedVersion, summary: answer.summary, commands, requiredBindings };
  }

  async configurationDiff(
    caller: WorkspaceCaller,
    orchestrationId: string,
    { expectedVersion, nodeIds, prompt }: ConfigurationDiffRequest,
  ): Promise<ConfigurationDiff> {
    // The last argument is run inside `outcomeSchema`, so a proposal that does more than change
    // settings of the given nodes goes back to the model for another attempt instead of reaching
    // the caller.
    const { answer, proposal } = await this.#ask(
      caller,
      orchestrationId,
      expectedVersion,
      nodeIds,
      prompt,
      ({ commands }) =>
        commands.every((command) => command.type === "UPDATE_NODE" && nodeIds.includes(command.nodeId))
          ? undefined
          : "Change nothing but the settings of the steps in `focus`.",
    );
    // Only UPDATE_NODE commands get past the check above; the test here narrows the type.
    const nodes = proposal.commands.flatMap((command) =>
      command.type === "UPDATE_NODE" ? [{ nodeId: command.nodeId, config: command.config }] : [],
    );
    return { baseVersion: expectedVersion, summary: answer.summary, nodes };
  }

  /**
   * Aborts just when the record is still of the named request, so a late cancel can't stop a newer
   * build. The record keeps its GENERATING status, which `#present` shows as interrupted once the
   * job is gone.
   */
  cancel(caller: WorkspaceCaller, orchestrationId: string, clientRequestId: string): void {
    const id = ownId(caller, orchestrationId);
    const stored = buildTable.find(this.#plane, caller, id);
    if (stored?.request.clientRequestId === clientRequestId) this.#jobs.get(id)?.controller.abort();
  }

  /**
   * The abort must come before the removal: from then on `save` in `#generate` writes nothing, and
   * a job still running can't touch the removed record.
   */
  forget(caller: WorkspaceCaller, orchestrationId: string): void {
    const id = ownId(caller, orchestrationId);
    this.#jobs.get(id)?.controller.abort();
    if (buildTable.find(this.#plane, caller, id))
      buildTable.remove(this.#plane, caller, { id, tag: null, eventType: "OrchestrationBuildForgotten" });
  }

  /**
   * The list is copied first because jobs leave the map as they end. Their records stay
   * GENERATING, so the same request can be started again later.
   */
  async stop(): Promise<void> {
    const jobs = [...this.#jobs.values()];
    for (const { controller } of jobs) controller.abort();
    await Promise.all(jobs.map(({ done }) => done));
  }

  /**
   * `#start` gives a new `planId` to each build, so a differing one means that the caller is
   * looking at a proposal that has been replaced.
   */
  #require(caller: WorkspaceCaller, orchestrationId: string, planId: string): StoredBuild {
    const stored = buildTable.get(this.#plane, caller, ownId(caller, orchestrationId));
    if (stored.response.planId !== planId) throw new ApiError(409, "ORCHESTRATION_BUILD_STALE");
    return stored;
  }

  /**
   * A running job is left alone. GENERATING without a job was cut off and may start again even
   * without a retry, while FAILED is a result and needs the explicit retry.
   */
  #needsStart({ id, response }: StoredBuild, isRetry: boolean): boolean {
    if (this.#jobs.has(id)) return false;
    return response.status === "GENERATING" || (isRetry && response.status === "FAILED");
  }

  /** A build whose server was stopped can be tried again. */
  #present({ id, response }: StoredBuild): OrchestrationBuildResponse {
    // Changes what the caller sees and not the record, which is why `#needsStart` can still find
    // GENERATING in it.
    return response.status === "GENERATING" && !this.#jobs.has(id)
      ? { ...response, status: "FAILED", failure: "ORCHESTRATION_BUILD_INTERRUPTED" }
      : response;
  }

  /**
   * Without a job the wait ends at once. The record is read after it, since the job writes its
   * result there and hands nothing back.
   */
  async #result(caller: WorkspaceCaller, id: string): Promise<OrchestrationBuildResponse> {
    await this.#jobs.get(id)?.done;
    return this.#present(buildTable.get(this.#plane, caller, id));
  }

  /**
   * The same context serves to describe the workflow to the model and to check its proposal, so
   * both speak of one state of the graph.
   */
  #context(caller: WorkspaceCaller, orchestrationId: string): ProposalContext {
    const plane = this.#plane;
    return {
      plane,
      caller,
      graph: loadGraph(plane, orchestrationId),
      available: assistantResources(plane, caller, orchestrationId),
    };
  }

  #material({ graph, available }: ProposalContext, nodeIds: readonly string[], asked: object) {
    // `nodeIds` are the steps that the user points at. Variables are told in the form in which
    // texts refer to them: "region" becomes {{workspace.region}}.
    const workflow = describeGraph(graph, available, MAX_SETTINGS_LENGTH, nodeIds);
    return {
      workflow,
      ...toldResources(available, JSON.stringify({ asked, workflow })),
      variables: Array.from(available.variables, (name) => `{{workspace.${name}}}`),
    };
  }

  /**
   * Works within the caller's own request, without a job or a record, so the result is lost if the
   * caller doesn't take it.
   */
  async #ask(
    caller: WorkspaceCaller,
    orchestrationId: string,
    expectedVersion: number,
    nodeIds: readonly string[],
    request: string,
    refuse?: (proposal: Proposal) => string | undefined,
  ) {
    const plane = this.#plane;
    requireAssistant(plane, caller);
    requireVersion(plane, caller, orchestrationId, expectedVersion);
    const context = this.#context(caller, orchestrationId);
    const known = new Set(context.graph.nodes.map(({ id }) => id));
    // Unknown nodes are refused before the model is asked.
    if (!nodeIds.every((id) => known.has(id))) throw new ApiError(404, "ORCHESTRATION_NODE_NOT_FOUND");
    const components = describeComponents(restrictedComponents(plane, caller));
    const { locale } = caller;
    // Whether `refuse` is given also picks the instruction, so the model is told about the
    // narrower task that it will be held to.
    const { answer, proposal } = await askModel(plane, caller, {
      prompt: `${diffInstruction(components, refuse !== undefined)}\n\n${JSON.stringify({ locale, request, ...this.#material(context, nodeIds, { request }) })}`,
      schema: outcomeSchema(context, () => undefined, refuse),
      model: assistantModel(plane, caller),
      attempts: MAX_ATTEMPTS,
    });
    // Questions, answers and plans pass the schema without a proposal. A diff has no conversation
    // to go on with, so they end as an error that carries the answer's text, if there is one.
    if (!proposal) throw new ApiError(422, "ORCHESTRATION_DIFF_UNCLEAR", { answer: answer.answer ?? "" });
    return { answer, proposal };
  }

  /** What has become of the last proposal, which the model can't see in the workflow. */
  #aboutFormer({ orchestrationId, response }: StoredBuild, planId: string | null): StoredBuild["told"] {
    const { commands, status, plan } = response;
    const { nodes } = loadGraph(this.#plane, orchestrationId);
    // The proposal counts as applied as soon as one node that it adds stands in the graph under
    // the same id.
    const isApplied = commands.some(
      (command) => command.type === "ADD_NODE" && nodes.some(({ id }) => id === command.node.id),
    );
    // Spreading false adds nothing, so without commands `lastProposalWas` is absent. The plan
    // counts as agreed just when the request names the very plan that the user was last shown.
    return {
      ...(commands.length > 0 && { lastProposalWas: isApplied ? "applied" : "not applied" }),
      ...(status === "PLAN_REVIEW" && planId === response.planId && { agreedPlan: plan.steps }),
    };
  }

  #start(
    caller: WorkspaceCaller,
    {
      orchestrationId,
      request,
      sourceIds,
      exchanges,
      told,
    }: Pick<StoredBuild, "orchestrationId" | "request" | "sourceIds" | "exchanges" | "told">,
  ): Promise<OrchestrationBuildResponse> {
    const plane = this.#plane;
    const id = ownId(caller, orchestrationId);
    const former = buildTable.find(plane, caller, id);
    // A clean response with a new `planId`, which makes `repair` and `bind` refuse what still
    // refers to the former one.
    const response: OrchestrationBuildResponse = {
      status: "GENERATING",
      clientRequestId: request.clientRequestId,
      generationProgress: { steps: [{ stage: "MODEL" }] },
      planId: newId(),
      baseVersion: request.expectedVersion,
      contractDigest: ORCHESTRATION_CONTRACT_DIGEST,
      proposalRevision: 1,
      summary: "",
      questions: [],
      plan: { nodes: [], steps: [] },
      commands: [],
      requiredBindings: [],
    };
    const { actorId } = caller;
    const fields = { orchestrationId, actorId, request, sourceIds, exchanges, told, response };
    const stored = former
      ? buildTable.update(plane, caller, { id, tag: null, eventType: "OrchestrationBuildStarted" }, fields)
      : buildTable.create(plane, caller, "OrchestrationBuildStarted", fields, id);

    // A record has one job at a time. The former one is aborted, and from then on its `save` does
    // nothing, so it can't overwrite the record just written.
    this.#jobs.get(id)?.controller.abort();
    const controller = new AbortController();
    // The job gets a signal of its own in place of the caller's, which is why it outlasts the
    // request that began it.
    const done = this.#generate({ ...caller, signal: controller.signal }, stored).finally(() => {
      // An aborted job may end after its successor has been entered under the same id. Comparing
      // the controllers keeps it from deleting the newer entry.
      if (this.#jobs.get(id)?.controller === controller) this.#jobs.delete(id);
    });
    this.#jobs.set(id, { controller, done });
    return done.then(() => this.#present(buildTable.get(plane, caller, id)));
  }

  /** Never rejects: the record says how it went. */
  async #generate(caller: WorkspaceCaller, stored: StoredBuild): Promise<void> {
    const plane = this.#plane;
    const { id, orchestrationId, request, sourceIds, told, exchanges } = stored;
    // The writes of this job go through here, and none happens after an abort, since the record
    // may then belong to a newer build or be gone. Changes are merged into the current response,
    // so fields such as `planId` stay.
    const save = (change: Partial<OrchestrationBuildResponse>, next?: StoredBuild["exchanges"]) => {
      if (caller.signal.aborted) return;
      const write = { id, tag: null, eventType: "OrchestrationBuildChanged" };
      buildTable.update(plane, caller, write, (current) => ({
        response: { ...current.response, ...change },
        exchanges: next,
      }));
    };
    try {
      const context = this.#context(caller, orchestrationId);
      const asked = {
        ...told,
        conversation: exchanges,
        files: textsOfSources(plane, caller, sourceIds),
      };
      const material = {
        locale: request.locale,
        ...asked,
        ...this.#material(context, request.nodeIds, asked),
      };
      const components = describeComponents(restrictedComponents(plane, caller));
      const { answer, proposal } = await askModel(plane, caller, {
        prompt: `${buildInstruction(components)}\n\n${JSON.stringify(material)}`,
        model: assistantModel(plane, caller),
        attempts: MAX_ATTEMPTS,
        schema: outcomeSchema(context, ({ summary, add }) => {
          // A draft step with the key "s1" is shown as "plan.s1", with its label or, where that is
          // missing, the component's key. A later attempt replaces the items of the one before.
          const items = add.map(({ key, component, settings }) => {
            const text = typeof settings["label"] === "string" ? settings["label"] : component;
            return { id: `plan.${key}`, kind: "NODE", text };
          });
          const first = summary ? [{ id: "plan.summary", kind: "SUMMARY", text: summary }] : [];
          save({
            generationProgress: {
              steps: [{ stage: "MODEL", items: [...first, ...items] }, { stage: "VALIDATION" }],
            },
          });
        }),
      });
      const exchange = { asked: told.request ?? "", answered: answer };
      // Response and exchange are written in one update, so the conversation can't show an answer
      // that the response lacks.
      save(
        { generationProgress: undefined, ...this.#told(context, answer, proposal) },
        withExchange(exchanges, exchange),
      );
    } catch (failure) {
      // An aborted call to the model may end up here as a failure. It is no failure of the build,
      // so nothing is logged or stored.
      if (caller.signal.aborted) return;
      // A message such as "AB_1" fits the pattern in `failureCode` and is stored as it is;
      // otherwise the general code is stored and the failure itself logged.
      const code = failureCode(failure);
      if (code === "ORCHESTRATION_BUILD_FAILED")
        console.error("[control-plane] A build has failed.", failure);
      save({ status: "FAILED", failure: code, generationProgress: undefined });
    }
  }

  #told(
    { plane, caller, graph }: ProposalContext,
    answer: Answer,
    proposal: Proposal | undefined,
  ): Partial<OrchestrationBuildResponse> {
    const { summary, questions, plan, answer: text } = answer;
    // The ids come from the position: the second option of the third question is "o2" of "q3". The
    // next request's answers name them, and `askedText` looks them up in this stored list.
    if (questions.length > 0)
      return {
        status: "CLARIFYING",
        summary,
        questions: questions.map((question, index) => ({
          id: `q${index + 1}`,
          text: question.text,
          options: question.options.map((option, place) => ({ id: `o${place + 1}`, text: option })),
          // A question without options could not be answered otherwise.
          allowCustom: question.allowCustom || question.options.length === 0,
        })),
      };
    // The issues come from checking the loaded graph and not from the model's words; for an
    // ordinary question there are none.
    if (text !== undefined)
      return {
        status: "ANSWERED",
        consultation: { intent: answer.isConfigurationCheck ? "CONFIGURATION_CHECK" : "QUESTION", text },
        issues: answer.isConfigurationCheck ? issuesOf(graphErrors(plane, caller, graph)) : undefined,
      };
    // What is left without a proposal is a plan, as the schema refuses an answer that has nothing
    // in it.
    if (!proposal) return { status: "PLAN_REVIEW", summary, plan: { nodes: [], steps: plan } };
    const { commands, nodes, requiredBindings } = proposal;
    // Open slots hold the proposal at NEEDS_INPUT.
    return {
      status: requiredBindings.length > 0 ? "NEEDS_INPUT" : "READY",
      summary,
      plan: { nodes, steps: [] },
      commands,
      requiredBindings,
    };
  }
}

export const assistantBuilds = serviceKey<AssistantBuilds>("orchestration assistant builds");
