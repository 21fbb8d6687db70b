/*
 * Gives a page under test the four contexts it would get from the main window, with spies in place
 * of navigation and shell actions. The same spies serve every page wrapped by one fakeShell call,
 * so a test can assert on them after rendering.
 */
import { primaryDestinationOf } from "@corvane/client-sdk/navigation/routes.ts";
import type { ReactNode } from "react";
import { vi, type Mocked } from "vitest";
import {
  NavigationContext,
  pageRoute,
  RouteContext,
  ShellActionsContext,
  ShellStateContext,
  type ShellActions,
} from "../shell/context.ts";
import type { TabNavigation } from "../tabs/navigation.ts";

const spies = <Members extends object>(known: Partial<Members> = {}) =>
  new Proxy(known as Record<PropertyKey, unknown>, {
    // A spy is stored on first access, so the page and the assertion get the same one. A known
    // member is returned even when its value is undefined: without applicationInfo, the page sees
    // undefined and not a spy.
    get: (target, name) =>
      name in target ? target[name] : (target[name] = vi.fn<() => Promise<void>>(async () => {})),
  }) as Mocked<Members>;

/**
 * Stands in for the main window around a page or slot, and records the calls made to it.
 *
 *     const { at, navigation } = fakeShell();
 *     await show(at("/projects?view=board", <ProjectsPage />), { bridge });
 *     expect(navigation.navigate).toHaveBeenCalledWith("/projects/p1");
 */
export function fakeShell(applicationInfo?: ShellActions["applicationInfo"]) {
  const navigation = spies<TabNavigation>();
  const shell = spies<ShellActions>({ applicationInfo });
  function at(route: string, page: ReactNode) {
    const destination = primaryDestinationOf(route, "OWNER");
    const state = {
      activeRoute: route,
      destination,
      feedbackOrigin: "/inbox",
      exiting: false,
      badges: {},
      access: {},
      message: "",
    };
    return (
      <NavigationContext value={navigation}>
        <ShellActionsContext value={shell}>
          <ShellStateContext value={state}>
            <RouteContext value={pageRoute(route, "tab-1")}>{page}</RouteContext>
          </ShellStateContext>
        </ShellActionsContext>
      </NavigationContext>
    );
  }
  return { at, navigation, shell };
}
