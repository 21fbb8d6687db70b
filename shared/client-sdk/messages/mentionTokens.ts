import { trimText } from "../text/trimText.ts";
import { calledName, UNCALLING } from "../text/wordEdges.ts";

export const MENTION_TYPES = ["AGENT", "SQUAD", "ORCHESTRATION", "MEMBER"] as const;
export type MentionType = (typeof MENTION_TYPES)[number];

export interface WorkbenchMentionCandidate {
  readonly id: string;
  readonly name: string;
  readonly type: MentionType;
  readonly category?: "DIGITAL_EMPLOYEE";
  readonly avatarUrl?: string;
  readonly roleTitle?: string;
  readonly onlineState?: string;
}

export interface WorkbenchMentionGroup {
  readonly label: string;
  readonly type: MentionType;
  readonly category?: "DIGITAL_EMPLOYEE";
  readonly values: readonly WorkbenchMentionCandidate[];
}

export type MentionCategory = MentionType | "DIGITAL_EMPLOYEE";
type MentionTarget = Pick<WorkbenchMentionCandidate, "id" | "name" | "type">;

/** Captures the name, the type and the id. Without limits, a flood of beginnings would hold up every reader. */
export const MENTION_TOKEN = /\[@([^\]\r\n]{0,300})\]\(mention:\/\/([a-z_]{1,40})\/([^)\s]{1,300})\)/gi;

type NameMention = (name: string, type: string, id: string, offset: number) => string;

/**
 * What a message says without the mentions that only address it. A table that is pasted below them keeps its first
 * cell, also if that is empty.
 */
export const withoutMentionTokens = (text: string, nameOf: NameMention = () => ""): string =>
  trimText(
    text.replace(MENTION_TOKEN, (_token, name: string, type: string, id: string, offset: number) =>
      nameOf(name, type, id, offset),
    ),
  ).replace(/^ (?=\S)/, "");

/** For an orchestration, which is only to know whom the message is about. */
export const withoutAddressees = (text: string): string =>
  withoutMentionTokens(text, (name, type) => (type.toUpperCase() === "MEMBER" ? `@${name}` : ""));

export const isMentionType = (type: unknown): type is MentionType =>
  MENTION_TYPES.some((known) => known === type);

export const mentionCategory = ({
  category,
  type,
}: Omit<WorkbenchMentionGroup, "label" | "values">): MentionCategory => category ?? type;

/** A "]" in a name could close the link and point it at somebody else. */
const safeMentionName = (name: string) => name.replace(/[\]\r\n]/g, " ").trim();

export const mentionToken = ({ id, name, type }: MentionTarget): string =>
  `[@${safeMentionName(name)}](mention://${type.toLowerCase()}/${id})`;

export interface MentionMatch {
  readonly start: number;
  readonly length: number;
  readonly mention: WorkbenchMentionCandidate;
}

/** The mentions of a text. One that the roster knows takes its name from there, whatever the token claims. */
export function findMentionTokens(
  text: string,
  groups: readonly WorkbenchMentionGroup[] = [],
): MentionMatch[] {
  return Array.from(text.matchAll(MENTION_TOKEN)).flatMap((match) => {
    const [token, name = "", kind = "", id = ""] = match;
    const isEmployee = kind.toLowerCase() === "digital_employee";
    const type = isEmployee ? "AGENT" : kind.toUpperCase();
    if (!isMentionType(type)) return [];
    const known = groups
      .flatMap(({ values }) => values)
      .find((each) => each.type === type && each.id.toLowerCase() === id.toLowerCase());
    const mention = known ?? { id, name, type, ...(isEmployee && { category: "DIGITAL_EMPLOYEE" as const }) };
    return [{ start: match.index, length: token.length, mention }];
  });
}

/** Turns each plain "@name" into its token. */
export const upgradeName = (text: string, mention: MentionTarget, { ignoresCase = false } = {}): string =>
  // Tokens, code and addresses are matched too, and kept, so that a name inside one is left alone.
  text.replace(
    new RegExp(
      `${MENTION_TOKEN.source}|${UNCALLING}|${calledName(safeMentionName(mention.name))}`,
      ignoresCase ? "giu" : "gu",
    ),
    (match) => (match.startsWith("@") ? mentionToken(mention) : match),
  );

/** The same for everybody of the roster. Addresses such as joe@Acme stay as they are. */
export function upgradePlainMentions(text: string, groups: readonly WorkbenchMentionGroup[]): string {
  return groups
    .flatMap(({ values }) => values)
    .map((mention) => ({ mention, name: safeMentionName(mention.name) }))
    .filter(({ name }) => name !== "" && text.includes(`@${name}`))
    .toSorted((one, other) => other.name.length - one.name.length)
    .reduce((upgraded, { mention }) => upgradeName(upgraded, mention), text);
}
