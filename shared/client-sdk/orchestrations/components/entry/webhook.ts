/*
 * Declares the webhook entry step, whose port schema is inferred from the sample `payload`, so
 * editing the sample changes what the port describes.
 */
import { inferSchemaFromSample } from "../../valueSchemas.ts";
import { dataOutput, type OrchestrationComponent } from "../component.ts";

export const webhook: OrchestrationComponent = {
  key: "native.webhook",
  name: "Webhook",
  description: "接收 Webhook 请求并启动流程。",
  category: "流程入口",
  glyph: "钩",
  role: "entry",
  inputs: [],
  outputs: [dataOutput("out", ({ payload }) => inferSchemaFromSample(payload))],
  /** A sample of what callers send. */
  fields: { payload: { type: "object", default: {} } },
};
