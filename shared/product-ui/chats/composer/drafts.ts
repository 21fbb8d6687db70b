import * as z from "zod/mini";
import { keepFiles, readKeptFiles } from "../../attachments/keptFiles.ts";
import { readDraft, useDraft, writeDraft } from "../../data/drafts.ts";

const draftSchema = z.object({
  text: z.string(),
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

/** Gives back what could not be sent, before what has been written since. */
export function restoreChatDraft(
  key: string,
  message: {
    readonly content: string;
    readonly replyTo?: string | undefined;
    readonly files: readonly File[];
  },
): void {
  const { content, files } = message;
  const since = readChatDraft(key);
  if (files.length > 0) void readKeptFiles(key).then((added) => keepFiles(key, [...files, ...added]));
  changeChatDraft(key, {
    text: [content, since.text].filter(Boolean).join("\n\n"),
    replyTo: message.replyTo ?? since.replyTo,
    fileNames: [...files.map(({ name }) => name), ...since.fileNames],
  });
}

export function changeChatDraft(key: string, change: Partial<ChatDraft>): void {
  const draft = { ...readChatDraft(key), ...change };
  const isEmpty = draft.text === "" && draft.fileNames.length === 0 && draft.replyTo === undefined;
  writeDraft(key, isEmpty ? undefined : draft);
}
