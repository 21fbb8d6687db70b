import { supportedLocales } from "@corvane/localization/locales.ts";
import * as z from "zod/mini";
import { parse } from "../validation/parse.ts";
import { boundedString, normalizedUuid } from "../validation/schemas.ts";

/** What grows out of the talk in a room: tasks, summaries and prompts. */

export interface TaskSuggestion {
  readonly roomId: string;
  readonly sourceMessageId: string;
  readonly title: string;
  readonly description: string;
}

export interface TaskProposal {
  readonly sourceMessageId: string;
  readonly title: string;
  readonly description: string;
  readonly assigneeId?: string | undefined;
}

/** What agents read of a task's card. */
export interface ToldTaskCard {
  readonly text: string;
  /** Only where everybody who reads the room sees the task. */
  readonly description?: { readonly text: string; readonly writtenAt: string } | undefined;
}

/** For whoever is asked about the card itself. */
export const wholeTaskCard = ({ text, description }: ToldTaskCard): string =>
  description ? `${text}\n${description.text}` : text;

export interface TaskShareRecipient {
  readonly type: "MEMBER" | "GROUP";
  readonly id: string;
  readonly label: string;
  readonly avatarObjectId?: string | undefined;
}

export interface TaskSharePage {
  readonly items: readonly TaskShareRecipient[];
  readonly page: number;
  readonly pageSize: number;
  readonly total: number;
}

/** How the caller has arranged a recipient in the list of chats. */
export interface RecipientPreference {
  readonly pinned: boolean;
  readonly pinnedOrder: number;
  readonly hiddenThrough: number;
}

export interface TaskShareQuery {
  readonly query: string;
  readonly locale: string;
  readonly page: number;
  readonly pageSize: number;
  /** By recipient id. */
  readonly preferences?: Readonly<Record<string, RecipientPreference>> | undefined;
}

export interface TaskShareInput {
  readonly workspaceSlug: string;
  readonly taskId: string;
  readonly targetType: "MEMBER" | "GROUP";
  readonly targetId: string;
  readonly requestId: string;
  readonly note?: string | undefined;
}

export interface TaskShareResult {
  readonly roomId: string;
  readonly messageId: string;
}

export const promptRequestSchema = z.lazy(() =>
  z.strictObject({
    channel: z.enum(["GROUP", "DIRECT"]),
    conversationId: normalizedUuid,
    locale: z.enum(supportedLocales),
    draft: z.optional(boundedString(32_000)),
  }),
);
export type WorkMessagePromptRequest = z.infer<typeof promptRequestSchema>;

export const parseWorkMessagePromptRequest = (value: unknown): WorkMessagePromptRequest =>
  parse(promptRequestSchema, value, "IPC_PAYLOAD_INVALID");
