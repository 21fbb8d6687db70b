/** What the screen remembers on this machine, for each account and workspace. */
import type { WrittenText } from "@corvane/client-sdk/text/ownText.ts";
import { tryParse } from "@corvane/client-sdk/validation/parse.ts";
import { createUuidV7 } from "@corvane/client-sdk/validation/uuid.ts";
import { withFallback } from "@corvane/client-sdk/validation/schemas.ts";
import { parseJson } from "@corvane/client-sdk/validation/values.ts";
import type { WorkbenchDirectory } from "@corvane/client-sdk/workbench/directory.ts";
import { workbenchApprovalPolicies } from "@corvane/client-sdk/workbench/sessions.ts";
import * as z from "zod/mini";
import { draftKeys, writeDraft } from "../../data/drafts.ts";
import { createStore, type Store } from "../../data/store.ts";
import type { StagedAttachment } from "../types.ts";

/** Its `userText` is what the user has typed, and no paste, button, card or agent has put into it. */
export interface Message extends WrittenText {
  readonly attachments: readonly StagedAttachment[];
}

/** The host stores its id, so that nobody has to guess whether it has the message. */
export interface OutgoingMessage extends Message {
  readonly id: string;
}

/** Being redacted for a message, or refused. */
export interface PendingFile {
  readonly id: string;
  readonly name: string;
  readonly relativePath?: string | undefined;
  readonly jobId?: string;
  readonly errorText?: string;
}

export interface Draft extends Message {
  /** Of the message that is being written, from its first letter on. */
  readonly id?: string | undefined;
  /** After a quit they have to be chosen again. */
  readonly pendingFiles: readonly PendingFile[];
  /** On the way to the host. A quit returns them to the field, unless the host has them. */
  readonly unsent: readonly OutgoingMessage[];
  /** Written while a turn ran; sent one by one as turns end. */
  readonly steering: readonly OutgoingMessage[];
  readonly autoSteering: boolean;
  /** Another one gives the composer a history of its own, and the focus. */
  readonly editorId?: string | undefined;
  /** Where the files of a task that has not begun were staged. */
  readonly directory?: Pick<WorkbenchDirectory, "path" | "binding"> | undefined;
  /** Of a task that has not begun, while its files are redacted. */
  readonly redactionId?: string | undefined;
  /** The latest meeting that was recorded from here. */
  readonly meetingId?: string | undefined;
}

export const NEW_TASK_DRAFT = "new";
export const EMPTY_DRAFT: Draft = {
  text: "",
  userText: "",
  attachments: [],
  pendingFiles: [],
  unsent: [],
  steering: [],
  autoSteering: true,
};

const strings = () => withFallback(z.array(z.string()), [] as string[]);
const maybe = <Schema extends z.ZodMiniType>(schema: Schema) => withFallback(z.optional(schema), undefined);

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

const storedDraftsSchema = z.lazy(() => {
  const attachment = z.object({
    id: z.string(),
    mediaType: z.string(),
    name: z.string(),
    size: z.number(),
    path: z.optional(z.string()),
    relativePath: z.optional(z.string()),
    redaction: maybe(
      z.object({
        state: z.enum(["pending", "original", "failed", "ready"]),
        matchedCount: z.optional(z.number()),
        checkCount: z.optional(z.number()),
        notices: z.optional(z.array(z.enum(["formula", "coverage", "metadata", "image", "layout"]))),
      }),
    ),
  });
  const attachments = withFallback(z.array(attachment), []);
  const message = { text: z.string(), userText: z.optional(z.string()), attachments };
  return z.record(
    z.string(),
    z.object({
      ...message,
      id: maybe(z.string()),
      pendingFiles: withFallback(
        z.array(z.object({ id: z.string(), name: z.string(), relativePath: z.optional(z.string()) })),
        [],
      ),
      unsent: withFallback(z.array(z.object({ ...message, id: maybe(z.string()) })), []),
      steering: withFallback(z.array(z.object({ ...message, id: z.string() })), []),
      directory: maybe(z.object({ path: z.string(), binding: z.enum(["project", "conversation"]) })),
      redactionId: maybe(z.string()),
      meetingId: maybe(z.string()),
    }),
  );
});

