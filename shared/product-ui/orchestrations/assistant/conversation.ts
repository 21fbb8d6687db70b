/*
 * Keeps the dialogue between a user and the build assistant for one open orchestration, and turns
 * its answers into graph changes. A question becomes a turn in the store and a request through the
 * ports; #follow waits for the answer, #receive writes it into the turn, and #propose holds its
 * commands until accept sends them through the session's queue or discard drops them. A request
 * and its turn share one id, which is how an answer finds its place. Turns are stored under a
 * revision, and load restores them together with a build still under way.
 */
import { deserializeOrchestrationApiError } from "@corvane/client-sdk/orchestrations/apiErrors.ts";
import type {
  AssistantSession,
  AssistantSessionRequest,
  OrchestrationBuildBindings,
  OrchestrationBuildRepair,
  OrchestrationBuildRequest,
  OrchestrationBuildResponse,
} from "@corvane/client-sdk/orchestrations/assistant/build.ts";
import {
  draftPlanReplyFromProgress,
  type AssistantReply,
  type ClarificationAnswer,
  type ReplyBlock,
} from "@corvane/client-sdk/orchestrations/assistant/clarifications.ts";
import {
  submitWithGenerationRecovery,
  verifyBuildProposalResponse,
  type BuildChangeFeed,
} from "@corvane/client-sdk/orchestrations/assistant/generation.ts";
import {
  assistantStorageErrorMessage,
  consultationReply,
  type AssistantTurn,
} from "@corvane/client-sdk/orchestrations/assistant/replies.ts";
import { codeText } from "@corvane/client-sdk/orchestrations/failureTexts.ts";
import type { OrchestrationDefinition } from "@corvane/client-sdk/orchestrations/graph.ts";
import type { OrchestrationGraphCommand } from "@corvane/client-sdk/orchestrations/graphCommands.ts";
import { isRecord } from "@corvane/client-sdk/validation/values.ts";
import type { Locale } from "@corvane/localization/locales.ts";
import type { Translate } from "@corvane/localization/translator.ts";
import { createStore, type Store } from "../../data/store.ts";
import { classifyFailure } from "../editor/session/failures.ts";
import type { GraphSession } from "../editor/session/session.ts";
import { checkedBlocks } from "./issueBlocks.ts";
import { layoutProposal } from "./layout.ts";
import { previewProposal } from "./preview.ts";

export interface AssistantPorts {
  readonly build: (request: OrchestrationBuildRequest) => Promise<OrchestrationBuildResponse>;
  /**
   * Serves both to restore a build on load and to read the progress of one under way.
   */
  readonly resume: (expectedVersion: number) => Promise<OrchestrationBuildResponse | undefined>;
  readonly repair: (request: OrchestrationBuildRepair) => Promise<OrchestrationBuildResponse>;
  readonly bind: (request: OrchestrationBuildBindings) => Promise<OrchestrationBuildResponse>;
  readonly stop: (clientRequestId: string) => Promise<unknown>;
  /**
   * Each write names the revision that the former call brought back.
   */
  readonly store: (request: AssistantSessionRequest) => Promise<AssistantSession>;
  readonly feed: BuildChangeFeed;
  readonly t: Translate;
  readonly locale: Locale;
}

interface Proposal {
  readonly response: OrchestrationBuildResponse;
  /** The graph that it was made on. */
  readonly snapshot: string;
  /** Puts a graph that begins with it in order. */
  readonly layout: readonly OrchestrationGraphCommand[];
}

/** Not sent yet. */
export interface UnsentQuestion {
  readonly text: string;
  /** Already uploaded. */
  readonly sources: readonly { readonly id: string; readonly name: string }[];
}

/**
 * Only the turns are stored; the other fields are lost with the conversation.
 */
export interface ConversationState {
  readonly unsent: UnsentQuestion;
  readonly turns: readonly AssistantTurn[];
  readonly isLoading: boolean;
  /** What is known while an answer is being made. */
  readonly draft: AssistantReply | undefined;
  readonly proposal: Proposal | undefined;
  readonly isApplying: boolean;
  /** What the last accepted proposal has added. */
  readonly addedNodeIds: readonly string[];
  /** Of what the user has just done; a turn has its own. */
  readonly error: string | undefined;
  /**
   * Apart from error, so that a new question doesn't wipe it; the next save that succeeds does.
   */
  readonly storageError: string | undefined;
}

