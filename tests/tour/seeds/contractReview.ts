/*
 * Describes flows as plain graphs of nodes and edges, without storing or running them. Node and
 * edge ids are calculated from a kind and a number, so edges and templates can name a node by its
 * number alone. `step` makes the nodes, `ran` makes the same nodes under another kind of id, and
 * `line` joins steps one after the other. The exports range from a large flow with branches to
 * short ones that take the id of a flow or a member from the caller.
 */
import { newNodeConfiguration } from "@corvane/client-sdk/orchestrations/components/registry.ts";
import type { OrchestrationEdge, OrchestrationNode } from "@corvane/client-sdk/orchestrations/graph.ts";

/**
 * `idOf(1, 12)` gives `00000001-0000-4000-8000-000000000012`. The kind must be a single digit, or
 * the first group grows beyond eight characters. Kind 3 serves both the edges of `line` and the
 * nodes of `ran`; they do not meet, as no graph here uses both.
 */
const idOf = (kind: number, index: number) =>
  `0000000${kind}-0000-4000-8000-${String(index).padStart(12, "0")}`;

/**
 * The given settings come after the defaults of the component and so replace them. What a step
 * leaves out keeps its default.
 */
const step = (index: number, component: string, x: number, y: number, config: object): OrchestrationNode => ({
  id: idOf(1, index),
  componentKey: `native.${component}`,
  position: { x, y },
  config: { ...newNodeConfiguration(`native.${component}`), ...config },
  frozen: false,
  minimized: false,
});

/**
 * `output(0, "files")` becomes `{{upstream.00000001-0000-4000-8000-000000000000.outputs.files}}`.
 * It writes ids of kind 1, so it fits nodes made by `step` but not those made by `ran`.
 */
const output = (index: number, path: string) => `{{upstream.${idOf(1, index)}.outputs.${path}}}`;

/**
 * The first argument is the number that `links` and `output` use, so changing it means changing
 * them too. The note at 9 has no link.
 */
const nodes: readonly OrchestrationNode[] = [
  step(0, "user-input", 216, 0, {
    label: "供应商提交合同",
    acceptFiles: true,
    fields: [
      { name: "supplier", label: "供应商", type: "string" },
      { name: "amount", label: "金额", type: "number" },
    ],
  }),
  step(1, "document-extractor", 60, 132, { label: "提取合同正文", file: output(0, "files") }),
  step(2, "knowledge", 372, 132, { label: "查找该供应商的历史合同", query: output(0, "fields.supplier") }),
  step(3, "llm", 216, 264, {
    label: "找出风险条款",
    modelId: "",
    system_prompt: "你是采购法务。每条写明等级、条款编号和一句理由。",
  }),
  step(4, "condition", 216, 396, {
    label: "有高风险条款？",
    conditions: [{ field: output(3, "structured_output.level"), operator: "eq", value: "高" }],
  }),
  step(5, "member", 60, 552, { label: "法务复核", task_kind: "TASK", instructions: "请复核标出的条款。" }),
  step(6, "member", 372, 552, { label: "通知采购经理 Maya Okafor", instructions: "没有高风险条款。" }),
  step(7, "http-request", 216, 708, {
    label: "写入合同台账",
    method: "POST",
    url: "https://erp.acme.example/contracts",
  }),
  step(8, "output", 216, 840, {
    label: "审核结论",
    template: `${output(3, "text")}\n台账编号：${output(7, "body.id")}`,
  }),
  step(9, "note", 600, 0, { content: "付款期超过 60 天的合同，\n一律交法务复核。" }),
];

/**
 * Source, target and, where it is not `out`, the port by which the link leaves. The condition at 4
 * needs its port named, as that tells its two branches apart.
 */
const links: readonly (readonly [number, number, string?])[] = [
  [0, 1],
  [0, 2],
  [1, 3],
  [2, 3],
  [3, 4, "text"],
  [4, 5, "true"],
  [4, 6, "false"],
  [5, 7],
  [6, 7],
  [7, 8],
];

