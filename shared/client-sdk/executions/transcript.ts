/*
 * Turns an execution's log into the messages that a screen shows.
 * mergeConsecutiveExecutionMessages joins streamed chunks, and displayedExecutionMessages works on
 * its result: it drops echoed questions and then, if the list ends with a final response, makes
 * the streamed answer and that response one. The messages passed in are not changed; a changed one
 * is a copy, and untouched ones keep their identity, on which the sets of messages used here
 * depend.
 */
import { visibleExecutionReply } from "../workItems/executionReply.ts";
import { readDocumentRuntimeProgress, readHumanRequest, readHumanResolution } from "./messageReaders.ts";
import { DISCARDED_TEXT, type ExecutionMessage, type ExecutionMessageKind } from "./records.ts";

const MERGEABLE_KINDS: ReadonlySet<ExecutionMessageKind> = new Set(["TEXT", "THINKING", "PROGRESS"]);
/**
 * Counted in characters without whitespace, since echoOf compares normalized texts.
 */
const MAX_ECHO_EXCESS = 200;
const FINAL_ANSWER_MARKER = /^<!--\s*CORVANE_FINAL_RESPONSE_BEGIN\s*-->/i;
/** The list of delivered files that the host program appends. */
const FOOTER_LINE = /^\s*(?:[-*]\s+)?\[.+\]\(attachment:\/\/[^\s)]+\)\s*$/;
const RULE_LINE = /^[ \t]*-{3,}[ \t]*$/;

/**
 * Without any whitespace, it doesn't matter how the stream broke the prompt into lines or chunks.
 */
const normalizePrompt = (text: string) => text.replace(/\s+/g, "");
const normalizeContent = (text: string) => text.replaceAll("\r\n", "\n").trim();

/** Streams come in deltas; progress comes in whole lines, which may repeat. */
function mergeChunk({ kind, content: previous }: ExecutionMessage, chunk: string): string {
  if (kind !== "PROGRESS") return previous + chunk;
  // The added line breaks make only whole lines count as a repeat: "b" after "a\nb" changes
  // nothing, but "b" after "ab" is appended.
  return chunk === "" || `\n${previous}`.endsWith(`\n${chunk}`) ? previous : `${previous}\n${chunk}`;
}

const installOf = (message: ExecutionMessage | undefined) =>
  message?.kind === "PROGRESS" ? readDocumentRuntimeProgress(message.content)?.operationId : undefined;

/** The one message that the two make, if they belong together. */
function merged<Message extends ExecutionMessage>(previous: Message, next: Message): Message | undefined {
  const [install, nextInstall] = [installOf(previous), installOf(next)];
  // Reports of one install replace each other, so only the newest stays. An install never merges
  // with another one or with ordinary progress.
  if (install !== undefined || nextInstall !== undefined) return install === nextInstall ? next : undefined;
  if (previous.kind !== next.kind || !MERGEABLE_KINDS.has(next.kind)) return undefined;
  // Progress that names a tool stays a message of its own.
  if (next.kind === "PROGRESS" && (previous.tool || next.tool)) return undefined;
  const content = mergeChunk(previous, next.content);
  // A chunk that adds nothing leaves the earlier time and seq as they were. Otherwise the joined
  // message takes both from its newest chunk and everything else from its first.
  return content === previous.content
    ? previous
    : { ...previous, content, occurredAt: next.occurredAt, seq: next.seq };
}

/** Takes out what was said since the last tool call. */
function discardText(output: ExecutionMessage[]): void {
  // Going backwards keeps the indexes still to be visited valid after a splice. Thinking and
  // progress stay; only TEXT goes.
  for (let index = output.length - 1; index >= 0 && output[index]?.kind !== "TOOL_CALL"; index -= 1)
    if (output[index]?.kind === "TEXT") output.splice(index, 1);
}

export function mergeConsecutiveExecutionMessages<Message extends ExecutionMessage>(
  messages: readonly Message[],
): Message[] {
  const output: Message[] = [];
  for (const message of messages) {
    // Such a message is only a signal and never reaches the output itself.
    if (message.tool === DISCARDED_TEXT) {
      discardText(output);
      continue;
    }
    const previous = output.at(-1);
    const both = previous && merged(previous, message);
    // The joined message takes the place of the last one, so the next chunk is compared with the
    // whole text so far.
    if (both) output[output.length - 1] = both;
    else output.push(message);
  }
  return output;
}

/** The TEXT messages right before `end` that say exactly the prompt. */
function echoOf(messages: readonly ExecutionMessage[], end: number, prompt: string) {
  const wanted = normalizePrompt(prompt);
  let said = "";
  // Stops at the first message that isn't TEXT, or at the start of the list, where the index -1
  // yields undefined.
  for (let start = end - 1; messages[start]?.kind === "TEXT"; start -= 1) {
    // Chunks are put in front because the walk goes backwards. For the prompt "Which one?"
    // streamed as "Which " and "one?", this holds "one?" and then "Whichone?", which matches.
    said = normalizePrompt(messages[start]?.content ?? "") + said;
    if (said === wanted) return messages.slice(start, end);
    if (said.length > wanted.length + MAX_ECHO_EXCESS) break;
  }
  return [];
}

