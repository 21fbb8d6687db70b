import { typedText, type StructuredHistoryEntry, type UserMessageEntry } from "../../workbench/history.ts";

/** One answered turn of an earlier conversation, as recall searches it. */
export interface CompanionTranscriptRow {
  readonly sessionId: string;
  /** Of the turn's first message. */
  readonly sequence: number;
  /** When it was sent. */
  readonly at: number;
  /** What the member typed, a line break, and what was answered. */
  readonly body: string;
  readonly saidLength: number;
  /** What they typed next there, which may change what they had asked for; "…" for what is left out. */
  readonly next: readonly string[];
  /** It came from a phone, which doesn't tell what is forwarded. */
  readonly mayBeForwarded: boolean;
  /** Changes with the conversation. */
  readonly version: string;
}

type AnsweredTurn = Omit<CompanionTranscriptRow, "next">;

/** Of a changed price or date, a few words tell. */
const MAX_NEXT = 5;
const MAX_NEXT_LENGTH = 200;

function nextOf(turns: readonly AnsweredTurn[], at: number): string[] {
  const isForwarded = turns[at]?.mayBeForwarded;
  const said = turns
    .slice(at + 1, at + 2 + MAX_NEXT)
    .map(({ body, saidLength, mayBeForwarded }) =>
      saidLength > MAX_NEXT_LENGTH || (mayBeForwarded && !isForwarded) ? "…" : body.slice(0, saidLength),
    );
  return said.length > MAX_NEXT ? [...said.slice(0, MAX_NEXT), "…"] : said;
}

interface OpenTurn {
  readonly sequence: number;
  readonly at: number;
  readonly said: string[];
  readonly answers: string[];
  isExcluded: boolean;
  mayBeForwarded: boolean;
}

/** Messengers give their messages ids, as automations do; a page's message has one only beside a running turn. */
export const isFromElsewhere = ({ messageId = "workbench:" }: UserMessageEntry): boolean =>
  !messageId.startsWith("workbench:");

/** The answered turns of a conversation, without those that hold an excluded message. */
export function companionTranscriptRows(
  sessionId: string,
  entries: readonly StructuredHistoryEntry[],
  excluded: ReadonlySet<number>,
  version: string,
): CompanionTranscriptRow[] {
  const turns: AnsweredTurn[] = [];
  let turn: OpenTurn | undefined;
  const close = () => {
    if (turn && !turn.isExcluded && turn.answers.length > 0) {
      const { sequence, at, mayBeForwarded } = turn;
      const said = turn.said.join("\n");
      const body = [said, ...turn.answers].join("\n");
      turns.push({
        sessionId,
        sequence,
        at,
        body,
        saidLength: said.length,
        mayBeForwarded,
        version,
      });
    }
    turn = undefined;
  };
  for (const entry of entries) {
    if (entry.kind === "user-message") {
      if (!turn || turn.answers.length > 0) {
        close();
        const { sequence, at } = entry;
        turn = { sequence, at, said: [], answers: [], isExcluded: false, mayBeForwarded: false };
      }
      turn.said.push(typedText(entry));
      turn.isExcluded ||= excluded.has(entry.sequence);
      turn.mayBeForwarded ||= isFromElsewhere(entry);
    } else if (entry.kind === "agent-message") {
      if ((entry.messagePhase ?? "final_answer") === "final_answer") turn?.answers.push(entry.text);
    } else if (entry.kind === "user-stopped" || entry.kind === "error") close();
  }
  close();
  return turns.map((each, at) => ({ ...each, next: nextOf(turns, at) }));
}