export interface AssistantQuestion {
  readonly prompt: string;
  readonly answers?: readonly ClarificationAnswer[];
  readonly sources?: readonly { readonly id: string; readonly name: string }[];
  readonly nodeIds?: readonly string[];
  /**
   * Set when a reviewed plan is accepted, null for a question of its own.
   */
  readonly planId?: string | null;
}

/**
 * The oldest fall out first: with 60 turns kept, the next question drops the first of them.
 */
const MAX_TURNS = 60;

/**
 * A stale proposal is found by comparing this text, so the order counts too: the same nodes listed
 * differently read as a change.
 */
const serialize = ({ nodes, edges }: Pick<OrchestrationDefinition, "nodes" | "edges">) =>
  JSON.stringify([nodes, edges]);

/**
 * Leaves the wait for an answer once its request is no longer the current one; #follow swallows it
 * instead of marking the turn as failed.
 */
class Superseded extends Error {}

/**
 * The stored state is untyped: without a list there are no turns, and entries that aren't records
 * are dropped.
 */
const readTurns = (state: AssistantSession["state"]): readonly AssistantTurn[] =>
  Array.isArray(state?.["turns"]) ? (state["turns"].filter(isRecord) as unknown as AssistantTurn[]) : [];

/**
 * READY and NEEDS_INPUT both end as ready, since accept applies the commands of either.
 */
const statuses = {
  GENERATING: "generating",
  CLARIFYING: "clarifying",
  PLAN_REVIEW: "planned",
  READY: "ready",
  NEEDS_INPUT: "ready",
  ANSWERED: "answered",
  FAILED: "failed",
} as const;

/** What a member and the build assistant say about one open orchestration. It outlives the panel that shows it. */
export class AssistantConversation {
  readonly store: Store<ConversationState> = createStore<ConversationState>({
    unsent: { text: "", sources: [] },
    turns: [],
    isLoading: true,
    draft: undefined,
    proposal: undefined,
    isApplying: false,
    addedNodeIds: [],
    error: undefined,
    storageError: undefined,
  });
  readonly #session: GraphSession;
  /**
   * A function, so that each call gets the translator, locale and api of the moment though the
   * conversation lives on across renders.
   */
  readonly #ports: () => AssistantPorts;
  /** Late answers to any other request are dropped. */
  #currentId: string | undefined;
  /**
   * The server's revision of the stored turns, sent along with each SAVE and CLEAR.
   */
  #revision = 0;
  /**
   * The text last known to be stored; #save sends nothing that equals it.
   */
  #savedState: string | undefined;
  /**
   * The end of the chain of writes, on which the next one is hung.
   */
  #saving: Promise<void> = Promise.resolve();
  /**
   * Shared by all callers of load; a failed #load empties it so that the next call tries again.
   */
  #loading: Promise<void> | undefined;

  constructor(session: GraphSession, ports: () => AssistantPorts) {
    this.#session = session;
    this.#ports = ports;
  }

  /**
   * Read from the last turn and not from a flag, so that a turn restored as generating counts as
   * well.
   */
  get isBusy(): boolean {
    return this.store.get().turns.at(-1)?.status === "generating";
  }

  readonly write = (fields: Partial<UnsentQuestion>): void =>
    this.store.set({ unsent: { ...this.store.get().unsent, ...fields } });

  /** Once, as soon as somebody looks at it. */
  load(): Promise<void> {
    this.#loading ??= this.#load();
    return this.#loading;
  }

  /**
   * Unlike load it starts a new read each time. The request being followed is let go, and #load
   * takes it up again if the stored turns end in it.
   */
  reload(): void {
    this.#currentId = undefined;
    this.#loading = this.#load();
  }

