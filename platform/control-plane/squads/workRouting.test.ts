/*
 * Checks that a task finds the member it is about in English, German and Chinese, and finds nobody
 * by common words alone.
 */
import { expect, test } from "vitest";
import { bestMatch } from "./workRouting.ts";

test("a task goes to whom it is about, not to whose profile has the most words", () => {
  // With an empty configuration, only the name and the responsibility can match.
  const member = (name: string, responsibility: string) =>
    ({ responsibility, worker: { name, configuration: {} } }) as Parameters<typeof bestMatch>[0][number];
  const members = [
    member("Care", "Answers all mails of our customers, so that they get help from us with their questions."),
    member("Developer", "Builds and repairs the app."),
    member("Buchhaltung", "Rechnungsprüfung"),
    member("翻译", "把合同翻译成英文"),
  ];
  const chosen = (task: string) => bestMatch(members, task)[0]?.worker?.name;
  // The first line decides for the developer, though the second shares "customers" with Care.
  expect(chosen("Repair the login of the app\nAll our customers that use it get an error.")).toBe(
    "Developer",
  );
  expect(chosen("Rechnungen vom März prüfen")).toBe("Buchhaltung");
  expect(chosen("请把这份合同翻译一下")).toBe("翻译");
  expect(chosen("All of this for us")).toBeUndefined();
});
