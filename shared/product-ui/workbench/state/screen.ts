import { failureText } from "@corvane/client-sdk/errors/failures.ts";
import type { WorkbenchDirectory } from "@corvane/client-sdk/workbench/directory.ts";
import type { WorkbenchReasoningEffort } from "@corvane/client-sdk/workbench/models.ts";
import type {
  WorkbenchApprovalPolicy,
  WorkbenchExecutionLocation,
  WorkbenchRunMode,
} from "@corvane/client-sdk/workbench/sessions.ts";
import type { WorkbenchSection } from "@corvane/client-sdk/workbench/ui.ts";
import type { Translate } from "@corvane/localization";
import { createContext, use } from "react";
import { productToast } from "../../components/feedback/ProductToaster.tsx";
import type { useConfirm } from "../../components/overlays/useConfirm.tsx";
import { createStore, useStore, type Store } from "../../data/store.ts";
import type { PreviewTarget } from "../../preview/types.ts";
import type { PendingSubmission } from "../../transcript/types.ts";
import type {
  LocalWorkbenchSession,
  ProductLocalWorkbenchPageProps,
  StagedAttachment,
  WorkbenchActions,
  WorkbenchPermission,
} from "../types.ts";
import type { LaunchSummaries } from "./launches.ts";
import { changedDraft, EMPTY_DRAFT, NEW_TASK_DRAFT, type Draft } from "./drafts.ts";
import { screenMemory, type ScreenMemory } from "./memory.ts";
import { projectDirectory } from "./sessions.ts";

export interface ComposerSettings {
  readonly executionLocation: WorkbenchExecutionLocation;
  readonly mode: WorkbenchRunMode;
  readonly approvalPolicy: WorkbenchApprovalPolicy;
  /** The workspace's default applies without one, or when it is no longer offered. */
  readonly model: { readonly provider: string; readonly model: string } | undefined;
  readonly reasoningEffort: WorkbenchReasoningEffort | undefined;
  readonly mcpServerIds: readonly string[];
}

/** A message that was submitted; its session may not be listed yet. */
export interface PendingRun extends PendingSubmission {
  readonly sessionId: string;
  /** The host has stored it. It stays until the transcript has read it. */
  readonly accepted?: true;
}

export interface ScreenState extends ComposerSettings {
  readonly sessions?: readonly LocalWorkbenchSession[];
  readonly listError?: unknown;
  readonly permissions: Readonly<Record<string, readonly WorkbenchPermission[] | undefined>>;
  /** Of the sessions that have started orchestrations. */
  readonly launches: LaunchSummaries;
  readonly selectedId: string | undefined;
  readonly pendingRun?: PendingRun;
  /** Where a new task will work. */
  readonly directory: WorkbenchDirectory | undefined;

  /** "missing" stands for a conversation that a link led to, and that isn't here. */
  readonly view: "task" | "archived" | "missing" | WorkbenchSection;
  readonly sidebarOpen: boolean;
  readonly outputsOpen: boolean;
  readonly previewOpen: boolean;
  readonly previewTarget?: PreviewTarget;
  readonly shareOpen: boolean;
  readonly focus?: { readonly sequence?: number | undefined };
  readonly renaming?: LocalWorkbenchSession;

  /** Goal control, recovery, or a change of directory is under way. */
  readonly busy: boolean;
  /** The draft that files are being added to. */
  readonly attaching?: string;
  /** Attachments that are being added again, redacted. */
  readonly replacedAttachments: readonly StagedAttachment[];
  readonly resolvingOption?: string;
}

interface Environment {
  readonly props: ProductLocalWorkbenchPageProps;
  readonly t: Translate;
  readonly confirm: ReturnType<typeof useConfirm>;
}

/** Below this width the task list lies over the conversation. */
const narrowWindow = () => matchMedia("(width < 860px)");
export const isNarrowWindow = (): boolean => narrowWindow().matches;

