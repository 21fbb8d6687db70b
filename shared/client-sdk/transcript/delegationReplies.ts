/*
 * Reads and writes the texts that accompany work handed to other agents: failure prompts, replies,
 * the delegating message and a squad's collected results. The functions are independent and keep
 * no state between calls. The parsers match fixed wording, partly Chinese, so the patterns must
 * change together with the texts they read. A failure prompt or result header that does not fit
 * yields undefined instead of an error.
 */
import type { Translate } from "@corvane/localization";
import { mentionToken } from "../messages/mentionTokens.ts";
import { markdownToPlainText } from "../text/markdownText.ts";
import { isFilledText } from "../validation/values.ts";

export function parseDelegationFailurePrompt(
  entry: { readonly id: string },
  text: string,
): { name: string; reason: string } | undefined {
  // The added colons let the marker match as whole parts of the id, even at its very start or end.
  if (!`:${entry.id}:`.includes(":delegation-recovery:request_user_input:")) return undefined;
  // The `s` flag lets a reason span several lines. The name stops at the first possible place,
  // while the reason runs to the closing sentence.
  const match = /^当前无法完成对 @(.*?) 的委派。失败原因：(.*)。请选择后续处理方式。$/s.exec(text);
  const [name, reason] = [match?.[1]?.trim(), match?.[2]?.trim()];
  return name && reason && name.length <= 100 && reason.length <= 800 ? { name, reason } : undefined;
}

const REPLY_MARKER = "<delegation_result>";
const REPLY_END = /<\/delegation_result>/;
/**
 * Used with `test`, so it must not get the `g` flag: the pattern would then remember its position
 * and miss matches on later lines.
 */
