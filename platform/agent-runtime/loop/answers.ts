import { createHash } from "node:crypto";
import { parseGivenJson, valueAt } from "@corvane/client-sdk/validation/values.ts";
import type { ToolRequest } from "../sessions/messages.ts";
import type { Session } from "../sessions/session.ts";
import type { Turn } from "../sessions/turn.ts";
import { createTranslator } from "../texts/messages.ts";
import { HostFailure } from "../tools/callHost.ts";
import { knowledgeDocuments, knowledgeRead, knowledgeSearch } from "../tools/knowledge/knowledgeTools.ts";
import { Permits } from "../tools/permits.ts";
import { findHostSkill } from "../tools/skills/hostSkills.ts";
import { skillMaterialize, skillRead } from "../tools/skills/skillTools.ts";
import type { ToolContext } from "../tools/tool.ts";
import { wikiRead } from "../tools/wiki/wikiTools.ts";

/** They read what others keep: asked the same again, they tell whether that has changed. */
const ASKED_AGAIN = [wikiRead, knowledgeSearch, knowledgeDocuments, knowledgeRead];

/** They give some of a skill's files, and its version tells whether any of these has changed. */
const OF_SKILLS = [skillRead, skillMaterialize];
const isOfSkill = (name: string): boolean => OF_SKILLS.some((each) => each.name === name);

async function skillVersion(context: ToolContext, input: string): Promise<string> {
  const { id, version } = await findHostSkill(context, String(valueAt(parseGivenJson(input), "name")));
  return digestOf(`${id} ${version}`);
}

const MAX_ASKED = 10;
/** The user waits for the answer. */
const MAX_WAIT_MS = 1_000;

/** Of a later part of what has changed since: once that is told, it is to be read anew from the start. */
const GONE = "";

const digestOf = (text: string): string =>
  // Another document may change their order.
  createHash("sha256").update(text.split("\n").toSorted().join("\n")).digest("hex");

/** By which the same question is known. */
const questionOf = ({ name, input }: ToolRequest): string => `${name} ${input}`;

const inTime = ({ signal }: Turn): AbortSignal => AbortSignal.any([signal, AbortSignal.timeout(MAX_WAIT_MS)]);

/** Asks in a session's name, without anything that the user sees or is asked. */
async function askAgain(
  turn: Turn,
  question: string,
  asker: Session,
  signal: AbortSignal,
): Promise<string | undefined> {
  const translate = createTranslator(turn.locale);
  const [name = "", input = ""] = question.split(/ (.*)/s);
  const tool = [...ASKED_AGAIN, ...OF_SKILLS].find((each) => each.name === name);
  if (!tool) return undefined;
  const { title, input: parsed, run } = tool.prepare(parseGivenJson(input), translate);
  const permits = new Permits(turn, translate, { id: "", name, title, kind: tool.kind, input: parsed });
  const context: ToolContext = { turn, asker, signal, translate, permits, report: () => {} };
  try {
    if (isOfSkill(name)) return await skillVersion(context, input);
    return digestOf((await run(context)).text);
  } catch (failure) {
    if (failure instanceof HostFailure && failure.hostCode === "WIKI_READ_VERSION_CHANGED") return GONE;
    throw failure;
  }
}

export const isAskedAgain = ({ name }: ToolRequest): boolean =>
  isOfSkill(name) || ASKED_AGAIN.some((each) => each.name === name);

export async function noteAnswer(turn: Turn, call: ToolRequest, output: string): Promise<void> {
  const { session } = turn;
  const question = questionOf(call);
  const { root } = session;
  const ask = (asker: Session) => askAgain(turn, question, asker, inTime(turn)).catch(() => undefined);
  const known = isOfSkill(call.name) ? await ask(session) : digestOf(output);
  // Built-in skills have no version, and stay as they are.
  if (known === undefined) return;
  session.record("looked", { answers: { [question]: known } });
  if (root === session) return;
  // Not everybody finds the same.
  const answer = await ask(root);
  if (answer !== undefined) root.record("looked", { answers: { [question]: answer } });
}

/** Of the latest questions to others, those that have another answer by now. What can't be asked in time counts as unchanged. */
export async function findChangedAnswers(turn: Turn): Promise<ReadonlyMap<string, string>> {
  const { session } = turn;
  const signal = inTime(turn);
  const asked = [...session.conversation.answers].filter(([, known]) => known !== GONE).slice(-MAX_ASKED);
  const answers = await Promise.all(
    asked.map(async ([question, known]) => {
      const answer = await askAgain(turn, question, session, signal).catch(() => undefined);
      return answer === undefined || answer === known ? [] : [[question, answer] as const];
    }),
  );
  return new Map(answers.flat());
}
