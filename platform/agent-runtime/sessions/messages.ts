import { isRecord, parseJson, recordsIn } from "@corvane/client-sdk/validation/values.ts";

/** Half a character, as where a long text was cut, would have every later request refused. */
export const textOf = (value: unknown): string => (typeof value === "string" ? value.toWellFormed() : "");

export interface ToolRequest {
  readonly id: string;
  /** The provider's own id for it, by which the model's other items may refer to it. */
  readonly callId?: string | undefined;
  readonly name: string;
  /** JSON text, as the model wrote it. */
  readonly input: string;
  /** The provider's opaque data, such as a signature, which it wants back with the call. */
  readonly extraContent?: unknown;
}

/** What the user has said in one message, with its attached files. */
export interface SaidWords {
  readonly text: string;
  /** What they have typed of it, where that is known. */
  readonly typed?: string | undefined;
  /** In a chat, where it may be taken back. */
  readonly id?: string | undefined;
  /** They have stopped the work on it. */
  readonly isStopped?: true | undefined;
  /** Which of the user's messages it was. */
  readonly number?: number | undefined;
  /** Such as "Thursday, 2026-12-31". */
  readonly day?: string | undefined;
}

/** The model's context: the messages of a conversation in a provider-neutral format. */
export type Message =
  | {
      readonly role: "user";
      readonly text: string;
      readonly images?: readonly string[];
      /** Written by this program and not by the user. */
      readonly isOwn?: true;
      /** Holds until the next summary, which begins with new instructions. */
      readonly isInstruction?: true;
      /** Of a conversation's beginning: what came of it, and what was said. */
      readonly summary?: readonly string[];
      /** What the user's companion remembers of them. */
      readonly recalled?: readonly string[];
      /** The user's own words, where the client has added to them or more is known of them. */
      readonly words?: SaidWords | undefined;
      /** The built-in skills that the user has chosen, whose instructions stand in the text. */
      readonly skills?: readonly string[] | undefined;
      /** Which of the user's messages it is, or was written for. Of a summary, the last one in it. */
      readonly number?: number | undefined;
      /** On which day the user has written it. */
      readonly day?: string | undefined;
    }
  | {
      readonly role: "assistant";
      readonly text: string;
      readonly thought: string;
      /** Thoughts that stood in front of the text, which the same model wants back there. */
      readonly opening?: string;
      /** The model that answered, where it is known. */
      readonly model: string;
      /** The profile under which it was called. */
      readonly profile?: string | undefined;
      /** The provider's own items, which the same model wants back whole. */
      readonly extraContent?: unknown;
      readonly tools: readonly ToolRequest[];
    }
  | { readonly role: "tool"; readonly id: string; readonly text: string };

/** Whether the user wrote this. */
export const isRequest = (message: Message): boolean => message.role === "user" && !message.isOwn;

/** Stands before what the user has said, wherever it is kept beside a summary. */
export const USER = "User: ";

/** Stands behind it, where they have stopped the work on it. */
export const STOPPED = "\n(The user has stopped the work on this.)";

/** As it stands beside a summary, where all has room. */
export const wholeWords = ({ text, isStopped }: SaidWords): string =>
  USER + text + (isStopped ? STOPPED : "");

/** What the user has said in these messages. */
export const wordsIn = (messages: readonly Message[]): SaidWords[] =>
  messages.flatMap((message) =>
    message.role === "user" && isRequest(message)
      ? [{ ...(message.words ?? { text: message.text }), number: message.number, day: message.day }]
      : [],
  );

/** Stands before what was said on another day than what is above it: "tomorrow" would soon mean another one. */
const dayLine = (day: string): string => `On ${day}:`;

/** Texts in their order, with the days on which they were said as far as these are known. */
export function underDays(texts: readonly string[], days: readonly (string | undefined)[]): string[] {
  let day: string | undefined;
  return texts.flatMap((text, index) => {
    const next = days[index];
    if (!next || next === day) return text;
    day = next;
    return [dayLine(day), text];
  });
}

/** The same of whole messages, of which the first may be from the day that is told above them. */
export function withDays(messages: readonly Message[], above?: string): Message[] {
  let day = above;
  return messages.flatMap((message) => {
    const next = message.role === "user" ? message.day : undefined;
    if (next === undefined || next === day) return message;
    day = next;
    return [{ role: "user", text: dayLine(day), isOwn: true, isInstruction: true }, message];
  });
}

/** An answer of which nothing but its text is known. */
export const plainAnswer = (text: string): Extract<Message, { role: "assistant" }> => ({
  role: "assistant",
  text,
  thought: "",
  model: "",
  tools: [],
});

const MAX_NAME_LENGTH = 64;

const isObjectText = (text: string): boolean => isRecord(parseJson(text));

/** Models may write names and inputs that their own providers don't take back. */
export function toolRequestsOf(value: unknown): ToolRequest[] {
  const items = recordsIn(value);
  return items.map(({ id, callId, name, input, extraContent }) => ({
    id: textOf(id),
    callId: textOf(callId) || undefined,
    name: textOf(name)
      .replaceAll(/[^\w-]/g, "_")
      .slice(0, MAX_NAME_LENGTH),
    input: isObjectText(textOf(input)) ? textOf(input) : "{}",
    extraContent,
  }));
}
