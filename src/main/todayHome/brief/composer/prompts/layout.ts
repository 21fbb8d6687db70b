/*
 * Builds the messages that ask a model to arrange finished cards into an interface. The system
 * message holds the output protocol and the catalog of components; the user message holds the
 * task, whose text todayBriefPlaygroundPrompt can build from the cards. When there is a current
 * layout, it follows as a message of its own, to be improved on.
 */
import type { StaticViewSpec } from "@corvane/client-sdk/structuredViews/catalog.ts";
import type { TodayBriefContentCard } from "@corvane/client-sdk/todayHome/brief/content.ts";
import { demoCatalog } from "@corvane/client-sdk/todayHome/brief/layout/catalog.ts";
import { present } from "@corvane/client-sdk/validation/values.ts";
import type { Locale } from "@corvane/localization/locales.ts";
import * as z from "zod/mini";
import { payload, system, type BriefMessage } from "../model.ts";
import type { ReadingPlan } from "../reviews.ts";
import { todayBriefPlaygroundTemplate } from "./playgroundTemplate.ts";

/** The task of the layout: how to arrange, and what. Sources stay out of it, and what a next step says. */
export function todayBriefPlaygroundPrompt(
  content: readonly TodayBriefContentCard[],
  locale: Locale,
  readingPlan?: ReadingPlan,
): string {
  // factKeys is set to undefined to keep it out of the JSON, and nextStep is cut down to its
  // label. A card without a next step stays without one.
  const cards = content.map(({ nextStep, ...card }) =>
    present({ ...card, factKeys: undefined, nextStep: nextStep && { label: nextStep.label } }),
  );
  const pack = JSON.stringify(present({ locale, cards, readingPlan }), undefined, 2);
  return `${todayBriefPlaygroundTemplate}\n\n【本期内容包】\n${pack}\n【内容包结束】`;
}

/**
 * Filled at the first call and kept for the life of the module, since converting the schemas gives
 * the same text each time. A later change to the catalog wouldn't show up.
 */
let described: string | undefined;

/** Each allowed component with the schema of its properties. */
function catalogText(): string {
  described ??= Object.entries(demoCatalog.components)
    .filter(([type]) => demoCatalog.isAllowed(type))
    .map(([type, schema]) => {
      // With io "input", properties that have a default aren't listed as required, which the
      // protocol relies on when it says that those may be omitted. With "any", a type that JSON
      // Schema can't express becomes an open schema instead of throwing.
      const {
        $schema: _,
        additionalProperties: __,
        ...props
      } = z.toJSONSchema(schema as z.ZodMiniType, {
        io: "input",
        unrepresentable: "any",
      });
      return `${type}: ${JSON.stringify(props)}`;
    })
    .join("\n");
  return described;
}

const protocol = (
  locale: Locale,
) => `你负责把内容排成界面。只输出一个完整的 JSON 对象：{"root":"元素 id","elements":{"元素 id":{"type":"组件名","props":{},"children":["子元素 id"]}}}。
每个元素只有 type、props 和可选的 children；children 按显示顺序列出子元素 id，每个元素只使用一次。不输出 state、事件、解释或 Markdown。可见文字使用 ${locale}。
只能使用以下组件及其声明的 props（JSON Schema；不在 required 中的可以省略）：
${catalogText()}`;

/** Asks for a layout, or for a better one than the current. */
export const demoMessages = ({
  prompt,
  currentSpec,
  locale,
}: {
  readonly prompt: string;
  readonly currentSpec?: StaticViewSpec | undefined;
  readonly locale: Locale;
}): BriefMessage[] => [
  system(protocol(locale)),
  { role: "user", content: prompt },
  ...(currentSpec ? [payload({ currentSpec })] : []),
];
