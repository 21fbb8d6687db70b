import { researchTodayNewsWebSearch } from "@corvane/assistant-runtime/news/research.ts";
import type { TodayNewsSearchContext } from "@corvane/client-sdk/todayHome/brief/news.ts";
import type { requestPublic } from "@corvane/web/publicRequest.ts";
import { expect, test } from "vitest";
import { searchNews } from "./news.ts";

type Read = typeof requestPublic;

const context: TodayNewsSearchContext = {
  locale: "en-US",
  timeZone: "Europe/Berlin",
  kind: "morning",
  materialKind: "news",
  topics: ["policy"],
  focusTopics: ["green tea"],
  avoidTopics: ["Golf"],
};
const feed = "https://feeds.example.com/?q={query}";
const { signal } = new AbortController();

/**
 * The tags in the description are escaped, so the XML parser yields them as text and the search
 * still has to strip them to get "Short".
 */
const item = (title: string, link: string) => `<item><title>${title}</title><link>${link}</link>
  <description>&lt;b&gt;Short&lt;/b&gt;</description><pubDate>Mon, 04 May 2026 08:00:00 GMT</pubDate></item>`;

/** Serves each address its text; any other one can't be reached. */
function web(pages: Readonly<Record<string, string>>) {
  const asked: string[] = [];
  const read = async ({ url }: { readonly url: URL }) => {
    asked.push(url.href);
    const body = pages[url.href];
    // Thrown inside an async function, so the caller sees a rejected request, as with a host that
    // doesn't answer.
    if (body === undefined) throw new Error("WEB_UNREACHABLE");
    return {
      status: 200,
      headers: { "content-type": "text/html" },
      body: Buffer.from(body),
      isCut: false,
      url,
    };
  };
  return { asked, read: read as unknown as Read };
}

test("news come from a feed for what the member follows, and none that they avoid", async () => {
  // Only the "green tea" feed is served. The search for "policy" is rejected, yet the result isn't
  // unavailable, because one search succeeded.
  const { asked, read } = web({
    "https://feeds.example.com/?q=green%20tea": `<rss><channel>${item("Tea &amp;amp; rules", "https://a.org/1")}
      ${item("Golf cup", "https://a.org/2")}${item("Local", "javascript:alert(1)")}</channel></rss>`,
  });
  const result = await searchNews(context, signal, feed, read);
  // "Golf cup" goes because of the avoided topic, though the case differs once both are lowered;
  // "Local" goes because its link is neither http nor https.
  expect(result).toEqual({
    unavailable: false,
    items: [
      expect.objectContaining({
        url: "https://a.org/1",
        summary: "Short",
        publisher: "a.org",
        publishedAt: "2026-05-04T08:00:00.000Z",
        focusEvidence: "green tea",
      }),
    ],
  });
  // The focus topic is asked for before the general one, whose words come from newsTopicQuery and
  // not from the topic's own name.
  expect(asked).toEqual([
    "https://feeds.example.com/?q=green%20tea",
    "https://feeds.example.com/?q=regulation",
  ]);
  expect(await searchNews(context, signal, feed, web({}).read)).toEqual({ items: [], unavailable: true });
});

test("the page behind a short summary is read without its scripts, and costs nothing when it can't be", async () => {
  const long = "The town office compares its orders with the contracts before a clerk confirms them.";
  // The same sentence also stands in the script, the menu and the comment, each with its own last
  // word, so a leak from any of them would show up in the summary.
  const { read } = web({
    "https://a.org/1": `<html><head><style>p{}</style><script>var a = "<p>${long} evil</p>"</script></head>
      <nav><p>${long} menu</p></nav><!-- <p>${long} comment</p> -->
      <article><p>${long}<p>Too short</p><p>${long}&nbsp;It saves 22&#160;minutes.</p></article>`,
  });
  const news = (url: string) => ({
    id: url,
    url,
    title: "Orders",
    summary: "Short",
    publisher: "A",
    publishedAt: "2026-05-04",
    topics: [],
  });
  const answer = { items: ["https://a.org/1", "https://a.org/2"].map(news), unavailable: false };
  const { items } = await researchTodayNewsWebSearch(answer, context, signal, read);
  // The short paragraph is left out, both kinds of non-breaking space come out as plain ones, and
  // the second item keeps its summary because its page isn't served.
  expect(items.map(({ summary }) => summary)).toEqual([`${long}\n${long} It saves 22 minutes.`, "Short"]);
  const foreign = { items: [news("file:///etc/passwd")], unavailable: false };
  expect(await researchTodayNewsWebSearch(foreign, context, signal, read)).toEqual({
    items: [],
    unavailable: true,
  });
});
