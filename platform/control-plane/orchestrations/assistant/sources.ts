/*
 * Turns uploaded files into stored plain text that the assistant can read later, and forgets them
 * after a week. New files are decoded, measured, extracted and shortened one after the other,
 * while files that were stored before are passed on by id once their owner is checked. Only the
 * text is kept, not the uploaded bytes.
 */
import { shortenText } from "@corvane/client-sdk/text/shorten.ts";
import type { OrchestrationSource } from "@corvane/client-sdk/orchestrations/assistant/build.ts";
import { ORCHESTRATION_SOURCE_MAX_BYTES } from "@corvane/client-sdk/orchestrations/assistant/build.ts";
import { extractDocument } from "../../documents/text/extraction.ts";
import { ApiError, type ControlPlane, type WorkspaceCaller } from "../../module.ts";
import { fragment } from "../../storage/fragments.ts";
import { field } from "../../storage/records.ts";
import { sourceTable } from "./store.ts";

/** Of one file. More wouldn't fit beside the components and the graph. */
const MAX_TEXT_LENGTH = 60_000;
/**
 * Seven days, 604,800,000 milliseconds.
 */
const RETENTION_MS = 7 * 24 * 60 * 60_000;

/** Keeps the texts of files that weren't uploaded before. Returns all ids, in their order. */
export async function storeSources(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  sources: readonly OrchestrationSource[],
): Promise<{ readonly id: string; readonly name: string }[]> {
  const stored: { readonly id: string; readonly name: string }[] = [];
  for (const source of sources) {
    if ("id" in source) {
      // A source of another member gets the same code that sourceTable uses for a missing one, so
      // the answer doesn't reveal that the id exists.
      if (sourceTable.get(plane, caller, source.id).actorId !== caller.actorId)
        throw new ApiError(404, "ORCHESTRATION_SOURCE_NOT_FOUND");
      stored.push({ id: source.id, name: source.name });
      continue;
    }
    const { name, mediaType, content } = source;
    const bytes = Buffer.from(content, "base64");
    // The limit holds for the decoded bytes; the base64 text is about a third longer.
    if (bytes.length > ORCHESTRATION_SOURCE_MAX_BYTES)
      throw new ApiError(413, "ORCHESTRATION_SOURCE_TOO_LARGE");
    const result = await extractDocument({ content: bytes, mediaType }, caller.signal);
    // One unreadable file fails the whole call, and its name goes along so that the user can tell
    // which one it was.
    if ("failure" in result) throw new ApiError(422, "ORCHESTRATION_SOURCE_UNREADABLE", { name });
    const text = shortenText(result.text.trim(), MAX_TEXT_LENGTH, { locale: "en-US", place: name });
    const { id } = sourceTable.create(plane, caller, "OrchestrationSourceAdded", {
      actorId: caller.actorId,
      name,
      text,
    });
    stored.push({ id, name });
  }
  return stored;
}

export const textsOfSources = (plane: ControlPlane, caller: WorkspaceCaller, ids: readonly string[]) =>
  ids.flatMap((id) => {
    // Ids whose text has expired are skipped, so the result can be shorter than the list of ids.
    const source = sourceTable.find(plane, caller, id);
    return source ? [{ name: source.name, text: source.text }] : [];
  });

export function deleteOldSources(plane: ControlPlane, caller: WorkspaceCaller): void {
  // ISO strings in UTC sort as their times do, so the filter can compare them as text.
  const oldest = new Date(plane.now() - RETENTION_MS).toISOString();
  const filter = fragment`${field("createdAt")} < ${oldest}`;
  // Removes at most 100 a call; what remains waits for the next one.
  for (const { id } of sourceTable.list(plane, caller, { filter }, 100))
    sourceTable.remove(plane, caller, { id, tag: null, eventType: "OrchestrationSourceExpired" });
}
