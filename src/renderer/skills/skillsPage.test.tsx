/*
 * Tests the skill list and detail pages as rendered, with a fake bridge in place of the server and
 * a fake shell that records navigation. The cases cover how a skill is opened, which requests the
 * list sends, what becomes of an unsaved draft, and the question asked before key files are
 * published. Some models hold just part of their type's fields, hence the casts.
 */
import type { SkillDetailModel, SkillListModel } from "@corvane/client-sdk/skills/pageModels.ts";
import type { SkillDirectoryQuery } from "@corvane/client-sdk/skills/records.ts";
import { expect, test, vi } from "vitest";
import { fakeBridge } from "../testing/fakeBridge.ts";
import { screen, show, user } from "../testing/page.tsx";
import { fakeShell } from "../testing/route.tsx";
import { DesktopSkillDetailPage } from "./DesktopSkillDetailPage.tsx";
import { SkillsPage } from "./SkillsPage.tsx";

test("a skill in the list is a link, which Ctrl and the middle button open in a tab of its own; a link to it brings it into view", async () => {
  // Does no scrolling, but records the elements it was called on.
  const reveal = vi.spyOn(Element.prototype, "scrollIntoView").mockReturnValue();
  const skill = { id: "s1", layer: "personal", name: "tidy", allowedActions: [], updatedAt: "2026-07-01" };
  const model = {
    layer: "personal",
    skills: [skill],
    page: 1,
    total: 1,
    counts: { personal: 1, workspace: 0 },
    skillHubCategories: [],
    runnerDevices: [],
    builtinSkillPreferences: { disabledRuntimeNames: [] },
    builtinSkillAvatarUrls: {},
  };
  const { bridge } = fakeBridge({ skills: { loadPage: () => model as unknown as SkillListModel } });
  const { at, navigation } = fakeShell();
  await show(at("/skills?focus=s1", <SkillsPage />), { bridge });
  const link = await screen.findByRole("link", { name: "tidy" });
  // The contexts are the "this" values of the calls, so this checks that one row was scrolled to,
  // once, and that it is the row of the focused skill.
  expect(reveal.mock.contexts).toEqual([link.closest("tr")]);
  // Ctrl is held across the click and released before the middle button is used, so that each way
  // of opening a tab is tested by itself.
  await user.keyboard("{Control>}");
  await user.click(link);
  await user.keyboard("{/Control}");
  await user.pointer({ keys: "[MouseMiddle]", target: link });
  // Both routes are bare because the list is on page 1 without a search, and routeWithListPlace
  // then adds no query.
  expect(navigation.openNewTab.mock.calls).toEqual([["/skills/s1"], ["/skills/s1"]]);
  await user.click(link);
  // A single call in all, which also shows that the two earlier clicks did not move the current
  // tab.
  expect(navigation.navigate.mock.calls).toEqual([["/skills/s1"]]);
});

test("search, categories and pages are the server's, and a change of either begins at the first page", async () => {
  // Answers from the request itself: page 2 of the personal layer holds a skill named "PERSONAL
  // 2", so the name of a link tells which request it came from. The total has to exceed one page,
  // or there would be no next page to go to.
  const loadPage = vi.fn(
    async (_workspaceId: string, { layer = "PERSONAL", page = 1 }: SkillDirectoryQuery) => ({
      layer: layer.toLowerCase(),
      skills: [
        { id: `s${page}`, layer, name: `${layer} ${page}`, allowedActions: [], updatedAt: "2026-07-01" },
      ],
      page,
      total: 45,
      counts: { personal: 45, workspace: 45 },
      skillHubCategories: [{ id: "legal", name: "Legal" }],
      runnerDevices: [],
      builtinSkillPreferences: { disabledRuntimeNames: [] },
      builtinSkillAvatarUrls: {},
    }),
  );
  const { bridge } = fakeBridge({ skills: { loadPage: loadPage as never } });
  await show(fakeShell().at("/skills", <SkillsPage />), { bridge });
  await screen.findByRole("link", { name: "PERSONAL 1" });
  await user.click(screen.getByRole("button", { name: "Next page" }));
  await screen.findByRole("link", { name: "PERSONAL 2" });
  // Typed while page 2 is on show, so the return of "PERSONAL 1" proves that a search resets the
  // page.
  await user.type(screen.getByRole("searchbox"), "term");
  await screen.findByRole("link", { name: "PERSONAL 1" });
  expect(loadPage.mock.lastCall?.[1]).toMatchObject({ query: "term", page: 1 });
  await user.click(screen.getByRole("tab", { name: /^SkillHub/ }));
  await screen.findByRole("link", { name: "WORKSPACE 1" });
  // The search term outlives the change of layer; only the layer differs from the request before.
  expect(loadPage.mock.lastCall?.[1]).toMatchObject({ layer: "WORKSPACE", query: "term", page: 1 });
});

