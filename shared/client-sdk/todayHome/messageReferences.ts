import * as z from "zod/mini";
import { parse } from "../validation/parse.ts";
import { boundedString, filled } from "../validation/schemas.ts";

/** What a message to the companion is about on the home page. */

export const todayMessageReferenceKinds = ["card", "todo", "moment"] as const;

const referenceSchema = z.lazy(() =>
  z.looseObject({
    kind: z.enum(todayMessageReferenceKinds),
    id: filled(500),
    /** What the message shows for it. */
    label: z.optional(boundedString(1000)),
    /** Of a moment: "work" has the companion do something about it, by one of its actions. */
    intent: z.optional(filled(80)),
    actionId: z.optional(filled(500)),
  }),
);

export type TodayHomeMessageReference = z.infer<typeof referenceSchema>;

export const parseTodayHomeMessageReference = (value: unknown): TodayHomeMessageReference =>
  parse(referenceSchema, value, "TODAY_HOME_REFERENCE_INVALID");

/** "switch-tab" went to a tab of the window, any other type to a section of the page. */
const sectionActionSchema = z.lazy(() =>
  z.looseObject({
    type: filled(80),
    section: z.optional(boundedString(80)),
    title: z.optional(boundedString(1000)),
    tabId: z.optional(boundedString(500)),
    tabTitle: z.optional(boundedString(1000)),
  }),
);

/** What the companion has done on the page itself. */
export type TodayHomeCompletedSectionAction = z.infer<typeof sectionActionSchema>;

export const parseTodayHomeCompletedSectionAction = (value: unknown): TodayHomeCompletedSectionAction =>
  parse(sectionActionSchema, value, "TODAY_HOME_SECTION_ACTION_INVALID");

/** What the conversation keeps with a message of the member's. */
export interface TodayMessageContext {
  readonly todayReference?: TodayHomeMessageReference;
  readonly todayReferences?: readonly TodayHomeMessageReference[];
  readonly todayPageAction?: TodayHomeCompletedSectionAction;
}
