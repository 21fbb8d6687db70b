import { parseJson } from "../validation/values.ts";
import { isWorkflowRecorderAnalysis, type WorkflowRecorderAnalysis } from "./analysis.ts";
import { redactSensitiveText } from "./redaction.ts";

const JSON_INVALID = "WORKFLOW_RECORDER_ANALYSIS_JSON_INVALID";
const MEMBERS_AFTER_ARRAYS = "assumptions|origin|confidence|inputPolicy|runtimeQuestion|requiresConfirmation";

/** Counts braces only, as an answer with an unclosed array is still repaired. */
function extractObject(answer: string): string {
  const start = answer.indexOf("{");
  let depth = 0;
  let isInString = false;
  for (let index = start; start >= 0 && index < answer.length; index += 1) {
    const character = answer[index];
    if (isInString && character === "\\") index += 1;
    else if (character === '"') isInString = !isInString;
    else if (isInString) continue;
    else if (character === "{") depth += 1;
    else if (character === "}") {
      depth -= 1;
      if (depth === 0) return answer.slice(start, index + 1);
    }
  }
  throw new Error(JSON_INVALID);
}

/** Models sometimes go on with the next member without closing a list of texts. */
const closeArray = (json: string, name: string) =>
  json.replace(
    new RegExp(
      String.raw`("${name}"\s*:\s*\[(?:"(?:[^"\\]|\\[^])*"|[^"\]]){0,12000}?)(?=,\s*"(?:${MEMBERS_AFTER_ARRAYS})"\s*:)`,
      "g",
    ),
    "$1]",
  );

const redactTexts = (_: string, value: unknown) =>
  typeof value === "string" ? redactSensitiveText(value) : value;

/** The proposal in an agent's answer. Credentials that the agent saw in a key frame are taken out. */
export function parseWorkflowRecorderAnalysis(answer: string): WorkflowRecorderAnalysis {
  const json = ["evidenceRefs", "assumptions"].reduce(closeArray, extractObject(answer));
  const value = parseJson(json);
  if (!isWorkflowRecorderAnalysis(value)) throw new Error(JSON_INVALID);
  return JSON.parse(JSON.stringify(value), redactTexts) as WorkflowRecorderAnalysis;
}
