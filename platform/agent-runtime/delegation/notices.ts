import { randomUUID } from "node:crypto";
import { readdir } from "node:fs/promises";
import { delegateActor, type AcpAgentDelegate } from "@corvane/client-sdk/workbench/delegates.ts";
import { agentText, withActor } from "../protocol/updates.ts";
import type { Session } from "../sessions/session.ts";
import type { Turn } from "../sessions/turn.ts";
import type { Translate, WordKey } from "../texts/messages.ts";

const given = new WeakMap<Session, Set<string>>();

/** Tells the user under the delegate's name what they would not expect of its work, once while the session is open. It is no answer. */
export function giveNotice(
  turn: Turn,
  delegate: AcpAgentDelegate,
  key: WordKey,
  translate: Translate,
  names: Readonly<Record<string, string>> = {},
): void {
  const text = translate(key, names);
  const notice = `${delegate.id} ${text}`;
  const earlier = given.get(turn.session);
  if (earlier?.has(notice)) return;
  given.set(turn.session, new Set(earlier).add(notice));
  turn.update(withActor(agentText(randomUUID(), text, "commentary"), delegateActor(delegate)));
}

/** Whether the conversation's folder holds anything that a formal run would miss. */
export async function hasFiles({ cwd, settings }: Session): Promise<boolean> {
  if (settings.cloud) return true;
  const names = await readdir(cwd).catch(() => []);
  return names.some((name) => !name.startsWith("."));
}
