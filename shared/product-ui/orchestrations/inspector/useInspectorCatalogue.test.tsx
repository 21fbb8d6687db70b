/*
 * Runs two hooks against hand-made screens: the catalogue alone, with resources passed in
 * directly, and useResources with a query cache around it. The second test follows a choice loaded
 * in a panel through the cache to the names used on the canvas.
 */
import { OFFLINE_ASSISTANT_MODEL } from "@corvane/client-sdk/modelProviders/options.ts";
import { QueryClient, QueryClientProvider } from "@tanstack/react-query";
import { renderHook, waitFor } from "@testing-library/react";
import { expect, test } from "vitest";
import { OrchestrationsScreenContext, type OrchestrationsScreen } from "../context.ts";
import { useInspectorCatalogue } from "./useInspectorCatalogue.tsx";
import { useResources } from "./useResources.ts";

test("steps are offered the models that can write, and not the offline assistant", async () => {
  const option = (model: string) => ({
    provider: "CUSTOM" as const,
    model,
    displayName: model,
    isDefault: false,
    reasoningEfforts: [],
  });
  const modelOptions = [option(OFFLINE_ASSISTANT_MODEL), option("writer")];
  // Holds only what loading models needs; connectors and the api aren't touched on that path.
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
  // toMatchObject also compares the length of arrays, so a second entry would fail the test.
  expect(await result.current.loadChoices("model")).toMatchObject([{ label: "writer" }]);
});

test("whoever joins while the page is open can be chosen, and is named on the canvas", async () => {
  const members = [{ id: "ada", name: "Ada" }];
  const api = {
    // Hands out a copy, so a later push can't change a result that is already cached. A new name
    // can only arrive with another load.
    loadProductDetail: async () => ({ members: [...members] }),
  } as unknown as OrchestrationsScreen["api"];
  const screen = {
    workspaceId: "w",
    tenantId: "t",
    actorId: "a",
    role: "MEMBER",
    api,
  } as OrchestrationsScreen;
  const client = new QueryClient();
  const { result } = renderHook(() => useResources("o", "w"), {
    wrapper: ({ children }) => (
      <QueryClientProvider client={client}>
        <OrchestrationsScreenContext value={screen}>{children}</OrchestrationsScreenContext>
      </QueryClientProvider>
    ),
  });
  // The first load must be over before Ben is added, or it could bring him in by itself.
  await waitFor(() => expect(result.current.names.get("ada")).toBe("Ada"));
  members.push({ id: "ben", name: "Ben" });
  expect(await result.current.inspector.loadChoices("member")).toMatchObject([
    { value: "ada" },
    { value: "ben" },
  ]);
  // Nothing has asked for a refresh here: the name comes from loadResources, which writes what it
  // loaded to the cache.
  await waitFor(() => expect(result.current.names.get("ben")).toBe("Ben"));
});