export interface ScreenMemory {
  readonly preferences: Store<Preferences>;
  /** By session id, or `NEW_TASK_DRAFT`. */
  readonly drafts: Store<Readonly<Record<string, Draft | undefined>>>;
  /** Messages that the host may have without this page knowing, by their ids: at first all of an earlier run. */
  readonly unconfirmed: Set<string>;
  /** Stores the drafts now, and not in a moment. */
  readonly saveDrafts: () => void;
  /** Nothing that was written in a deleted task stays. */
  readonly forgetTask: (sessionId: string) => void;
}

const isEmpty = ({ text, attachments, pendingFiles, unsent, steering, redactionId, meetingId }: Draft) =>
  text === "" &&
  attachments.length + pendingFiles.length + unsent.length + steering.length === 0 &&
  (redactionId ?? meetingId) === undefined;

const SAVE_DELAY_MS = 300;

const read = (key: string) => parseJson(localStorage.getItem(key) ?? "{}");

function persist<State>(store: Store<State>, key: string, encode: (state: State) => unknown): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  function save() {
    if (timer === undefined) return;
    clearTimeout(timer);
    timer = undefined;
    try {
      localStorage.setItem(key, JSON.stringify(encode(store.get())));
    } catch {
      // A full storage must not stop the user from typing.
    }
  }
  store.subscribe(() => void (timer ??= setTimeout(save, SAVE_DELAY_MS)));
  addEventListener("pagehide", save);
  return save;
}

/** Messages of older versions count whole. No host knows those without an id. */
const complete = <Stored extends { text: string; userText?: string | undefined; id?: string | undefined }>(
  message: Stored,
) => ({ ...message, userText: message.userText ?? message.text, id: message.id ?? createUuidV7() });

/** All that a draft holds, from the field on. */
export const messagesOf = ({ id, text, userText, attachments, unsent, steering }: Draft) => [
  ...(id === undefined ? [] : [{ id, text, userText, attachments }]),
  ...unsent,
  ...steering,
];

function loadMemory(scope: string): ScreenMemory {
  const preferencesKey = `cvn.workbench.preferences.v1:${scope}`;
  const draftsKey = `cvn.workbench.drafts.v1:${scope}`;
  const preferences = createStore(
    tryParse(preferencesSchema, read(preferencesKey)) ?? preferencesSchema.parse({}),
  );
  const stored = tryParse(storedDraftsSchema, read(draftsKey)) ?? {};
  const drafts: ScreenMemory["drafts"] = createStore<Record<string, Draft | undefined>>(
    // Nothing is sent unasked after a restart.
    Object.fromEntries(
      Object.entries(stored).map(
        ([key, { attachments, pendingFiles, unsent, steering, userText = "", ...draft }]) => [
          key,
          {
            ...draft,
            // Older versions knew only what stood in the field: somebody may have pasted it.
            userText,
            attachments: [
              ...attachments,
              ...pendingFiles.map((file) => ({ ...file, mediaType: "", size: 0, isMissing: true })),
            ],
            pendingFiles: [],
            unsent: unsent.map((message) => complete(message)),
            steering: steering.map((message) => complete(message)),
            autoSteering: false,
          } as Draft,
        ],
      ),
    ),
  );
  const unconfirmed = new Set(
    Object.values(drafts.get()).flatMap((draft) => (draft ? messagesOf(draft).map(({ id }) => id) : [])),
  );
  persist(preferences, preferencesKey, (state) => state);
  const saveDrafts = persist(drafts, draftsKey, (state) =>
    Object.fromEntries(Object.entries(state).filter(([, draft]) => draft && !isEmpty(draft))),
  );
  function forgetTask(sessionId: string): void {
    drafts.set({ [sessionId]: undefined });
    const keys = ["answer", "marks"].flatMap((kind) => draftKeys(`${kind}:${scope}:${sessionId}:`));
    for (const key of keys) writeDraft(key, undefined);
  }
  return { preferences, drafts, unconfirmed, saveDrafts, forgetTask };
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
