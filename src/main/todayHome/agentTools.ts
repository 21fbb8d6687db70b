/*
 * Lets agents work with a member's home page through tools that are bound to one turn. Setting a
 * turn checks the page that came with the message, keeps what the member may read and stores it
 * with an executor under a random token. A model's call passes through a recovery wrapper to
 * invoke, which checks the actor around the executor's work; the executor reaches records and
 * to-dos through the ports built here. Home turns of a workspace replace each other, while
 * workbench turns stay until they are cleared. What is known about connected systems is kept for
 * each workspace and decides whether the to-do tools are offered.
 */
import { randomUUID } from "node:crypto";
import { realpath } from "node:fs/promises";
import {
  createTodayHomeToolExecutor,
  type TodayHomeToolExecutor,
} from "@corvane/client-sdk/todayHome/agentTools/executor.ts";
import type {
  ConfirmAction,
  TodayHomeCard,
  TodayHomeTodoPort,
  TodayHomeToolInput,
  TodayHomeToolPorts,
} from "@corvane/client-sdk/todayHome/agentTools/ports.ts";
import { createTodayHomeToolRecovery } from "@corvane/client-sdk/todayHome/agentTools/recovery.ts";
import { wait } from "@corvane/client-sdk/async/retry.ts";
import { verifyTodayHomeTodoReferences } from "@corvane/client-sdk/todayHome/agentTools/todoReferences.ts";
import {
  parseTodayHomeAgentContext,
  type TodayHomeAgentContext,
} from "@corvane/client-sdk/todayHome/agentContext.ts";
import { todayHomeTodoSnapshotDetail } from "@corvane/client-sdk/todayHome/turnInstructions.ts";
import { todoSourceReadFailure } from "@corvane/client-sdk/externalTodos/workflow.ts";
import { hasExactKeys, isOneOf, present, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import type { StructuredHistoryEntry } from "@corvane/client-sdk/workbench/history.ts";
import { matchLocale, type Locale } from "@corvane/localization/locales.ts";
import type { HomeTurnInput, HomeTurnTools, KeltSetup } from "../digitalCompanion/home/homePorts.ts";
import type {
  AutoApprovals,
  ExternalTodoListings,
  ExternalTodoWorkflow,
  TodoAuthorizations,
} from "../externalTodos/members.ts";
import { approvalPort } from "./approvalPort.ts";
import type { DesktopTodayRecordsService } from "./records.ts";

/** The to-dos of outside systems; they are missing until the service has them. */
export type HomeTodoSource = Partial<
  AutoApprovals & ExternalTodoListings & ExternalTodoWorkflow & TodoAuthorizations
>;

/**
 * The service has no storage of its own beyond memory: records and to-dos are reached through
 * these. Without hasSystems nothing is ever learned about a workspace, and its to-do tools stay on
 * offer.
 */
export interface HomeToolPorts {
  readonly records: DesktopTodayRecordsService;
  readonly todos: HomeTodoSource;
  /** Fails unless this member is signed in and may use the workspace. */
  readonly assertWorkbenchActor: (workspaceId: string, actorId: string) => Promise<void>;
  /** Whether the workspace has an outside system with to-dos. */
  readonly hasSystems?: (workspaceId: string) => Promise<boolean>;
  /**
   * Milliseconds since the epoch; a test can make time stand still with it.
   */
  readonly now?: () => number;
}

interface HomeTurn {
  readonly workspaceId: string;
  /**
   * The real path, with links resolved when the turn was set.
   */
  readonly directory: string;
  readonly context: TodayHomeAgentContext;
  /**
   * The very object that the executor was given, so a new prompt written into it reaches the
   * executor too.
   */
  readonly input: TodayHomeToolInput;
  /**
   * Present only in a turn made for setting up an outside system's tools.
   */
  readonly keltSetup: KeltSetup | undefined;
  /**
   * Checked around each call. A home turn may have it as well, so it doesn't tell the two kinds of
   * turn apart; actorId does.
   */
  readonly expectedActorId: string | undefined;
  /** Only ordinary turns of the workbench have one. */
  readonly actorId: string | undefined;
  readonly execute: TodayHomeToolExecutor;
  /**
   * Built at the first call from a model and dropped with each new message, whereas execute lasts
   * as long as the turn.
   */
  modelExecute?: TodayHomeToolExecutor | undefined;
}

const UNAVAILABLE = "TODAY_HOME_TOOL_UNAVAILABLE";
/**
 * Tells a turn that was overtaken by a newer message from one that can't be found at all.
 */
const SUPERSEDED = "TODAY_HOME_TURN_SUPERSEDED";
const AUTHORIZE = "corvane_authorize_todo";
const TODO_SOURCE = "external-todo:";
const PHASES = ["install", "repair", "authorize"] as const;
/**
 * Five minutes, or 300,000 ms. Only a yes or an open lookup rests this long; a known no is looked
 * up again in each turn.
 */
const SYSTEMS_KNOWN_MS = 5 * 60_000;
/** A message doesn't wait any longer for a slow control plane. */
const SYSTEMS_WAIT_MS = 500;
/**
 * Stands in for the page when a turn comes without one, as those of the workbench do.
 */
const EMPTY_CONTEXT = { version: 1, section: "partner", cards: [] };

/**
 * For comparing only, not for opening files: C:\Work\A and c:/work/a both become c:/work/a.
 */
const plainPath = (directory: string) => directory.replaceAll("\\", "/").toLowerCase();
const keyOf = (workspaceId: string, token: string) => `${workspaceId}:${token}`;

const todoIdsOf = ({ sourceIds }: TodayHomeCard) =>
  sourceIds.flatMap((id) => (id.startsWith(TODO_SOURCE) ? [id.slice(TODO_SOURCE.length)] : []));

/**
 * Looks for two methods and then treats the source as complete, so a source has to bring the to-do
 * methods together. Only the login is checked again where it is used.
 */
const isTodoSource = (todos: HomeTodoSource): todos is Required<HomeTodoSource> =>
  todos.getExternalTodoForAgent !== undefined && todos.listExternalTodosForAgent !== undefined;

const isApprovalSource = (todos: HomeTodoSource): todos is Required<HomeTodoSource> =>
  todos.getAutoApprovals !== undefined && todos.getAutoApprovalQuestions !== undefined;

/**
 * What agents may do on the member's home page, turn by turn: a random token names the turn, which holds the
 * member's message and the page as it was then. Everything else is read again as the member at each call.
 */
export class DesktopTodayHomeToolService implements HomeTurnTools {
  readonly #ports: HomeToolPorts;
  /**
   * Keyed by workspace and token. An entry leaves through clearTurn or when a new home turn of the
   * workspace replaces it; time alone doesn't end a turn.
   */
  readonly #turns = new Map<string, HomeTurn>();
  /** Counts the home turns that have replaced all earlier ones of their workspace. */
  readonly #revisions = new Map<string, number>();

  /** Whether outside systems are connected, as far as that is known. */
  readonly #systems = new Map<string, { readonly at: number; readonly isConnected?: boolean }>();

  constructor(ports: HomeToolPorts) {
    this.#ports = ports;
  }

  /** Without an outside system, the tools for its to-dos would only take room in every conversation. */
  offersTodos(workspaceId: string): boolean {
    if (!isTodoSource(this.#ports.todos)) return false;
    // One of them sets up a system's tools, also for an address that the workspace doesn't know.
    const isSettingUp = this.#turns
      .values()
      .some((turn) => turn.workspaceId === workspaceId && turn.keltSetup);
    // Only a known no hides the tools. Not known yet, or a failed first lookup, counts as
    // connected.
    return isSettingUp || this.#systems.get(workspaceId)?.isConnected !== false;
  }

  offersAutoApproval(workspaceId: string): boolean {
    return isApprovalSource(this.#ports.todos) && this.offersTodos(workspaceId);
  }

  /**
   * Also false if the token is right but the directory belongs to another turn.
   */
  hasTurn(workspaceId: string, directory: string, token: string): boolean {
    return this.#find(workspaceId, directory, token) !== undefined;
  }

  clearTurn(workspaceId: string, token: string): void {
    this.#turns.delete(keyOf(workspaceId, token));
  }

  /**
   * A turn that can't be found gives false here and no error, so the answer doesn't prove that the
   * turn exists.
   */
  isReadOnlyTurn(workspaceId: string, directory: string, token: string): boolean {
    return this.#find(workspaceId, directory, token)?.context.todoReadOnly === true;
  }

  /**
   * Makes a turn and returns its token. Nothing is stored until the page has been verified, so a
   * failure on the way leaves no half-made turn, though a replacing home turn has ended the
   * earlier ones by then.
   */
  async setTurn({
    workspaceId,
    prompt,
    homeContext,
    directory,
    history = [],
    preserveExisting = false,
    actorId,
    keltSetup,
    expectedActorId = actorId,
  }: HomeTurnInput & {
    /** Only ordinary workbench turns are bound to an actor. */
    readonly actorId?: string;
  }): Promise<string> {
    // A replacing turn moves from revision 4 to 5, one that preserves the others stays at 4. This
    // has to happen before the first await, so that the order of the messages decides and not the
    // speed of their verification.
    const revision = (this.#revisions.get(workspaceId) ?? 0) + Number(!preserveExisting);
    // Workbench turns neither raise the revision nor end anything, so a conversation there can't
    // interrupt the home page.
    if (actorId === undefined) {
      this.#revisions.set(workspaceId, revision);
      if (!preserveExisting) this.#forgetHomeTurns(workspaceId);
    }
    // Not awaited here, so an ordinary message isn't held up. A failing lookup is caught inside,
    // and the promise can be left alone.
    const learning = this.#learnSystems(workspaceId);
    // One may have been connected just now, and the member talks about it.
    if (!this.offersTodos(workspaceId)) await Promise.race([learning, wait(SYSTEMS_WAIT_MS, undefined)]);
    // Resolves links and fails if the folder is missing. Later calls have to give the real path,
    // as they are compared with this one without being resolved.
    const boundDirectory = await realpath(directory);
    const context = await this.#verify(workspaceId, parseTodayHomeAgentContext(homeContext ?? EMPTY_CONTEXT));
    // A newer message has taken over while this one was verified.
    if (actorId === undefined && this.#revisions.get(workspaceId) !== revision) throw new Error(SUPERSEDED);
    // Shared between the stored turn and its executor; continueTurn relies on both holding the
    // same object.
    const input = { prompt, context, history: history as readonly StructuredHistoryEntry[] };
    const token = randomUUID();
    this.#turns.set(keyOf(workspaceId, token), {
      workspaceId,
      directory: boundDirectory,
      context,
      input,
      keltSetup,
      expectedActorId,
      actorId,
      execute: createTodayHomeToolExecutor(
        input,
        this.#executorPorts(workspaceId, context, expectedActorId),
        this.#ports.now,
      ),
    });
    return token;
  }

  /**
   * The actor is checked before anything is set up. Passing actorId on is what makes this a
   * workbench turn that new home turns leave alone.
   */
  async setWorkbenchTurn(
    workspaceId: string,
    prompt: string,
    directory: string,
    actorId: string,
    locale: string | undefined,
  ): Promise<string> {
    await this.#ports.assertWorkbenchActor(workspaceId, actorId);
    const homeContext = { ...EMPTY_CONTEXT, locale: matchLocale(locale === undefined ? [] : [locale]) };
    return this.setTurn({ workspaceId, prompt, homeContext, directory, preserveExisting: true, actorId });
  }

  /**
   * Brings the member's next message into a running turn. The page stays as it was verified at the
   * start, and so does what the executor has learned, such as a form it has read.
   */
  continueTurn(
    workspaceId: string,
    directory: string,
    token: string,
    prompt: string,
    history: readonly unknown[],
  ): void {
    const turn = this.#require(workspaceId, directory, token);
    turn.input.prompt = prompt;
    turn.input.history = history as readonly StructuredHistoryEntry[];
    // Consents and refusals remembered by the wrapper belong to the previous message, as the
    // member may have changed their mind.
    turn.modelExecute = undefined;
  }

  /**
   * Without a new page this returns the stored one, and undefined if there is no such turn. A new
   * page is checked for its references but doesn't replace the one in the turn.
   */
  async verifiedContext(
    workspaceId: string,
    directory: string,
    token: string,
    homeContext?: unknown,
  ): Promise<TodayHomeAgentContext | undefined> {
    const turn = this.#find(workspaceId, directory, token);
    if (!turn || homeContext === undefined) return turn?.context;
    const context = parseTodayHomeAgentContext(homeContext);
    // What the caller claims about selection, references and snapshots is blanked first, so that
    // only the values that come out of the verification remain.
    const claimed = { selected: undefined, references: undefined, todoReadOnly: undefined };
    const snapshots = { todoSnapshot: undefined, todoSnapshots: undefined };
    const verified = await this.#verifyReferences(workspaceId, context);
    return present({ ...context, ...claimed, ...snapshots, ...verified });
  }

  /**
   * Runs one tool as the member. The actor is checked before the work, after each answer on a card
   * and before the result is handed out, since somebody else may sign in during any of these
   * waits.
   */
  async invoke(
    workspaceId: string,
    name: string,
    input: ValueRecord,
    directory: string,
    token: string,
    confirm?: ConfirmAction,
  ): Promise<unknown> {
    const { keltSetup, expectedActorId, execute } = this.#require(workspaceId, directory, token);
    const assertActor = async () => {
      if (expectedActorId !== undefined) await this.#ports.assertWorkbenchActor(workspaceId, expectedActorId);
    };
    await assertActor();
    // Taken in a setup turn for every authorization, and elsewhere as soon as a phase is given. An
    // ordinary login with just an application id goes on to the executor.
    if (name === AUTHORIZE && (keltSetup || input["phase"] !== undefined)) {
      const { applicationId, phase } = input;
      // The application has to be the one that the turn was made for, and no further keys may come
      // along.
      const isExplicit =
        keltSetup?.applicationId === applicationId && hasExactKeys(input, ["applicationId", "phase"]);
      if (!keltSetup || !isExplicit || !isOneOf(phase, PHASES))
        throw new Error("TODAY_HOME_AUTHORIZATION_NOT_EXPLICIT");
      return keltSetup.execute(phase);
    }
    // Stays undefined without a callback, so the executor can tell that nobody can be asked.
    const confirmAsMember: ConfirmAction | undefined =
      confirm &&
      (async (card, texts) => {
        const answer = await confirm(card, texts);
        // Whoever clicked has to be the member for whom the turn acts, and the turn may be over.
        await assertActor();
        this.#require(workspaceId, directory, token);
        return answer;
      });
    const result = await execute(name, input, confirmAsMember);
    // The work is done by now; this only keeps its result from a member who has signed in
    // meanwhile.
    await assertActor();
    return result;
  }

  /**
   * The way in for models. It puts the recovery around invoke, so that answers are remembered
   * across the calls of one message.
   */
  async invokeForModel(
    workspaceId: string,
    name: string,
    input: ValueRecord,
    directory: string,
    token: string,
    confirm?: ConfirmAction,
  ): Promise<unknown> {
    const turn = this.#require(workspaceId, directory, token);
    const invoke: TodayHomeToolExecutor = (tool, values, ask) =>
      this.invoke(workspaceId, tool, values, directory, token, ask);
    // An early answer must not stand in for the one after the installation.
    if (turn.keltSetup && name === AUTHORIZE) return invoke(name, input);
    // Made once for each message: a wrapper for each call would forget a no and ask the member
    // again.
    turn.modelExecute ??= createTodayHomeToolRecovery(invoke, {
      locale: turn.context.locale ?? "zh-CN",
      allowsWorkflow: !turn.context.todoReadOnly,
    });
    const result = await turn.modelExecute(name, input, confirm);
    // The turn may have been cleared or replaced while the tool ran; its result then no longer
    // belongs in the conversation.
    if (!this.hasTurn(workspaceId, directory, token)) throw new Error(SUPERSEDED);
    return result;
  }

  /**
   * Gives the selected card or to-do in words. A snapshot that came with the page goes first;
   * otherwise the matching tool is called without a callback, as reading needs no click.
   */
  async readSelectedReference(workspaceId: string, directory: string, token: string) {
    const { selected, ...context } = this.#require(workspaceId, directory, token).context;
    if (selected?.kind !== "card" && selected?.kind !== "todo") return undefined;
    const detail =
      todayHomeTodoSnapshotDetail(context) ??
      JSON.stringify(
        await this.invokeForModel(
          workspaceId,
          selected.kind === "card" ? "corvane_read_card" : "corvane_read_todo",
          { id: selected.id },
          directory,
          token,
        ),
      );
    return { reference: selected, detail };
  }

  /**
   * A token used from another directory is treated like an unknown one.
   */
  #find(workspaceId: string, directory: string, token: string): HomeTurn | undefined {
    const turn = this.#turns.get(keyOf(workspaceId, token));
    return turn && plainPath(turn.directory) === plainPath(directory) ? turn : undefined;
  }

  #require(workspaceId: string, directory: string, token: string): HomeTurn {
    const turn = this.#find(workspaceId, directory, token);
    if (!turn) throw new Error(UNAVAILABLE);
    return turn;
  }

  #forgetHomeTurns(workspaceId: string): void {
    // Deleting the current entry while going through a Map is allowed and skips none of the
    // others.
    for (const [key, turn] of this.#turns) {
      if (turn.workspaceId === workspaceId && turn.actorId === undefined) this.#turns.delete(key);
    }
  }

  async #learnSystems(workspaceId: string): Promise<void> {
    const { hasSystems, now = Date.now } = this.#ports;
    const known = this.#systems.get(workspaceId);
    const at = now();
    // A yes from the moment 0 is kept until 299,999 ms and looked up again at 300,000. An entry
    // without an answer rests as long, but a no doesn't.
    if (!hasSystems || (known && known.isConnected !== false && at - known.at < SYSTEMS_KNOWN_MS)) return;
    // Written before the await, so that turns starting meanwhile don't send the same question
    // again. An earlier answer stays in force until the new one is there.
    this.#systems.set(workspaceId, { ...known, at });
    try {
      this.#systems.set(workspaceId, { at, isConnected: await hasSystems(workspaceId) });
    } catch {
      // The tools are offered as before.
    }
  }

  #readTodo(workspaceId: string, id: string) {
    const { todos } = this.#ports;
    if (!todos.getExternalTodoForAgent) throw new Error(UNAVAILABLE);
    return todos.getExternalTodoForAgent(workspaceId, id);
  }

  #verifyReferences(workspaceId: string, context: TodayHomeAgentContext) {
    // The async function turns a missing to-do source, which throws at once, into a rejection like
    // that of a failed read.
    return verifyTodayHomeTodoReferences(context, async (id) => this.#readTodo(workspaceId, id));
  }

  /**
   * Any failure counts as not readable, a lost connection included, and ends the loop at once.
   * With no ids the answer is true.
   */
  async #canReadAll(workspaceId: string, ids: readonly string[]): Promise<boolean> {
    try {
      for (const id of ids) await this.#readTodo(workspaceId, id);
      return true;
    } catch {
      return false;
    }
  }

  /** The page's context with only what the member may see now. */
  async #verify(workspaceId: string, given: TodayHomeAgentContext): Promise<TodayHomeAgentContext> {
    // Several cards may rest on the same to-do; it is read once for all of them.
    const ids = [...new Set(given.cards.flatMap(todoIdsOf))];
    const readable = new Set<string>();
    await Promise.all(
      ids.map(async (id) => {
        if (await this.#canReadAll(workspaceId, [id])) readable.add(id);
      }),
    );
    // One unreadable to-do removes the whole card, since its text may draw on all its sources.
    // Cards without to-dos stay.
    const cards = given.cards.filter((card) => todoIdsOf(card).every((id) => readable.has(id)));
    const references = await this.#verifyReferences(workspaceId, given);
    // A read-only turn exists for its one to-do. Without it there is nothing left to talk about,
    // so the turn fails instead of going on without a selection.
    if (given.todoReadOnly && !references.selected) throw new Error("UNIFIED_TODO_NOT_FOUND");
    const { selected, todoReadOnly, todoSnapshot, todoSnapshots } = references;
    // True only if the selected card was on the given page and has just been removed. A selected
    // to-do isn't affected.
    const isDropped =
      selected?.kind === "card" &&
      given.cards.some(({ id }) => id === selected.id) &&
      !cards.some(({ id }) => id === selected.id);
    const { version, section, analysisOnly, analysisRule, locale, timeZone, currentMoment, visiblePage } =
      given;
    return present({
      version,
      section,
      cards,
      analysisOnly: analysisOnly || undefined,
      todoReadOnly,
      todoSnapshot,
      todoSnapshots,
      analysisRule: analysisOnly && selected?.kind === "todo" ? analysisRule : undefined,
      references: references.references,
      locale,
      timeZone,
      currentMoment,
      selected: isDropped ? undefined : selected,
      visiblePage,
    });
  }

  #executorPorts(
    workspaceId: string,
    context: TodayHomeAgentContext,
    expectedActorId: string | undefined,
  ): TodayHomeToolPorts {
    const { records, todos } = this.#ports;
    const locale = context.locale ?? "zh-CN";
    // Throws when a tool needs the actor and not when the ports are built, so turns without one
    // can still use the other tools. The async wrappers below make it a rejection.
    const actor = () => {
      if (expectedActorId === undefined) throw new Error(UNAVAILABLE);
      return expectedActorId;
    };
    return {
      // Read again at each call, because access may have ended since the turn was set.
      canReadCard: (card) => this.#canReadAll(workspaceId, todoIdsOf(card)),
      readPreferences: () => records.getTodayCardPreferences(workspaceId),
      writePreferences: (value) => records.updateTodayCardPreferences(workspaceId, value),
      readBriefPreferences: () => records.getTodayBriefPreferences(workspaceId),
      writeBriefPreferences: (value) =>
        records.updateTodayBriefPreferences(workspaceId, value, expectedActorId),
      readInformationPreference: async (kind) =>
        records.getTodayInformationPreference(workspaceId, actor(), kind),
      writeInformationPreference: async (kind, value) =>
        records.updateTodayInformationPreference(workspaceId, actor(), kind, value),
      readBriefSchedule: () => records.getTodayBriefSchedule(workspaceId),
      writeBriefSchedule: (value) => records.updateTodayBriefSchedule(workspaceId, value),
      readEditions: () => records.listTodayBriefBatches(workspaceId, locale),
      listReminders: (page, pageSize) => records.listTodayReminders(workspaceId, page, pageSize),
      createReminder: (value, key) => records.createTodayReminder(workspaceId, value, key),
      updateReminder: (id, version, value) => records.updateTodayReminder(workspaceId, id, version, value),
      deleteReminder: (id, version) => records.deleteTodayReminder(workspaceId, id, version),
      todos: this.#todoPort(workspaceId, locale, expectedActorId),
      autoApproval: isApprovalSource(todos) ? approvalPort(todos, workspaceId) : undefined,
    };
  }

  /**
   * Returns undefined if the source lacks the to-do methods, and the executor then works without
   * to-dos.
   */
  #todoPort(
    workspaceId: string,
    locale: Locale,
    expectedActorId: string | undefined,
  ): TodayHomeTodoPort | undefined {
    const { todos } = this.#ports;
    if (!isTodoSource(todos)) return undefined;
    const source = todos;

    return {
      listTodos: (query) => todos.listExternalTodosForAgent(workspaceId, query),
      readTodo: (id) => todos.getExternalTodoForAgent(workspaceId, id),
      readTodoWorkflow: (id, page) => todos.getExternalTodoWorkflowDetailForAgent(workspaceId, id, page),
      searchTodoHistory: (id, query) =>
        todos.searchExternalTodoHistory(workspaceId, id, query, expectedActorId),
      rejectTargets: async (id) => todos.listExternalTodoRejectTargets(workspaceId, id),
      // Failures are translated here, so that a missing login keeps its own code and can be told
      // from a network failure.
      async readTodoForm(id) {
        try {
          return await source.getExternalTodoWorkflowDetail(workspaceId, id, false, false);
        } catch (failure) {
          throw todoSourceReadFailure(failure);
        }
      },
      // The last argument is true only for an operation without an action id; a submit with the id
      // signed passes false.
      processTodo: (id, operation) =>
        todos.processExternalTodoForAgent(workspaceId, id, operation, operation.actionId === undefined),
      async authorizeTodo(applicationId) {
        // The wider type brings back the possibility that the method is missing, which the check
        // of the source didn't cover.
        const { beginExternalTodoAuthorization: begin }: HomeTodoSource = source;
        if (!begin) throw new Error(UNAVAILABLE);
        return begin(workspaceId, applicationId, locale);
      },
    };
  }
}
