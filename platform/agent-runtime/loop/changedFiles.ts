import { stat } from "node:fs/promises";
import { setTimeout as delay } from "node:timers/promises";
import type { Turn } from "../sessions/turn.ts";
import { isDocument } from "../tools/documents/documentJobs.ts";
import { versionOf } from "../tools/files/replaceFile.ts";
import { visibleName } from "../tools/files/visibleName.ts";

/** A drive on the company's network takes far longer to say that it can't be reached. */
const MAX_WAIT_MS = 1_000;

/** People correct a file between two questions. What was in it before would pass for what it says now. */
export async function tellChangedFiles({ session }: Turn): Promise<void> {
  const { conversation, knownFiles, settings } = session;
  const { documents } = conversation;
  // Names in the cloud are none here.
  const known = new Set([...documents.keys(), ...(settings.cloud ? [] : knownFiles.keys())]);
  const found: string[] = [];
  const look = async () => {
    // One at a time, so that such a drive doesn't hold up all other work with files.
    for (const file of known) {
      const now = await stat(file).catch(() => undefined);
      const isKnown = !now || [documents.get(file), knownFiles.get(file)].includes(versionOf(now));
      if (!isKnown) found.push(file);
    }
  };
  await Promise.race([look(), delay(MAX_WAIT_MS, undefined, { ref: false })]);
  const files = [...found];
  if (files.length === 0) return;
  for (const file of files) knownFiles.delete(file);
  const names = files.map(visibleName).join("\n");
  const text = `These files have changed since you last read or wrote them. Read them again before you rely on what was in them:\n${names}`;
  session.record("files.changed", { files, text });
}

/** People also correct files after the application has ended. Documents are remembered where they are read and written. */
export function rememberKnownFiles({ session }: Turn): void {
  const { conversation, knownFiles, settings } = session;
  if (settings.cloud) return;
  const news = Array.from(knownFiles).filter(
    ([file, version]) => !isDocument(file) && conversation.documents.get(file) !== version,
  );
  if (news.length > 0) session.record("documents.known", { documents: Object.fromEntries(news) });
}
