/*
 * Runs the whole workspace shell against a fake host and checks tabs, sidebar, deep links and
 * delayed navigation as a user meets them. openWindow builds the host, waits for the frame to sign
 * in and mounts the shell with a registry of the test's own pages. Tab commands go through the
 * real reducer into a snapshot that saved() describes, so a test can compare what is on screen
 * with what would be restored.
 */
import { useTabCloseGuard } from "@corvane/product-ui/shell/tabs/documentTab.ts";
import { act, useState } from "react";
import { expect, onTestFinished, test, vi } from "vitest";
import { reduceTabs } from "../../shared/tabs/reducer.ts";
import type { TabCommand } from "../../shared/tabs/types.ts";
import { testSignedInState } from "../../shared/testing/authState.ts";
import { describeTabs, testTabs } from "../../shared/testing/tabs.ts";
import { DesktopFrame } from "../app/desktopFrame.ts";
import type { PageDomain } from "../routes/pageDomain.ts";
import { createRegistry } from "../routes/registry.tsx";
import { knowledgeDomain } from "../knowledge/domain.ts";
import { createTestHost, type TestHost } from "../testing/host.ts";
import { screen, show, user, waitFor } from "../testing/page.tsx";
import { useNavigation, useRoute, useTabTitle } from "./context.ts";
import { WorkspaceShell } from "./WorkspaceShell.tsx";

const account = testSignedInState(["design"]);

interface More extends Pick<PageDomain, "slots"> {
  readonly answers?: TestHost["handlers"];
}

/**
 * The row is a list of tabs split at spaces: `a:/agents b:/skills` opens two. The snapshot
 * variable plays the stored tabs, which `tabs:load` returns and `tabs:apply` replaces with the
 * reducer's result, so saved() must read it anew at each call.
 */
async function openWindow(row: string, pages: PageDomain["pages"], { slots = {}, answers }: More = {}) {
  let snapshot = { ...testTabs(...row.split(" ")), workspaceId: account.currentWorkspaceId ?? "" };
  // The test's answers are spread last, so they can replace a default handler as well as add one.
  const host = createTestHost({
    "app:get-info": () => ({ os: "linux", systemLocale: "en-US" }),
    "identity:restore": () => ({ ...account, locale: "en-US" }),
    "shell:window-state": () => ({ maximized: false }),
    "tabs:load": () => snapshot,
    "tabs:apply": ({ command }: { command: TabCommand }) => (snapshot = reduceTabs(snapshot, command, 1, 1)),
    ...answers,
  });
  document.title = "Corvane";
  const frame = new DesktopFrame(host.desktop);
  onTestFinished(() => frame.dispose());
  frame.navigationType = "reload";
  // The shell gets a single reading of frame.state() below, so the restored sign-in has to be
  // there before the element is built.
  await vi.waitFor(() => expect(frame.state().auth).toBeDefined());
  const shell = (
    <WorkspaceShell
      frame={frame}
      state={frame.state()}
      onState={frame.updateAuth}
      registry={createRegistry([{ pages, slots }])}
    />
  );
  await show(shell, { bridge: host.desktop, account, isOutsideTabs: true });
  return { host, saved: () => describeTabs(snapshot, "route") };
}

const tab = (name: string) => screen.findByRole("tab", { name });

test("a page that throws breaks only its own tab, and can be tried again", async () => {
  // React reports errors caught by a boundary on the console; the expected one is kept out of the
  // test output.
  const logged = vi.spyOn(console, "error").mockImplementation(() => undefined);
  onTestFinished(() => logged.mockRestore());
  // Read at each render, so flipping it later lets the same component succeed on the retry.
  let broken = true;
  const Agents = () => {
    if (broken) throw new Error("secret detail");
    return <p>agents</p>;
  };
  await openWindow("a:/agents b:/skills", {
    agents: async () => Agents,
    skills: async () => () => <p>skills</p>,
  });
  // The alert may say that the page failed, but must not show the error's own message.
  expect((await screen.findByRole("alert")).textContent).not.toContain("secret");
  await user.click(await tab("Skills"));
  await screen.findByText("skills");
  expect(screen.queryByRole("alert")).toBeNull();

  broken = false;
  await user.click(await tab("Agents"));
  // Mending the cause is not enough: the boundary still shows its failure after the switch back,
  // until the button makes it render the page again.
  await user.click(screen.getByRole("button", { name: "Try again" }));
  await screen.findByText("agents");
});

test("a folded part of the sidebar shows only the open page, and stays as the user left it", async () => {
  onTestFinished(() => localStorage.clear());
  const pages = { members: async () => () => <p>members</p>, runs: async () => () => <p>runs</p> };
  await openWindow("a:/members", pages);
  const entry = (name: string) => screen.queryByRole("button", { name });
  await screen.findByText("members");
  expect(entry("Members")).toBeTruthy();
  // Runs sits in a folded section and is neither open nor badged, whereas Members is visible only
  // because it is the page on screen.
  expect(entry("Runs")).toBeNull();
  await user.click(screen.getByRole("button", { name: "Processes" }));
  await user.click(screen.getByRole("button", { name: "Runs" }));
  await screen.findByText("runs");
  // Only Processes was unfolded. Members' own section is still folded, so its entry goes as soon
  // as another page is shown.
  expect(entry("Members")).toBeNull();
  expect(JSON.parse(localStorage.getItem("corvane.sidebar.openSections") ?? "")).toHaveLength(1);
});