  /**
   * Returns whether the question was sent, not whether it was answered. Loading comes first, or
   * the restored turns would replace the new one; the flush comes next, so that expectedVersion
   * covers the user's latest edits.
   */
  async ask({ prompt, answers, sources, nodeIds = [], planId = null }: AssistantQuestion): Promise<boolean> {
    const { t, locale } = this.#ports();
    await this.load();
    await this.#session.queue.flush();
    // Another one may have been asked meanwhile.
    if (this.isBusy) return false;
    // Edits that remain after the flush aren't on the server yet, and the build would miss them.
    if (this.#session.queue.hasPendingChanges) {
      this.store.set({ error: t("orchestration.build.unsaved") });
      return false;
    }
    const clientRequestId = crypto.randomUUID();
    const former = this.store.get().turns.map((turn): AssistantTurn => {
      // A proposal that is to change has served its purpose.
      if (turn.status === "ready" || turn.status === "planned") return { ...turn, status: "discarded" };
      // Answers are kept on the turn whose questions they belong to; the new turn starts with
      // none.
      return turn.status === "clarifying" && answers ? { ...turn, clarificationAnswers: answers } : turn;
    });
    const turn: AssistantTurn = {
      id: clientRequestId,
      prompt,
      status: "generating",
      questions: [],
      clarificationAnswers: [],
      ...(sources?.length && { sourceNames: sources.map(({ name }) => name) }),
    };
    // Nothing is awaited between the isBusy check and this line, so two questions asked at once
    // can't both pass.
    this.store.set({ turns: [...former, turn].slice(-MAX_TURNS), proposal: undefined, error: undefined });
    // Saved before there is an answer, so that a later load finds the generating turn and can take
    // its request up again.
    this.#save();
    const request: OrchestrationBuildRequest = {
      action: "DESCRIBE",
      expectedVersion: this.#session.queue.version,
      clientRequestId,
      nodeIds: [...nodeIds],
      prompt,
      planId,
      locale,
      ...(sources?.length && { sources: sources.map(({ id, name }) => ({ id, name })) }),
      ...(answers && { answers: [...answers] }),
    };
    // Not awaited: the caller only needs to know that the question is out, and #follow writes a
    // failure into the turn.
    void this.#follow(clientRequestId, () => this.#ports().build(request));
    return true;
  }

