/*
 * Reads a member's stored moments and derives from them what other modules show or compare: the
 * body in a language, a digest, the publisher and a caller for work without a request. Rows go
 * through toMoment, which decodes the JSON columns and the integer flags. requireMoment is the
 * gate for work on a single post, since its query is bound to workspace and actor. evidenceOf and
 * workActionsOf filter by post id alone, so whoever calls them must have settled before that the
 * post is the member's. The SQL here only reads.
 */
import { hash } from "node:crypto";
import { MAX_FROZEN_FACTS } from "@corvane/client-sdk/todayHome/moments/evidence.ts";
import type {
  TodayMomentKind,
  TodayMomentsBody,
  TodayMomentsImage,
  TodayMomentsPublisher,
  TodayMomentsSource,
  TodayMomentsWorkAction,
} from "@corvane/client-sdk/todayHome/moments/posts.ts";
import type { DigitalPartnerAvatar } from "@corvane/client-sdk/agents/digitalPartner.ts";
import { toPlainText } from "@corvane/client-sdk/validation/values.ts";
import { defaultLocale, isSupportedLocale, type Locale } from "@corvane/localization/locales.ts";
import { createTranslator } from "@corvane/localization/translator.ts";
import { chosenLocale } from "../../account/profile.ts";
import { digitalPartner } from "../../account/services.ts";
import { ApiError, type ControlPlane, type WorkspaceCaller } from "../../module.ts";
import { allRows, fragment, type Fragment, type Row } from "../../storage/fragments.ts";
import { findMembership } from "../../workspaces/membership.ts";
import type { TodayMember } from "../changes.ts";
import type { StoredArtwork } from "./artwork.ts";
import { saySentence, type Sentence } from "./sources.ts";

/** In fixed words, or as the model has written it. */
export type MomentText = { readonly locale: Locale } & (
  | { readonly sentence: Sentence; readonly body?: undefined }
  | { readonly body: string; readonly sentence?: undefined }
);

export interface StoredMoment extends Pick<WorkspaceCaller, "workspaceId" | "actorId"> {
  readonly id: string;
  readonly subject: string;
  readonly milestone: string;
  readonly kind: TodayMomentKind;
  readonly text: MomentText;
  readonly images: readonly (TodayMomentsImage & { readonly sha256: string })[];
  readonly artwork?: StoredArtwork;
  readonly publishedAt: number;
  readonly liked: boolean;
  readonly saved: boolean;
  readonly suppressed: boolean;
}

/**
 * The whole object is stored as JSON in one column. frozenFactsJson is JSON text inside that JSON,
 * so evidenceOf leaves it a string and a reader has to parse it once more.
 */
export interface StoredEvidence {
  readonly source: TodayMomentsSource;
  readonly fingerprint: string;
  readonly frozenFactsJson: string;
  readonly recordedAt: string;
  readonly sourceVersion?: string;
  readonly occurredAt?: string;
}

export const iso = (time: number): string => new Date(time).toISOString();

export const momentNotFound = () => new ApiError(404, "TODAY_MOMENT_NOT_FOUND");

/**
 * The casts check nothing: a column with broken JSON throws here, and one of another shape passes
 * unnoticed. Flags are integers in the table, so anything but 1, NULL included, reads as false. A
 * NULL artwork leaves the key out instead of setting it to undefined.
 */
export function toMoment(row: Row): StoredMoment {
  const artwork = row["artwork"] as string | null;
  return {
    id: row["id"] as string,
    workspaceId: row["workspace_id"] as string,
    actorId: row["actor_id"] as string,
    subject: row["subject"] as string,
    milestone: row["milestone"] as string,
    kind: row["kind"] as TodayMomentKind,
    text: JSON.parse(row["text"] as string) as MomentText,
    images: JSON.parse(row["images"] as string) as StoredMoment["images"],
    ...(artwork !== null && { artwork: JSON.parse(artwork) as StoredArtwork }),
    publishedAt: row["published_at"] as number,
    liked: row["liked"] === 1,
    saved: row["saved"] === 1,
    suppressed: row["suppressed"] === 1,
  };
}

/** The member's own moments; `clauses` follow the condition. */
export const selectMoments = (clauses: Fragment, { workspaceId, actorId }: TodayMember): Fragment =>
  fragment`SELECT * FROM today_moments WHERE workspace_id = ${workspaceId} AND actor_id = ${actorId} AND ${clauses}`;

export const listMoments = (plane: ControlPlane, member: TodayMember, clauses: Fragment): StoredMoment[] =>
  allRows(plane, selectMoments(clauses, member)).map(toMoment);

/** To everybody else a moment doesn't exist. */
export function requireMoment(plane: ControlPlane, member: TodayMember, id: string): StoredMoment {
  // The id is looked up in lower case, so "AB12" finds the post "ab12". Callers should go on with
  // the id of the returned moment, not with the one they were given, because other tables are
  // matched against the stored form.
  const [moment] = listMoments(plane, member, fragment`id = ${id.toLowerCase()}`);
  if (!moment) throw momentNotFound();
  return moment;
}

