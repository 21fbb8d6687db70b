import * as z from "zod/mini";
import { isSupportedLocale, type Locale } from "@corvane/localization/locales.ts";
import { parse, type Schema } from "../validation/parse.ts";
import { compact, filled, list, matching, parsedBy } from "../validation/schemas.ts";
import { parseTodayHomeMessageReference } from "./messageReferences.ts";

/** What the home page shows when a message is sent from it. */

const reference = () => parsedBy(parseTodayHomeMessageReference);
const snapshot = () => z.looseObject({ id: filled(500) });

const contextSchema = z.lazy(() =>
  compact(
    z.object({
      version: z.literal([1, 2]),
      section: filled(80),
      cards: list(z.looseObject({ id: filled(500), sourceIds: z._default(list(filled(600), 100), []) }), 100),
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
      /** The text that was on the screen. */
      visiblePage: z.optional(z.unknown()),
    }),
  ),
);

export type TodayHomeAgentContext = z.infer<typeof contextSchema>;

export const parseTodayHomeAgentContext = (value: unknown): TodayHomeAgentContext =>
  parse(contextSchema, value, "TODAY_HOME_CONTEXT_INVALID");
