import type { AgentRequest, NotificationKind, NotificationSource } from "@corvane/client-sdk/inbox/types.ts";
import type { WorkInboxQuery } from "@corvane/client-sdk/inbox/workInboxQuery.ts";
import type { Formatter, Translate } from "@corvane/localization";
import type { Locale } from "@corvane/localization/locales.ts";
import type { WorkspaceCaller } from "../module.ts";
import { serviceKey } from "../services.ts";

/** A function is called with what speaks each recipient's language. */
type Text = string | ((translate: Translate, format: Formatter) => string);

export interface NewNotification {
  readonly workspaceId: string;
  /** Skipped are non-members, and those who have turned the kind off. Leave out whoever caused it. */
  readonly recipientIds: Iterable<string>;
  readonly kind: NotificationKind;
  readonly source: NotificationSource;
  /** What they have ordered for later doesn't go as they count on. They read it also with the kind turned off. */
  readonly always?: boolean | undefined;
  /** Neither is Markdown: `textExcerpt` makes what stands in it plain. */
  readonly title: Text;
  readonly body?: Text;
  /** For recipients whose language isn't known yet; usually the caller's. */
  readonly fallbackLocale?: Locale;
  /** What the only recipient reads at the moment; what they have chosen still wins. */
  readonly currentLocale?: Locale;
  /** What a click opens, such as a "WORK_ITEM". */
  readonly target?: { readonly type: string; readonly id?: string | undefined };
  /** A "SUBSCRIPTION" becomes a system notification only with `desktopEligible: true`. */
  readonly context?: Readonly<Record<string, unknown>>;
  /**
   * Names the occasion: a recipient gets one notification for it, and `complete` finds it. What had been dealt with and is
   * asked for once more gets one of its own.
   */
  readonly key?: string;
  /** It only reports something and asks for no action. */
  readonly completed?: boolean;
  /** "My work" lists it beside the tasks until `complete`. Leave it out of tasks, which stand there by their state. */
  readonly asks?: AgentRequest | undefined;
}

/** Whoever starts something by hand looks at it for a while. If it takes longer, they have turned to something else. */
export const WATCHED_MS = 60_000;

type NotificationSubject =
  | { readonly key: string }
  | { readonly target: { readonly type: string; readonly id: string } };

/** Call it inside the transaction of the write: `plane.service(notifier).notify({ … })`. */
export interface Notifier {
  notify(notification: NewNotification): void;
  /** What was asked for has been dealt with, so the notifications no longer count as unread. */
  complete(workspaceId: string, key: string, context?: Readonly<Record<string, unknown>>): void;
  /** What they tell has been corrected, or deleted if it is empty. Those who may not read corrections any more keep what they know. */
  correct(workspaceId: string, key: string, body: string, mayRead: (actorId: string) => boolean): void;
  /** What they tell of is deleted, and so are they: everybody's, unless one person is named. */
  withdraw(workspaceId: string, about: NotificationSubject, recipientId?: string): void;
  countUnread(caller: WorkspaceCaller): number;
}

export const notifier = serviceKey<Notifier>("notifier");

/** The module that owns the work items provides the page that `loadWorkInboxPage` reads. */
export const workInboxSource =
  serviceKey<(caller: WorkspaceCaller, query: WorkInboxQuery) => object | Promise<object>>(
    "work inbox source",
  );
