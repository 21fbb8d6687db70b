/*
 * Runs small pieces of markup through `htmlToText` and compares the text, mostly down to its
 * spaces and blank lines. Many elements are left unclosed, as real pages do. Several tests convert
 * the same markup with and without `baseUrl`, because that option switches on the addresses of
 * links, the notes on embedded pages and the words for pictures.
 */
import { expect, test } from "vitest";
import { htmlToText } from "./html.ts";

// In the table with `rowspan`, Sales takes columns 1 and 2, which moves Sum to 3, and Area still
// fills column 0 of the second row, so Q1 starts at 1. In the one with `colspan=12`, cells begin
// only at 0 and 6, so these become two neighbouring columns instead of twelve.
test.each([
  ['<p title="a > b">Caf&eacute;&nbsp;&copy; 1 < 2', "Café © 1 < 2"],
  ["<head><title>x</title></head><body>a<script>b()</script></body><!-- <p>c --><p>d", "a\n\nd"],
  ["<h2><div>A <b>b</b></div></h2><h3></h3>text", "## A b\n\ntext"],
  ["<ul><li>a<ul><li>b</ul><li>c</ul><ol start=3><li>d<li><p>e</p></ol>", "- a\n  - b\n- c\n\n3. d\n\n4. e"],
  ["<ol><li>a<li value=7>b<li>c</ol>", "1. a\n7. b\n8. c"],
  ["<ol type=i><li>a<li>b</ol>", "i. a\nii. b"],
  ["<ul><li><h3>A</h3>text</ul>", "### A\n\ntext"],
  ["<table><tr><th>Name<th>Age</tr> <tr><td><p>Ann</p><td></table>", "Name | Age\nAnn |"],
  ["<table><tr><td colspan=12>Mail<tr><td colspan=6>From<td colspan=6>Ann</table>", "Mail\nFrom | Ann"],
  [
    '<table><tr><th rowspan=2>Area<th colspan="2">Sales<th rowspan=2>Sum<tr><th>Q1<th>Q2<tr><td>North<td>1<td>2<td>3</table>',
    "Area | Sales |  | Sum\n | Q1 | Q2\nNorth | 1 | 2 | 3",
  ],
  ["<table><tr><td><h1>A</h1><p>text</p></td><td>menu</td></tr></table>", "# A\n\ntext\n\nmenu"],
  ["<pre># none\n  x\n</pre>", "```\n# none\n  x\n```"],
  ['<a href="/x">A</a>', "A"],
  ["<b>12.50</b><button>5 left</button><h2><button>When?</button></h2>", "12.50 5 left\n\n## When?"],
  ["5×10<sup>-6</sup> m, 45<sup>1</sup> million, 1<sup>st</sup>", "5×10⁻⁶ m, 45¹ million, 1st"],
])("%s is read as a reader sees it", (html, text) => {
  expect(htmlToText(html)).toBe(text);
});

test("a page within the page isn't passed over, unless nobody sees it", () => {
  const jobs = '<iframe title="Jobs" src="/list">none</iframe>';
  // The frame of one pixel and the one with `display:none` must leave no trace; the last is also
  // never closed.
  const page = `<h1>Jobs</h1>${jobs}<iframe src="/count" width="1" height="1"></iframe><iframe src="/ad" style="display:none">`;
  const options = { baseUrl: "https://a.test/" };
  expect(htmlToText(page, options)).toMatch(/^# Jobs\n\n\[Another page.*: Jobs https:\/\/a\.test\/list\]$/);
  expect(htmlToText(page, { ...options, skipped: ["iframe"] })).toBe("# Jobs");
  // Without a base address frames are skipped altogether, including the words within them.
  expect(htmlToText(page)).toBe("# Jobs");
  const menu = '<object data="menu.pdf" type="application/pdf"><embed src="menu.pdf"></object>';
  // The embed in `menu` repeats its object's file, so it counts once. The logo is dropped for its
  // image type, while the object without `data` has no address of its own and leaves the note to
  // its embed.
  const shown = `${menu}<embed type="image/svg+xml" src="logo.svg"><object><embed src="prices.pdf"></object>`;
  expect(htmlToText(shown, options).match(/\S+(?=\])/g)).toEqual([
    "https://a.test/menu.pdf",
    "https://a.test/prices.pdf",
  ]);
});

