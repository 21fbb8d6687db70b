/*
 * Tests the search palette, its shortcuts and the sidebar pins through keys and clicks on a
 * rendered page. A fake bridge answers for the host, and the palette tests build a registry with
 * just the pages they need, since both records and commands depend on it. Two tests hold an answer
 * back with a promise that they settle themselves, so that they can also check the state before it
 * arrives.
 */
import type { NavigationSearchResponse, ResourcePin } from "@corvane/client-sdk/navigation/resources.ts";
import { PinButton } from "@corvane/product-ui/navigation/PinButton.tsx";
import { ProductResourcePins } from "@corvane/product-ui/navigation/ProductResourcePins.tsx";
import { subscribeProductQuickCreate } from "@corvane/product-ui/quickActions/quickCreateRequests.ts";
import { expect, onTestFinished, test, vi } from "vitest";
import { createRegistry, RegistryContext } from "../routes/registry.tsx";
import { fakeBridge } from "../testing/fakeBridge.ts";
import { pageText, screen, show, user, waitFor } from "../testing/page.tsx";
import { fakeShell } from "../testing/route.tsx";
import { DesktopQuickActions } from "./DesktopQuickActions.tsx";
import { ResourcePinsProvider } from "./ResourcePinsProvider.tsx";

const AT = "2026-05-04T08:00:00Z";

test("Enter opens the best result of the typed query, also when that is still to come", async () => {
  // Every non-empty query waits for this one promise, while the empty query gets the recent
  // records at once.
  const found = Promise.withResolvers<NavigationSearchResponse>();
  const recent = [{ id: "p1", type: "PROJECT", title: "Launch", accessedAt: AT }] as const;
  const { bridge } = fakeBridge({
    navigation: { search: async (_id, query) => (query ? found.promise : { results: [], recent }) },
  });
  const { at, navigation } = fakeShell();
  // Both pages must exist, or the palette would filter out the project and the work item.
  const registry = createRegistry([
    { pages: { project: async () => () => null, workItem: async () => () => null } },
  ]);
  const page = (
    <RegistryContext value={registry}>
      <DesktopQuickActions />
    </RegistryContext>
  );
  await show(at("/work", page), { bridge });
  await user.keyboard("{Control>}k{/Control}");
  await screen.findByRole("option", { name: /Launch/ });
  // Enter comes while the answer is pending. "Launch" from the recent records was on the list, and
  // it must not be opened in place of a match for "budget".
  await user.keyboard("budget{Enter}");
  expect(navigation.open).not.toHaveBeenCalled();

  found.resolve({
    recent: [],
    results: [{ id: "w1", type: "WORK_ITEM", title: "Budget", snippet: "TEAM-1", updatedAt: AT }],
  });
  await waitFor(() => expect(screen.queryByRole("dialog")).toBeNull());
  // Comparing all calls also shows that the route was opened just once.
  expect(navigation.open.mock.calls).toEqual([["/issues/w1"]]);
});

test("the palette leads on to other searches with the same words", async () => {
  const { bridge } = fakeBridge({ navigation: { search: async () => ({ results: [], recent: [] }) } });
  const { at, navigation } = fakeShell();
  // Only these two pages exist, so the search in documents must not be offered below.
  const registry = createRegistry([
    { pages: { workbench: async () => () => null, groupChat: async () => () => null } },
  ]);
  const page = (
    <RegistryContext value={registry}>
      <DesktopQuickActions />
    </RegistryContext>
  );
  await show(at("/inbox", page), { bridge });
  // Opens the palette afresh for each pick, since picking a command leaves it.
  const search = async (pick: string) => {
    await user.keyboard("{Control>}k{/Control}");
    await user.keyboard("invoice toner");
    await screen.findByText("No task, project or page matches.");
    expect(screen.queryByRole("option", { name: /documents/ })).toBeNull();
    await user.click(screen.getByRole("option", { name: pick }));
  };
  // The same words take two ways: conversations open in the workbench, messages as an ordinary
  // route.
  await search("Search conversations for “invoice toner”");
  expect(navigation.openInWorkbench).toHaveBeenCalledWith("/work?search=invoice+toner");
  await search("Search messages for “invoice toner”");
  expect(navigation.open).toHaveBeenCalledWith("/group-chat?search=invoice+toner");
});

