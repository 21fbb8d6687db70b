import * as z from "zod/mini";
import { parse } from "../validation/parse.ts";
import { boundedString } from "../validation/schemas.ts";
import { MAX_WORK_DESCRIPTION, MAX_WORK_TITLE } from "./vocabulary.ts";

const typed = (limit: number) => z.optional(boundedString(limit));

export const workItemUserTextsSchema = z.lazy(() =>
  z.object({
    title: typed(MAX_WORK_TITLE),
    description: typed(MAX_WORK_DESCRIPTION),
    acceptanceCriteria: typed(MAX_WORK_DESCRIPTION),
  }),
);

/** What somebody has typed of a work item's texts, where that is known. Each criterion has a line. */
export type WorkItemUserTexts = Readonly<z.infer<typeof workItemUserTextsSchema>>;

export const parseWorkItemUserTexts = (value: unknown): WorkItemUserTexts =>
  parse(workItemUserTextsSchema, value, "WORK_ITEM_USER_TEXTS_INVALID");
