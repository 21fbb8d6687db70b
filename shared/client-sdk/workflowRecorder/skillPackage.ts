/*
 * Writes an analysis as a skill of a single Markdown file: a manifest, a quoted note, then
 * prerequisites, numbered steps and success criteria. The headings and fixed sentences follow the
 * locale, while the texts of the analysis go in as they are, apart from trimming and indentation.
 * `section` and `bullets` leave out what is empty, and `item` indents the further lines of each
 * text.
 */
import { createTranslator, type Locale } from "@corvane/localization";
import { SKILL_MANIFEST } from "../skills/files.ts";
import { MAX_SKILL_DESCRIPTION_LENGTH, newSkillManifest, toSkillName } from "../skills/manifest.ts";
import type { WorkflowRecorderAnalysis } from "./analysis.ts";
import type { WorkflowRecorderSession } from "./recording.ts";

export interface WorkflowRecorderSkillFile {
  readonly path: string;
  readonly mediaType: string;
  readonly content: string;
}

/** Keeps a text of several lines inside its list item, so that it can't add sections of its own. */
const item = (mark: string, text: string) =>
  `${mark} ${text.trim().replaceAll(/\s*\r?\n\s*/g, `\n${" ".repeat(mark.length + 1)}`)}`;

export function buildWorkflowRecorderSkillPackage(
  { id }: Pick<WorkflowRecorderSession, "id">,
  { title, description, prerequisites, steps, successCriteria }: WorkflowRecorderAnalysis,
  locale: Locale,
): readonly WorkflowRecorderSkillFile[] {
  const t = createTranslator(locale);
  // Without lines the heading goes, too. The empty strings become the blank lines around the list
  // once everything is joined.
  const section = (heading: string, lines: readonly string[]) =>
    lines.length > 0 ? [`## ${heading}`, "", ...lines, ""] : [];
  const bullets = (texts: readonly string[]) =>
    texts.filter((text) => text.trim() !== "").map((text) => item("-", text));
  const stepLines = steps.flatMap((step, index) => {
    // Conditions that don't hold leave false or an empty string here, which the filter at the end
    // removes. The question and the confirmation come first, ahead of the instruction, which is
    // left out if it only repeats the title.
    const details = [
      step.inputPolicy === "ask" &&
        t("workflowRecorder.skill.ask", {
          question: step.runtimeQuestion?.trim() || t("workflowRecorder.skill.askValue"),
        }),
      step.requiresConfirmation && t("workflowRecorder.skill.confirm"),
      step.instruction !== step.title && step.instruction,
      step.expectedResult.trim() && `${t("workflowRecorder.review.expectedResult")}: ${step.expectedResult}`,
      ...step.assumptions.map(
        (text) => text.trim() && `${t("workflowRecorder.review.assumptions")}: ${text}`,
      ),
    ].filter((text): text is string => Boolean(text));
    return [item(`${index + 1}.`, `**${step.title.trim()}**`), ...details.map((text) => item("   -", text))];
  });
  // If nothing of the title is left for a name, the first eight characters of the recording's id
  // make one.
  const name = toSkillName(title) || `workflow-${id.slice(0, 8)}`;
  // Line breaks become spaces before the cut, so the summary is a single line.
  const summary = description.replaceAll(/\s+/g, " ").trim().slice(0, MAX_SKILL_DESCRIPTION_LENGTH);
  const content = [
    newSkillManifest(name, summary),
    `> ${t("workflowRecorder.skill.data")}`,
    "",
    ...section(t("workflowRecorder.review.prerequisites"), bullets(prerequisites)),
    ...section(t("workflowRecorder.review.steps"), stepLines),
    ...section(t("workflowRecorder.review.successCriteria"), bullets(successCriteria)),
  ].join("\n");
  return [{ path: SKILL_MANIFEST, mediaType: "text/markdown", content }];
}
