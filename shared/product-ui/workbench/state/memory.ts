/** What the screen remembers on this machine, for each account and workspace. */
import { tryParse } from "@corvane/client-sdk/validation/parse.ts";
import { withFallback } from "@corvane/client-sdk/validation/schemas.ts";
import { parseJson } from "@corvane/client-sdk/validation/values.ts";
import { workbenchApprovalPolicies } from "@corvane/client-sdk/workbench/sessions.ts";
import * as z from "zod/mini";
import { draftKeys, keepText, writeDraft } from "../../data/drafts.ts";
import { createStore, type Store } from "../../data/store.ts";
import { isEmpty, isGoing, maybe, messagesOf, readDrafts, type Drafts } from "./drafts.ts";
import { keepGoingQueues, readGoingQueues } from "./goingQueues.ts";
import type { PendingRun } from "./screen.ts";
import { keepOutgoing, type OutgoingMessages } from "./outgoing.ts";

const strings = () => withFallback(z.array(z.string()), [] as string[]);
const preferencesSchema = z.lazy(() =>
  z.object({
    /** Paths only: grants stay with the host. */
    projects: strings(),
    collapsedProjects: strings(),
    /** Newest first. */
    archivedProjects: strings(),
    archivedTasks: strings(),
    taskOrder: strings(),
    lastSessionId: maybe(z.string()),
    /** The number of skills at which the advice to use fewer was dismissed. */
    dismissedSkillCount: maybe(z.number()),
    lastProject: maybe(z.string()),
    approvalPolicy: maybe(z.enum(workbenchApprovalPolicies)),
    model: maybe(z.object({ provider: z.string(), model: z.string() })),
  }),
);
export type Preferences = z.infer<typeof preferencesSchema>;

export interface ScreenMemory {
  readonly preferences: Store<Preferences>;
  readonly drafts: Store<Drafts>;
  /** Messages that the host may have without this page knowing, by their ids: at first all of an earlier run. */
  readonly unconfirmed: Set<string>;
  readonly outgoing: OutgoingMessages;
  /** By session: the message whose run request is in flight. */
  readonly sending: Map<string, PendingRun>;
  /** Stores the drafts now, and not in a moment. */
  readonly saveDrafts: () => void;
  /** Nothing that was written in a deleted task stays. */
  readonly forgetTask: (sessionId: string) => void;
}

const SAVE_DELAY_MS = 300;

const read = (key: string) => parseJson(localStorage.getItem(key) ?? "{}");

function persist<State>(store: Store<State>, key: string, encode: (state: State) => unknown): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  function save() {
    if (timer === undefined) return;
    clearTimeout(timer);
    timer = undefined;
    keepText(key, JSON.stringify(encode(store.get())));
  }
  store.subscribe(() => void (timer ??= setTimeout(save, SAVE_DELAY_MS)));
  addEventListener("pagehide", save);
  return save;
}

function loadMemory(scope: string): ScreenMemory {
  const preferencesKey = `cvn.workbench.preferences.v1:${scope}`;
  const draftsKey = `cvn.workbench.drafts.v1:${scope}`;
  const preferences = createStore(
    tryParse(preferencesSchema, read(preferencesKey)) ?? preferencesSchema.parse({}),
  );
  const going = readGoingQueues(scope);
  const drafts: ScreenMemory["drafts"] = createStore<Drafts>(readDrafts(read(draftsKey), going));
  const unconfirmed = new Set(
    Object.values(drafts.get()).flatMap((draft) => (draft ? messagesOf(draft).map(({ id }) => id) : [])),
  );
  const outgoing = keepOutgoing(draftsKey, drafts, unconfirmed, going);
  drafts.subscribe(() => {
    const queues = Object.entries(drafts.get()).filter(([, draft]) => isGoing(draft));
    keepGoingQueues(
      scope,
      queues.map(([key]) => key),
    );
  });
  persist(preferences, preferencesKey, (state) => state);
  const saveDrafts = persist(drafts, draftsKey, (state) =>
    Object.fromEntries(Object.entries(state).filter(([, draft]) => draft && !isEmpty(draft))),
  );
  function forgetTask(sessionId: string): void {
    drafts.set({ [sessionId]: undefined });
    const keys = ["answer", "marks"].flatMap((kind) => draftKeys(`${kind}:${scope}:${sessionId}:`));
    for (const key of keys) writeDraft(key, undefined);
  }
  return { preferences, drafts, unconfirmed, outgoing, sending: new Map(), saveDrafts, forgetTask };
}

const memories = new Map<string, ScreenMemory>();

/** Screens of one scope share their memory, so a task restored in the settings returns to the list at once. */
export function screenMemory(scope: string): ScreenMemory {
  const memory = memories.get(scope) ?? loadMemory(scope);
  memories.set(scope, memory);
  return memory;
}

export const without = (list: readonly string[], ...removed: readonly string[]): string[] =>
  list.filter((each) => !removed.includes(each));
