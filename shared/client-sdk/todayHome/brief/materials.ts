import * as z from "zod/mini";
import type { RecurringFileSeries } from "../briefFiles.ts";
import type { TodayBriefPreferences } from "../settings.ts";
import { boundedString, count, list } from "../../validation/schemas.ts";

/**
 * What the page has gathered for one edition. A source identifier is the kind of an item, a colon and its id, as in
 * "external-todo:42"; facts and cards cite their sources by it.
 */

export interface TodayBriefTaskSource {
  readonly id: string;
  readonly title: string;
  readonly status?: string;
  readonly recentActivity?: string;
}

export interface TodayBriefNotificationSource {
  readonly id: string;
  readonly title: string;
  readonly body: string;
  readonly workItemId?: string;
}

export interface TodayBriefTodoSource {
  readonly id: string;
  readonly title: string;
  readonly nodeName?: string;
  /** What its form asks for. */
  readonly summary?: string;
  readonly createdAt?: string;
  readonly dueAt?: string;
}

export interface TodayBriefConversationMessage {
  readonly role: "user" | "assistant";
  readonly text: string;
  readonly at?: string;
}

export interface TodayBriefConversationSource {
  readonly id: string;
  readonly title: string;
  readonly updatedAt?: string;
  /** The program that it was held with; absent for the workbench's own. */
  readonly origin?: string;
  readonly excerpt?: string;
  /** What the member wrote in it. */
  readonly userExcerpt?: string;
  readonly messages?: readonly TodayBriefConversationMessage[];
}

export interface TodayBriefMemorySource {
  readonly id: string;
  readonly summary: string;
  readonly topicTitle?: string;
  readonly updatedAt?: string;
  /** The program whose memory it is; absent for the companion's own. */
  readonly origin?: string;
}

export interface TodayNewsItem {
  readonly id: string;
  readonly url: string;
  readonly title: string;
  readonly summary: string;
  readonly publisher: string;
  /** A time, or a bare date for what is bound to a day. */
  readonly publishedAt: string;
  readonly topics: readonly string[];
  /** The topic to follow that it was found for. */
  readonly focusEvidence?: string;
  readonly materialKind?: string;
}

/** The name of a file is a clue. A brief never reads contents, and a file that comes with some is refused. */
export interface TodayBriefFileSource {
  readonly name: string;
  readonly relativePath: string;
  readonly modifiedAt: string;
  readonly folder: string;
  readonly content?: unknown;
}

export interface TodayBriefEvidence {
  readonly sourceId: string;
  readonly quote: string;
}

export interface TodayBriefProfileEntry {
  readonly key: string;
  readonly category: string;
  readonly text: string;
  readonly evidence: readonly TodayBriefEvidence[];
}

export interface TodayBriefProfile {
  readonly version?: number;
  readonly entries: readonly TodayBriefProfileEntry[];
  readonly dismissedKeys?: readonly string[];
}

export interface TodayBriefSourceScope {
  readonly kind: string;
  readonly selection?: string;
  readonly page?: number;
  readonly pageSize?: number;
  readonly limit?: number;
  readonly perItemLimit?: number;
  readonly folderKinds?: readonly string[];
  readonly queryKey?: string;
}

export interface TodayBriefSourceCoverage {
  readonly id: string;
  readonly source: string;
  readonly observedAt: string;
  readonly status: "unconfigured" | "failed" | "available" | "empty";
  readonly returnedCount: number;
  readonly totalCount?: number;
  readonly scope?: TodayBriefSourceScope;
  readonly individualUnknown?: true;
}

/** What an earlier edition told, so that nothing is told again as if it were new. */
export interface TodayBriefPreviousEdition {
  readonly id: string;
  readonly localDate?: string;
  readonly cards: readonly { readonly title: string; readonly summary?: string }[];
}

export interface TodayBriefMaterials {
  readonly briefPreferences?: TodayBriefPreferences;
  readonly profile?: TodayBriefProfile;
  readonly holidays?: readonly unknown[];
  readonly weather?: object;
  /** The host puts the account's own name here, whatever the page sent. */
  readonly accountName?: string;
  readonly partnerName?: string;
  readonly pendingTasks?: number;
  readonly externalTodos?: number;
  readonly unreadNotifications?: number;
  readonly tasks: readonly TodayBriefTaskSource[];
  readonly notifications?: readonly TodayBriefNotificationSource[];
  readonly externalTodoItems?: readonly TodayBriefTodoSource[];
  readonly conversations: readonly TodayBriefConversationSource[];
  readonly memories: readonly TodayBriefMemorySource[];
  readonly news?: readonly TodayNewsItem[];
  readonly newsTimeZone?: string;
  readonly files?: readonly TodayBriefFileSource[];
  readonly patterns?: readonly RecurringFileSeries[];
  readonly fileInventoryScannedAt?: string;
  readonly priorityTopics?: readonly unknown[];
  readonly previousEdition?: TodayBriefPreviousEdition;
  readonly sourceCoverage?: readonly TodayBriefSourceCoverage[];
  readonly unavailableSources?: readonly string[];
}

const id = boundedString(500, 1);
const text = boundedString(20_000);
const optionalText = z.optional(text);
const MAX_SOURCES = 500;

export const briefEvidenceSchema = z.lazy(() => z.object({ sourceId: id, quote: boundedString(4000, 1) }));

/** Checks what briefs are written from; a source may carry more than that. */
export const briefMaterialsSchema = z.lazy(() =>
  z.looseObject({
    accountName: optionalText,
    profile: z.optional(
      z.looseObject({
        entries: list(
          z.looseObject({ key: id, category: id, text, evidence: list(briefEvidenceSchema) }),
          MAX_SOURCES,
        ),
        dismissedKeys: z.optional(list(id)),
      }),
    ),
    tasks: list(
      z.looseObject({ id, title: text, status: optionalText, recentActivity: optionalText }),
      MAX_SOURCES,
    ),
    notifications: z.optional(list(z.looseObject({ id, title: text, body: text }), MAX_SOURCES)),
    externalTodos: z.optional(count),
    externalTodoItems: z.optional(
      list(z.looseObject({ id, title: text, nodeName: optionalText, summary: optionalText }), MAX_SOURCES),
    ),
    conversations: list(
      z.looseObject({ id, title: text, excerpt: optionalText, userExcerpt: optionalText }),
      MAX_SOURCES,
    ),
    memories: list(z.looseObject({ id, summary: text, topicTitle: optionalText }), MAX_SOURCES),
    news: z.optional(
      list(
        z.looseObject({
          id,
          url: boundedString(4000),
          title: text,
          summary: text,
          publisher: text,
          publishedAt: id,
          topics: list(boundedString(200), 50),
        }),
        MAX_SOURCES,
      ),
    ),
    files: z.optional(
      list(z.looseObject({ name: text, relativePath: text, modifiedAt: id, folder: id }), MAX_SOURCES),
    ),
  }),
);
