import { BaseSequencer, type TestSpecification } from "vitest/node";

/** By how long their files take. A project's files stay together, so that its workers are reused. */
const PROJECTS = ["journeys", "control plane", "shell", "host", "pages", "services"];

const rank = ({ project }: TestSpecification) => PROJECTS.indexOf(project.name);

/** A long file that starts late keeps the run waiting while the other workers are idle. */
export class LongestFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]): Promise<TestSpecification[]> {
    return (await super.sort(files)).sort((a, b) => rank(a) - rank(b));
  }
}
