import { stat } from "node:fs/promises";
import type { Turn } from "../sessions/turn.ts";
import { versionOf } from "../tools/files/replaceFile.ts";
import { visibleName } from "../tools/files/visibleName.ts";

/** People correct a file between two questions. What was in it before would pass for what it says now. */
export async function tellChangedFiles({ session }: Turn): Promise<void> {
  const { conversation, knownFiles, settings } = session;
  const { documents } = conversation;
  // Names in the cloud are none here.
  const known = new Set([...documents.keys(), ...(settings.cloud ? [] : knownFiles.keys())]);
  const found = await Promise.all(
    Array.from(known, async (file) => {
      const now = await stat(file).catch(() => undefined);
      const isKnown = !now || [documents.get(file), knownFiles.get(file)].includes(versionOf(now));
      return isKnown ? [] : [file];
    }),
  );
  const files = found.flat();
  if (files.length === 0) return;
  for (const file of files) knownFiles.delete(file);
  const names = files.map(visibleName).join("\n");
  const text = `These files have changed since you last read or wrote them. Read them again before you rely on what was in them:\n${names}`;
  session.record("files.changed", { files, text });
}
