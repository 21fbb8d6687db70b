import { weixinAnswerPrompt, type ChannelQuestion } from "@corvane/client-sdk/assistantChannels/questions.ts";
import { hasOnlyFiles } from "@corvane/client-sdk/files/missingFile.ts";
import { userTextOf } from "@corvane/client-sdk/text/namedAddresses.ts";
import { trimText } from "@corvane/client-sdk/text/trimText.ts";
import { corrects } from "@corvane/client-sdk/workbench/followups.ts";
import { withQuotation } from "./text.ts";

/** Which messages of a phone belong together: people send a thought, or its pictures, in several. */

export interface CollectWindows {
  readonly text: number;
  readonly attachment: number;
}

/** In milliseconds, from the arrival of the first message. */
const COLLECT_WINDOWS: CollectWindows = { text: 2500, attachment: 12_000 };

const NEW_TOPIC =
  /^(?:\/(?!bind\b)|新任务|新问题|另一个|另外(?:帮我|请|一个|一件)|单独|换个|不相关|再问一个|(?:new task|another task|another question|separately)\b|別件|別の質問|新しい(?:タスク|質問)|새\s*(?:작업|질문)|별개의)/i;

const SUPPLEMENT = new RegExp(
  `^(?:${[
    "补充|继续|接着|刚才|这个|这些|这张|这份|这段|它|他们|其中|也|顺便|以及|同时|另外补充|请再",
    "続けて|追加|それ|この|上記|さらに|그리고|추가|이것|위의",
    "上[一条面]|并(?:[且请列把]|说明|加)|还(?:[有要请]|需要)|再[加列说帮给]|按(?:照|这个|上面)",
    "根据(?:它|这个|上面)|对[此它这]|请把[它这]",
    "(?:also|and|continue|following|this|that|these|above|same|add|please\\s+also)\\b",
  ].join("|")})`,
  "i",
);

interface SentMessage {
  readonly text: string;
  readonly files: readonly unknown[];
  readonly receivedAt: number;
}

function belongsTo(previous: SentMessage, { text, files }: SentMessage): boolean {
  const start = text.trim();
  if (NEW_TOPIC.test(start)) return false;
  return hasOnlyFiles(previous) || files.length > 0 || SUPPLEMENT.test(start) || corrects(start);
}

interface CollectRules {
  readonly windows?: CollectWindows | undefined;
  /** How many messages and files one turn takes. */
  readonly most?: number;
}

/**
 * How many of the later messages in its chat go along with the first one, and until when more may follow. Files wait long
 * for the text that says what they are about.
 */
export function collect(
  first: SentMessage,
  later: readonly SentMessage[],
  { windows = COLLECT_WINDOWS, most = Infinity }: CollectRules = {},
): { readonly joined: number; readonly until: number } {
  const end = first.receivedAt + (hasOnlyFiles(first) ? windows.attachment : windows.text);
  const members = [first];
  for (const next of later) {
    const fileCount = [...members, next].reduce((sum, { files }) => sum + files.length, 0);
    const hasRoom = members.length < most && fileCount <= most;
    if (next.receivedAt >= end || !hasRoom || !belongsTo(members.at(-1) ?? first, next)) break;
    members.push(next);
  }
  return { joined: members.length - 1, until: end };
}

export interface SaidMessage {
  readonly text: string;
  /** What its sender has typed of it. */
  readonly userText: string;
  /** What the text refers to. */
  readonly quoted?: string | undefined;
}

/** One message in place of several that belong together. */
export function joinMessages(
  messages: readonly SaidMessage[],
): SaidMessage & { readonly quoted: string | undefined } {
  const said = messages.filter(({ text, quoted }) => text.trim() !== "" || quoted !== undefined);
  const [{ text, userText, quoted } = { text: "", userText: "" }] = said;
  if (said.length <= 1) return { text, userText, quoted };
  return {
    text: said.map((each) => withQuotation(trimText(each.text), each.quoted)).join("\n"),
    userText: said.map((each) => trimText(each.userText)).join("\n"),
    quoted: undefined,
  };
}

/** What the agent gets of a message, which may answer its questions. */
export function readByAgent(
  { text, userText, quoted }: SaidMessage,
  questions: readonly ChannelQuestion[] = [],
): Pick<SaidMessage, "text" | "userText"> {
  const answer = weixinAnswerPrompt(questions, text);
  return answer === text
    ? { text: withQuotation(text, quoted), userText: userTextOf({ text: userText }) }
    : // A letter in place of an answer chooses what the agent has written.
      { text: answer, userText: "" };
}
