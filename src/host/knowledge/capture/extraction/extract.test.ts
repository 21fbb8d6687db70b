/*
 * Runs extract on small pages given as strings and checks the whole result, from parsing to
 * quality and warnings. Most block cases go through a helper that appends a fixed paragraph of
 * prose, so that the page counts as an article, and cuts that paragraph off again before
 * comparing. Pages that must be refused are recognised by the failure's message. Nothing is
 * mocked, so the real parser and reader view take part.
 */
import { expect, test } from "vitest";
import type { ContentBlock } from "./document.ts";
import { extract } from "./extract.ts";

const URL_OF_PAGE = "https://example.com/post/1";
/**
 * Three times 82 characters make 246, above the 120 below which a page is called short.
 */
const prose = "A sentence that is long enough to count as the prose of an article, with a comma. ".repeat(3);
const article = (html: string) => extract(`<article>${html}<p>${prose}</p></article>`, URL_OF_PAGE);
/** The blocks before the prose. */
const blocksOf = (html: string): readonly ContentBlock[] => article(html).blocks.slice(0, -1);

// Each way of hiding has its own paragraph here: the hidden attribute, a style, aria-hidden and
// the mark set during rendering. The style has another declaration before it and a space before
// its colon, which the pattern must allow for.
test("a page gives its content and what it says of itself, without what surrounds it", () => {
  const html = `<!doctype html><html lang="en"><title>Tea | Site</title>
    <meta name="author" content="Ann"><meta property="article:published_time" content="2026-01-02">
    <nav><a href="/">Home</a></nav>
    <main><h1>About  tea</h1><p>${prose}</p><aside>Buy now</aside>
      <p hidden>a</p><p style="color: red; display : none">b</p><p aria-hidden="true">c</p>
      <p data-cvn-hidden>d</p></main>
    <footer>Imprint</footer></html>`;
  const { metadata, text, pageType, quality, warnings } = extract(html, `${URL_OF_PAGE}#part`);
  // The h1 wins over the title element, and its double space is collapsed. The address keeps its
  // fragment.
  expect(metadata).toEqual({
    title: "About tea",
    finalUrl: `${URL_OF_PAGE}#part`,
    author: "Ann",
    publishedAtRaw: "2026-01-02",
    language: "en",
    extractorVersion: "cvn-web-document/1",
  });
  expect(text?.replace(/\s+/g, " ").trim()).toBe(`About tea ${prose.trim()}`);
  expect({ pageType, quality, warnings }).toEqual({ pageType: "ARTICLE", quality: "ACCEPT", warnings: [] });
});

// The HTML often omits end tags, as real pages do, so the cases also rely on the parser closing
// list items, rows and cells. In the table the foot is written first and the head last, yet the
// rows must come out as 1, 2, 3.
test.each<[string, string, readonly unknown[]]>([
  [
    "marks and links of a paragraph",
    '<p>Hello <b>wor<i>ld</i></b><br><a href="/a">a</a><a href="javascript:x">b</a><a>c</a></p>',
    [
      {
        type: "paragraph",
        content: [
          { text: "Hello " },
          { text: "wor", bold: true },
          { text: "ld", bold: true, italic: true },
          { text: "\n" },
          { text: "a", href: "https://example.com/a" },
          { text: "b" },
          { text: "c" },
        ],
      },
    ],
  ],
  [
    "code with its language",
    '<pre><code class="x language-sql">select\n  1<br><span>from a</span></code></pre>',
    [{ type: "code", text: "select\n  1\nfrom a", language: "sql" }],
  ],
  [
    "a list that starts late",
    "<ol start=3><li><p>One</p><li>Two<ul><li>Three</ul></ol>",
    [
      {
        type: "list",
        ordered: true,
        start: 3,
        items: [
          [{ type: "paragraph", content: [{ text: "One" }] }],
          [
            { type: "paragraph", content: [{ text: "Two" }] },
            {
              type: "list",
              ordered: false,
              start: 1,
              items: [[{ type: "paragraph", content: [{ text: "Three" }] }]],
            },
          ],
        ],
      },
    ],
  ],
  [
    "a table in the order of its sections",
    "<table><tfoot><tr><td>3</tfoot><tr><td rowspan=2 colspan=x>2<thead><tr><th colspan=9999>1</table>",
    [
      {
        type: "table",
        rows: [
          [true, 1, 1000, "1"],
          [false, 2, 1, "2"],
          [false, 1, 1, "3"],
        ].map(([header, rowSpan, colSpan, text]) => ({
          cells: [{ header, rowSpan, colSpan, blocks: [{ type: "paragraph", content: [{ text }] }] }],
        })),
      },
    ],
  ],
  [
    "a quote",
    "<blockquote><h2>Said</h2></blockquote>",
    [{ type: "quote", blocks: [{ type: "heading", level: 2, content: [{ text: "Said" }] }] }],
  ],
])("%s", (_case, html, blocks) => {
  expect(blocksOf(html)).toEqual(blocks);
});

