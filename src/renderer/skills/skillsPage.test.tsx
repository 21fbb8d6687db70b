import type { SkillsPageModel } from "@corvane/client-sdk/skills/pageModels.ts";
import { expect, test } from "vitest";
import { fakeBridge } from "../testing/fakeBridge.ts";
import { screen, show, user } from "../testing/page.tsx";
import { fakeShell } from "../testing/route.tsx";
import { SkillsPage } from "./SkillsPage.tsx";

test("a skill in the list is a link, which Ctrl and the middle button open in a tab of its own", async () => {
  const skill = { id: "s1", layer: "personal", name: "tidy", allowedActions: [], updatedAt: "2026-07-01" };
  const model = {
    skills: [skill],
    skillHubCategories: [],
    runnerDevices: [],
    builtinSkillPreferences: { disabledRuntimeNames: [] },
    builtinSkillAvatarUrls: {},
  };
  const { bridge } = fakeBridge({ skills: { load: () => model as unknown as SkillsPageModel } });
  const { at, navigation } = fakeShell();
  await show(at("/skills", <SkillsPage />), { bridge });
  const link = await screen.findByRole("link", { name: "tidy" });
  await user.keyboard("{Control>}");
  await user.click(link);
  await user.keyboard("{/Control}");
  await user.pointer({ keys: "[MouseMiddle]", target: link });
  expect(navigation.openNewTab.mock.calls).toEqual([["/skills/s1"], ["/skills/s1"]]);
  await user.click(link);
  expect(navigation.navigate.mock.calls).toEqual([["/skills/s1"]]);
});