  /** Tries a failed answer again. */
  retry(): void {
    const turn = this.store.get().turns.at(-1);
    if (turn?.status !== "failed") return;
    // The turn keeps its id, and RETRY_RECOVERY names the earlier request by it, with no prompt or
    // nodes sent anew.
    this.#change(turn.id, { status: "generating", failure: undefined });
    void this.#follow(turn.id, () =>
      this.#ports().build({
        action: "RETRY_RECOVERY",
        expectedVersion: this.#session.queue.version,
        clientRequestId: turn.id,
        nodeIds: [],
        prompt: "",
        planId: null,
        locale: this.#ports().locale,
      }),
    );
  }

  /** Has the proposal made anew for the graph as it is now. */
  adapt(): void {
    const { proposal } = this.store.get();
    const turn = this.store.get().turns.at(-1);
    if (!proposal || !turn) return;
    const clientRequestId = crypto.randomUUID();
    // The last turn is replaced, not followed by another: its prompt stays, its reply goes, and
    // the new id lets the repaired answer find it.
    this.store.set({
      turns: [
        ...this.store.get().turns.slice(0, -1),
        { ...turn, id: clientRequestId, status: "generating", reply: undefined },
      ],
      proposal: undefined,
      error: undefined,
    });
    // Uses the proposal read at the start, since the store has just been emptied of it.
    void this.#follow(clientRequestId, () =>
      this.#ports().repair({
        expectedVersion: this.#session.queue.version,
        clientRequestId,
        planId: proposal.response.planId,
        locale: this.#ports().locale,
        reason: "",
      }),
    );
  }

  /** The answer on its way is no longer wanted. */
  stop(): void {
    const turn = this.store.get().turns.at(-1);
    // Cleared before anything else, so that an answer is dropped even when the server goes on
    // building.
    this.#currentId = undefined;
    if (turn?.status === "generating") {
      this.#change(turn.id, { status: "discarded" });
      // It only saves the model some work.
      void this.#ports()
        .stop(turn.id)
        .catch(() => undefined);
    }
    this.store.set({ draft: undefined });
    this.#save();
  }

  /**
   * Fills one open slot of the proposal. The snapshot stays as it was, because a choice alters the
   * proposal and not the graph.
   */
  async bind(slotId: string, value: string): Promise<void> {
    const { proposal } = this.store.get();
    if (!proposal) return;
    const { planId, proposalRevision } = proposal.response;
    try {
      const response = await verifyBuildProposalResponse(proposal.response, () =>
        this.#ports().bind({ planId, proposalRevision, choices: [{ slotId, value }] }),
      );
      // The proposal may have been discarded or replaced while the choice was on its way; the
      // answer then has no place.
      if (this.store.get().proposal?.response.planId === planId)
        this.store.set({ proposal: { ...proposal, response }, error: undefined });
    } catch (failure) {
      const { t } = this.#ports();
      this.store.set({ error: codeText(codeOf(failure), t, {}, t("orchestration.build.bindFailed")) });
    }
  }

  /** The graph has changed since the proposal was made. */
  isStaleFor(definition: OrchestrationDefinition): boolean {
    // Contents are compared, not versions: an edit that is exactly reversed makes the proposal fit
    // again. Without a proposal nothing is stale.
    const { proposal } = this.store.get();
    return proposal !== undefined && proposal.snapshot !== serialize(definition);
  }

  /** Makes the proposed changes, as one step of the undo history. */
  async accept(): Promise<void> {
    const { proposal, isApplying, turns } = this.store.get();
    const { t } = this.#ports();
    const { queue } = this.#session;
    const turn = turns.at(-1);
    // A second click must not apply the commands twice, and edits still in the queue could alter
    // the graph beneath them. In these cases nothing happens and no error is shown.
    if (!proposal || !turn || isApplying || this.isBusy || queue.hasPendingChanges) return;
    if (this.isStaleFor(this.#session.definition)) {
      this.store.set({ error: t("orchestration.build.stale") });
      return;
    }
    const { response } = proposal;
    // Accepting a plan doesn't change the graph yet: it asks a new question that names the plan,
    // and ask marks this turn as discarded.
    if (response.status === "PLAN_REVIEW") {
      await this.ask({ prompt: t("orchestration.assistantResult.acceptRequest"), planId: response.planId });
      return;
    }
    this.store.set({ isApplying: true, error: undefined });
    // A refusal shows as a new value in the session's store rather than as a thrown error, so the
    // old value is kept to compare with.
    const { refused } = this.#session.store.get();
    try {
      // The layout comes last, since it moves nodes that the commands before it add.
      queue.enqueueTransaction({
        expectedVersion: queue.version,
        commandId: crypto.randomUUID(),
        commands: [...response.commands, ...proposal.layout],
        atomicHistory: true,
        assistantProposalId: response.planId,
        assistantProposalRevision: response.proposalRevision,
      });
      await queue.flush();
      if (this.#session.store.get().refused !== refused) {
        this.store.set({ error: t("orchestration.build.refused") });
        return;
      }
      this.#change(turn.id, { status: "applied" });
      // ADD_NODE a, UPDATE_NODE b and ADD_NODE c give a and c.
      const addedNodeIds = response.commands.flatMap((command) =>
        command.type === "ADD_NODE" ? [command.node.id] : [],
      );
      this.store.set({ proposal: undefined, addedNodeIds });
      this.#save();
    } catch {
      this.store.set({ error: t("orchestration.build.stale") });
    } finally {
      // Also runs after a refusal, which leaves the proposal in place.
      this.store.set({ isApplying: false });
    }
  }

  discard(): void {
    // The turn stays on record as discarded, so that a later load doesn't offer its proposal
    // again.
    const turn = this.store.get().turns.at(-1);
    if (turn) this.#change(turn.id, { status: "discarded" });
    this.store.set({ proposal: undefined, error: undefined });
    this.#save();
  }

  async clear(): Promise<void> {
    // A save already queued must end first: it could write the turns back afterwards, and it
    // changes the revision that CLEAR has to name.
    await this.#saving;
    // What is on screen may be stored by another window only.
    if (this.#revision > 0 || this.store.get().turns.length > 0) {
      try {
        const { revision } = await this.#ports().store({
          type: "CLEAR",
          revision: this.#revision,
          state: null,
        });
        this.#revision = revision;
        this.#savedState = undefined;
      } catch (failure) {
        // The turns stay on screen when they couldn't be cleared from the store.
        this.store.set({ storageError: assistantStorageErrorMessage(failure, this.#ports().t) });
        return;
      }
    }
    // Otherwise an answer under way would still set a proposal, though its turn is gone.
    this.#currentId = undefined;
    this.store.set({
      turns: [],
      draft: undefined,
      proposal: undefined,
      error: undefined,
      storageError: undefined,
    });
  }

  async #load(): Promise<void> {
    this.store.set({ isLoading: true, storageError: undefined });
    try {
      const { store, resume } = this.#ports();
      // The stored turns tell what was asked, the resumed build what became of it. If either
      // fails, the load fails.
      const [{ revision, state }, response] = await Promise.all([
        store({ type: "LOAD", revision: 0, state: null }),
        resume(this.#session.queue.version),
      ]);
      this.#revision = revision;
      const turns = readTurns(state);
      this.#savedState = state ? JSON.stringify(state) : undefined;
      this.store.set({ turns, isLoading: false });
      const last = turns.at(-1);
      // A turn that was applied, answered or discarded needs nothing more from the server.
      const isOpen = last && ["generating", "clarifying", "ready", "planned", "failed"].includes(last.status);
      if (!isOpen) return;
      // The server has no build, or one for another request. A finished turn keeps its stored
      // reply without a proposal; one still generating has to fail, or isBusy would stay true with
      // nobody waiting.
      if (response?.clientRequestId !== last.id) {
        // It never reached the server.
        if (last.status === "generating")
          this.#change(last.id, { status: "failed", failure: "ORCHESTRATION_BUILD_NOT_FOUND" });
        return;
      }
      if (response.status !== "GENERATING") {
        // A build made on version 7 while the queue is at 9 is shown, but not tied to the present
        // graph.
        this.#receive(response, response.baseVersion === this.#session.queue.version);
        return;
      }
      // The build mustn't be requested twice, so this submit step rejects at once and leaves it to
      // the reads to bring the answer.
      void this.#follow(last.id, () => Promise.reject(new Error("ORCHESTRATION_BUILD_UNDER_WAY")));
    } catch (failure) {
      this.store.set({
        isLoading: false,
        storageError: assistantStorageErrorMessage(failure, this.#ports().t),
      });
      this.#loading = undefined;
    }
  }

  /**
   * Sees one request through to its end. Taking over #currentId makes an earlier call drop its own
   * answer.
   */
  async #follow(requestId: string, submit: () => Promise<OrchestrationBuildResponse>): Promise<void> {
    this.#currentId = requestId;
    const requireCurrent = () => {
      if (this.#currentId !== requestId) throw new Superseded();
    };
    // Progress goes into the draft and not into the turn, so nothing half made is stored.
    const show = ({ generationProgress }: OrchestrationBuildResponse) =>
      this.store.set({ draft: draftPlanReplyFromProgress(generationProgress, "PLAN") });
    const { feed, resume } = this.#ports();
    const read = () => resume(this.#session.queue.version);
    // The answer may take minutes: what is known of it is shown meanwhile.
    const watching = new AbortController();
    // Runs beside the submit and reads once for each wake of the feed; a failed read is skipped,
    // as the next wake brings another. The signal is checked again after the wait because the
    // build may have ended meanwhile.
    const watch = async () => {
      while (!watching.signal.aborted) {
        const revision = feed.revision();
        await feed.next(revision);
        if (watching.signal.aborted) return;
        const response = await read().catch(() => undefined);
        if (response?.status === "GENERATING" && response.clientRequestId === this.#currentId) show(response);
      }
    };
    void watch();
    try {
      const response = await submitWithGenerationRecovery({
        submit,
        read,
        requestId,
        requireCurrent,
        onProgress: show,
        // Only when the server couldn't be reached may the build still be running there; another
        // failure ends the turn.
        isRecoverable: (failure) => classifyFailure(failure) === "unreachable",
        feed,
      });
      requireCurrent();
      if (response.clientRequestId !== requestId) return;
      this.#receive(response, true);
    } catch (failure) {
      // A request that was stopped or replaced must not mark a turn as failed, however it ended.
      if (failure instanceof Superseded || this.#currentId !== requestId) return;
      this.#change(requestId, { status: "failed", failure: codeOf(failure) });
    } finally {
      watching.abort();
      // After a takeover the draft may belong to the next request, which an old one must not wipe.
      if (this.#currentId === requestId) {
        this.store.set({ draft: undefined });
        this.#save();
      }
    }
  }

  /**
   * isCurrent tells whether the answer was made on the graph as it is now; #propose needs it for
   * the snapshot.
   */
  #receive(response: OrchestrationBuildResponse, isCurrent: boolean): void {
    const { t, locale } = this.#ports();
    const { status, clientRequestId, questions, consultation, issues, failure, summary, plan } = response;
    const { nodes } = this.#session.definition;
    // The labels of planned nodes come first, and the plain steps serve a plan without nodes. A
    // summary and two nodes give plan.summary, plan.0 and plan.1.
    const steps = plan.nodes.length > 0 ? plan.nodes.map(({ label }) => label) : plan.steps;
    const blocks: ReplyBlock[] = [
      ...(summary ? [{ id: "plan.summary", kind: "SUMMARY", text: summary } as const] : []),
      ...steps.map((text, index) => ({ id: `plan.${index}`, kind: "STEP", text }) as const),
    ];
    const isBuild = status === "READY" || status === "NEEDS_INPUT";
    // A consultation is worded together with what the nodes of the open graph still lack; without
    // one the blocks above are the reply.
    this.#change(clientRequestId, {
      status: statuses[status],
      questions,
      failure,
      buildTask: isBuild,
      reply: consultation
        ? consultationReply(consultation, checkedBlocks(nodes, issues ?? [], t, locale), t)
        : { phase: isBuild ? "CONFIGURATION" : "PLAN", state: "READY", blocks },
    });
    if (isBuild || status === "PLAN_REVIEW") this.#propose(response, isCurrent);
  }

  #propose(response: OrchestrationBuildResponse, isCurrent: boolean): void {
    const { definition } = this.#session;
    // Only an answer built on the present version may take the present graph as the one it was
    // made on.
    const snapshot = isCurrent ? serialize(definition) : "";
    // Offered at once; the layout follows when it is ready.
    this.store.set({ proposal: { response, snapshot, layout: [] }, addedNodeIds: [] });
    if (definition.nodes.length > 0 || response.commands.length === 0) return;
    // Nothing has a place of its own yet.
    void layoutProposal(previewProposal(definition, response.commands).definition).then((layout) => {
      // Read anew, so that a choice bound meanwhile is kept and a proposal already gone isn't
      // brought back.
      const { proposal } = this.store.get();
      if (proposal?.response.planId === response.planId)
        this.store.set({ proposal: { ...proposal, layout } });
    });
  }

  /**
   * An id that is no longer among the turns changes nothing.
   */
  #change(id: string, change: Partial<AssistantTurn>): void {
    const turns = this.store.get().turns.map((turn) => (turn.id === id ? { ...turn, ...change } : turn));
    this.store.set({ turns });
  }

  /** One write at a time, each with what is on screen when its turn comes. */
  #save(): void {
    // The turns are read inside the chain: of three saves in quick succession the first sends the
    // newest turns, and the others find nothing new.
    this.#saving = this.#saving.then(async () => {
      const state = { turns: this.store.get().turns };
      const text = JSON.stringify(state);
      if (text === this.#savedState) return;
      try {
        // Sends the same text that is remembered afterwards, so turns changed during the request
        // still count as unsaved.
        const { revision } = await this.#ports().store({
          type: "SAVE",
          revision: this.#revision,
          state: JSON.parse(text) as Record<string, unknown>,
        });
        this.#revision = revision;
        this.#savedState = text;
        this.store.set({ storageError: undefined });
      } catch (failure) {
        // The remembered text stays as it was, so the next save tries again, and the chain goes
        // on.
        this.store.set({ storageError: assistantStorageErrorMessage(failure, this.#ports().t) });
      }
    });
  }
}

/**
 * Takes the code of an API error, or else the first one found in the message: "Failed:
 * BUILD_NOT_FOUND" gives BUILD_NOT_FOUND, while "TIMEOUT" doesn't match for want of an underscore.
 */
const codeOf = (failure: unknown): string =>
  deserializeOrchestrationApiError(failure)?.code ??
  /\b[A-Z]+(?:_[A-Z0-9]+)+\b/.exec(failure instanceof Error ? failure.message : "")?.[0] ??
  "";
