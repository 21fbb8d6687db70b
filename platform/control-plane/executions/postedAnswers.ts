import type { Omission } from "@corvane/client-sdk/results/omissions.ts";
import { fullTextName } from "@corvane/client-sdk/text/shorten.ts";
import { defaultLocale, type Locale } from "@corvane/localization/locales.ts";
import { storeText, type FileOwner } from "../files/fileStore.ts";
import type { ControlPlane } from "../module.ts";
import type { WorkspaceScope } from "../storage/records.ts";
import { readableAnswer } from "./omissions.ts";

interface Answer {
  readonly text: string;
  readonly omissions?: readonly Omission[] | undefined;
  /** Its reader's. */
  readonly locale?: Locale | undefined;
}

/** An answer as a place takes it that has room for so many characters. What is longer goes along whole, as a file. */
export function postedAnswer(
  plane: ControlPlane,
  author: WorkspaceScope & { readonly actorId: string },
  owner: FileOwner,
  { text: answer, omissions = [], locale = defaultLocale }: Answer,
  maximum: number,
): { readonly text: string; readonly fileIds: readonly string[] } {
  const whole = readableAnswer(answer, omissions, locale);
  if (whole.length <= maximum) return { text: whole, fileIds: [] };
  const place = fullTextName(locale, answer);
  const names = { fileName: place, mediaType: "text/markdown" };
  const { id } = storeText(plane, author, owner, { ...names, text: answer });
  return { text: readableAnswer(answer, omissions, locale, { maximum, place }), fileIds: [id] };
}
