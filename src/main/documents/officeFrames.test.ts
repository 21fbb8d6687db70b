/*
 * Checks which URLs the registry lets a frame load, and that it refuses them all once they have
 * expired. A helper fills a fresh registry with several kinds of preview, including some
 * registrations that must be ignored. Each table row then asks about one URL at time zero and
 * again fifteen minutes later, on a clock that the test moves by assigning a variable.
 */
import { expect, test } from "vitest";
import { DesktopDocumentOfficeFrames } from "./officeFrames.ts";

/**
 * The lengths matter: the registry's path patterns want 64 hexadecimal digits for the digest and
 * 43 characters for the ticket.
 */
const [API, DIGEST, TICKET] = ["https://api.test/v1", "a".repeat(64), "t".repeat(43)];
const host = (file: string) => `${API}/files/office/editor/${file}/${DIGEST}`;
const wopi = (file: string) => `${API}/files/office/wopi/files/${file}`;
const editor = (source: string, permission: string) =>
  `https://office.test/base/browser/1.0/cool.html?WOPISrc=${encodeURIComponent(source)}&permission=${permission}`;
/**
 * The registry drops `fullfilename` from the decoded source, so the proxy rows below must name the
 * file with `x=1` alone.
 */
const KK = `https://kk.test/v/onlinePreview?url=${encodeURIComponent(btoa("https://files.test/a?x=1&fullfilename=a.doc"))}`;
const pdfViewer = (file: string) =>
  `https://kk.test/v/pdfjs/web/viewer.html?file=${encodeURIComponent(file)}`;
const proxy = (source: string, key: string) =>
  pdfViewer(`/v/getCorsFile?urlPath=${encodeURIComponent(btoa(source))}&key=${key}`);
const knowledge = (page: string) => `${API}/knowledge-center/office/${page}/${TICKET}`;

function registry(now: () => number) {
  const frames = new DesktopDocumentOfficeFrames(now);
  const metadata = { editorBaseUrl: "https://office.test/base/", expiresAt: 1000 };
  // Without an `expiresAt` this entry gets the default editor lifetime of fifteen minutes, the
  // longest in the table.
  frames.remember(new URL(host("view")), { editorBaseUrl: metadata.editorBaseUrl });
  // Ignored, because an office host page needs an editor base.
  frames.remember(new URL(host("bare")));
  frames.remember(new URL(host("edit")), { ...metadata, wopiSource: wopi("edit") }, "edit");
  // Ignored, because the WOPI source belongs to another attachment than the page.
  frames.remember(new URL(host("foreign")), { ...metadata, wopiSource: wopi("edit") }, "edit");
  frames.remember(
    new URL(host("diff")),
    { ...metadata, wopiSource: `${wopi("diff")}/snapshot/${DIGEST}` },
    "compare",
  );
  frames.remember(new URL(host("page")), {
    expiresAt: 1000,
    htmlContentUrl: host("page").replace("editor", "html"),
  });
  frames.remember(new URL(KK));
  const configuration = { provider: "html", htmlBrowser: true, edit: false, ticket: TICKET, expiresAt: 1000 };
  frames.rememberConfiguration({ ...configuration, frameUrl: knowledge("editor") });
  const frameUrl = knowledge("content").replace("api.", "static.");
  frames.rememberConfiguration({ ...configuration, htmlBrowser: false, frameUrl });
  // Ignored, because the ticket differs from the last segment of the path.
  frames.rememberConfiguration({
    ...configuration,
    htmlBrowser: false,
    frameUrl: frameUrl.replace("static.", "x."),
    ticket: "other",
  });
  return frames;
}

// A plain view opens its editor read-only, and an edit session only with edit permission. A
// comparison opens its snapshot read-only, with an optional mask after the tilde, and its review
// copy for editing. Masks run from 1 to 255 without a leading zero, so `012` and `256` fail.
test.each([
  [true, `${host("view")}?locale=en-US&theme=dark`],
  [true, editor(wopi("view"), "readonly")],
  [false, editor(wopi("view"), "edit")],
  [false, editor(wopi("other"), "readonly")],
  [false, `${editor(wopi("view"), "readonly")}&WOPISrc=x`],
  [false, editor(wopi("view"), "readonly").replace("/base", "")],
  [false, `${host("view")}?filters=1`],
  [false, host("bare")],
  [false, host("foreign")],
  [true, editor(wopi("edit"), "edit")],
  [false, editor(wopi("edit"), "readonly")],
  [true, `${host("diff")}?filters=255`],
  [false, `${host("diff")}?filters=012`],
  [false, `${host("diff")}?comparisonReview=true&comparisonView=true`],
  [true, editor(`${wopi("diff")}/snapshot/${DIGEST}~7`, "readonly")],
  [true, editor(`${wopi("diff")}/review/${DIGEST}`, "edit")],
  [false, editor(`${wopi("diff")}/snapshot/${DIGEST}`, "edit")],
  [false, editor(`${wopi("diff")}/snapshot/${DIGEST}~256`, "readonly")],
  [true, `${host("page").replace("editor", "html")}/web`],
  [false, `${host("page").replace("editor", "html")}?a`],
  [true, KK],
  [true, pdfViewer("https://kk.test/v/a.PDF")],
  [false, pdfViewer("https://kk.test/other/a.pdf")],
  [false, `${pdfViewer("https://kk.test/v/a.pdf")}&script=1`],
  [true, proxy("https://files.test/a?x=1", "false")],
  [false, proxy("https://files.test/b", "false")],
  [false, proxy("https://files.test/a?x=1", "true")],
  [true, knowledge("content")],
  [true, knowledge("content").replace("api.", "static.")],
  [false, knowledge("content").replace("api.", "x.")],
])("%s: a frame may load %s, until it expires", (allowed, url) => {
  let now = 0;
  const frames = registry(() => now);
  expect(frames.allows(url)).toBe(allowed);
  // Exactly the expiry of the longest entry: a time equal to now no longer counts as future.
  now = 15 * 60_000;
  expect(frames.allows(url)).toBe(false);
});
