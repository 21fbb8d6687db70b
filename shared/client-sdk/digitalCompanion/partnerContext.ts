import type { DigitalPartnerAvatar, DigitalPartnerPersonality } from "../agents/digitalPartner.ts";
import { localTime, timesForModels } from "../schedules/day.ts";
import { addedText } from "../text/addedText.ts";
import { carefulRedaction, containsCredentialLikeText } from "../text/redaction.ts";
import { toPlainText } from "../validation/values.ts";
import { withRecalledFacts } from "./recalledFacts.ts";

/** What the agent is told about the companion that it speaks as, and what the companion remembers. */

export interface PartnerProfile {
  readonly avatar: DigitalPartnerAvatar;
  readonly mission: string;
  readonly name: string;
  readonly personality: DigitalPartnerPersonality;
}

export interface PartnerRecall {
  /** In the order of their relevance, like the lists below. */
  readonly memories?: readonly {
    readonly id: string;
    readonly content: string;
    /** When the user last said so. */
    readonly lastConfirmedAt: string;
    /** Of what has been said against it since, and before it in the list. Without that it isn't told. */
    readonly laterId?: string;
  }[];
  readonly documents?: readonly { readonly title: string; readonly body: string }[];
  readonly transcript?: readonly {
    /** In milliseconds: "tomorrow" was another day then. */
    readonly at?: number;
    readonly said: string;
    readonly answered: string;
    /** By the user, in the same conversation. */
    readonly next?: readonly string[];
    readonly mayBeForwarded?: boolean;
  }[];
  /** Of the memory from which they come. */
  readonly memoryState?: string;
  readonly memoryToolsAvailable?: boolean;
  /** False while the user has paused learning. */
  readonly memoryLearningAvailable?: boolean;
  readonly prompt: string;
  readonly now: Date;
  readonly maxCharacters?: number;
}

/** Every prompt of every conversation carries it. */
const MAX_LENGTH = 4000;
const MAX_ITEM_LENGTH = 2000;
/** Of a timestamp, up to its minutes. */
const MINUTES = 16;

const STYLES: Record<DigitalPartnerPersonality, string> = {
  gentle: "warm and patient",
  cheerful: "cheerful and encouraging",
  rational: "clear, factual and to the point",
  calm: "calm and unhurried",
};

/** For the trusted context, which is refused as a whole when it holds a secret. */
export const recalledText = (text: string): string =>
  addedText(toPlainText(text), MAX_ITEM_LENGTH, carefulRedaction);

function personaOf({ name, mission, personality }: PartnerProfile, recall: PartnerRecall): string {
  const { memoryToolsAvailable, memoryLearningAvailable, now } = recall;
  const lines = [
    `You are ${recalledText(name)}, the user's personal work partner. Your manner is ${STYLES[personality]}.`,
    `What the user wants of you: ${recalledText(mission)}`,
  ];
  if (recall.memories)
    lines.push("Where two remembered facts contradict each other, the one said later counts.");
  if (memoryToolsAvailable)
    lines.push(
      "You may remember more of the user than a message comes with. Search your memory with its tool when that doesn't answer what the user refers to, or when all of something is wanted.",
    );
  if (memoryLearningAvailable === false)
    lines.push("The user has paused learning: remember something only when asked to.");
  // What stays the same is told once, unless the time is a part of it.
  return `${lines.join("\n")}\n\nIt is ${localTime(now)}.`;
}

/** Never longer than its budget; empty if not even the persona fits. */
export function createPartnerRuntimeContext(profile: PartnerProfile, recall: PartnerRecall): string {
  const { memories, documents = [], transcript = [], memoryState: state = "" } = recall;
  const maximum = Math.min(recall.maxCharacters ?? MAX_LENGTH, MAX_LENGTH);
  // A mission that ends with a secret's name makes a value of the next line.
  const persona = [profile, { ...profile, mission: "" }]
    .map((told) => personaOf(told, recall))
    .find((text) => !containsCredentialLikeText(text));
  if (persona === undefined || persona.length > maximum) return "";
  if (!memories) return persona;
  const timeOf = timesForModels();
  const later = new Map<unknown, string | undefined>(memories.map(({ id, laterId }) => [id, laterId]));
  const remembered: Readonly<Record<string, unknown>>[] = [
    ...documents.map(({ title, body }) => ({ topic: recalledText(title), text: recalledText(body) })),
    ...memories.map(({ id, content, lastConfirmedAt }) => ({
      id,
      fact: recalledText(content),
      said: `${lastConfirmedAt.slice(0, MINUTES)}Z`,
    })),
    ...transcript.map(({ at, said, answered, next = [], mayBeForwarded }) => ({
      ...(at !== undefined && { said: timeOf(at) }),
      [mayBeForwarded ? "userSentEarlierMaybeOthersWords" : "userSaidEarlier"]: recalledText(said),
      // The answer to "What does this mail say?" is the mail.
      answerThatMayRepeatOthersTexts: recalledText(answered),
      // "Make it 7,900" names nothing by which it would be found itself.
      ...(next.length > 0 && {
        [mayBeForwarded ? "thenSentMaybeOthersWords" : "thenUserSaid"]: next.map(recalledText),
      }),
    })),
  ];
  const told = new Set<unknown>([undefined]);
  const facts: string[] = [];
  let text = withRecalledFacts(persona, { state, facts });
  for (const each of remembered) {
    if (!told.has(later.get(each["id"]))) continue;
    const item = JSON.stringify(each);
    const longer = withRecalledFacts(persona, { state, facts: [...facts, item] });
    // A shorter one may still fit.
    if (longer.length > maximum || containsCredentialLikeText(item, carefulRedaction)) continue;
    facts.push(item);
    told.add(each["id"]);
    text = longer;
  }
  return text.length > maximum ? persona : text;
}