export const evidenceOf = ({ sql }: ControlPlane, postId: string): StoredEvidence[] =>
  sql.all`SELECT evidence FROM today_moment_sources WHERE post_id = ${postId}`.map(
    (row) => JSON.parse(row["evidence"] as string) as StoredEvidence,
  );

/** Facts too large to keep whole are kept as their beginning. */
export function freezeFacts(facts: Readonly<Record<string, unknown>>): string {
  // The beginning is serialised a second time, which can double its length, as each quote and
  // backslash gets another backslash. Hence a third: with a limit of 300, 100 characters are kept,
  // at most 200 after escaping, plus 16 for the wrapper. toWellFormed replaces half a surrogate
  // pair that the cut may leave at the end.
  const json = JSON.stringify(facts);
  return json.length <= MAX_FROZEN_FACTS
    ? json
    : JSON.stringify({ beginning: json.slice(0, MAX_FROZEN_FACTS / 3).toWellFormed() });
}

/** Changes with nothing that the member does to it. */
export const momentDigest = (plane: ControlPlane, { id, text, kind, publishedAt }: StoredMoment): string =>
  hash("sha256", JSON.stringify([id, text, kind, publishedAt, evidenceOf(plane, id)]));

/** The member as the caller of what happens without a request; undefined once they have left. */
export function callerOf(
  plane: ControlPlane,
  { workspaceId, actorId }: Pick<TodayMember, "workspaceId" | "actorId">,
  signal: AbortSignal,
): WorkspaceCaller | undefined {
  // Membership is looked up at the time of the call, so tenant and role are the current ones and
  // not those from when the work was queued.
  const membership = findMembership(plane, { actorId }, workspaceId);
  if (!membership) return undefined;
  const { tenantId, role } = membership;
  const visit = plane.sql.get`SELECT locale FROM today_moment_visits
    WHERE workspace_id = ${workspaceId} AND actor_id = ${actorId}`;
  // The profile's choice comes first, then the language noted at the member's visit, then the
  // default. A missing visit row and a NULL locale both fall through.
  const locale = chosenLocale(plane, actorId) ?? (visit?.["locale"] as Locale | undefined) ?? defaultLocale;
  return { actorId, workspaceId, tenantId, role, locale, sessionId: "", signal };
}

/**
 * The key hangs on the actor id alone, so it stays the same when the partner's name or avatar
 * changes. The identity is cut after it has become plain text, so the 400 characters are counted
 * on what is shown.
 */
export function publisherOf(plane: ControlPlane, caller: WorkspaceCaller): TodayMomentsPublisher {
  const partner = plane.service(digitalPartner)(caller);
  return {
    key: `companion:${caller.actorId}`,
    name: toPlainText(partner.digitalPartnerIdentity),
    avatar: partner.digitalPartnerAvatar as DigitalPartnerAvatar,
    identity: toPlainText(partner.digitalPartnerMission).slice(0, 400).toWellFormed(),
  };
}

/**
 * The locale matters only for a fixed sentence. A body that the model wrote comes back as it is,
 * whatever locale is asked for, so bodyIn has to look for its translation.
 */
export const textIn = (locale: Locale, text: MomentText): string =>
  text.sentence ? saySentence(createTranslator(locale), text.sentence) : text.body;

/** Fixed sentences are ready in every language; a model's text once it has been translated. */
export function bodyIn(plane: ControlPlane, { id, text }: StoredMoment, locale: Locale): TodayMomentsBody {
  // The original text and its locale go into each result, so a reader can be shown both versions
  // without a second request.
  const originalLocale = text.locale;
  const originalBody = textIn(originalLocale, text);
  const original = { body: originalBody, locale: originalLocale, originalBody, originalLocale };
  if (locale === originalLocale) return { ...original, bodyState: "original" };
  if (text.sentence) return { ...original, body: textIn(locale, text), locale, bodyState: "ready" };
  // Only a ready row replaces the body. With a post in "en" and a pending row for "de", the result
  // keeps the English body and locale "en", and just bodyState says "pending". Without a row the
  // state is "original", which tells that no translation has been asked for.
  const row = plane.sql.get`SELECT body, state FROM today_moment_translations
    WHERE post_id = ${id} AND locale = ${locale}`;
  const state = row?.["state"];
  if (state === "ready") return { ...original, body: row?.["body"] as string, locale, bodyState: "ready" };
  return { ...original, bodyState: state === "pending" || state === "unavailable" ? state : "original" };
}

export const workActionsOf = (
  { sql }: ControlPlane,
  postId: string,
  limit: number,
): TodayMomentsWorkAction[] =>
  sql.all`SELECT action FROM today_moment_work WHERE post_id = ${postId} ORDER BY id DESC LIMIT ${limit}`.map(
    (row) => JSON.parse(row["action"] as string) as TodayMomentsWorkAction,
  );

/**
 * Turns text from a request into a Locale; anything unsupported ends as a 400 that names the
 * field.
 */
export function parseLocale(value: string): Locale {
  if (!isSupportedLocale(value)) throw new ApiError(400, "REQUEST_INVALID", { field: "locale" });
  return value;
}
