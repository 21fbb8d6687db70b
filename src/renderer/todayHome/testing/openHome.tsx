/*
 * Opens the desktop home page in a test, on a fake bridge and a fake shell. It stubs what the page
 * needs from the browser, shows the page at the given route and returns the handles with which a
 * test emits events or checks navigation.
 */
import { vi } from "vitest";
import { fakeBridge } from "../../testing/fakeBridge.ts";
import { show } from "../../testing/page.tsx";
import { fakeShell } from "../../testing/route.tsx";
import { seeEverything } from "../../testing/view.ts";
import { DesktopWorkbenchHomePage } from "../DesktopWorkbenchHomePage.tsx";

export type HomeFakes = NonNullable<Parameters<typeof fakeBridge>[0]>;

class Observer {
  observe(): void {}
  disconnect(): void {}
}

/** The home page on a bridge whose requests fail unless a fake answers them. */
export async function openHome(route: string, fakes: HomeFakes) {
  // Stubbed before the page is shown, because its components may create observers as they mount.
  vi.stubGlobal("ResizeObserver", Observer);
  seeEverything();
  // The fakes are spread last, so a test that brings its own realtime replaces the default as a
  // whole.
  const { bridge, emit } = fakeBridge({
    realtime: { subscribe: () => undefined, unsubscribe: () => undefined },
    ...fakes,
  } as never);
  const { at, navigation } = fakeShell();
  await show(at(route, <DesktopWorkbenchHomePage />), { bridge, toasts: true });
  return { bridge, emit, navigation, at };
}