/** An open question has a card of its own, so streamed text that only repeats it goes. */
export function dropEchoedHumanRequestPrompts<Message extends ExecutionMessage>(
  messages: readonly Message[],
): readonly Message[] {
  // Once a question is resolved, the text that repeats it is kept.
  const resolved = new Set(messages.map((message) => readHumanResolution(message)?.requestId));
  const echoes = new Set(
    messages.flatMap((message, index) => {
      const request = readHumanRequest(message);
      return request && !resolved.has(request.requestId) ? echoOf(messages, index, request.prompt) : [];
    }),
  );
  // The set compares messages by identity, so the same words said elsewhere in the log stay.
  return echoes.size === 0 ? messages : messages.filter((message) => !echoes.has(message));
}

/** For a final response that holds only the end of the answer that was streamed. */
export function foldStreamedTextIntoFinalResponse<Message extends ExecutionMessage>(
  messages: readonly Message[],
  finalIndex: number,
): Message[] | undefined {
  const final = messages[finalIndex];
  const response = normalizeContent(final?.content ?? "");
  const before = messages.slice(0, finalIndex);
  // The last marked text begins the answer; what was said before it stays in the list.
  const start = before.findLastIndex(
    ({ kind, content }) => kind === "TEXT" && FINAL_ANSWER_MARKER.test(normalizeContent(content)),
  );
  if (!final || response === "" || start < 0) return undefined;
  const texts = new Set(before.slice(start).filter(({ kind }) => kind === "TEXT"));
  const content = normalizeContent([...texts].map((text) => text.content).join(""));
  // The stream must be longer than the response and end with it. If "One. Two." was streamed and
  // the response is "Two.", the response takes on the longer text, marker included, which
  // displayedExecutionMessages then passes through visibleExecutionReply.
  if (content.length <= response.length || !content.endsWith(response)) return undefined;
  // The response is replaced before the texts are filtered out, since removing them first would
  // shift finalIndex.
  return messages.with(finalIndex, { ...final, content }).filter((message) => !texts.has(message));
}

/** Deliveries are logged between the streamed answer and the final response, which repeats it with their links. */
function withoutRepeatedAnswer<Message extends ExecutionMessage>(messages: readonly Message[]) {
  // Skips the final response and the uploads before it, to find where the streamed answer can end.
  const end = messages.findLastIndex(
    ({ kind, tool }) => kind !== "FINAL_RESPONSE" && tool !== "attachment_upload",
  );
  // The run of TEXT messages that ends there. It is empty if the message at that place is of
  // another kind.
  const start = messages.slice(0, end + 1).findLastIndex(({ kind }) => kind !== "TEXT") + 1;
  const streamed = messages.slice(start, end + 1).map(({ content }) => content);
  const answer = normalizeContent(visibleExecutionReply(streamed.join("")));
  // Comparing only the beginning allows the response to go on with links after the answer. The
  // last message is the final response, as the caller has checked.
  const isRepeated = answer !== "" && normalizeContent(messages.at(-1)?.content ?? "").startsWith(answer);
  // Only the streamed texts are cut out, so the uploads logged after them remain.
  return isRepeated ? messages.toSpliced(start, streamed.length) : undefined;
}

const isHidden = ({ kind, content }: ExecutionMessage) => MERGEABLE_KINDS.has(kind) && content === "";

/** What a screen shows of merged messages: the answer once, and no machine markers. */
export function displayedExecutionMessages<Message extends ExecutionMessage>(
  messages: readonly (Message | null)[],
  showsFinalResponse: boolean,
): readonly Message[] {
  // Empty messages go first, because an empty THINKING between a text and its question would stop
  // the search for the echo.
  const list = dropEchoedHumanRequestPrompts(
    messages.filter((message): message is Message => message !== null && !isHidden(message)),
  );
  if (!showsFinalResponse) return list.filter(({ kind }) => kind !== "FINAL_RESPONSE");
  const finalIndex = list.findLastIndex(({ kind }) => kind === "FINAL_RESPONSE");
  const endsWithResponse = finalIndex > 0 && finalIndex === list.length - 1;
  // A full repeat is tried first, then a response that holds just the end. Both need the raw
  // contents, since the fold looks for the marker, so the replies are cleaned only afterwards.
  const shaped = endsWithResponse
    ? (withoutRepeatedAnswer(list) ?? foldStreamedTextIntoFinalResponse(list, finalIndex) ?? list)
    : list;
  return shaped.map((message) => {
    const isReply = message.kind === "TEXT" || message.kind === "FINAL_RESPONSE";
    const content = isReply ? visibleExecutionReply(message.content) : message.content;
    return content === message.content ? message : { ...message, content };
  });
}

/** A single footer line stays unless a rule sets it apart. */
export function stripTrailingFooterLines(text: string): string {
  const lines = text.split(/\r?\n/);
  // This is -1 if the text has nothing but footer lines and blanks; two or more such lines then
  // leave an empty text.
  const above = lines.findLastIndex((line) => line.trim() !== "" && !FOOTER_LINE.test(line));
  const count = lines.slice(above + 1).filter((line) => line.trim() !== "").length;
  const hasRule = RULE_LINE.test(lines[above] ?? "");
  // "Done.", "---" and one attachment link become "Done.", because the rule goes with the footer.
  // Without the rule, the single link stays and only trailing whitespace is cut.
  if (count < (hasRule ? 1 : 2)) return text.trimEnd();
  return lines
    .slice(0, hasRule ? above : above + 1)
    .join("\n")
    .trimEnd();
}
