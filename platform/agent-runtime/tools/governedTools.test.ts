import type { ExecutionAssignment } from "@corvane/client-sdk/executions/runnerProtocol.ts";
import { CHECK_STEP_METHOD } from "@corvane/client-sdk/governance/stepChecks.ts";
import { valueAt } from "@corvane/client-sdk/validation/values.ts";
import { expect, test } from "vitest";
import type { ExecutionFolder } from "../../host-program/execution/folder.ts";
import { promptFor } from "../../host-program/execution/prompt.ts";
import { callEveryTool } from "../testing/everyTool.ts";

const NEW_TOOL =
  'Name a new tool in ASKING or UNASKED here, and in GUARDED_TOOLS, KINDS, labels.ts, OWN_TOOLS and OWN_WORK: "Adding a tool" in docs/agents.md says where they are.';

/** They plan, look for tools, put something to the user or end the work, so no rule binds them. */
const NO_STEPS = ["call_tool", "find_tools", "finish", "offer_to_remember", "update_plan"];

/** Without the user's click they don't act. */
const ASKING = [
  "change_automation",
  "create_automation",
  "create_digital_employee",
  "delete_file",
  "generate_video",
  "kelt_api_request",
  "look_at_screen",
  "run_command",
  "send_work_message",
  "skill_install",
  "skill_manage",
  "start_orchestration",
  "team_dispatch",
  "web_fetch",
  "wiki_archive",
  "wiki_import",
  "wiki_write",
  "workbench_ui",
];

/** They only read, change what can be had back, or have a card of the host's own. */
const UNASKED = [
  "analyze_media",
  "copy_file",
  "edit_file",
  "export_pdf",
  "generate_image",
  "kelt_authorize",
  "kelt_session_status",
  "knowledge_documents",
  "knowledge_read",
  "knowledge_search",
  "list_automations",
  "list_files",
  "look_at_command",
  "memory_forget",
  "memory_import",
  "memory_save",
  "memory_search",
  "open_chat_file",
  "read_file",
  "run_script",
  "search_files",
  "search_history",
  "skill_hub_search",
  "skill_list",
  "skill_materialize",
  "skill_read",
  "transcribe_audio",
  "view_pages",
  "web_search",
  "wiki_folders",
  "wiki_list",
  "wiki_read",
  "write_document",
  "write_file",
];
const ofHome = (tool: string) => tool.startsWith("corvane_");

const assignment = { approvalPolicy: "on-request", answers: [], skills: [], prompt: "" } as const;
const { approval, checksSteps } = promptFor(
  assignment as never as ExecutionAssignment,
  { inputs: [] } as never as ExecutionFolder,
  false,
)._meta.corvane;

/**
 * What binds the steps of an agent and of its sub-agents, by where it works. A freeze binds all: no agent goes
 * on without its model. In the background its requester or an administrator approves, elsewhere its user.
 */
const ROADS = [
  {
    place: "in the background, also as an orchestration's step",
    context: { approval, checksSteps },
    isBackground: true,
    hasRules: true,
    // A login window would open before whoever sits there.
    asking: [...ASKING, "kelt_authorize"].toSorted(),
  },
  {
    place: "in an automation's conversation",
    context: { approval: "never", checksSteps: true },
    hasRules: true,
    asking: [],
  },
  { place: "in a room or a phone channel", context: { approval: "on-request" }, asking: ASKING },
  { place: "with the companion", context: { approval: "never" }, asking: [] },
];

test.each(ROADS)(
  "$place approvals, rules and a freeze bind each tool as they should",
  async ({ context, isBackground = false, hasRules = false, asking }) => {
    for (const isForbidden of hasRules ? [true, false] : [false]) {
      const { requests, calls, ends, modelCalls } = await callEveryTool({
        context,
        isBackground,
        answer: (method) =>
          method === CHECK_STEP_METHOD ? { isAllowed: !isForbidden, reason: "Forbidden." } : undefined,
        last: (response) =>
          response
            .writeHead(403, { "content-type": "application/json" })
            .end('{"code":"GOVERNANCE_WORKSPACE_FROZEN"}'),
      });
      expect([modelCalls, ends[0]]).toEqual([6, expect.stringContaining("MODEL_CALL_FROZEN")]);
      const namedIn = (wanted: string) => {
        const named = requests.filter(({ method }) => method === wanted);
        const names = named.map(({ params }) => valueAt(params, "toolCall", "_meta", "corvane", "toolName"));
        return [...new Set(names.map(String))].toSorted();
      };
      const called = new Set(calls.map(({ tool }) => tool));
      const steps = [...called].filter((tool) => !NO_STEPS.includes(tool)).toSorted();
      expect(
        steps.filter((tool) => !ofHome(tool)),
        NEW_TOOL,
      ).toEqual([...ASKING, ...UNASKED].toSorted());
      expect(namedIn(CHECK_STEP_METHOD)).toEqual(hasRules ? steps : []);
      expect(namedIn("session/request_permission")).toEqual(isForbidden ? [] : asking);
      for (const { tool, result } of calls) {
        if (isForbidden && steps.includes(tool)) expect(result).toBe("Failed: Forbidden.");
        else if (asking.length === 0 && ASKING.includes(tool))
          expect(result).toContain("they are never asked");
      }
    }
  },
);