// Four images give two assets: the third has no address, and the data address of the fourth is
// refused. The paragraph around them must dissolve, or no image would become a block.
test("images are taken from where a page keeps their addresses until it shows them", () => {
  const { assets, blocks } = article(
    `<p><img alt="A" data-src="/a.png" src="/blank.gif"><img srcset="/b.png 1x, /c.png 2x"><img alt="C">
    <img src="data:image/png;base64,AA"></p>`,
  );
  expect(assets).toEqual([
    { id: "image-1", url: "https://example.com/a.png" },
    { id: "image-2", url: "https://example.com/b.png" },
  ]);
  expect(blocks[0]).toEqual({ type: "image", assetId: "image-1", alt: "A" });
});

// The limit beside a password field is 3000 characters. The first page has 2999 and is refused;
// the second has 3199 once its last space is trimmed, and passes.
test.each([
  ["a short page that asks for a password", `<input type=password><p>${"a".repeat(2999)}`, true],
  ["a long one", `<input type=password><article><p>${"a ".repeat(1600)}</article>`, false],
  ["a closed door", `<h1>Access Denied</h1><p>${prose}`, true],
  ["a human-verification challenge", `<div class="a g-recaptcha"></div><p>${prose}`, true],
])("%s", (_case, html, isRefused) => {
  // Wrapped in a function, so that expect can catch what extract throws.
  const read = () => extract(html, URL_OF_PAGE);
  if (isRefused) expect(read).toThrow("sourceAccessDenied");
  else expect(read().quality).not.toBe("REJECT");
});

// An empty result needs a browser if the page has an application root or an external script. A
// short text needs one only if it begins like a loading notice, which is what parts the last two
// cases.
test.each([
  ["an application", '<div id="root"></div><script src="/a.js"></script>', "REJECT", true],
  ["an empty page", "<div></div>", "REJECT", false],
  ["a page that is loading", "<main>Loading…</main>", "REVIEW_REQUIRED", true],
  ["a short page", "<main>Closed today.</main>", "REVIEW_REQUIRED", false],
])("%s", (_case, html, quality, needsBrowser) => {
  expect(extract(html, URL_OF_PAGE)).toMatchObject({ quality, needsBrowser });
});

test("a text in another encoding is no content, but one with a stray bad byte is", () => {
  expect(article("<p>Caf\ufffd</p>").text).toContain("Caf\ufffd");
  // TextDecoder reads UTF-8 by default and puts U+FFFD for bytes that do not fit, instead of
  // throwing. In so short a page more than three of them are too many, while the single one above
  // is let through.
  const misread = new TextDecoder().decode(Buffer.from("b2e8caf7d2aac3bfcceCbdbdcbae", "hex"));
  expect(() => article(`<p>${misread}</p>`)).toThrow("sourceTypeUnsupported");
});

test("lists of links are told from articles, but not from documentation", () => {
  // Each link counts 24 characters, 720 in all. The plain text has 30 lines of 25 characters and
  // 29 line breaks, which makes 779, so links have a share of about 0.92, above the limit of 0.65.
  const links = `<main>${`<p><a href="/a">${"A link with a long text. "}</a></p>`.repeat(30)}</main>`;
  const next = '<link rel="next" href="/2">';
  expect(extract(next + links, URL_OF_PAGE)).toMatchObject({
    pageType: "LISTING",
    warnings: ["webCaptureListing", "webCapturePagination"],
  });
  // The path alone makes the same links documentation: they are charged at a quarter instead of
  // double, and the page type no longer depends on their share.
  expect(extract(links, "https://example.com/docs/a")).toMatchObject({ pageType: "DOCUMENTATION" });
});
