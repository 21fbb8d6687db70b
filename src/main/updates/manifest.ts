import { parse } from "@corvane/client-sdk/validation/parse.ts";
import { parseVersion } from "@corvane/client-sdk/text/versions.ts";
import { isDateString, isFilledText, isLoopback } from "@corvane/client-sdk/validation/values.ts";
import { supportedLocales, type Locale } from "@corvane/localization/locales.ts";
import * as z from "zod/mini";
import { updateChannels, type UpdateReleaseNotes } from "../../shared/updates/types.ts";
import { hasHiddenParts, isDesktopTransportUrl } from "../shell/endpoints.ts";

const INVALID = "UPDATE_MANIFEST_INVALID";

/** Which address may name a program that will be run. */
export interface ReleaseAddressRule {
  /** For a server inside the company's own network. */
  readonly allowInsecureHttp: boolean;
}

/**
 * The digest of an installer is only as good as the way that the manifest came: whoever can change an
 * unencrypted response picks the program that is installed.
 */
export function releaseUrl(text: string, { allowInsecureHttp }: ReleaseAddressRule): URL | undefined {
  const url = URL.parse(text);
  if (!url || !isDesktopTransportUrl(url) || hasHiddenParts(url)) return undefined;
  return url.protocol === "https:" || isLoopback(url) || allowInsecureHttp ? url : undefined;
}

const filled = (maximum: number) => z.string().check(z.maxLength(maximum), z.refine(isFilledText));

const manifestSchema = z.lazy(() => {
  const text = z.strictObject({ title: filled(1000), summary: filled(4000), details: filled(20_000) });
  const locales = Object.fromEntries(supportedLocales.map((locale) => [locale, text])) as Record<
    Locale,
    typeof text
  >;
  const notes = z.strictObject({
    version: z.string(),
    publishedAt: z.optional(z.string()),
    locales: z.strictObject(locales),
  });
  return z.strictObject({
    schemaVersion: z.optional(z.union([z.literal(1), z.literal(2)])),
    variant: z.optional(z.enum(["production", "development"])),
    version: z.string(),
    channel: z.enum(updateChannels),
    assetUrl: z.string(),
    sha256: z.string(),
    size: z.optional(z.int().check(z.positive())),
    publishedAt: z.optional(z.string()),
    releaseNotes: z.optional(z.string().check(z.maxLength(20_000))),
    currentReleaseNotes: z.optional(notes),
    latestReleaseNotes: z.optional(notes),
  });
});

export type UpdateManifest = z.infer<typeof manifestSchema>;

export function parseUpdateManifest(value: unknown, rule: ReleaseAddressRule): UpdateManifest {
  const manifest = parse(manifestSchema, value, INVALID);
  if (!releaseUrl(manifest.assetUrl, rule)) throw new Error(INVALID);
  return manifest;
}

const describes = (notes: UpdateReleaseNotes | undefined, version: string): boolean =>
  !notes ||
  (notes.version === version && (notes.publishedAt === undefined || isDateString(notes.publishedAt)));

/** The rules that tie a manifest's fields to each other, to the request and to the running version. */
export function checkUpdateManifest(manifest: UpdateManifest, channel: string, currentVersion: string): void {
  const isSound =
    manifest.channel === channel &&
    parseVersion(manifest.version) !== undefined &&
    describes(manifest.currentReleaseNotes, currentVersion) &&
    describes(manifest.latestReleaseNotes, manifest.version) &&
    /^[0-9a-f]{64}$/i.test(manifest.sha256) &&
    (manifest.publishedAt === undefined || isDateString(manifest.publishedAt));
  if (!isSound) throw new Error(INVALID);
}

/** What is new in the offered version; older servers send one text for all languages. */
export function offeredReleaseNotes(manifest: UpdateManifest): UpdateReleaseNotes | undefined {
  const { latestReleaseNotes, releaseNotes, publishedAt, version } = manifest;
  const summary = releaseNotes?.trim();
  if (latestReleaseNotes || !summary) return latestReleaseNotes;
  const text = { title: `Corvane ${version}`, summary, details: summary };
  return {
    version,
    ...(publishedAt === undefined ? {} : { publishedAt }),
    locales: Object.fromEntries(supportedLocales.map((locale) => [locale, text])) as Record<
      Locale,
      typeof text
    >,
  };
}
