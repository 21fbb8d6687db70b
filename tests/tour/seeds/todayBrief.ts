/*
 * Builds two morning editions of the daily brief from fixed cards and saves them through the
 * application. Each card carries both its content and the visual elements that illustrate it.
 * `seedTodayBrief` separates the two, derives facts with evidence from the to-dos and the news
 * item, and joins the elements into one tree under a page. The keys hold it together: a card's
 * `factKeys` must name a to-do or the news item.
 */
import type { TodayBriefContentCard } from "@corvane/client-sdk/todayHome/brief/content.ts";
import { createTodayBriefEdition } from "@corvane/client-sdk/todayHome/brief/edition/stored.ts";
import type { SignedInApplication } from "../../support/signedInApplication.ts";

/**
 * Taken from the function's own parameter, so the elements below are checked against whatever it
 * accepts.
 */
type Elements = Parameters<typeof createTodayBriefEdition>[0]["spec"]["elements"];

const DAY_MS = 24 * 60 * 60_000;

/**
 * Key, title and text. The key serves as the fact's key, as part of its source id and as the id of
 * the external to-do.
 */
const TODOS = [
  ["budget", "2027 年度市场预算", "留在一季度 246 万元，移到二季度 182 万元。财务 17:00 关闭预算表。"],
  ["visits", "华东区客户回访", "21 份记录已整理好 18 份，缺的三份都在苏州。"],
  ["offer", "Norden 年度框架合同", "法务已看过第三稿，等采购确认付款条件。"],
] as const;

const NEWS = {
  id: "port",
  url: "https://news.example.com/port",
  title: "Hamburg port delays ease after strike",
  summary: "Containers still wait up to five days; carriers expect normal service by mid-January.",
  publisher: "Harbour Daily",
  topics: ["logistics"],
};

/**
 * The figures agree with the to-dos: 246 - 182 gives the 64 in the first summary, and 18 of 21 is
 * 85.7 percent, shown as 86. Element ids share one namespace with the card ids and `page`, so a
 * repeated id would replace an earlier element.
 */
const CARDS: readonly (TodayBriefContentCard & { readonly elements: Elements })[] = [
  {
    id: "budget",
    eyebrow: "要你决定 · 2027 年度市场预算",
    title: "区域活动放在一季度，还是移到二季度",
    summary: "移到二季度能少支出 64 万元，但春季发布会前就没有客户场次了。",
    points: [],
    factKeys: ["budget"],
    nextStep: { label: "起草给 Maya 的答复", prompt: "起草答复" },
    elements: {
      "budget-chart": {
        type: "BarChart",
        props: {
          title: "支出，万元",
          items: [
            { label: "留在一季度", value: 246 },
            { label: "移到二季度", value: 182 },
          ],
        },
      },
    },
  },
  {
    id: "visits",
    eyebrow: "有进展 · 客户回访",
    title: "华东区只差三位联系人",
    points: [],
    factKeys: ["visits"],
    elements: {
      "visits-progress": { type: "Progress", props: { label: "已整理", value: 86, valueLabel: "18 / 21" } },
    },
  },
  {
    id: "port",
    eyebrow: "行业 · 航运",
    title: NEWS.title,
    summary: NEWS.summary,
    points: [],
    factKeys: ["port"],
    elements: {},
  },
  {
    id: "offer",
    eyebrow: "接下来 · 采购",
    title: "Norden 合同只等付款条件",
    points: [],
    factKeys: ["offer"],
    nextStep: { label: "列出待确认的条款", prompt: "列出条款" },
    elements: {
      "offer-stages": {
        type: "StageStrip",
        props: {
          items: [
            { label: "法务", state: "complete" },
            { label: "采购", state: "current" },
            { label: "签署", state: "upcoming" },
          ],
        },
      },
    },
  },
];

/** The editions of two days, as a model could have written them. */
export async function seedTodayBrief(app: SignedInApplication, leadTitle?: string): Promise<void> {
  // Copies the first card instead of changing the shared constant, so a later call starts from the
  // original title.
  const cards = CARDS.map((card, index) =>
    index === 0 && leadTitle !== undefined ? { ...card, title: leadTitle } : card,
  );
  const facts = [...TODOS, ["port", NEWS.title, NEWS.summary] as const].map(([key, , text]) => ({
    key,
    kind: key === "port" ? ("news" as const) : ("business" as const),
    text,
    evidence: [{ sourceId: key === "port" ? "news:port" : `external-todo:${key}`, quote: text }],
  }));
  const page = { type: "Page", props: {}, children: cards.map(({ id }) => id) } as const;
  // Flattens each card into its own entry followed by its elements. `budget` yields a Card whose
  // children are `["budget-chart"]`, then the chart itself. The `port` card has no elements and so
  // no children.
  const elements = cards.flatMap(({ id, title, elements: own }) => [
    [id, { type: "Card", props: { title }, children: Object.keys(own) }] as const,
    ...Object.entries(own),
  ]);
  const content = cards.map(({ elements: _elements, ...card }) => card);
  const spec = { root: "page", elements: Object.fromEntries([["page", page], ...elements]) } as const;
  // The older edition is saved first. Neither is from today: they were generated 48 and 24 hours
  // ago.
  for (const daysAgo of [2, 1]) {
    const generatedAt = new Date(Date.now() - daysAgo * DAY_MS).toISOString();
    const edition = createTodayBriefEdition(
      { version: 1, content, spec },
      {
        kind: "morning",
        localDate: generatedAt.slice(0, 10),
        locale: "zh-CN",
        generatedAt,
        facts: { facts },
        input: {
          tasks: [],
          conversations: [],
          memories: [],
          externalTodoItems: TODOS.map(([id, title, summary]) => ({ id, title, summary })),
          news: [{ ...NEWS, publishedAt: generatedAt }],
        },
      },
    );
    await app.invoke("productSettings.saveTodayBriefBatch", app.workspace.id, "zh-CN", edition);
  }
}