/** The task list gives way when it would come to lie over the conversation, and returns with the room. */
export function followWindowWidth({ store }: Screen): () => void {
  const narrow = narrowWindow();
  let gaveWay = false;
  const fit = () => {
    if (narrow.matches) gaveWay = store.get().sidebarOpen;
    if (gaveWay) store.set({ sidebarOpen: !narrow.matches });
  };
  narrow.addEventListener("change", fit);
  return () => narrow.removeEventListener("change", fit);
}

export const settingsOf = ({
  executionLocation,
  mode,
  approvalPolicy,
  model,
  reasoningEffort,
  mcpServerIds,
}: LocalWorkbenchSession): ComposerSettings => ({
  executionLocation,
  mode,
  approvalPolicy,
  model,
  reasoningEffort,
  mcpServerIds,
});

const isSame = (one: unknown, other: unknown) => JSON.stringify(one) === JSON.stringify(other);

/** Keeps the identity of a row, or at least of its directory, on which every file control depends. */
export function reuseUnchanged(
  known: LocalWorkbenchSession | undefined,
  session: LocalWorkbenchSession,
): LocalWorkbenchSession {
  if (known === session) return session;
  if (!known || !isSame(known.directory, session.directory)) return session;
  return isSame(known, session) ? known : { ...session, directory: known.directory };
}

export const selectedSession = ({ sessions, selectedId }: ScreenState) =>
  selectedId === undefined ? undefined : sessions?.find(({ id }) => id === selectedId);
export const workingDirectory = (state: ScreenState) => selectedSession(state)?.directory ?? state.directory;
export const draftKeyOf = ({ selectedId, pendingRun }: ScreenState) =>
  selectedId ?? pendingRun?.sessionId ?? NEW_TASK_DRAFT;

/** The state of one mounted screen. Its handlers are the functions in the files beside this one. */
export class Screen {
  readonly store: Store<ScreenState>;
  readonly memory: ScreenMemory;
  /** Rises whenever the user leaves a conversation; deferred work that finds it changed leaves the view alone. */
  generation = 0;
  readonly stoppedBeforeListed = new Set<string>();
  /** By session: settles once the host has been told to stop, and the list shows it. */
  readonly stops = new Map<string, Promise<unknown>>();
  /** Whether the page in place of the conversation was opened by the agent. */
  showsAgentsPage = false;
  /** By session: the tick of its last write, or of the last read that asked for it. An earlier read can't undo it. */
  readonly changedAt = new Map<string, number>();
  /** False while only the newest tasks are listed. */
  hasWholeList = false;
  /** Whether the list has been compared with what other devices hold. */
  knowsOtherDevices = false;
  #ticks = 0;
  #environment: Environment;
  #modelsKnown: PromiseWithResolvers<void> | undefined;

  constructor(environment: Environment) {
    this.#environment = environment;
    const { projectMemoryScope, initialDirectory, initialMcpServerId } = environment.props;
    this.memory = screenMemory(projectMemoryScope);
    const { lastProject } = this.memory.preferences.get();
    const { attachments, directory: staged } = this.draft(NEW_TASK_DRAFT);
    const remembered = lastProject === undefined ? undefined : projectDirectory(lastProject);
    this.store = createStore<ScreenState>({
      ...this.defaultSettings(),
      mcpServerIds: initialMcpServerId ? [initialMcpServerId] : [],
      permissions: {},
      launches: {},
      selectedId: undefined,
      directory:
        initialDirectory ??
        (staged && attachments.length > 0 ? { ...staged, authorizationId: "" } : remembered),
      view: "task",
      sidebarOpen: !isNarrowWindow(),
      outputsOpen: false,
      previewOpen: false,
      shareOpen: false,
      busy: false,
      replacedAttachments: [],
    });
  }

  update(environment: Environment): void {
    this.#environment = environment;
    if (environment.props.knowsModels !== false) this.#modelsKnown?.resolve();
  }

