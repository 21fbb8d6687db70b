import { present } from "@corvane/client-sdk/validation/values.ts";
import type { WorkbenchEngine } from "../engine/state.ts";
import { isInCloud } from "../run/cloud.ts";
import { readHistoryPage } from "./history.ts";

/** When an id of version 7 was made, in milliseconds since the epoch. */
const madeAt = (id: string) => Number.parseInt(id.replaceAll("-", "").slice(0, 12), 16);

/** A quit may have come before this client's copy gave way to the one of another client, which lacks the message. */
async function findHolder(engine: WorkbenchEngine, sessionId: string): Promise<void> {
  if (engine.active.has(sessionId)) return;
  const record = await engine.records.read(sessionId).catch(() => undefined);
  if (record && isInCloud(record) && !record.remoteRecord)
    await engine.sessions.verifySessionOwnership?.(record, { reserve: false }).catch(() => undefined);
}

async function holds(engine: WorkbenchEngine, sessionId: string, clientMessageId: string): Promise<boolean> {
  // A page that was loaded again may ask while its message is being stored.
  await engine.opening.get(sessionId)?.done;
  await findHolder(engine, sessionId);
  const head = await engine.records.loadSummary(sessionId);
  const since = madeAt(clientMessageId);
  if (!head || engine.records.isDeleted(sessionId) || head.updatedAt < since) return false;
  if (head.queuedMessages?.some(({ id }) => id === clientMessageId)) return true;
  for (let beforeSequence: number | undefined; ;) {
    const page = await readHistoryPage(engine, sessionId, present({ beforeSequence }));
    const { entries, hasMoreBefore, oldestSequence } = page;
    if (entries.some((entry) => entry.kind === "user-message" && entry.clientMessageId === clientMessageId))
      return true;
    if (!hasMoreBefore || !entries[0] || entries[0].at < since) return false;
    beforeSequence = oldestSequence;
  }
}

/** Which of a page's messages are stored in these conversations. One that began another has given it its id. */
export async function receivedMessages(
  engine: WorkbenchEngine,
  sessionIds: readonly string[],
  clientMessageIds: readonly string[],
): Promise<readonly string[]> {
  const received: string[] = [];
  for (const id of clientMessageIds) {
    const places = [id, ...sessionIds];
    for (const place of places) {
      if (!(await holds(engine, place, id))) continue;
      received.push(id);
      break;
    }
  }
  return received;
}
