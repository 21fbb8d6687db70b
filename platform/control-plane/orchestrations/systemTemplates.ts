/*
 * Builds the example orchestrations from a table of steps whose wording is held in four languages.
 * For one locale, each table entry becomes a template: its words are picked for that locale, and
 * its steps become nodes placed on a canvas and joined by edges. Ids are computed from positions
 * in the table, not drawn at random, so two calls with the same locale give equal ids. The order
 * of the table, of the steps and of the supported locales is therefore part of the data.
 */
import { newNodeConfiguration } from "@corvane/client-sdk/orchestrations/components/registry.ts";
import type { OrchestrationEdge, OrchestrationNode } from "@corvane/client-sdk/orchestrations/graph.ts";
import type { OrchestrationTemplateGraph } from "@corvane/client-sdk/orchestrations/productRecords.ts";
import type { ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import { supportedLocales, type Locale } from "@corvane/localization/locales.ts";
import { formatMessage } from "@corvane/localization/messageFormat.ts";
import type { Message } from "@corvane/localization/messages/define.ts";

/** Examples to start from, in the member's language. What only a workspace knows, such as a model, is left to fill in. */

interface Step {
  readonly component: string;
  readonly label: Message;
  /**
   * Called with the translator while the graph is built, so that prompts come out in the same
   * language as the labels.
   */
  readonly config?: (text: (message: Message) => string) => ValueRecord;
  /** The step that it follows, if it isn't the one before it, and by which way. */
  readonly after?: { readonly step: number; readonly outcome?: string };
}

export interface SystemTemplate {
  readonly id: string;
  /** Each language has its own, so that an orchestration is made from what its creator has seen. */
  readonly templateVersionId: string;
  readonly name: string;
  readonly description: string;
  readonly category: string;
  readonly graph: OrchestrationTemplateGraph;
}

/**
 * An entry before translation, where each text still holds its wording for all languages.
 */
interface TemplateSource {
  readonly name: Message;
  readonly description: Message;
  readonly category: Message;
  readonly steps: readonly Step[];
}

/**
 * Gives the fixed id for a kind, a template index and a sub-index. Node 2 of template 1 gets kind
 * 0002 and 1 * 1000 + 2, so its last group is 000000001002. A template must stay below 1000 steps,
 * or its ids would run into those of the next one.
 */
const idOf = (kind: number, template: number, index = 0) =>
  `0c0e5a00-${String(kind).padStart(4, "0")}-4000-8000-${String(template * 1000 + index).padStart(12, "0")}`;
/**
 * Keeps the ids of different kinds apart where template and index are the same. Workspaces store
 * the TEMPLATE ids with their own forms, so that number must not change.
 */
const [TEMPLATE, NODE, EDGE, VERSION] = [1, 2, 3, 4];

/**
 * Writes the placeholder by which a later step reads an earlier one's result. Both numbers are
 * indexes into sources and steps, and nothing checks them here, so moving an entry means
 * renumbering its references.
 */
const outputOf = (template: number, step: number, port: string) =>
  `{{upstream.${idOf(NODE, template, step)}.outputs.${port}}}`;

/**
 * Shared first step of the templates below, which read it as step 0.
 */
const request: Step = {
  component: "native.user-input",
  label: ["输入", "Input", "入力", "입력"],
  config: () => ({ inputRequired: true }),
};
const research: Message = ["研究", "Research", "調査", "조사"];
const work: Message = ["协作", "Teamwork", "共同作業", "협업"];

/**
 * The index of an entry goes into its ids and must match the first argument of outputOf in its
 * configs. Add new entries at the end: moving one would give it another template's id, and a form
 * that a workspace saved for that id would then replace the wrong template.
 */
const sources: readonly TemplateSource[] = [
  {
    name: ["网页摘要", "Summarise a web page", "ウェブページの要約", "웹 페이지 요약"],
    description: [
      "输入一个网址，得到这个网页的要点。",
      "Give it an address and get the main points of the page.",
      "アドレスを入力すると、そのページの要点が得られます。",
      "주소를 입력하면 그 페이지의 요점을 알려 줍니다.",
    ],
    category: research,
    steps: [
      request,
      {
        component: "native.web-crawler",
        label: ["读取网页", "Read the page", "ページを読む", "페이지 읽기"],
        config: () => ({ url: outputOf(0, 0, "out"), depth: 0, maxPages: 1 }),
      },
      {
        component: "native.llm",
        label: ["总结", "Summarise", "要約", "요약"],
        config: (text) => ({
          system_prompt: text([
            "用五个以内的要点总结给出的网页。只写网页里有的内容。",
            "Summarise the page in at most five points. Say only what the page says.",
            "ページの内容を五点以内で要約してください。ページにあることだけを書いてください。",
            "페이지를 다섯 가지 이내의 요점으로 요약하세요. 페이지에 있는 내용만 쓰세요.",
          ]),
          messages: [{ role: "user", content: outputOf(0, 1, "out") }],
        }),
      },
      {
        component: "native.output",
        label: ["摘要", "Summary", "要約", "요약"],
        // A model's result is read from its text port, the crawler's from out. The edges in
        // buildGraph follow the same split.
        config: () => ({ template: outputOf(0, 2, "text") }),
      },
    ],
  },
  {
    name: ["主题调研", "Research a topic", "テーマの調査", "주제 조사"],
    description: [
      "搜索互联网，并把结果整理成带来源的简报。",
      "Searches the web and writes a short report that names its sources.",
      "ウェブを検索し、出典を示した短いレポートにまとめます。",
      "웹을 검색하고 출처를 밝힌 짧은 보고서를 작성합니다.",
    ],
    category: research,
    steps: [
      request,
      {
        component: "native.web-search",
        label: ["搜索", "Search", "検索", "검색"],
        config: () => ({ query: outputOf(1, 0, "out") }),
      },
      {
        component: "native.llm",
        label: ["撰写简报", "Write the report", "レポートを書く", "보고서 작성"],
        config: (text) => ({
          system_prompt: text([
            "根据搜索结果写一份简报。每个事实后面注明来源网址；没有找到的内容请直说。",
            "Write a short report from the search results. Name the source's address after each fact, and say what was not found.",
            "検索結果から短いレポートを書いてください。事実ごとに出典のアドレスを示し、見つからなかったことはそう書いてください。",
            "검색 결과로 짧은 보고서를 쓰세요. 사실마다 출처 주소를 밝히고, 찾지 못한 것은 그렇다고 쓰세요.",
          ]),
          messages: [{ role: "user", content: outputOf(1, 1, "out") }],
        }),
      },
      {
        component: "native.output",
        label: ["简报", "Report", "レポート", "보고서"],
        config: () => ({ template: outputOf(1, 2, "text") }),
      },
    ],
  },
  {
    name: ["起草并审批", "Draft and approve", "下書きと承認", "초안 작성과 승인"],
    description: [
      "由模型起草，由同事审批后才发布结果。",
      "A model writes a draft, and a colleague approves it before it goes out.",
      "モデルが下書きし、同僚が承認してから結果を出します。",
      "모델이 초안을 쓰고, 동료가 승인한 뒤에 결과를 내보냅니다.",
    ],
    category: work,
    steps: [
      request,
      {
        component: "native.llm",
        label: ["起草", "Draft", "下書き", "초안"],
        config: () => ({ messages: [{ role: "user", content: outputOf(2, 0, "out") }] }),
      },
      {
        component: "native.member",
        label: ["审批", "Approval", "承認", "승인"],
        config: () => ({ task_kind: "APPROVAL", instructions: outputOf(2, 1, "text") }),
      },
      {
        component: "native.output",
        label: ["已批准", "Approved", "承認済み", "승인됨"],
        // Reads the draft from step 1 although it follows step 2, since a placeholder may reach
        // past the direct predecessor.
        config: () => ({ template: outputOf(2, 1, "text") }),
        after: { step: 2, outcome: "approved" },
      },
      {
        component: "native.output",
        label: ["未批准", "Rejected", "却下", "거절됨"],
        // Without after, this step would count as following step 3, the approved output, and not
        // the approval.
        config: () => ({ template: outputOf(2, 2, "comment") }),
        after: { step: 2, outcome: "rejected" },
      },
    ],
  },
];

const NODE_GAP = 140;
const LANE_GAP = 320;

/**
 * Goes through the steps in order, so a step can follow only one that stands earlier in the list.
 * A step whose source isn't in nodes yet gets the start position and no edge.
 */
function buildGraph(template: number, steps: readonly Step[], text: (message: Message) => string) {
  const nodes: OrchestrationNode[] = [];
  const edges: OrchestrationEdge[] = [];
  // Gives -1 for the first step, which finds no node and so marks the start.
  const sourceOf = (index: number) => steps[index]?.after?.step ?? index - 1;
  steps.forEach(({ component, label, config, after }, index) => {
    const source = nodes[sourceOf(index)];
    // Branches stand side by side below the step that they leave.
    const lanes = steps.flatMap((_step, other) => (sourceOf(other) === sourceOf(index) ? [other] : []));
    // Centres the lanes on their source. Two branches get -0.5 and 0.5, so below a node at x 240
    // they stand at 80 and 400; a lone follower gets 0 and stays in line.
    const lane = lanes.indexOf(index) - (lanes.length - 1) / 2;
    // In config the later parts win: the component's defaults, then the step's own values, then
    // the translated label.
    const node = {
      id: idOf(NODE, template, index),
      componentKey: component,
      position: source
        ? { x: source.position.x + lane * LANE_GAP, y: source.position.y + NODE_GAP }
        : { x: 240, y: 80 },
      config: { ...newNodeConfiguration(component), ...config?.(text), label: text(label) },
      frozen: false,
      minimized: false,
    };
    nodes.push(node);
    if (!source) return;
    // The target's index is enough for a unique id, because a step has at most one source. The
    // mapping is added only for a step that names an outcome.
    edges.push({
      id: idOf(EDGE, template, index),
      sourceNodeId: source.id,
      sourcePort: source.componentKey === "native.llm" ? "text" : "out",
      targetNodeId: node.id,
      targetPort: "in",
      ...(after?.outcome && { mapping: { controlPort: after.outcome } }),
    });
  });
  return { nodes, edges, viewport: { x: 0, y: 0, zoom: 1 } };
}

/**
 * A template's id is the same in each language, but its version id isn't: template 2 in the second
 * supported locale ends in 2001.
 */
export function systemTemplates(locale: Locale): SystemTemplate[] {
  const text = (message: Message) => formatMessage(message, locale);
  return sources.map(({ name, description, category, steps }, index) => ({
    id: idOf(TEMPLATE, index),
    templateVersionId: idOf(VERSION, index, supportedLocales.indexOf(locale)),
    name: text(name),
    description: text(description),
    category: text(category),
    graph: buildGraph(index, steps, text),
  }));
}
