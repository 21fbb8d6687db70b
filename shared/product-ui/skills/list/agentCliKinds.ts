/**
 * Maps agent kinds to the names shown for them; a kind without an entry is shown as it came, so a
 * new kind still has a label.
 */
const LABELS: ReadonlyMap<string, string> = new Map([
  ["CV_AGENT", "Corvane Agent"],
  ["CLAUDE_CODE", "Claude"],
  ["CODEBUDDY", "CodeBuddy"],
  ["CODEX", "Codex"],
  ["CURSOR_AGENT", "Cursor Agent"],
  ["GEMINI", "Gemini CLI"],
  ["GITHUB_COPILOT_CLI", "GitHub Copilot CLI"],
  ["HERMES", "Hermes"],
  ["KIMI", "Kimi CLI"],
  ["KIRO_CLI", "Kiro CLI"],
  ["OPENCLAW", "OpenClaw"],
  ["OPENCODE", "OpenCode"],
  ["PI", "Pi"],
  ["ANTIGRAVITY", "Antigravity"],
]);

export const agentCliKindLabel = (kind: string): string => LABELS.get(kind) ?? kind;
