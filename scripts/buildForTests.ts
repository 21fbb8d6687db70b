/** Tests that run what was built get the build of the present sources, also when they run again after an edit. */
import type { TestProject } from "vitest/node";
import { prepare } from "./prepare.mjs";

export default async function buildForTests(project: TestProject): Promise<void> {
  await prepare();
  project.onTestsRerun(() => prepare());
}
