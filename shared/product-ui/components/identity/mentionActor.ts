/**
 * Completes mentions with what the roster knows about the same actor. Agent ids match in any case,
 * other ids only exactly. A matching entry's fields override the mention's, except that the id
 * stays as it was written and a blank name doesn't replace the typed one. Without a match the
 * mention comes back unchanged, and with several the digital employee wins, otherwise the first.
 */
export interface MentionActor {
  readonly type: string;
  readonly id: string;
  readonly name: string;
  readonly category?: string | undefined;
  readonly avatarUrl?: string | undefined;
}

export interface MentionActorGroup {
  readonly type?: string | undefined;
  readonly category?: string | undefined;
  readonly values: readonly MentionActor[];
}

function isSameActor(entry: MentionActor, { type, id }: MentionActor): boolean {
  if (entry.type !== type) return false;
  return type === "AGENT" ? entry.id.toLowerCase() === id.toLowerCase() : entry.id === id;
}

/** Completes a mention from the roster. An agent that is also a digital employee is shown as the latter. */
export function resolveMentionActor<Mention extends MentionActor>(
  groups: readonly MentionActorGroup[],
  mention: Mention,
): Mention & MentionActor {
  const matches = groups.flatMap((group) =>
    group.values
      .filter((entry) => isSameActor(entry, mention))
      .map((entry) => ({
        ...mention,
        ...entry,
        id: mention.id,
        category: entry.category ?? group.category ?? group.type ?? entry.type,
        name: entry.name.trim() === "" ? mention.name : entry.name,
      })),
  );
  return matches.find(({ category }) => category === "DIGITAL_EMPLOYEE") ?? matches[0] ?? mention;
}
