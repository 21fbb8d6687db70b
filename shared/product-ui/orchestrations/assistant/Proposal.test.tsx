/*
 * Renders a proposal that changes one node and reads what the page marks as inserted. The former
 * and the later node come from one builder and share the id that the plan names, so the component
 * can pair them. They differ in one line of a 40-line prompt and in all 20 messages.
 */
import type { OrchestrationBuildResponse } from "@corvane/client-sdk/orchestrations/assistant/build.ts";
import type { OrchestrationNode } from "@corvane/client-sdk/orchestrations/graph.ts";
import { expect, test, vi } from "vitest";
import { show } from "../../../../src/renderer/testing/page.tsx";
import { Proposal } from "./Proposal.tsx";

test("whoever applies a proposal sees all that it changes, also far down in a long prompt", async () => {
  const id = "00000001-0000-4000-8000-000000000001";
  const componentKey = "native.llm";
  const prompt = Array.from({ length: 40 }, (_, index) => `Check clause ${index}.`);
  const node = (lines: readonly string[], role: string): OrchestrationNode => ({
    id,
    componentKey,
    position: { x: 0, y: 0 },
    config: {
      system_prompt: lines.join("\n"),
      messages: Array.from({ length: 20 }, (_, index) => ({ role: "user", content: `${role} ${index}` })),
    },
    frozen: false,
    minimized: false,
  });
  const plan = {
    nodes: [{ action: "CHANGE", componentKey, label: "Read", existingNodeId: id }],
    steps: [],
  };
  await show(
    <Proposal
      response={
        {
          status: "PROPOSAL_READY",
          plan,
          commands: [],
          requiredBindings: [],
        } as never as OrchestrationBuildResponse
      }
      resources={undefined}
      formerNodes={[node(prompt, "Old")]}
      nodes={[node(prompt.toSpliced(30, 0, "Send a copy to Eve."), "New")]}
      isStale={false}
      isApplying={false}
      onShow={vi.fn()}
      onBind={vi.fn()}
      onAccept={vi.fn()}
      onChange={vi.fn()}
      onDiscard={vi.fn()}
      onAdapt={vi.fn()}
    />,
  );
  const added = Array.from(document.querySelectorAll("ins"), (text) => text.textContent);
  // The new line goes in at index 30, between clauses 29 and 30, and the 40 unchanged clauses must
  // not show up as inserted. The messages are expected first, although system_prompt comes first
  // in the config.
  expect(added).toEqual([...Array.from({ length: 20 }, (_, index) => `New ${index}`), "Send a copy to Eve."]);
});
