/** The member directory in a large workspace, and the preview of a large import. */
import { addMember, workbookFile } from "../tests/support/members.ts";
import { startSignedInApplication } from "../tests/support/signedInApplication.ts";
import { median, report } from "./report.ts";

await using app = await startSignedInApplication();

const nameOf = (index: number) =>
  `${"王李张刘陈杨赵黄周吴"[index % 10]}${String.fromCharCode(0x4e00 + (index % 997))}`;

/** From the page, through the host, to the control plane and back. */
async function firstPage(memberCount: number): Promise<number> {
  await app.enterNewWorkspace();
  const { id } = app.workspace;
  app.plane.transaction(() => {
    for (let index = 1; index < memberCount; index += 1)
      addMember(app.plane, id, `${index}@${memberCount}.example.com`, nameOf(index));
  });
  // Lets the window read the new names, which is not what is measured.
  await app.open("/members");
  await app.invoke("memberships.loadMemberNames", id);
  const times = [];
  for (let round = 0; round < 41; round += 1) {
    times.push(
      await app.page.evaluate<number>(`(async () => {
        const start = performance.now();
        await corvaneDesktop.memberships.loadMemberDirectoryPage("${id}", {});
        return performance.now() - start;
      })()`),
    );
  }
  return median(times);
}

const small = await firstPage(100);
report(
  "first directory page of 10,000 members, against twice that of 100",
  await firstPage(10_000),
  "ms",
  2 * small,
);

const rows = Array.from({ length: 1000 }, (_, at) => [
  `new-${at}@example.com`,
  nameOf(at),
  "成员",
  `N${at}`,
  `139${at}`,
  "女",
]);
const workbook = await workbookFile(["邮箱", "姓名", "角色", "工号", "手机号", "性别"], rows);
await app.page.getByRole("button", { name: "导入成员" }).click();
await app.page.getByRole("dialog").waitFor();
await app.page.evaluate(`{
  globalThis.longestGap = 0;
  let last = performance.now();
  setInterval(() => {
    longestGap = Math.max(longestGap, performance.now() - last);
    last = performance.now();
  }, 1);
}`);
await app.page.locator("input[type=file]").setInputFiles(workbook);
await app.page.locator("td", { hasText: "new-0@example.com" }).waitFor();
report(
  "longest block of the page while 1,000 rows are previewed",
  await app.page.evaluate<number>("longestGap"),
  "ms",
  100,
);
