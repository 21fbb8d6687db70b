import type { WrittenText } from "@corvane/client-sdk/text/ownText.ts";
import * as z from "zod/mini";
import { readDraft, useDraft, writeDraft } from "../../data/drafts.ts";

const draftSchema = z.object({
  text: z.string(),
  /** What of it was typed. Drafts of older versions have none. */
  userText: z.optional(z.string()),
  replyTo: z.optional(z.string()),
  /** The files themselves are kept apart. */
  fileNames: z.array(z.string()),
  /** Tells rooms, of which the lists have all, from conversations with workers. */
  isInRoom: z.optional(z.boolean()),
});

export type ChatDraft = Readonly<z.infer<typeof draftSchema>>;

const EMPTY: ChatDraft = { text: "", fileNames: [] };

export const useChatDraft = (key: string): ChatDraft => useDraft(key, draftSchema) ?? EMPTY;

export const readChatDraft = (key: string): ChatDraft => readDraft(key, draftSchema) ?? EMPTY;

type DraftChange = Partial<Omit<ChatDraft, "text" | "userText">> & (WrittenText | { readonly text?: never });

/** Whoever changes the text says who has written it. */
export function changeChatDraft(key: string, change: DraftChange): void {
  const draft = { ...readChatDraft(key), ...change };
  const isEmpty = draft.text === "" && draft.fileNames.length === 0 && draft.replyTo === undefined;
  writeDraft(key, isEmpty ? undefined : draft);
}