  get sending(): ScreenMemory["sending"] {
    return this.memory.sending;
  }
  get props(): ProductLocalWorkbenchPageProps {
    return this.#environment.props;
  }
  get actions(): WorkbenchActions {
    return this.props.actions;
  }
  get t(): Translate {
    return this.#environment.t;
  }
  get confirm(): Environment["confirm"] {
    return this.#environment.confirm;
  }
  get state(): ScreenState {
    return this.store.get();
  }

  session(id: string | undefined): LocalWorkbenchSession | undefined {
    return this.state.sessions?.find((session) => session.id === id);
  }

  defaultSettings(): ComposerSettings {
    const { approvalPolicy, model } = this.memory.preferences.get();
    return {
      executionLocation: this.props.defaultExecutionLocation ?? "local",
      mode: "DEFAULT",
      approvalPolicy: approvalPolicy ?? this.props.defaultApprovalPolicy ?? "on-request",
      model,
      reasoningEffort: undefined,
      mcpServerIds: [],
    };
  }

  draft(key = draftKeyOf(this.state)): Draft {
    return this.memory.drafts.get()[key] ?? EMPTY_DRAFT;
  }

  changeDraft(key: string, change: Parameters<typeof changedDraft>[1]): void {
    this.memory.drafts.set({ [key]: changedDraft(this.draft(key), change) });
  }

  /** Resolves once the models are known, or can't be read for now. */
  async untilModelsKnown(): Promise<void> {
    const { knowsModels, loadModels } = this.props;
    if (knowsModels !== false || !loadModels) return;
    const known = (this.#modelsKnown ??= Promise.withResolvers<void>());
    // What was read arrives with the next props.
    loadModels().catch(() => known.resolve());
    await known.promise;
    if (this.#modelsKnown === known) this.#modelsKnown = undefined;
  }

  tick(): number {
    return (this.#ticks += 1);
  }

  /** Puts what a write returned into the list, in its old place unless it is new or `toFront`. */
  storeSession(session: LocalWorkbenchSession, toFront = false): void {
    const { sessions = [] } = this.state;
    const index = sessions.findIndex(({ id }) => id === session.id);
    // A fast turn may have been listed as finished before its request returned.
    if ((sessions[index]?.updatedAt ?? 0) > session.updatedAt) return;
    this.changedAt.set(session.id, this.tick());
    const others = sessions.filter(({ id }) => id !== session.id);
    this.store.set({
      sessions: others.toSpliced(
        toFront ? 0 : Math.max(0, index),
        0,
        reuseUnchanged(sessions[index], session),
      ),
    });
  }

  readonly report = (error: unknown): void => {
    if (failureText(error) !== "WORKBENCH_DIRECTORY_SELECTION_CANCELLED")
      productToast.error(this.actions.errorMessage(error));
  };

  /** Runs one operation at a time, and returns whether it succeeded. */
  async whileBusy(operation: () => Promise<unknown>): Promise<boolean> {
    if (this.state.busy) return false;
    this.store.set({ busy: true });
    try {
      await operation();
      return true;
    } catch (error) {
      this.report(error);
      return false;
    } finally {
      this.store.set({ busy: false });
    }
  }
}

export const ScreenContext = createContext<
  { screen: Screen; props: ProductLocalWorkbenchPageProps } | undefined
>(undefined);

export function useScreen() {
  const context = use(ScreenContext);
  if (!context) throw new Error("WORKBENCH_SCREEN_MISSING");
  return context;
}

export const StableScreenContext = createContext<Screen | undefined>(undefined);

/** For many rows and for handlers: unlike `useScreen`, it draws nothing again when the page's props change. */
export function useStableScreen(): Screen {
  const screen = use(StableScreenContext);
  if (!screen) throw new Error("WORKBENCH_SCREEN_MISSING");
  return screen;
}

export const useScreenState = <Value>(select: (state: ScreenState) => Value): Value =>
  useStore(useStableScreen().store, select);

export const useDraft = <Value>(key: string, select: (draft: Draft) => Value): Value =>
  useStore(useStableScreen().memory.drafts, (drafts) => select(drafts[key] ?? EMPTY_DRAFT));
