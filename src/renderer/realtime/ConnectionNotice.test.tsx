/*
 * Shows the connection notice beside a small page and plays connection states to it through a fake
 * bridge. Each test catches the id under which the notice subscribes and emits a state under it,
 * then reads the outcome from the page's text. What differs is whether the notice's delay of 4000
 * ms has run out by then, since that decides how much is read again.
 */
import { realtimeFailureDiagnostic } from "@corvane/client-sdk/realtime/realtimeFailure.ts";
import { useReadOnReconnection } from "@corvane/product-ui/data/reconnection.ts";
import { useQuery } from "@corvane/product-ui/data/useQuery.ts";
import { act, useState } from "react";
import { expect, test, vi } from "vitest";
import { fakeBridge } from "../testing/fakeBridge.ts";
import { pageText, show, waitFor } from "../testing/page.tsx";
import { createDesktopWorkbenchInitialization } from "../workbench/initialization.ts";
import { useObservedModels } from "../workbench/useModelOptions.ts";
import { ConnectionNotice } from "./ConnectionNotice.tsx";

test("what began to load without a connection is loaded again once it is back", async () => {
  const ids: string[] = [];
  const { bridge, emit } = fakeBridge({
    realtime: { subscribe: ({ subscriptionId }) => void ids.push(subscriptionId) },
  });
  // The first load stays open until it is rejected by hand; the second answers at once.
  const first = Promise.withResolvers<string>();
  const load = vi.fn().mockReturnValueOnce(first.promise).mockResolvedValue("Loaded");
  function Page() {
    const { data, error } = useQuery<string>({ key: ["page"], load });
    return data ?? (error ? "Failed" : "Loading");
  }
  // Only timeouts are faked, so the test can step over the delay without waiting.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  await show([<ConnectionNotice key="notice" />, <Page key="page" />], { bridge });
  // 5000 ms exceed the delay of 4000 ms, so the notice is up and the reconnection cancels and
  // reloads every query, not just failed ones.
  await act(() => vi.advanceTimersByTimeAsync(5000));
  vi.useRealTimers();
  const state = { kind: "online", transport: "websocket", attempt: 0 } as const;
  const [subscriptionId = ""] = ids;
  await emit(bridge.realtime.onMessage, { kind: "state", workspaceId: "", subscriptionId, state });
  // Rejected only after the reconnection: had the open load been joined instead of cancelled, the
  // page would end at "Failed".
  first.reject(new Error("CONTROL_PLANE_TIMEOUT"));
  await waitFor(() => expect(pageText()).toBe("Loaded"));
});

test("what failed is read again after a short interruption, whatever its failure said", async () => {
  const ids: string[] = [];
  const { bridge, emit } = fakeBridge({
    realtime: { subscribe: ({ subscriptionId }) => void ids.push(subscriptionId) },
  });
  // The failure says nothing about a connection, and still has to be read again.
  const load = vi.fn().mockRejectedValueOnce(new Error("LIST_UNAVAILABLE")).mockResolvedValue("Query");
  function Page() {
    const { data, error } = useQuery<string>({ key: ["page"], load });
    // Stands for a list kept outside the query client, which only the announced reconnection can
    // reach.
    const [hasFailed, setFailed] = useState(true);
    useReadOnReconnection(hasFailed, () => setFailed(false));
    return `${data ?? (error ? "Failed" : "Loading")}, ${hasFailed ? "failed" : "other list"}`;
  }
  // Timers are real here, so the connection is back well before 4000 ms and only queries with an
  // error are invalidated.
  await show([<ConnectionNotice key="notice" />, <Page key="page" />], { bridge });
  await waitFor(() => expect(pageText()).toBe("Failed, failed"));
  const state = { kind: "online", transport: "websocket", attempt: 0 } as const;
  const [subscriptionId = ""] = ids;
  await emit(bridge.realtime.onMessage, { kind: "state", workspaceId: "", subscriptionId, state });
  await waitFor(() => expect(pageText()).toBe("Query, other list"));
});

// The first load succeeds, so reloading failed queries would not bring the new model.
test("models that were set up before the first connection are found", async () => {
  const ids: string[] = [];
  const offer = (model: string) => [{ provider: "CUSTOM" as const, models: [model], isDefault: true }];
  const { bridge, emit } = fakeBridge({
    realtime: { subscribe: ({ subscriptionId }) => void ids.push(subscriptionId) },
    modelProviders: {
      available: vi.fn().mockResolvedValueOnce(offer("old")).mockResolvedValue(offer("new")),
    },
  });
  // Created outside the component, so that every render observes the same models.
  const { models } = createDesktopWorkbenchInitialization();
  const Page = () => useObservedModels(models).map(({ model }) => model);
  await show([<ConnectionNotice key="notice" />, <Page key="page" />], { bridge });
  // The old answer must have arrived first, or the test would not show that it is replaced.
  await waitFor(() => expect(pageText()).toBe("old"));
  const state = { kind: "online", transport: "websocket", attempt: 0 } as const;
  const [subscriptionId = ""] = ids;
  await emit(bridge.realtime.onMessage, { kind: "state", workspaceId: "", subscriptionId, state });
  await waitFor(() => expect(pageText()).toBe("new"));
});

test("says so when only an update of the application helps", async () => {
  const ids: string[] = [];
  const { bridge, emit } = fakeBridge({
    realtime: { subscribe: ({ subscriptionId }) => void ids.push(subscriptionId) },
  });
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  await show(<ConnectionNotice />, { bridge });
  const failure = new Error("DESKTOP_AUTH_SERVICE_UNAVAILABLE:CONTROL_PLANE_OUTDATED");
  // The reason is derived from an error's text by the real function, so the test also covers that
  // the notice recognizes its code.
  const { code: reason } = realtimeFailureDiagnostic(failure, "REALTIME_FAILED", "ticket", "websocket");
  const state = { kind: "degraded", transport: "websocket", attempt: 3, reason } as const;
  const [subscriptionId = ""] = ids;
  await emit(bridge.realtime.onMessage, { kind: "state", workspaceId: "", subscriptionId, state });
  // The state marks the notice as outdated at once, but nothing is shown until the delay that
  // began at mounting has passed.
  await act(() => vi.advanceTimersByTimeAsync(5000));
  vi.useRealTimers();
  expect(pageText()).toContain("A newer version of Corvane has written the data");
});
