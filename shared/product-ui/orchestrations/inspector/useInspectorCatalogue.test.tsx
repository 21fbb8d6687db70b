import { OFFLINE_ASSISTANT_MODEL } from "@corvane/client-sdk/modelProviders/options.ts";
import { renderHook } from "@testing-library/react";
import { expect, test } from "vitest";
import { OrchestrationsScreenContext, type OrchestrationsScreen } from "../context.ts";
import { useInspectorCatalogue } from "./useInspectorCatalogue.tsx";

test("steps are offered the models that can write, and not the offline assistant", async () => {
  const option = (model: string) => ({
    provider: "CUSTOM" as const,
    model,
    displayName: model,
    isDefault: false,
    reasoningEfforts: [],
  });
  const modelOptions = [option(OFFLINE_ASSISTANT_MODEL), option("writer")];
  const screen = { workspaceId: "w", tenantId: "t", actorId: "a", role: "MEMBER" } as OrchestrationsScreen;
  const { result } = renderHook(
    () =>
      useInspectorCatalogue(
        "w",
        async () => ({ modelOptions }),
        async () => undefined,
      ),
    {
      wrapper: ({ children }) => (
        <OrchestrationsScreenContext value={screen}>{children}</OrchestrationsScreenContext>
      ),
    },
  );
  expect(await result.current.loadChoices("model")).toMatchObject([{ label: "writer" }]);
});
