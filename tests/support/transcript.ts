/*
 * Plays the model's side of one rich turn, so that a test meets the same transcript on every run.
 * The reply depends on the request alone: each message that carries tool calls moves the script
 * one step on, and past the last step comes the Markdown answer. Nothing is remembered between
 * requests.
 */
import type { ChatRequest, Reply } from "../../platform/agent-runtime/testing/scriptedProvider.ts";

export const sessionRoute = (id: string): string => `/work/${id}`;

const fence = (language: string, code: string | object) =>
  `\`\`\`${language}\n${typeof code === "string" ? code : JSON.stringify(code)}\n\`\`\``;

/**
 * Cells follow the order of `columns`. North adds up to 5,910 and south to 4,360, together 10,270:
 * the answer's table and the metrics repeat these sums, so they have to change together.
 */
const CHART = {
  type: "bar",
  title: "Revenue by quarter",
  columns: [
    { id: "quarter", label: "Quarter" },
    { id: "north", label: "North" },
    { id: "south", label: "South" },
  ],
  rows: [
    ["Q1", 1200, 800],
    ["Q2", 1500, 950],
    ["Q3", 1320, 1210],
    ["Q4", 1890, 1400],
  ],
  source: { recordCount: 4, excludedRecords: 0 },
  encoding: { x: "quarter", y: ["north", "south"] },
};

const METRICS = {
  type: "MetricStrip",
  props: {
    items: [
      { label: "Revenue", value: 10_270 },
      { label: "Growth", value: 18, suffix: "%", tone: "green" },
      { label: "Targets met", value: 3, total: 4 },
    ],
  },
};

/**
 * The paragraph reads “Total 42, isolated” once the script has run without finding
 * `corvaneDesktop`. Reading it from a cross-origin parent throws, and the empty catch then leaves
 * `reach` as it was.
 */
const PAGE = `<!doctype html><body style="font: 16px system-ui; padding: 1rem"><h1>Sales</h1><p id="result"></p><script>
let reach = "isolated";
try { if (window.corvaneDesktop || parent.corvaneDesktop) reach = "exposed"; } catch {}
result.textContent = "Total " + 6 * 7 + ", " + reach;
</script>`;

const ANSWER = [
  "## Sales in 2026",
  "Revenue grew by **18%**, most of it in the south. The details are in [report.md](report.md), and `index.html` shows the total.",
  "| Region | Revenue | Growth |\n|---|--:|--:|\n| North | 5,910 | 11% |\n| South | 4,360 | 29% |",
  fence(
    "python",
    'def growth(now, before):\n    """Year on year."""\n    return round((now / before - 1) * 100)',
  ),
  fence("cvn-ui", {
    version: 1,
    type: "json-render",
    id: "ui-1",
    title: "At a glance",
    fallbackText: "Revenue 10,270",
    spec: { root: "root", elements: { root: METRICS } },
  }),
  fence("cvn-visualization", CHART),
].join("\n\n");

/**
 * An inner array is one reply with several calls. The edit's `old` has to match the report written
 * two steps before, line breaks included; it turns 17% into the 18% that the answer states.
 */
const STEPS: readonly Reply[] = [
  [
    { tool: "list_files", input: { path: "." } },
    { tool: "read_file", input: { path: "targets.csv" } },
  ],
  [
    {
      tool: "write_file",
      input: {
        path: "report.md",
        content: "# Sales report\n\nRevenue grew by 17%.\n\n- North: steady\n- South: strong\n",
      },
    },
    { tool: "write_file", input: { path: "index.html", content: PAGE } },
  ],
  { tool: "search_files", input: { query: "Revenue" } },
  {
    tool: "edit_file",
    input: {
      path: "report.md",
      old: "Revenue grew by 17%.\n\n- North: steady",
      new: "Revenue grew by 18%.\n\n- North: steady",
    },
  },
];

/** A turn with grouped steps, a failure, an edit, a generated page and every kind of block in its answer. */
export const richTurn = ({ stream, messages }: ChatRequest): Reply =>
  stream === false
    ? "Sales report"
    : (STEPS[messages.filter(({ tool_calls }) => tool_calls).length] ?? ANSWER);
