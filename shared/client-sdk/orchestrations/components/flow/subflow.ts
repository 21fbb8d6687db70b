/*
 * Declares the step that calls another flow. It holds an `input` text and a `fields` object for
 * that flow, and has hidden ports for the run's id and status beside `out` and an error port.
 */
import {
  anyInput,
  dataOutput,
  errorMode,
  errorOutput,
  hidden,
  textOutput,
  type OrchestrationComponent,
} from "../component.ts";

export const subflow: OrchestrationComponent = {
  key: "native.orchestration",
  name: "子流程",
  description: "调用另一个已发布的流程，并等待其结果。",
  category: "流程控制",
  glyph: "子",
  role: "step",
  inputs: anyInput,
  outputs: [
    { ...dataOutput("out"), types: [] },
    hidden(textOutput("run_id")),
    hidden(textOutput("status")),
    errorOutput,
  ],
  fields: {
    orchestration_id: { type: "string", default: "", mandatory: true, resource: "orchestration" },
    /** What the called flow's entry form asks for. */
    input: { type: "string", default: "" },
    fields: { type: "object", default: {} },
    errorMode,
  },
};
