/*
 * Previews several prompts in one test workspace and compares each result with the whole text, or
 * a pattern, that a run would get. A worker is created first, since the first case needs its id;
 * the `preview` helper then fills in the rest of a request.
 */
import { workspaceApi } from "@corvane/client-sdk/controlPlane/workspaceApi.ts";
import { expect, test } from "vitest";
import { testAgent } from "../agents/testing/workers.ts";
import { startTestWorkspace } from "../testing/controlPlane.ts";

test("an instruction is shown with its worker's own, and with names for a run's values", async () => {
  const { client, scope } = await startTestWorkspace();
  const api = workspaceApi(client, { ...scope, bearer: scope.accessToken });
  const letters = testAgent("Letters", { instructions: "You write short letters." });
  const { id: workerId } = await api.createAgentV1(letters);
  const preview = async (prompt: string, instructionContext: object, modelId = "") => {
    // The spread comes last, so a case can replace `native.ai-worker` with another component.
    const context = { componentKey: "native.ai-worker", ...instructionContext };
    const request = { prompt, provider: "CUSTOM", modelId, instructionContext: context };
    return (await api.previewOrchestrationInstruction(request)).instruction;
  };
  const references = { "upstream.a.outputs.out": "Research" };
  // `constructor` isn't among the references. It must come out under its own name, not as what
  // every object inherits.
  expect(
    await preview("Answer {{ upstream.a.outputs.out }} and {{constructor}}", { workerId, references }),
  ).toBe("You write short letters.\n\nAnswer ⟨Research⟩ and ⟨constructor⟩");
  expect(await preview("Answer", { input: "Mail" })).toBe("Answer\n\n⟨Mail⟩");
  const resultSchema = { type: "object" };
  expect(await preview("Sum up", { componentKey: "native.llm", resultSchema })).toMatch(
    /JSON schema.*"object".*\n\nSum up$/s,
  );
  await expect(preview("x", { componentKey: "native.llm" }, "gone")).rejects.toMatchObject({
    code: "MODEL_NOT_AVAILABLE",
  });
});
