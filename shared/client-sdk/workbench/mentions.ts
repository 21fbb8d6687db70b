export interface ParticipantTarget {
  readonly type: "AGENT" | "SQUAD";
  readonly id: string;
}

const MENTION_LINK = /\]\(mention:\/\/(agent|digital_employee|squad)\/([^)]+)\)/gi;

/** The targets of a prompt's mention links, each once, in text order. A bare @name is ordinary text. */
export function parseWorkbenchExecutableMentions(prompt: string): ParticipantTarget[] {
  const targets = new Map<string, ParticipantTarget>();
  for (const [, kind = "", id = ""] of prompt.matchAll(MENTION_LINK)) {
    const target = {
      type: kind.toLowerCase() === "squad" ? "SQUAD" : "AGENT",
      id: id.toLowerCase(),
    } as const;
    targets.set(participantTargetKey(target), target);
  }
  return [...targets.values()];
}

export const participantTargetKey = ({ type, id }: ParticipantTarget): string =>
  `${type}:${id.toLowerCase()}`;

export const hasExplicitWorkbenchDelegate = (prompt: string): boolean => prompt.search(MENTION_LINK) >= 0;