/**
 * `[4, 5, "true"]` stands at index 5 and becomes edge `idOf(2, 5)`, from port `true` of node 4 to
 * port `in` of node 5.
 */
const edges = links.map(([source, target, sourcePort = "out"], index): OrchestrationEdge => ({
  id: idOf(2, index),
  sourceNodeId: idOf(1, source),
  sourcePort,
  targetNodeId: idOf(1, target),
  targetPort: "in",
}));

/** A flow as a purchasing department draws it, not quite finished. */
export const contractReview = { nodes, edges, viewport: { x: 0, y: 0, zoom: 1 } } as const;

/**
 * Leaving out the first step shifts the index by one, so `steps[index]` is the step before the
 * current one. Three steps give two edges, a single step gives none.
 */
const line = (...steps: readonly OrchestrationNode[]) => ({
  nodes: steps,
  edges: steps.slice(1).map(({ id }, index): OrchestrationEdge => ({
    id: idOf(3, index),
    sourceNodeId: steps[index]?.id ?? id,
    sourcePort: "out",
    targetNodeId: id,
    targetPort: "in",
  })),
});

/** Can be published as it is. */
export const shortFlow = line(
  step(20, "user-input", 0, 0, { label: "收到名单", inputRequired: false }),
  step(21, "output", 0, 132, { label: "汇总通知", template: output(20, "out") }),
);

/**
 * The middle step calls another flow, whose id the caller has to know before building this one.
 */
export const callOf = (orchestrationId: string) =>
  line(
    step(30, "start", 0, 0, { label: "每季度一次" }),
    step(31, "orchestration", 0, 132, { label: "通知相关同事", orchestration_id: orchestrationId }),
    step(32, "end", 0, 264, { label: "完成" }),
  );

/**
 * The id has to follow the spread, or the one from `step` would stay and the edges below, which
 * use kind 3, would lead nowhere.
 */
const ran = (index: number, component: string, x: number, y: number, config: object) => ({
  ...step(index, component, x, y, config),
  id: idOf(3, index),
});

/** Runs without a model: a member is asked, and another system refuses. */
export const runnableReview = {
  nodes: [
    ran(0, "user-input", 216, 0, {
      label: "供应商提交合同",
      inputRequired: false,
      fields: [{ name: "supplier", label: "供应商", type: "string" }],
    }),
    ran(1, "mock-data", 60, 132, { label: "提取合同正文", data: "本合同自动续约三年。" }),
    ran(2, "mock-data", 372, 132, {
      label: "找出风险条款",
      data: [
        { level: "高", clause: "8.2 自动续约", reason: "未提前 90 天书面通知即续约 3 年" },
        { level: "中", clause: "11.4 违约责任", reason: "我方违约金无上限" },
      ],
    }),
    ran(3, "http-request", 60, 264, {
      label: "写入合同台账",
      method: "POST",
      url: "http://127.0.0.1/contracts",
    }),
    ran(4, "output", 60, 396, { label: "审核结论", template: "完成" }),
  ],
  edges: (
    [
      [0, 1],
      [0, 2],
      [1, 3],
      [3, 4],
    ] as const
  ).map(([from, to], index) => ({
    id: idOf(4, index),
    sourceNodeId: idOf(3, from),
    sourcePort: "out",
    targetNodeId: idOf(3, to),
    targetPort: "in",
  })),
};

/**
 * The task goes to one given member, so the id must belong to somebody in the workspace where the
 * flow is used. The edges lead from 0 to 1 and from 1 to 2.
 */
export const askingReview = (memberId: string) => ({
  nodes: [
    ran(0, "start", 216, 0, { label: "收到合同" }),
    ran(1, "member", 216, 132, {
      label: "法务复核",
      assignee_mode: "MEMBER",
      member_id: memberId,
      instructions: "请复核标出的条款。",
    }),
    ran(2, "output", 216, 264, { label: "审核结论", template: "完成" }),
  ],
  edges: [0, 1].map((from) => ({
    id: idOf(5, from),
    sourceNodeId: idOf(3, from),
    sourcePort: "out",
    targetNodeId: idOf(3, from + 1),
    targetPort: "in",
  })),
});
