import { setTimeout as delay } from "node:timers/promises";
import { singleLine, skillPurposes, withoutCopies } from "@corvane/client-sdk/skills/purposes.ts";
import type { Turn } from "../../sessions/turn.ts";
import { automaticSkills } from "./builtinSkills.ts";
import { assignedSkills, librariesOf, listLibrary, qualifiedName } from "./hostSkills.ts";

/** No message waits longer for the list: what was known before counts then, and the next one has the new list. */
const MAX_WAIT_MS = 300;
const MAX_LIST_MS = 20_000;

/** Asks which skills there are, while other things are made ready for the first request. */
export async function learnSkills({ session, signal }: Turn): Promise<void> {
  if (session.role) return;
  // Beside the work, so it counts neither as its time nor as an answer to one of its tools.
  const request = session.request.bind(session);
  const limited = AbortSignal.any([signal, AbortSignal.timeout(MAX_LIST_MS)]);
  const lists = librariesOf(session).map(async (library) => {
    const context = { turn: { request }, signal: limited };
    const skills = await listLibrary(context, library, true).catch(() => undefined);
    if (skills) session.skills.set(library.layer, skills);
  });
  await Promise.race([Promise.all(lists), delay(MAX_WAIT_MS, undefined, { ref: false })]);
}

const TOPIC = "skill ";
const CUT = "…";

/** A new skill leaves the others less room. What the agent knows of them needn't be told again for that. */
const isStillTrue = (told: string, whole: string): boolean =>
  told === whole || (told.endsWith(CUT) && whole.startsWith(told.slice(0, -CUT.length)));

/** What each skill is for, as a topic of its own, so that a new one is told alone. */
export function skillTopics({ session, locale }: Turn): Readonly<Record<string, string>> {
  const known = session.conversation.instructions?.topics ?? {};
  const libraries = librariesOf(session);
  const hosted =
    assignedSkills(session) ??
    withoutCopies(libraries.flatMap(({ layer }) => session.skills.get(layer) ?? []));
  const skills = [
    ...hosted
      .filter(({ enabled }) => enabled !== false)
      .map((skill) => ({ name: qualifiedName(skill), description: skill.description })),
    ...automaticSkills(session.settings).map((skill) => ({
      name: skill.name,
      description: skill.describe(locale),
    })),
  ];
  const purposes = skillPurposes(skills);
  const topics = skills.map(({ name, description }, index) => {
    const topic = TOPIC + name;
    const told = known[topic];
    const whole = `Skill ${name}: ${singleLine(description)}`;
    return [topic, told && isStillTrue(told, whole) ? told : `Skill ${purposes[index]}`];
  });
  const unlisted = session.role ? [] : libraries.filter(({ layer }) => !session.skills.has(layer));
  const earlier = Object.entries(known).filter(([topic]) =>
    unlisted.some(({ layer }) => topic.startsWith(`${TOPIC}${layer}:`)),
  );
  return Object.fromEntries([...topics, ...earlier]);
}