test("a file that was being edited outlives a crash, and is as saved once the page is left", async () => {
  // The middle part is the draftPrefix that the detail page passes, made of the actor and the
  // workspace, and the end is the skill's id. A change of that prefix has to be repeated here.
  const key = "cvn.draft.v1:skill:ann:design:s1";
  const file = {
    path: "SKILL.md",
    mediaType: "text/markdown",
    content: "Be brief.",
    sha256: "1",
    size: 9,
    skillVersion: 1,
    approved: true,
  };
  const skill = {
    id: "s1",
    layer: "personal",
    name: "tidy",
    enabled: true,
    allowedActions: ["UPDATE"],
    updatedAt: "2026-07-01",
    skillHubCategories: [],
    revisions: [],
    files: [file],
  };
  const { bridge } = fakeBridge({ skills: { get: () => skill as unknown as SkillDetailModel } });
  const page = fakeShell().at("/skills/s1", <DesktopSkillDetailPage />);
  await show(page, { bridge });
  await user.click(await screen.findByRole("button", { name: "Edit" }));
  await user.type(await screen.findByRole("textbox"), " Cite.");
  // Read while the page still stands, since leaving it removes the entry.
  const kept = localStorage.getItem(key) ?? "";
  await show(null);
  expect(localStorage.getItem(key)).toBeNull();

  // Putting the entry back imitates a crash, in which the page had no chance to remove it.
  localStorage.setItem(key, kept);
  // A window gets no storage event for its own writes, so the test raises one to announce the
  // restored entry.
  dispatchEvent(new StorageEvent("storage", { key }));
  await show(page, { bridge });
  expect((await screen.findByRole<HTMLTextAreaElement>("textbox")).value).toBe("Be brief. Cite.");
});

test("a skill with a file of keys is published only if that is meant", async () => {
  const skill = {
    id: "s1",
    layer: "personal",
    name: "tidy",
    enabled: true,
    allowedActions: ["PUBLISH"],
    updatedAt: "2026-07-01",
    skillHubCategories: [],
    revisions: [],
    files: ["SKILL.md", ".env"].map((path) => ({ path, mediaType: "text/plain", content: "", size: 0 })),
  };
  const publishPersonalSkill = vi.fn();
  const get = () => skill as unknown as SkillDetailModel;
  const { bridge } = fakeBridge({ skills: { get, publishPersonalSkill } });
  await show(fakeShell().at("/skills/s1", <DesktopSkillDetailPage />), { bridge });
  // Goes through the menu to the question and gives one answer. The pattern ends right after
  // ".env", so it also checks that SKILL.md is not named as a key file.
  const publish = async (answer: string) => {
    await user.click(await screen.findByRole("button", { name: "More actions" }));
    await user.click(await screen.findByRole("menuitem", { name: "Publish to SkillHub" }));
    await screen.findByText(/will be able to read: \.env$/);
    await user.click(screen.getByRole("button", { name: answer }));
  };
  await publish("Cancel");
  expect(publishPersonalSkill).not.toHaveBeenCalled();
  // Skips the first argument and compares the rest: the skill's id, the replaces flag and the
  // files left out. The last call is polled, because the write may start some time after the
  // button is pressed.
  const published = (...leftOut: string[]) =>
    vi.waitFor(() => expect(publishPersonalSkill.mock.lastCall?.slice(1)).toEqual(["s1", false, leftOut]));
  await publish("Publish without these files");
  await published(".env");
  await publish("Publish anyway");
  // An empty list means that no file is held back. It differs from the list before, so the wait
  // cannot pass on the earlier call.
  await published();
});
