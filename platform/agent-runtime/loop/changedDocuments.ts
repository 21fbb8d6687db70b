import { stat } from "node:fs/promises";
import type { Turn } from "../sessions/turn.ts";
import { versionOf } from "../tools/files/replaceFile.ts";
import { visibleName } from "../tools/files/visibleName.ts";

/** People correct a document between two questions. What was read of it before would pass for what it says now. */
export async function tellChangedDocuments({ session }: Turn): Promise<void> {
  const found = await Promise.all(
    Array.from(session.conversation.documents, async ([file, version]) => {
      const now = await stat(file).catch(() => undefined);
      return now && versionOf(now) !== version ? [file] : [];
    }),
  );
  const files = found.flat();
  if (files.length === 0) return;
  const names = files.map(visibleName).join("\n");
  const text = `These files have changed since you last read or wrote them. Read them again before you rely on what was in them:\n${names}`;
  session.record("documents.changed", { files, text });
}
