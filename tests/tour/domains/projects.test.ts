/*
 * Seeds work items and uses the returned project and item to show the project list, a project's
 * detail page and the creation form. The waits use the seeded names, so they follow changes in the
 * seed.
 */
import { seedWorkItems } from "../seeds/workItems.ts";
import { tour } from "../tour.ts";

tour("projects", async (app) => {
  const { project, item } = await seedWorkItems(app);
  return [
    {
      name: "list",
      route: "/projects",
      prepare: (page) => page.getByRole("row", { name: project.name }).waitFor(),
    },
    {
      name: "detail",
      route: `/projects/${project.id}`,
      prepare: (page) => page.getByRole("link", { name: item.title }).waitFor(),
    },
    {
      name: "create",
      route: "/projects",
      prepare: (page) => page.getByRole("button", { name: /^(新建项目|New project)$/ }).click(),
    },
  ];
});
