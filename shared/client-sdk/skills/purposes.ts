import { previewText } from "../text/shorten.ts";
import { isSameId } from "../validation/values.ts";

/** How agents are told which skills there are, wherever they work: they choose them by these texts. */

/** For all together, as they stand in every request to a model. */
const MAX_LIST_LENGTH = 12_000;
const MIN_PURPOSE_LENGTH = 30;

export interface PurposefulSkill {
  /** As the agent has to call it. */
  readonly name: string;
  readonly description: string;
}

export const singleLine = (text: string): string => text.replace(/\s+/g, " ").trim();

const lengthOf = (texts: readonly string[]) => texts.reduce((sum, { length }) => sum + length, 0);

/** Up to which length a purpose stays whole, so that all have room. */
function longestOf(skills: readonly PurposefulSkill[]): number {
  const purposes = skills.map(({ description }) => description).toSorted((a, b) => a.length - b.length);
  let room = MAX_LIST_LENGTH - lengthOf(skills.map(({ name }) => name));
  for (const [index, { length }] of purposes.entries()) {
    const share = Math.floor(room / (purposes.length - index));
    if (length > share) return Math.max(share, MIN_PURPOSE_LENGTH);
    room -= length;
  }
  return Infinity;
}

/** One line for each, such as "personal:francs: Converts amounts". Only the longest purposes are cut. */
export function skillPurposes(skills: readonly PurposefulSkill[]): string[] {
  const lines = skills.map((skill) => ({
    ...skill,
    description: singleLine(skill.description),
  }));
  const longest = longestOf(lines);
  return lines.map(({ name, description }) => `${name}: ${previewText(description, longest)}`);
}

interface LibrarySkill {
  readonly id: string;
  readonly layer: string;
  readonly name: string;
  /** The workspace's skill that this one was copied from. */
  readonly sourceMarketSkillId?: string | undefined;
}

/** What somebody has published, or has from the SkillHub, is in both libraries: their own one counts. */
export function withoutCopies<Skill extends LibrarySkill>(skills: readonly Skill[]): Skill[] {
  const own = skills.filter(({ layer }) => layer === "personal");
  const names = new Set(own.map(({ name }) => name.toLowerCase()));
  const isCopied = ({ id, layer, name }: Skill) =>
    layer === "workspace" &&
    (names.has(name.toLowerCase()) ||
      own.some(({ sourceMarketSkillId: source }) => source !== undefined && isSameId(source, id)));
  return skills.filter((skill) => !isCopied(skill));
}
