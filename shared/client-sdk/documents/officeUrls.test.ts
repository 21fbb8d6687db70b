/*
 * Checks which URLs count as a viewer of a given file, how language and theme are written into
 * them, and what the web view may show. The three sample URLs name file f1 in different places:
 * inside Base64, in the path and in an encoded parameter.
 */
import { expect, test } from "vitest";
import { officePreviewAppearance, resolveOfficePreviewUrl, webPreviewSource } from "./officeUrls.ts";

const KK = `https://a.test/onlinePreview?url=${btoa("https://a.test/files/f1/content")}`;
const HOST = `https://a.test/v1/files/office/editor/f1/${"a".repeat(64)}`;
const COLLABORA =
  "https://o.test/browser/1/cool.html?WOPISrc=https%3A%2F%2Fa.test%2Fwopi%2Ff1&permission=edit";

test.each([
  [true, KK],
  [true, `${KK}&forceUpdatedCache=true`],
  [true, HOST],
  [true, COLLABORA],
  [false, `${KK}&forceUpdatedCache=yes`],
  [false, `${KK}&other=1`],
  [false, `${KK}#top`],
  [false, KK.replace("//", "//user@")],
  [false, "https://a.test/f1"],
])("%s: %s is a viewer of its file", (accepted, url) => {
  expect(resolveOfficePreviewUrl(url, "f1") !== undefined).toBe(accepted);
  // The same URL must fail for another file, even where it is a valid viewer.
  expect(resolveOfficePreviewUrl(url, "f2")).toBeUndefined();
});

test("only viewers that have an appearance get one", () => {
  // An unsupported locale falls back to zh-CN, and the theme already there is replaced, not added
  // twice.
  expect(officePreviewAppearance(`${HOST}?theme=light`, "fr-FR", true)).toBe(
    `${HOST}?theme=dark&locale=zh-CN`,
  );
  expect(decodeURIComponent(officePreviewAppearance(COLLABORA, "ja-JP", true))).toContain(
    "&lang=ja-JP&ui_defaults=UIMode=compact;UITheme=dark;SavedUIState=false",
  );
  expect(officePreviewAppearance(KK, "en-US", true)).toBe(KK);
});

test.each([
  [true, "cvn-file://web-preview/w/f?name=a"],
  [true, "file:///a.html"],
  [false, "cvn-file://web-preview/w/f"],
  [false, "cvn-file://content/w"],
  [false, "cvn-file://draft-html/a/b"],
  [false, "http://:secret@a.test/"],
  [false, "javascript:alert(1)"],
])("%s: the web view shows %s", (accepted, url) => {
  // The leading space checks that the text is trimmed first.
  expect(webPreviewSource(` ${url}`)).toBe(accepted ? url : undefined);
});
