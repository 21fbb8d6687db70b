import {
  errorMode,
  errorOutput,
  hidden,
  taskOutputs,
  textInput,
  textOutput,
  type OrchestrationComponent,
} from "../component.ts";

export const squad: OrchestrationComponent = {
  key: "native.squad",
  name: "智能体小队",
  description: "调用由多个智能体组成的小队协同执行任务。",
  category: "AI 与协作",
  glyph: "队",
  role: "step",
  inputs: textInput,
  outputs: [
    ...taskOutputs,
    hidden(textOutput("squad_id")),
    hidden(textOutput("leader_agent_id")),
    errorOutput,
  ],
  fields: {
    squad_id: { type: "string", default: "", mandatory: true, resource: "squad" },
    instructions: { type: "string", default: "" },
    errorMode,
  },
  /** Squads review by their own rules now. */
  canonicalize({ review_members: _members, review_policy: _policy, ...configuration }) {
    return configuration;
  },
};
