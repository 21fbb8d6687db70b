import * as z from "zod/mini";
import { isSupportedLocale, type Locale } from "@corvane/localization/locales.ts";
import { parse, type Schema } from "../validation/parse.ts";
import { boundedString, compact, filled, list, mapped, matching, parsedBy } from "../validation/schemas.ts";
import { parseTodayHomeMessageReference } from "./messageReferences.ts";

/** What the home page shows when a message is sent from it. */

const reference = () => parsedBy(parseTodayHomeMessageReference);
/** A tool's answer has to fit into a conversation. */
const MAX_PAGE_LENGTH = 12_000;

/** What the preferences for cards name them by; a card has more, which agents may read. */
const card = () =>
  z.looseObject({
    id: filled(500),
    sourceIds: z._default(list(filled(600), 100), []),
    title: z.optional(boundedString(1000)),
    editionId: z.optional(boundedString(80)),
    matterKey: z.optional(boundedString(500)),
    facet: z.optional(boundedString(80)),
  });

const snapshot = () => z.looseObject({ id: filled(500) });

const contextSchema = z.lazy(() =>
  compact(
    z.object({
      version: z.literal([1, 2]),
      section: filled(80),
      cards: list(card(), 100),
      /** The message only asks what a to-do is about. */
      analysisOnly: z.optional(z.boolean()),
      todoReadOnly: z.optional(z.boolean()),
      todoSnapshot: z.optional(snapshot()),
      todoSnapshots: z.optional(list(snapshot(), 50)),
      analysisRule: z.optional(filled(4000)),
      references: z.optional(list(reference(), 50)),
      locale: z.optional(matching(isSupportedLocale) as Schema<Locale>),
      timeZone: z.optional(filled(100)),
      /** Filled in by the host, never by a page. */
      currentMoment: z.optional(z.looseObject({})),
      selected: z.optional(reference()),
      /** The text that was on the screen; of a long page, its beginning. */
      visiblePage: z.optional(mapped(z.string(), (text) => text.slice(0, MAX_PAGE_LENGTH).toWellFormed())),
    }),
  ),
);

export type TodayHomeAgentContext = z.infer<typeof contextSchema>;

export const parseTodayHomeAgentContext = (value: unknown): TodayHomeAgentContext =>
  parse(contextSchema, value, "TODAY_HOME_CONTEXT_INVALID");