test("a page's table shows what its pictures say, where a cell has nothing else", () => {
  const cells = [
    "SSO",
    '<img src="n.png" alt="No">',
    '<b><svg aria-label="Included"><path/></svg></b>',
    "<svg><style>a{}</style><title>Soon</title><path/></svg>",
    "<svg><style>a{}</style><path/></svg>",
    '<i class="fa fa-check"></i>',
    '<span><span class="dashicons dashicons-yes"></span></span>',
    '<span class="tick" title="On request"></span>',
    '<i class="star"></i><i class="star"></i><i class="star-o"></i>',
    '<svg class="lucide-x"><path/></svg>',
    '<img src="space.gif" alt="">',
    '<img alt="Star"> 5',
  ];
  const table = `<table><tr><td>${cells.join("<td>")}</table>`;
  // Pictures speak only in cells without text, so the star before 5 is silent. The empty `alt`
  // leaves its cell blank, but the column stays, which keeps later values in place.
  expect(htmlToText(table, { baseUrl: "https://a.test/" })).toBe(
    "SSO | [No] | [Included] | [Soon] | [picture] | [fa fa-check] | [dashicons dashicons-yes] | [On request] | [star, star, star-o] | [lucide-x] |  | 5",
  );
  expect(htmlToText(table)).toBe("SSO |  |  |  |  |  |  |  |  |  |  | 5");
});

test("what an offer's list crosses out doesn't pass for included, and other pictures stay out of lists", () => {
  const signs = [
    '<i class="fa fa-check"></i>',
    '<a><i class="fa fa-times-circle"></i></a>',
    "<svg><use href='#x'/></svg>",
  ];
  const list = `<ul>${signs.map((sign, index) => `<li><div>${sign} <b>${index}</b></div>`).join("")}</ul>`;
  // Only a sign that reads as a cross is kept: `fa-times-circle` and `#x` match, `fa-check`
  // doesn't. The digits are the text of each item.
  expect(htmlToText(list, { baseUrl: "https://a.test/" })).toBe("- 0\n- [fa fa-times-circle] 1\n- [#x] 2");
  expect(htmlToText(list)).toBe("- 0\n- 1\n- 2");
});

test("a date or price that is struck out doesn't pass for one that holds", () => {
  // The `del` within `s` gets no marks of its own, as doubled ones would garble the text, and the
  // blank `s` gets none at all.
  const page =
    '<ul><li><s>12 May <del>Rome</del></s><li><del>€199</del><ins>€149</ins><s> </s></ul><p>Due <span style="text-decoration: line-through">5 May</span> 6 May';
  expect(htmlToText(page)).toBe("- ~~12 May Rome~~\n- ~~€199~~€149\n\nDue ~~5 May~~ 6 May");
});

test("elements that are never closed cost neither time nor text, and hide what they hid", () => {
  // No `font` is closed, so the nesting would deepen with every word if the markup weren't split
  // first. Time isn't measured here; slowness shows only if the runner gives up.
  const words = Array.from({ length: 20_000 }, (_, index) => `w${index}`);
  expect(htmlToText(words.map((word) => `<p>${word}<font>`).join(""))).toBe(words.join("\n\n"));
  const nested = "<div>".repeat(250);
  // The svg hides `b` however deep it lies, and ends at its own closing tag, so `c` is shown. The
  // open `nav` hides all up to the end.
  expect(htmlToText(`a<svg>${nested}b</svg>c<nav>${nested}d`, { skipped: ["nav"] })).toBe("a\n\nc");
});

// One link or button that leads on keeps its whole menu, so the plain 1 stays beside the button 2.
// In the last row nothing does: page numbers have one to three digits and don't start with 0,
// which rules out both the cart's 0 and 2026.
test.each([
  ['<a href="/?page=2" rel="next">Next</a>', "Next [https://a.test/?page=2]"],
  ['<a href="/page/2/">Older posts</a>', "Older posts [https://a.test/page/2/]"],
  ["<ul><li><span>1</span><li><button><span>2</span></button></ul>", "- 1\n- 2"],
  ['<a href="/about">About</a><a href="/cart"><b>0</b></a><a href="/2026">2026</a>', undefined],
])("a menu is left out unless it leads to a list's other pages: %s", (menu, text) => {
  const page = `<nav><a href="/">Home</a></nav><p>Tender 1</p><nav>${menu}</nav>`;
  const options = { baseUrl: "https://a.test/", withoutMenus: true };
  expect(htmlToText(page, options)).toBe(["Tender 1", text].filter(Boolean).join("\n\n"));
});