test("the palette offers no record whose page does not exist", async () => {
  const recent = [
    { id: "p1", type: "PROJECT", title: "Launch", accessedAt: AT },
    { id: "w1", type: "WORK_ITEM", title: "Budget", accessedAt: AT },
  ] as const;
  // hasMore is set although one of the two records will be dropped, to show that the note survives
  // the filter.
  const { bridge } = fakeBridge({
    navigation: { search: async () => ({ results: [], recent, hasMore: true }) },
  });
  // There is no page for work items, so "Budget" has nowhere to lead.
  const registry = createRegistry([{ pages: { project: async () => () => null } }]);
  const page = (
    <RegistryContext value={registry}>
      <DesktopQuickActions />
    </RegistryContext>
  );
  await show(fakeShell().at("/work", page), { bridge });
  await user.keyboard("{Control>}k{/Control}");
  await screen.findByRole("option", { name: /Launch/ });
  expect(screen.queryByRole("option", { name: /Budget/ })).toBeNull();
  expect(screen.getByRole("dialog").textContent).toContain("There are more results.");
});

test('"c" asks for a new task, but not in a text field or with Control', async () => {
  const create = vi.fn<() => void>();
  // The subscription returns its own undo; without it this subscriber would stay active in later
  // tests.
  onTestFinished(subscribeProductQuickCreate(create));
  // Without this page creating is not possible, and the shortcut would request nothing.
  const registry = createRegistry([{ pages: { quickCreate: async () => () => null } }]);
  const page = (
    <RegistryContext value={registry}>
      <DesktopQuickActions />
      <input />
    </RegistryContext>
  );
  await show(fakeShell().at("/inbox", page), fakeBridge({}));
  // Three presses in all: with Control, plain, and then in the text field. Only the plain one may
  // count.
  await user.keyboard("{Control>}c{/Control}c");
  await user.type(screen.getByRole("textbox"), "c");
  expect(create).toHaveBeenCalledTimes(1);
});

test("a pin button adds to the sidebar, and a refused move is taken back", async () => {
  const pin = (title: string, rank: number): ResourcePin => ({
    id: title,
    targetType: "PROJECT",
    targetId: title,
    title,
    rank,
  });
  // Reassigned by the fake pin call, so that the next load returns both pins.
  let pins = [pin("Alpha", 0)];
  // Stays pending, which leaves time to see the new order before the host refuses it.
  const reorder = Promise.withResolvers<never>();
  const reorderPins = vi.fn<() => Promise<never>>(() => reorder.promise);
  const { bridge } = fakeBridge({
    navigation: {
      listPins: async () => pins,
      pin: async () => (pins = [...pins, pin("Beta", 1)]),
      reorderPins,
    },
  });
  const ignore = () => undefined;
  await show(
    <ResourcePinsProvider>
      <ProductResourcePins currentPath="/" invalidateOn={[]} onOpen={ignore} onOpenInNewTab={ignore} />
      <PinButton type="PROJECT" id="Beta" />
    </ResourcePinsProvider>,
    { bridge },
  );
  await user.click(screen.getByRole("button", { name: "Pin to sidebar" }));
  await screen.findByRole("button", { name: "Unpin" });
  await user.click(screen.getByRole("button", { name: "More actions Beta" }));
  await user.click(screen.getByRole("menuitem", { name: "Move up" }));
  // The order has already changed although the host hasn't answered.
  await waitFor(() => expect(pageText()).toMatch(/Beta.*Alpha/s));
  // The whole order is sent, with ranks counted from 0, and not only the pin that moved.
  expect(reorderPins).toHaveBeenCalledWith(expect.anything(), [
    { pinId: "Beta", rank: 0 },
    { pinId: "Alpha", rank: 1 },
  ]);
  // The refusal must bring back the order from before the move.
  reorder.reject(new Error("CONTROL_PLANE_UNREACHABLE"));
  await waitFor(() => expect(pageText()).toMatch(/Alpha.*Beta/s));
});