const INTERNAL_LINE = /^\s*(?:内部读取路径\s*[:：]|\[?(?:attempt|execution)[-_ ]?id\s*[:：=])/i;
const WRAPPER = /<untrusted[\w-]*>(.*?)<\/untrusted[\w-]*>/g;

/** What a delegated agent returned, without the briefing and paths that were only meant for it. */
export function cleanDelegationReplyText(text: string): string {
  // Takes what follows the last marker, up to the first end tag. Without a marker the split leaves
  // one piece, so the whole text counts as the reply.
  const [reply = ""] = (text.split(REPLY_MARKER).at(-1) ?? "").split(REPLY_END);
  const [first = "", ...rest] = reply.trim().split(/(?:\r?\n){2,}/);
  // The first paragraph is dropped only if it is the briefing and something follows it, so a reply
  // of one paragraph is never emptied by this step. Blank lines are merged after the filter
  // because removing a line can bring two gaps together.
  return (rest.length > 0 && /^当前委派任务\s*[:：]/.test(first) ? rest.join("\n\n") : reply)
    .split(/\r?\n/)
    .filter((line) => !INTERNAL_LINE.test(line))
    .map((line) => line.replace(WRAPPER, (_, inner: string) => inner.trim()))
    .join("\n")
    .replace(/\n{3,}/g, "\n\n")
    .trim();
}

export interface DelegationMember {
  readonly agentId: string;
  readonly agentName: string;
}

export interface DelegationPlan {
  readonly members: readonly (DelegationMember & { readonly task: string })[];
  readonly parallel: boolean;
}

const mentionOf = ({ agentId, agentName }: DelegationMember) =>
  mentionToken({ id: agentId, name: agentName, type: "AGENT" });

export function composeDelegationReply(
  { members, parallel }: DelegationPlan,
  t: Translate,
  taskPrefix?: string,
): string {
  const lines = members.map((member) => {
    if (member.task === "") return mentionOf(member);
    const task = taskPrefix ? `${taskPrefix} · ${member.task}` : member.task;
    // A task that already opens with the member's name is not given a second mention. The check
    // includes the prefix, since that comes first in the text.
    if (markdownToPlainText(task).text.startsWith(`@${member.agentName}`)) return task;
    return t("desktop.workbench.transcript.delegationReply", { mention: mentionOf(member), task });
  });
  // Without parallel work only the first member's line is used, and an empty plan gives an empty
  // text.
  if (!parallel) return lines[0] ?? "";
  const header = t("desktop.workbench.transcript.squadDelegationReply", {
    count: members.length,
    mentions: members.map(mentionOf).join(" "),
  });
  // Further lines of a task are indented by two spaces so that Markdown keeps them in the same
  // list item.
  return [header, ...lines.map((line) => `- ${line.replaceAll("\n", "\n  ")}`)].join("\n");
}

export interface SquadMemberResult extends DelegationMember {
  readonly status: "completed" | "failed";
  readonly text: string;
}

function readResultHeader(
  line: string,
  longestFirst: readonly DelegationMember[],
): SquadMemberResult | undefined {
  const [, status, rest = ""] = /^\[(completed|failed)\]\s+@(.+)$/.exec(line.trim()) ?? [];
  if (status !== "completed" && status !== "failed") return undefined;
  // Longer names must come first: with members "Ann" and "Ann: B", a failure of "Ann: B" would
  // otherwise be read as Ann failing with the reason "B".
  for (const { agentId, agentName } of longestFirst.filter((member) => rest.startsWith(member.agentName))) {
    const match = /^(（尝试\s+\d+\s+次）)?(?:[:：](.*))?$/.exec(rest.slice(agentName.length));
    if (!match || (status === "completed" && !match[1] && match[0])) continue;
    return { agentId, agentName, status, text: status === "failed" ? (match[2]?.trim() ?? "") : "" };
  }
  return undefined;
}

export function parseSquadMemberResults(
  text: string,
  members: readonly DelegationMember[],
): SquadMemberResult[] {
  // `toSorted` copies, so the caller's list keeps its order.
  const longestFirst = members.toSorted((one, other) => other.agentName.length - one.agentName.length);
  const sections: { header: SquadMemberResult; body: string[] }[] = [];
  for (const line of text.trim().split(/\r?\n/)) {
    const header = readResultHeader(line, longestFirst);
    // Lines before the first header belong to no member and are dropped.
    if (header) sections.push({ header, body: [] });
    else sections.at(-1)?.body.push(line);
  }
  return sections.map(({ header, body }) => ({
    ...header,
    text: [header.text, body.join("\n").trim()].filter(Boolean).join("\n"),
  }));
}

export interface UserInputQuestion {
  readonly questionId: string;
  readonly question: string;
  readonly options: readonly {
    readonly label: string;
    readonly value: string;
    readonly description?: string;
  }[];
  readonly allowCustom: boolean;
  readonly multiple: boolean;
  readonly title?: string;
  readonly placeholder?: string;
  readonly answerText?: string;
}

const optionalText = (text: string | undefined) => (isFilledText(text) ? text.trim() : undefined);

/** Questions and their answers as the input and output of a tool call. */
export function userInputQuestionsRecord(
  asked: readonly UserInputQuestion[],
): { input: string; output: string } | undefined {
  if (asked.length === 0) return undefined;
  const questions = asked.map(
    ({ questionId, question, options, allowCustom, multiple, title, placeholder }) => ({
      id: questionId,
      question: question.trim(),
      options: options.map(({ label, value, description }) => ({
        label: label.trim(),
        value: value.trim(),
        description: optionalText(description),
      })),
      allowCustom,
      multiple,
      header: optionalText(title),
      placeholder: optionalText(placeholder),
    }),
  );
  // Ids are used unchanged here and in the questions, so the two records can be matched.
  // `JSON.stringify` leaves out undefined values, so a question without an answer has no key in
  // the output.
  const answers = Object.fromEntries(
    asked.map(({ questionId, answerText }) => [questionId, optionalText(answerText)]),
  );
  return { input: JSON.stringify({ questions }), output: JSON.stringify({ answers }) };
}
