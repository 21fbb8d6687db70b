/*
 * Renders the whole desktop page against a fake host to check sign-out and the host's menu
 * commands. Each test gets a new frame, taken past its gates before rendering and disposed
 * afterwards, while the host and its mocks are created once and shared.
 */
import { createTranslator } from "@corvane/localization";
import { productToast } from "@corvane/product-ui/components/feedback/ProductToaster.tsx";
import { act } from "react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { testSignedInState } from "../../shared/testing/authState.ts";
import { createTestHost } from "../testing/host.ts";
import { pageText, show } from "../testing/page.tsx";
import { DesktopApp } from "./DesktopApp.tsx";
import { DesktopFrame } from "./desktopFrame.ts";
import { gateOf } from "./gates.ts";
import { signOut } from "./signOut.ts";

const ann = testSignedInState(["design", "sales"]);
const logout = vi.fn<() => Promise<unknown>>();
const closeWindow = vi.fn<() => void>();
const host = createTestHost({
  "app:get-info": () => ({ os: "linux", systemLocale: "en-US" }),
  "identity:restore": () => ann,
  "identity:logout": logout,
  "identity:login-policy": () => ({ loginMethods: ["EMAIL_CODE"], passwordMinimumLength: 8 }),
  "identity:remembered-login": () => ({}),
  "productSettings:get-personal-preferences": () => ({ sendBehavior: "ENTER" }),
  "shell:close-window": closeWindow,
  "tabs:load": () => Promise.reject(new Error("OFFLINE")),
  "shell:window-state": () => ({ maximized: false }),
});

let frame: DesktopFrame;

beforeEach(async () => {
  frame = new DesktopFrame(host.desktop);
  // The gates depend on the restored account, which arrives asynchronously.
  await vi.waitFor(() => expect(frame.state().auth).toBeDefined());
  // The loop is synchronous, so it ends only because passing a gate changes the frame's state at
  // once.
  while (gateOf(frame.state()).shows !== "shell") frame.passGate(gateOf(frame.state()).key);
  await show(<DesktopApp frame={frame} />, { isOutsideTabs: true });
});
afterEach(() => frame.dispose());

test("only one sign-out request runs at a time, and a failed one leaves the workspace open", async () => {
  const leave = () => act(() => signOut(frame, createTranslator("en-US")));
  logout.mockRejectedValueOnce(new Error("HOST_GONE"));
  // Both calls start before either settles, so an unguarded second request would show as a second
  // call of the mock.
  await act(() => Promise.all([leave(), leave()]));
  expect(logout).toHaveBeenCalledOnce();
  expect(pageText()).toContain("could not be signed out");
  expect(pageText()).toContain("design");

  logout.mockResolvedValueOnce({ authenticated: false });
  const left: number[] = [];
  // Counts the toasts at the moment the frame reports the signed-out state. A count taken after
  // `leave` would miss toasts that were cleared too late.
  frame.subscribe(() => {
    if (!frame.state().auth?.authenticated) left.push(productToast.getToasts().length);
  });
  await leave();
  expect(pageText()).not.toContain("design");
  // The login would take over what is still there, and might show it for good.
  expect(left[0]).toBe(0);
});

test("the menu's commands close the window without tabs, and open the workspaces over the shell", async () => {
  // Loading the tabs fails in this host, so the close command falls to the window.
  host.push("shell:command", "tab.close");
  expect(closeWindow).toHaveBeenCalledOnce();
  await act(async () => host.push("shell:command", "overlay.workspace"));
  await act(() => vi.dynamicImportSettled());
  // One option for each of the account's workspaces, `design` and `sales`.
  expect(document.querySelectorAll("[role=option]")).toHaveLength(2);
});
