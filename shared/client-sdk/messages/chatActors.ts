/**
 * Collects the names and avatars that chat messages carry about their actors, and uses them to
 * fill in actors known less well. chatActorCandidates gathers them in message order, duplicates
 * included; enrichActor picks the best one for an actor, and pendingMentionedActors looks up those
 * whose answer is still awaited. The order matters, since the earlier of two equal candidates wins
 * in both lookups.
 */
export interface ActorCandidate {
  readonly id: string;
  readonly type: string;
  readonly label: string;
  readonly avatarUrl?: string;
}

type OptionalText = string | null | undefined;

export interface ChatRoomMessage {
  readonly id: string;
  readonly mentions?: readonly {
    readonly id: string;
    readonly type: string;
    readonly name?: OptionalText;
    readonly avatarObjectId?: OptionalText;
  }[];
  readonly senderType?: OptionalText;
  readonly senderId?: OptionalText;
  readonly senderName?: OptionalText;
  readonly senderAvatarType?: OptionalText;
  readonly senderAvatarObjectId?: OptionalText;
  readonly replyTo?: OptionalText | { readonly id: string };
  readonly progress?: { readonly state: string } | null;
}

const EMPLOYEE = "DIGITAL_EMPLOYEE";

/**
 * Mentions count as soon as they have a name, while senders also need an avatar that resolves. The
 * sender's type is taken from senderAvatarType here, not from senderType.
 */
export function chatActorCandidates(
  messages: readonly ChatRoomMessage[],
  resolveAvatar: (objectId: string) => string | undefined,
): ActorCandidate[] {
  const avatarOf = (objectId: OptionalText) => (objectId ? resolveAvatar(objectId) : undefined);
  return messages.flatMap(
    ({ mentions = [], senderId, senderName, senderAvatarType: senderType, senderAvatarObjectId }) => {
      const candidates = mentions.flatMap(({ id, type, name, avatarObjectId }): ActorCandidate[] => {
        const avatarUrl = avatarOf(avatarObjectId);
        return name ? [{ id, type, label: name, ...(avatarUrl && { avatarUrl }) }] : [];
      });
      if ((senderType !== "AGENT" && senderType !== EMPLOYEE) || !senderId || !senderName) return candidates;
      const avatarUrl = avatarOf(senderAvatarObjectId);
      return avatarUrl
        ? [...candidates, { id: senderId, type: senderType, label: senderName, avatarUrl }]
        : candidates;
    },
  );
}

interface ChatActor {
  readonly id: string;
  readonly type: string;
  readonly name: string;
  readonly category?: string;
  readonly avatarUrl?: string;
}

export function enrichActor<Actor extends ChatActor>(
  candidates: readonly ActorCandidate[],
  actor: Actor,
): Actor & ChatActor {
  const category = actor.category ?? actor.type;
  // Being a digital employee outweighs having an avatar: an employee without one scores 2, an
  // agent with one scores 1. The actor then keeps its own avatar, if it has any, and the agent's
  // isn't used.
  const rank = ({ type, avatarUrl }: ActorCandidate) => (type === EMPLOYEE ? 2 : 0) + (avatarUrl ? 1 : 0);
  const [best] = candidates
    .filter(
      ({ id, type }) => id === actor.id && (type === category || (type === EMPLOYEE && category === "AGENT")),
    )
    .toSorted((one, other) => rank(other) - rank(one));
  if (!best) return actor;
  return {
    ...actor,
    name: best.label || actor.name,
    ...(best.type === EMPLOYEE && { category: EMPLOYEE }),
    ...(best.avatarUrl && { avatarUrl: best.avatarUrl }),
  };
}

/** The mentioned workers that have not answered a message in progress yet. */
export function pendingMentionedActors(
  message: ChatRoomMessage,
  laterMessages: readonly ChatRoomMessage[],
  candidates: readonly ActorCandidate[],
): ActorCandidate[] {
  const answers = laterMessages.filter(({ senderType }) => senderType === "AGENT");
  // One agent's reply to this message empties the whole list, even if several were mentioned. The
  // optional access is needed because typeof null is "object" too.
  const isAnswered = answers.some(
    ({ replyTo }) => (typeof replyTo === "object" ? replyTo?.id : replyTo) === message.id,
  );
  if (message.progress?.state !== "STREAMING" || isAnswered) return [];
  // A mentioned worker also drops out once it has sent any later message as an agent, whether or
  // not that is a reply. Unlike in enrichActor, the candidate's type must match exactly, and a
  // mention without a candidate is left out.
  return (message.mentions ?? [])
    .filter(
      ({ id, type }) =>
        ["AGENT", EMPLOYEE, "SQUAD", "ORCHESTRATION"].includes(type) &&
        !answers.some(({ senderId }) => senderId === id),
    )
    .flatMap(
      ({ id, type }) => candidates.find((candidate) => candidate.id === id && candidate.type === type) ?? [],
    );
}
