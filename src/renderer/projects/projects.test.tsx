/*
 * Checks an edit that collides with somebody else's, from the rendered detail page down to the
 * input that reaches the bridge. The fake bridge compares versions as a server would, and the test
 * swaps its project while the edit dialog is open.
 */
import type { ProjectUpdateInput } from "@corvane/client-sdk/projects/records.ts";
import { expect, test } from "vitest";
import { fakeBridge } from "../testing/fakeBridge.ts";
import { field, press, screen, show, type, user, waitFor } from "../testing/page.tsx";
import { fakeShell } from "../testing/route.tsx";
import { DesktopProjectDetailPage } from "./DesktopProjectDetailPage.tsx";

const ID = "00000000-0000-4000-8000-000000000001";

test("a stale save keeps the text, and saving again leaves the other's change alone", async () => {
  // Reassigned later to play the other user's save; the fakes read the variable at each call, so
  // they then answer with the new version.
  let project = {
    id: ID,
    name: "Plan",
    description: "Old",
    status: "ACTIVE",
    priority: "NONE" as const,
    visibility: "PRIVATE",
    sharingTargets: [],
    allowedActions: ["UPDATE"],
    version: 1,
  };
  const saved: ProjectUpdateInput[] = [];
  const { bridge } = fakeBridge({
    projects: {
      get: () => project,
      // Two URL resources, of which only the https one may become a link; the file: reference must
      // not be clickable.
      listResources: () => [
        { id: "1", type: "URL", label: "Site", reference: "https://example.com" },
        { id: "2", type: "URL", label: "Script", reference: "file:///tmp/run.sh" },
      ],
      workPage: () => ({ items: [], statusCounts: {} }),
      update(_workspaceId, _projectId, version, input) {
        if (version !== project.version) throw new Error("WORK_PROJECT_VERSION_CONFLICT");
        saved.push(input);
        return project;
      },
    },
  });
  await show(fakeShell().at(`/projects/${ID}`, <DesktopProjectDetailPage />), { bridge });
  expect((await screen.findAllByRole("link")).map((link) => link.textContent)).toEqual(["Site"]);

  await user.click(screen.getByRole("button", { name: "More actions" }));
  await user.click(screen.getByRole("menuitem", { name: "Edit project" }));
  await type("Name", " Budget ");
  // The dialog was opened on version 1, so the first save is refused and records nothing.
  project = { ...project, name: "Costs", description: "Theirs", version: 2 };
  await press("Save");
  await screen.findByText(/Name is now: Costs/);
  await screen.findByText("Theirs");
  expect(field("Name").value).toBe(" Budget ");
  expect(saved).toEqual([]);

  await press("Save");
  await waitFor(() => expect(screen.queryByRole("dialog")).toBeNull());
  // The name is the user's, trimmed from " Budget ", while the untouched description is the other
  // user's "Theirs" and not the "Old" that was shown when editing began.
  expect(saved).toEqual([
    {
      name: "Budget",
      description: "Theirs",
      status: "ACTIVE",
      priority: "NONE",
      visibility: "PRIVATE",
      clearAssignee: true,
    },
  ]);
});
