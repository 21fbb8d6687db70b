/*
 * Turns an unknown response into a typed page of messages. The schema does the checking and both
 * types are inferred from it, so a field changed there changes the check and the types together.
 */
import * as z from "zod/mini";
import { parse } from "../validation/parse.ts";
import {
  boundedString,
  compact,
  count,
  emptyAsAbsent,
  line,
  timestamp,
  uuid,
} from "../validation/schemas.ts";

/** What the companion says of its own accord. `sourceRef` tells what a message is about, by its category. */
const messagePage = z.lazy(() =>
  z.object({
    items: z.array(
      compact(
        z.object({
          id: uuid,
          category: line(40),
          title: boundedString(500),
          body: boundedString(10_000),
          sourceRef: emptyAsAbsent(z.record(z.string(), z.unknown())),
          read: z.boolean(),
          createdAt: timestamp,
        }),
      ),
    ),
    page: count,
    pageSize: count,
    total: count,
    unreadCount: count,
  }),
);

export type TodayCompanionMessagePage = z.infer<typeof messagePage>;
/**
 * Taken from the page type by index, as the schema of an item has no name of its own.
 */
export type TodayCompanionMessage = TodayCompanionMessagePage["items"][number];

export const parseTodayCompanionMessages = (value: unknown): TodayCompanionMessagePage =>
  parse(messagePage, value, "TODAY_COMPANION_MESSAGES_INVALID");
