/*
 * Plays the language model for a brief in tests. The answer function works out from the first
 * message which stage is asking, takes that stage's material from the messages and builds a reply
 * from it. A test can replace the reply of a stage and still get the usual one to alter.
 * Recognised questions go into one list, shared by the returned members, so a test can see what
 * was asked and in which order.
 */
import { isRecord, parseJson, valueAt, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import type {
  ChatScript,
  ScriptedAnswer,
} from "../../../../../platform/control-plane/models/testing/providerServer.ts";

/** What a question of the brief asks for. */
export type ScriptStage =
  | "facts"
  | "summary"
  | "editorial"
  | "review"
  | "correction"
  | "layout"
  | "layout-review";

export interface ScriptCall {
  readonly stage: ScriptStage;
  /** Whether an answer before this one could not be used. */
  readonly isRepair: boolean;
  /** The question's material. */
  readonly material: ValueRecord;
  /** How often this stage has been asked, from 1. */
  readonly count: number;
}

/**
 * The second argument builds the usual answer on demand, so a test can change one detail of it.
 * Promise<never> admits an answer that rejects or never settles.
 */
type Answers = Partial<
  Record<
    ScriptStage,
    (call: ScriptCall, usual: () => object) => object | string | ScriptedAnswer | Promise<never>
  >
>;

/**
 * Compared as prefixes of the first message. Two stages have no entry: "facts" is known by its
 * sources array, and "correction" by a later message of a summary.
 */
const OPENINGS: readonly (readonly [string, ScriptStage])[] = [
  ["你是一位个人晨报的编辑", "summary"],
  ["你是个人晨报的终审编辑", "editorial"],
  ["你是事实核查员", "review"],
  ["请检查布局中", "layout-review"],
  ["你负责把内容排成界面", "layout"],
];

/**
 * A value that is no record becomes an empty one, so callers can use `in` and look up keys without
 * a check.
 */
const recordIn = (text = ""): ValueRecord => {
  const value = parseJson(text);
  return isRecord(value) ? value : {};
};

type Rows = readonly ValueRecord[];

/** What a diligent model says: one card for the facts that it is given, without a mistake. */
const usualAnswers: Readonly<Record<ScriptStage, (material: ValueRecord) => object>> = {
  facts: ({ sources }) => ({
    facts: (sources as Rows).map(({ sourceId, text }, index) => {
      // The first line of a source is both the fact's text and its quote, so the quote occurs word
      // for word in the source.
      const [quote = ""] = String(text).split("\n");
      const kind = String(sourceId).startsWith("news:") ? "news" : "business";
      return {
        key: `${kind}-${index}-${String(sourceId)}`,
        kind,
        text: quote,
        evidence: [{ sourceId, quote }],
      };
    }),
  }),
  summary: ({ facts }) => {
    const [first, ...others] = facts as Rows;
    if (!first) return { cards: [] };
    // The key "news-0-news:n1" gives "card-news-0-news-n1". The cut to 60 characters counts the
    // prefix too.
    const id = `card-${String(first["key"])
      .toLowerCase()
      .replace(/[^a-z0-9]+/g, "-")}`.slice(0, 60);
    return {
      cards: [
        {
          id,
          title: first["text"],
          points: others.map(({ text }) => ({ text })),
          factKeys: [first, ...others].map(({ key }) => key),
        },
      ],
    };
  },
  // The first point becomes the focus and the others support it. A card without points gets its
  // title and a full stop as focus.
  editorial: ({ draft }) => ({
    edition: (draft as Rows).map(({ points, ...card }) => ({
      ...card,
      focus: (points as Rows)[0] ?? { text: `${String(card["title"])}.` },
      supporting: (points as Rows).slice(1),
      question: "What has changed?",
      priority: "lead",
      relationship: "explanation",
    })),
  }),
  review: ({ cards }) => ({ cards: (cards as Rows).map(({ id }) => ({ id, issues: [] })) }),
  correction: ({ cards }) => ({ cards }),
  layout: ({ cards }) => ({
    root: "page",
    elements: {
      page: {
        type: "Page",
        props: { background: "gradient" },
        children: (cards as Rows).map(({ id }) => id),
      },
      ...Object.fromEntries(
        (cards as Rows).flatMap(({ id, title, points }) => [
          [id, { type: "Card", props: { title, variant: "glass" }, children: [`${String(id)}-text`] }],
          [
            `${String(id)}-text`,
            { type: "Text", props: { text: (points as Rows).map(({ text }) => text).join("\n") || "–" } },
          ],
        ]),
      ),
    },
  }),
  "layout-review": () => ({ issues: [] }),
};

/** Answers the questions of a brief, each stage as usual unless the test says otherwise. */
export function scriptBrief(answers: Answers = {}) {
  const calls: ScriptCall[] = [];
  const answer: ChatScript = async (messages) => {
    const [first, second, ...rest] = messages.map(({ content }) => content);
    const opening = OPENINGS.find(([text]) => first?.startsWith(text));
    const question = recordIn(first);
    // Undefined means that the question is not one of a brief; it is not recorded either.
    if (!opening && !Array.isArray(question["sources"])) return undefined;
    const last = recordIn(rest.at(-1));
    const isRepair = "failure" in last || "repairReason" in question;
    let stage = opening?.[1] ?? "facts";
    let material = stage === "facts" ? question : recordIn(second);
    // The layout's material stands between two markers inside a longer prompt. `[^]*` also matches
    // line breaks, and without the markers the material is empty.
    if (stage === "layout") material = recordIn(/【本期内容包】([^]*)【内容包结束】/.exec(second ?? "")?.[1]);
    // A correction opens like a summary; only a later message with "issues" tells them apart, and
    // that message becomes the material.
    const correction = stage === "summary" ? rest.map(recordIn).find((each) => "issues" in each) : undefined;
    if (correction) {
      stage = "correction";
      material = correction;
    }
    // Counted before the call is added, hence the + 1. The stage is final by now, so corrections
    // do not raise the count of summaries.
    const call = {
      stage,
      isRepair,
      material,
      count: calls.filter((each) => each.stage === stage).length + 1,
    };
    calls.push(call);
    const usual = () => usualAnswers[stage](material);
    const said = await Promise.resolve<object | string>(answers[stage]?.(call, usual) ?? usual());
    if (typeof said === "string") return said;
    // An object with content or failure goes out as a provider's answer; other objects are sent as
    // the JSON text a model would write.
    return valueAt(said, "content") !== undefined || valueAt(said, "failure") !== undefined
      ? (said as ScriptedAnswer)
      : JSON.stringify(said);
  };
  return { answer, calls, stages: () => calls.map(({ stage }) => stage) };
}
