import { toEnteredText } from "@corvane/client-sdk/valueFlows/jsonRecord.ts";
import * as z from "zod/mini";
import { useDraft, writeDraft } from "../data/drafts.ts";
import { useValueFlows } from "./context.ts";

const entrySchema = z.lazy(() => z.object({ key: z.string(), value: z.string() }));
const blank = { key: "", value: "" };

/** What is typed in an instance, kept until it is submitted. `place` names the stage or the operation. */
export function useEntryDraft(instanceId: string, place: string | number) {
  const { actorId } = useValueFlows();
  const draftKey = `valueFlow:${actorId}:${instanceId}:${place}`;
  const entry = useDraft(draftKey, entrySchema) ?? blank;
  return {
    ...entry,
    change: ({ key = entry.key, value = entry.value }: Partial<typeof blank>) =>
      writeDraft(draftKey, { key: toEnteredText(key), value: toEnteredText(value) }),
    clear: () => writeDraft(draftKey, undefined),
  };
}
