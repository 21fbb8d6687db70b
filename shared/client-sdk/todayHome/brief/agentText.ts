import { logRedaction, redactSecrets, memoryRedaction, type RedactionStyle } from "../../text/redaction.ts";

const style: RedactionStyle = {
  ...memoryRedaction,
  mask: logRedaction.mask,
  keepsInvitations: false,
  minimumLength: 5,
};

const REQUEST = "## My request:";

/** What agents put before the member's own words, and where those begin again. */
const PREAMBLES: readonly (readonly [heading: string, end: string, isEndDropped: boolean])[] = [
  ["## Referenced chats with Codex:", REQUEST, false],
  ["# Files mentioned by the user:", REQUEST, false],
  ["# Files pasted by the user:", REQUEST, false],
  ["# AGENTS.md instructions", "</environment_context>", true],
];

/** Elements that agents add to a message. */
const CONTEXT_TAGS = [
  "system",
  "developer",
  "system-reminder",
  "environment_context",
  "in-app-browser-context",
  "permissions",
  "automation_system_reminder",
  "connector-status",
  "current_time",
  "identity_context",
  "memory_and_skills_reminder",
  "product_identity",
  "project_context",
  "project_layout",
  "user_info",
  "send_user_message_question_reply",
  "external_codex_apps_open_page",
];

/** Without an end, all that follows goes too. Each character is looked at once, however often the heading comes. */
function cutOut(text: string, heading: string, end: string, isEndDropped: boolean): string {
  let kept = "";
  let at = 0;
  for (let start = text.indexOf(heading); start !== -1; start = text.indexOf(heading, at)) {
    kept += text.slice(at, start);
    const found = text.indexOf(end, start + heading.length);
    if (found === -1) return kept;
    at = isEndDropped ? found + end.length : found;
  }
  return kept + text.slice(at);
}

function cutElements(text: string, tag: string): string {
  const opening = new RegExp(`<${tag}(?:\\s[^<>]*)?>`, "g");
  const closing = `</${tag}>`;
  let kept = "";
  let at = 0;
  for (let found = opening.exec(text); found; found = opening.exec(text)) {
    const end = text.indexOf(closing, opening.lastIndex);
    if (end === -1) break;
    kept += text.slice(at, found.index);
    at = end + closing.length;
    opening.lastIndex = at;
  }
  return kept + text.slice(at);
}

const CERTIFICATE =
  /-----BEGIN [A-Z ]{0,40}CERTIFICATE[A-Z ]{0,40}-----[^]*?(?:-----END [A-Z ]{0,40}CERTIFICATE[A-Z ]{0,40}-----|$)/g;

/** What a member and an agent said to each other: no secrets, and nothing that the agent's program has added. */
export function redactTodayAgentText(text: string): string {
  let result = redactSecrets(text.replace(CERTIFICATE, style.mask), style);
  if (result.includes("#")) {
    for (const [heading, end, isEndDropped] of PREAMBLES) result = cutOut(result, heading, end, isEndDropped);
    result = result.replace(/## My request:\s*/g, "");
  }
  if (result.includes("<")) {
    for (const tag of CONTEXT_TAGS) if (result.includes(`<${tag}`)) result = cutElements(result, tag);
    result = result.replace(/<\/?user_query(?:\s[^<>]*)?>/g, "");
  }
  return result.trim();
}
