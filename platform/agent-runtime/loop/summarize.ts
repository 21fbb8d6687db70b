import type { ModelFailureCode } from "@corvane/client-sdk/modelProviders/modelFailures.ts";
import { toldMessage } from "@corvane/client-sdk/text/earlierTexts.ts";
import { requestCompletion } from "../model/completion.ts";
import { ModelFailure } from "../model/failure.ts";
import { chatRequest, type ModelRequest } from "../model/request.ts";
import { wholeText } from "../model/response.ts";
import { plainAnswer, underDays, type Message } from "../sessions/messages.ts";
import { holdsMemory } from "../sessions/memory.ts";
import type { ModelSettings } from "../sessions/settings.ts";
import type { Turn } from "../sessions/turn.ts";
import { picturesOf, withoutPictures } from "./pictures.ts";
import { tokensOfAll, tokensOfText } from "./tokens.ts";
import { waitOut } from "./waiting.ts";

const SUMMARY_PROMPT = `Summarise the conversation so far for yourself: you will go on from your summary and the user's own messages, which stay beside it. Keep what is decided; what is done, with the files and where their earlier versions are; what was found out; what had no room and is still to be read; and what comes next. Give days as dates. Write in the user's language, and nothing but the summary.`;
const ONLY_SUMMARY = "Call no tool for it, and don't go on with the work yet.";
const PICTURES_GO = "The pictures will be gone: keep all that the task needs of them.";
const PICTURES_FOLLOW =
  "(The pictures that were opened follow here, in their order. They will be gone: keep all that the task needs of them.)";

/** What a summary may take. */
const SUMMARY_TOKENS = 2_000;

/** What a shorter or another text may settle. Anything else would fail the conversation's next request too. */
const SUMMARY_FAILURES: readonly ModelFailureCode[] = [
  "MODEL_ANSWER_BROKEN_OFF",
  "MODEL_ANSWER_EMPTY",
  "MODEL_ANSWER_TOO_LONG",
  "MODEL_CONTENT_REFUSED",
  "MODEL_CONVERSATION_TOO_LONG",
  "MODEL_PICTURES_UNSUPPORTED",
  "MODEL_REQUEST_REFUSED",
];

const dayOf = (message: Message) => (message.role === "user" ? message.day : undefined);

/** People's words as theirs, and all else as the agent's. */
function inRoles(messages: readonly Message[]): Message[] {
  const told: Message[] = [];
  let day: string | undefined;
  for (const message of messages) {
    const last = told.at(-1);
    const next = dayOf(message);
    if (message.role === "user")
      told.push({
        role: "user",
        text: underDays([message.text], [next === day ? undefined : next]).join("\n\n"),
      });
    else if (last?.role !== "assistant") told.push(plainAnswer(toldMessage(message)));
    else told[told.length - 1] = plainAnswer(`${last.text}\n\n${toldMessage(message)}`);
    day = next ?? day;
  }
  return [...told, { role: "user", text: "Summarise this." }];
}

/** An empty text when the model gives none. */
async function ask(turn: Turn, settings: ModelSettings, request: ModelRequest): Promise<string> {
  const body = chatRequest(settings, request);
  try {
    const response = await waitOut(turn, (onAnswer) =>
      requestCompletion(
        settings,
        "/chat/completions",
        body,
        { onText: onAnswer, onThought: onAnswer },
        turn.signal,
      ),
    );
    // What stands beside a call is no summary.
    return response.tools.length > 0 ? "" : wholeText(response).trim();
  } catch (failure) {
    if (failure instanceof ModelFailure && SUMMARY_FAILURES.includes(failure.code)) return "";
    throw failure;
  }
}

/**
 * Asked at the end of the conversation, as it was sent before: the provider has nearly all of that in its cache. Empty
 * where this isn't possible: then it is told as a text.
 */
export async function summarizeAtEnd(turn: Turn, settings: ModelSettings): Promise<string> {
  const { conversation, modelLimits } = turn.session;
  const { instructions, offeredTools: tools, messages } = conversation;
  // What the companion remembers must be in no summary, or it couldn't be forgotten.
  if (!instructions || !tools || holdsMemory(messages)) return "";
  const canSee = settings.vision && !modelLimits.isBlind;
  const hasPictures = canSee && messages.some((message) => picturesOf(message).length > 0);
  const text = [SUMMARY_PROMPT, ONLY_SUMMARY, ...(hasPictures ? [PICTURES_GO] : [])].join(" ");
  const { system } = instructions;
  const size = tokensOfText(system + JSON.stringify(tools) + text) + tokensOfAll(messages);
  if (size + SUMMARY_TOKENS > settings.contextTokens) return "";
  const sent = canSee ? messages : messages.map(withoutPictures);
  const request = { system, messages: [...sent, { role: "user" as const, text }], tools };
  return ask(turn, settings, request).catch((failure: unknown) => {
    if (failure instanceof ModelFailure && failure.code === "MODEL_CALL_GUARDED") return "";
    throw failure;
  });
}

/** The same of what is told as a text, as much of it as has room. */
export async function summarizeText(
  turn: Turn,
  settings: ModelSettings,
  old: readonly Message[],
  withRoles: boolean,
  images: readonly string[],
): Promise<string> {
  // As one text: whatever tools stood there, any model can read it.
  const text = [
    ...underDays(old.map(toldMessage), old.map(dayOf)),
    ...(images.length > 0 ? [PICTURES_FOLLOW] : []),
  ].join("\n\n");
  const messages = withRoles ? inRoles(old) : [{ role: "user" as const, text, images }];
  return ask(turn, settings, { system: SUMMARY_PROMPT, messages, tools: [] });
}
