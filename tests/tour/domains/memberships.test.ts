/*
 * Seeds a workspace with nested organizations, a position, members and their assignments, then
 * returns the member and organization screens to visit. The order of the seeding matters: the
 * member import refers to organizations by name, to the position by code and to supervisors by
 * address, so all of these are set up before it. The stops find their rows through the same seeded
 * names, so a renamed entry has to be changed in the waits too.
 */
import type { OrganizationImportPreview } from "@corvane/client-sdk/memberships/imports.ts";
import type { Page } from "playwright-core";
import { chooseFile } from "../../support/fileChooser.ts";
import { addMember, workbookFile } from "../../support/members.ts";
import { tour } from "../tour.ts";

/**
 * Each entry is name, parent name, description. A parent stands above its children, and an empty
 * parent name marks a top-level organization.
 */
const ORGANIZATIONS = [
  ["产品研发中心", "", "负责全部产品的规划、设计与交付。"],
  ["平台工程", "产品研发中心", "基础设施、数据与开发者工具。"],
  ["Design and User Research", "产品研发中心", ""],
  ["市场与销售", "", "品牌、渠道与大客户。"],
  ["华东大区", "市场与销售", ""],
] as const;

const PEOPLE = [
  ["王小明", "xiaoming.wang", "管理员", "产品研发中心", ""],
  ["李雷", "lei.li", "成员", "平台工程", "xiaoming.wang"],
  ["韩梅梅", "meimei.han", "成员", "Design and User Research", "xiaoming.wang"],
  ["Alexandria Montgomery-Featherstone", "alexandria.montgomery", "访客", "", ""],
  ["陈静", "jing.chen", "成员", "华东大区", ""],
] as const;

/**
 * An empty name comes back as an empty string, so a person without a supervisor gets an empty
 * address and not a bare domain.
 */
const address = (name: string) => name && `${name}@corvane.example`;
const rowOf = (page: Page, name: string) => page.getByRole("row").filter({ hasText: name });
/**
 * A negative index counts from the end, so -2 is the last button but one in the active tab's
 * header.
 */
const headerButton = (page: Page, index: number) =>
  page.locator("[data-tab-active] [data-slot=page-header] button").nth(index);

tour("memberships", async (app) => {
  const { id } = app.workspace;
  // Row numbers start at 2, as in a sheet whose first row holds the headings.
  await app.invoke<OrganizationImportPreview>("memberships.commitOrganizationImport", id, {
    mode: "CREATE_ONLY",
    sourceDigest: "tour",
    rows: ORGANIZATIONS.map(([name, parentName, description], at) => ({
      rowNumber: at + 2,
      name,
      parentName,
      description,
    })),
  });
  const input = { name: "高级工程师", code: "SENIOR-ENGINEER", description: "", enabled: true };
  await app.invoke("productSettings.workspacePersonnel", id, { action: "create", kind: "positions", input });
  // The second result belongs to 李雷, whose id makes up the route of the detail stop.
  const [, engineer] = PEOPLE.map(([name, login]) => addMember(app.plane, id, address(login), name));
  // The added new.hire row has no addMember call behind it, and the invitations stop waits for
  // that address. Employee numbers count up from E1001, so 李雷 at index 1 gets E1002, the text the
  // detail stop looks for. Just the first two rows carry the position code.
  await app.invoke("memberships.commitMemberImport", id, {
    mode: "UPSERT_BY_EMAIL",
    sourceDigest: "tour",
    rows: [...PEOPLE, ["", "new.hire", "成员", "", ""] as const].map(
      ([, login, role, organizationName, supervisor], at) => ({
        rowNumber: at + 2,
        email: address(login),
        role,
        organizationName,
        directSupervisorEmail: address(supervisor),
        employeeNumber: `E${1001 + at}`,
        positionCode: at < 2 ? input.code : "",
      }),
    ),
  });
  // The rows differ on purpose for the import preview: the first is complete, the second has no @
  // in its address, and the third names a role and an organization that the seeds above don't use.
  const workbook = await workbookFile(
    ["邮箱", "姓名", "角色", "组织"],
    [
      [address("fang.liu"), "刘芳", "成员", "平台工程"],
      ["zhao.example.com", "赵强", "成员", ""],
      [address("yu.sun"), "孙宇", "总监", "财务部"],
    ],
  );
  async function openMenu(page: Page, item: number) {
    await rowOf(page, "王小明").getByRole("button").click();
    await page.getByRole("menuitem").nth(item).click();
    await page.getByRole("dialog").waitFor();
  }
  return [
    { name: "list", route: "/members", prepare: (page) => rowOf(page, "平台工程").waitFor() },
    { name: "editor", route: "/members", prepare: (page) => openMenu(page, 0) },
    {
      name: "removal",
      route: "/members",
      prepare: (page) => openMenu(page, -1).then(() => page.locator("[aria-pressed]").last().waitFor()),
    },
    {
      name: "invitations",
      route: "/settings?tab=members",
      async prepare(page) {
        await page.locator("[data-slot=tabs] [role=tab]").last().click();
        await rowOf(page, "new.hire").waitFor();
      },
    },
    {
      name: "import",
      route: "/members",
      async prepare(page) {
        await headerButton(page, -2).click();
        await page.getByRole("menuitem").last().click();
        await chooseFile(page.getByRole("dialog").locator("[data-slot=empty-state] button"), workbook);
        await rowOf(page, "赵强").waitFor();
      },
    },
    { name: "detail", route: `/members/${engineer}`, prepare: (page) => page.getByText("E1002").waitFor() },
    { name: "organizations", route: "/organizations", prepare: (page) => rowOf(page, "李雷").waitFor() },
    {
      name: "chart",
      route: "/organizations",
      prepare: (page) =>
        headerButton(page, 1)
          .click()
          .then(() => page.getByText("华东大区").waitFor()),
    },
  ];
});
