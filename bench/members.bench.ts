/** The member directory in a large workspace, and the preview of a large import. */
import { addMember, workbookFile } from "../tests/support/members.ts";
import { startSignedInApplication } from "../tests/support/signedInApplication.ts";
import { median, report } from "./report.ts";

// Measures two things in one signed-in application: the time to load the first page of the member
// directory, and the longest stretch during which previewing an import holds up the page. The
// directory is loaded in a workspace of 100 members and then in one of 10,000, and the small one
// sets the limit for the large one. The import dialog opens in the workspace that was entered
// last, so this part relies on the page being left at the members. Both clocks run inside the
// page.
await using app = await startSignedInApplication();

/**
 * One of ten surnames and one of 997 characters. As 10 and 997 share no factor, a name comes back
 * only after 9,970 members. Index 23 gives 刘 and the character at 0x4e17.
 */
const nameOf = (index: number) =>
  `${"王李张刘陈杨赵黄周吴"[index % 10]}${String.fromCharCode(0x4e00 + (index % 997))}`;

/** From the page, through the host, to the control plane and back. */
async function firstPage(memberCount: number): Promise<number> {
  // Each size gets a workspace of its own, so the members of the small one don't count in the
  // large one. The id is read only afterwards, because entering changes app.workspace.
  await app.enterNewWorkspace();
  const { id } = app.workspace;
  app.plane.transaction(() => {
    // Starts at 1 because the signed-in user is already a member: 99 additions make a workspace of
    // 100.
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

/**
 * Runs first because its median becomes the limit: 6 ms here allow 12 ms for the large workspace.
 */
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
await app.page.getByRole("button", { name: "更多操作", exact: true }).click();
await app.page.getByRole("menuitem", { name: "导入成员" }).click();
// The script below looks for its button inside the dialog and would fail if the dialog weren't
// there yet.
await app.page.getByRole("dialog").waitFor();
// All in the page, so that the test driver's own scripts aren't measured.
const longestBlock = await app.page.evaluate<number>(`new Promise((resolve) => {
  const chosen = new DataTransfer();
  chosen.items.add(new File([new Uint8Array([${workbook.buffer.join()}])], "import.xlsx"));
  let [longest, last, shownAt] = [0, performance.now(), Infinity];
  setInterval(() => {
    const now = performance.now();
    [longest, last] = [Math.max(longest, now - last), now];
    if (document.querySelector("[role=dialog] td")) shownAt = Math.min(shownAt, now);
    if (now > shownAt + 500) resolve(longest);
  }, 1);
  HTMLInputElement.prototype.click = function () {
    this.files = chosen.files;
    this.dispatchEvent(new Event("change", { bubbles: true }));
  };
  [...document.querySelectorAll("[role=dialog] button")].find((button) => button.textContent === "选择文件").click();
})`);
// The value is the widest gap between two ticks of a timer set to 1 ms, as a busy page can't run
// the timer. Counting goes on for half a second after the first table cell appears, so the work
// that follows the first rows is included.
report("longest block of the page while 1,000 rows are previewed", longestBlock, "ms", 100);
