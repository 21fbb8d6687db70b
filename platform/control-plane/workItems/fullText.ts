import { partNote } from "@corvane/client-sdk/text/shorten.ts";
import { MAX_WORK_DESCRIPTION } from "@corvane/client-sdk/workItems/vocabulary.ts";
import { storeText } from "../files/fileStore.ts";
import type { ControlPlane } from "../module.ts";
import { WORK_ITEM_FILE_OWNER } from "./fileOwners.ts";
import type { WorkItem } from "./services.ts";

/** As models read it: of the whole, which is in a file, they would take the beginning for all. */
export function toldDescription({ description, fullText }: WorkItem, hasFile = true): string {
  if (!fullText) return description;
  const { length } = description;
  const place = hasFile ? fullText.fileName : undefined;
  const note = partNote(length, length + fullText.missing, "characters", { locale: "en-US", place });
  return `${description}\n\n(${note})`;
}

/** Of what people are asked, a page shows no more. The whole text comes as a file, which the item names. */
export function withFullText(plane: ControlPlane, item: WorkItem): WorkItem {
  const { description, humanDecision, askedActorIds } = item;
  if (!askedActorIds) return item;
  const shown = description.slice(0, MAX_WORK_DESCRIPTION).toWellFormed();
  if (shown.length === description.length) return item;
  const { id, fileName, length } = storeText(
    plane,
    { ...item, actorId: item.createdBy },
    { type: WORK_ITEM_FILE_OWNER, id: item.id },
    { fileName: `${item.identifier}.md`, mediaType: "text/markdown", text: description },
  );
  return {
    ...item,
    description: shown,
    humanDecision: humanDecision && { ...humanDecision, prompt: shown },
    fullText: { id, fileName, length, missing: description.length - shown.length },
  };
}