test("a page names its tab, and its unsaved input survives a switch and guards the hidden tab", async () => {
  // Returning false refuses the close; the test later switches it to true to let the tab go.
  const guard = vi.fn<() => boolean>(() => false);
  function Project() {
    const [text, setText] = useState("");
    // For `/projects/7` the second segment is `7`. The line break reads as a space in the tab's
    // accessible name, hence `Project 7` below.
    useTabTitle(`Project\n${useRoute().segments[1]}`);
    useTabCloseGuard(text !== "", guard);
    return <input aria-label="Note" value={text} onChange={({ target }) => setText(target.value)} />;
  }
  const { saved } = await openWindow("a:/projects/7 b:/skills", { project: async () => Project });
  await user.type(await screen.findByLabelText("Note"), "draft");
  await user.click(await tab("Skills"));
  // A middle click asks to close the tab without switching to it, so the guard of a hidden page
  // has to answer while Skills stays in front.
  await user.pointer({ keys: "[MouseMiddle]", target: await tab("Project 7") });
  expect(guard).toHaveBeenCalledOnce();
  expect(document.title).toBe("Skills");

  await user.click(await tab("Project 7"));
  expect(screen.getByLabelText<HTMLInputElement>("Note").value).toBe("draft");
  guard.mockReturnValue(true);
  await user.keyboard("{Delete}");
  await waitFor(() => expect(saved()).toBe("*/skills"));
});

test("a workspace without a knowledge centre shows no entry for it", async () => {
  // The answer is held back so that the entry can be seen first and its removal be put down to the
  // reply.
  const asked = Promise.withResolvers<{ enabled: boolean }>();
  const { pages, slots } = knowledgeDomain;
  const answers = { "knowledgeCenter:request": () => asked.promise };
  await openWindow("a:/skills", { ...pages, skills: async () => () => <p>skills</p> }, { slots, answers });
  await screen.findByRole("button", { name: "Knowledge" });
  await act(async () => asked.resolve({ enabled: false }));
  await waitFor(() => expect(screen.queryByRole("button", { name: "Knowledge" })).toBeNull());
});

test("the sidebar lists only built pages, a later link opens, and home covers the tabs", async () => {
  const { host, saved } = await openWindow("a:/skills", {
    skills: async () => () => <p>skills</p>,
    home: async () => () => <p>today</p>,
  });
  await screen.findByText("skills");
  // An exact match on the joined text also proves that sections without a built page leave no
  // heading behind.
  expect(screen.getByRole("navigation", { name: "Sidebar" }).textContent).toBe("designAI teamSkills");

  const links = [{ kind: "file", id: "f1" }];
  // The link is handed out once; a second request gets undefined, as from an emptied queue.
  host.handlers["deepLinks:consume"] = () => links.shift();
  await act(async () => host.push("deepLinks:available", undefined));
  await waitFor(() => expect(saved()).toBe("*/attachments/f1/preview"));
  await act(async () => host.push("shell:command", "app.open-home"));
  await screen.findByText("today");
  // Home came on screen, yet the saved tabs are the same as before, so it did not take a tab of
  // its own.
  expect(saved()).toBe("*/attachments/f1/preview");
});

test.each([
  ["waits until its tab is back", "a:/agents b:/skills"],
  ["is forgotten with the page", "a:/agents"],
])("what a page leads to after a save %s", async (_rule, row) => {
  // Holds the resolver of the pending save, so the test decides that it ends only after the user
  // has moved on.
  let finish: (() => void) | undefined;
  function Agents() {
    const { navigate } = useNavigation();
    async function save() {
      await new Promise<void>((resolve) => (finish = resolve));
      await navigate("/runs");
    }
    return <button onClick={() => void save()}>Save</button>;
  }
  const pages = {
    agents: async () => Agents,
    skills: async () => () => <p>skills</p>,
    runs: async () => () => <p>runs</p>,
  };
  await openWindow(row, pages);
  await user.click(await screen.findByRole("button", { name: "Save" }));
  await user.click(screen.getByRole("button", { name: "Skills" }));
  await screen.findByText("skills");
  await act(async () => finish?.());
  // The late navigation must not pull the user away from Skills, whichever row is being tested.
  expect(screen.queryByText("runs")).toBeNull();
  await user.click(screen.getByRole("button", { name: "Agents" }));
  // With two tabs, Agents was merely hidden and its navigation to Runs takes effect on return.
  // With one tab, Skills had replaced the page, so a fresh Agents appears with its Save button.
  await (row.includes("b:") ? screen.findByText("runs") : screen.findByRole("button", { name: "Save" }));
});
