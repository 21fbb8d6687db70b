import { MAX_WORK_TITLE } from "@corvane/client-sdk/workItems/vocabulary.ts";
import { writtenField } from "../components/forms/whoWrote.ts";
import type { QuickCreateDraft } from "./draft.ts";

/** For the `Input` of a new task's title. */
export const draftTitleField = (
  { title, titleUserText }: QuickCreateDraft,
  onChange: (change: Partial<QuickCreateDraft>) => void,
) => ({
  maxLength: MAX_WORK_TITLE,
  ...writtenField({ text: title, userText: titleUserText }, ({ text, userText }) =>
    onChange({ title: text, titleUserText: userText }),
  ),
});
