/*
 * Follows a brief from a stubbed news feed and a scripted model to the home page, with the
 * application killed halfway. The feed comes through a local proxy, one layout call is left
 * hanging to fix the moment of the crash, and the number of calls per stage then shows what was
 * asked again. The environment is stubbed before the schedule changes and cleared before the
 * restart.
 */
import type { TodayBriefBatch } from "@corvane/client-sdk/todayHome/briefBatches.ts";
import { expect, onTestFinished, vi } from "vitest";
import {
  startProviderServer,
  TEST_PROVIDER_KEY,
} from "../platform/control-plane/models/testing/providerServer.ts";
import { connectTestModel } from "../platform/control-plane/models/testing/connectTestModel.ts";
import { workspaceScopeOf } from "../platform/control-plane/workspaces/membership.ts";
import { NEWS_FEED_VARIABLE } from "../platform/control-plane/todayHome/briefs/news.ts";
import { serve } from "../src/host/testing/httpServer.ts";
import { scriptBrief } from "../src/main/todayHome/brief/testing/briefScript.ts";
import { journey } from "./support/journey.ts";
import { until } from "./support/workbench.ts";

/** The same news, whatever they are searched by. */
async function serveNews(): Promise<void> {
  // An hour before now, so the news is recent on whatever day the test runs.
  const published = new Date(Date.now() - 60 * 60_000).toUTCString();
  const items = [
    "四分钟核对采购单",
    "电子发票归档新规",
    "夜间排产省电一成",
    "每小时起身三分钟",
    "图书馆延长开放",
  ].map(
    (title, index) => `<item><title>${title}</title><link>http://news.example/${index}</link>
      <description>${title}，${"详情见正文。".repeat(40)}</description><pubDate>${published}</pubDate></item>`,
  );
  // As the proxy, this server gets the requests for the feed's host itself, so the name
  // `feeds.example` never has to resolve.
  const proxy = await serve((_request, response) =>
    response
      .writeHead(200, { "content-type": "text/xml" })
      .end(`<rss><channel>${items.join("")}</channel></rss>`),
  );
  vi.stubEnv("HTTP_PROXY", proxy);
  vi.stubEnv(NEWS_FEED_VARIABLE, "http://feeds.example/?q={query}");
  onTestFinished(() => void vi.unstubAllEnvs());
}

journey(
  "the brief is written behind another page and goes on after a crash, paying for nothing twice",
  async ({ app }) => {
    await serveNews();
    using provider = await startProviderServer(["swift"]);
    const reached = Promise.withResolvers<void>();
    let isCrashed = false;
    const script = scriptBrief({
      summary(_call, usual) {
        // Keeps the usual cards and only sets their next step, which gives the button clicked at
        // the end a known label and prompt.
        const { cards } = usual() as { readonly cards: readonly object[] };
        return {
          cards: cards.map((card) => ({ ...card, nextStep: { label: "列出影响", prompt: "列出影响" } })),
        };
      },
      layout({ count }, usual) {
        // `isCrashed` lets the same call through after the restart; without it, a repeated layout
        // with a count of 2 would hang again.
        if (count !== 2 || isCrashed) return usual();
        reached.resolve();
        // Never settles: the model's answer is still outstanding when the process is killed.
        return new Promise<never>(() => {});
      },
    });
    provider.answer = (messages) => script.answer(messages);
    const { id } = app.workspace;
    const { baseUrl } = provider;
    connectTestModel(app.plane, workspaceScopeOf(app.plane, id), {
      baseUrl,
      models: ["swift"],
      apiKey: TEST_PROVIDER_KEY,
    });
    await app.open("/issues");
    // Midnight has passed at any hour of the day, so the morning edition is already due.
    await app.client.updateTodayBriefScheduleV1(id, '"1"', { morningAt: "00:00" }, app.accessToken());
    // The kill must wait for this, or it could come before any card was finished.
    await reached.promise;
    isCrashed = true;
    // The application is started anew, and would take the proxy for its own.
    vi.unstubAllEnvs();
    await app.quit("SIGKILL");
    await app.restart();

    const editions = () =>
      app.invoke<TodayBriefBatch[]>("productSettings.listTodayBriefBatches", id, "zh-CN");
    await until("the edition is there", async () => (await editions()).length > 0);
    // Five news items make five calls of a stage. Layout has six, because the call cut off by the
    // crash is made once more; facts, summaries and editorials are not asked for again.
    const counts = Object.fromEntries(
      Map.groupBy(script.stages(), (stage) => stage)
        .entries()
        .map(([stage, calls]) => [stage, calls.length]),
    );
    // The last review looks at each card once more.
    expect(counts).toEqual({ facts: 1, summary: 5, editorial: 5, review: 10, layout: 6, "layout-review": 5 });

    await app.open("/home");
    const [card, companion] = [
      app.page.locator("[data-slot=brief-card]").first(),
      app.page.locator("[data-slot=today-companion]"),
    ];
    await card.getByRole("heading").click();
    await app.page.locator("[data-slot=today-side] [data-slot=brief-evidence] blockquote").waitFor();
    // The prompt has to arrive in the companion as the member's own message.
    await card.getByRole("button", { name: "列出影响" }).click();
    await companion.locator("[data-slot=user-message]").getByText("列出影响").waitFor();
  },
);
