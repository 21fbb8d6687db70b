/*
 * Checks which link targets give a path to a Markdown file, and how that path is written.
 */
import { expect, test } from "vitest";
import { markdownDocumentLinkPath } from "./markdownLinks.ts";

test("only links to Markdown files of this machine have a path", () => {
  // "%5C%5C" becomes "//" only by decoding, so the test for another machine has to come after it.
  const links = [
    [" notes/a.md?x=1#top", "notes/a.md"],
    ["..\\b%20c.MARKDOWN", "../b c.MARKDOWN"],
    ["FILE:///C:/docs/a.md", "C:/docs/a.md"],
    ["file://localhost/docs/a.md", "/docs/a.md"],
    ["file://server/share/a.md", undefined],
    ["file:////server/share/a.md", undefined],
    ["//server/share/a.md", undefined],
    ["%5C%5Cserver/share/a.md", undefined],
    ["https://x.test/a.md", undefined],
    ["a%00.md", undefined],
    ["a%.md", undefined],
    ["a.txt", undefined],
    [1, undefined],
  ] as const;
  // The link is compared along with its path so that a failure shows which one it was.
  for (const [link, path] of links) expect([link, markdownDocumentLinkPath(link)]).toEqual([link, path]);
});
