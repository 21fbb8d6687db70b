import {
  isWorkbenchPage,
  WORKBENCH_UI_ACTIONS,
  WORKBENCH_UI_METHOD,
  WORKBENCH_UI_TARGETS,
  workbenchUiResultSchema,
} from "@corvane/client-sdk/workbench/ui.ts";
import { callHost } from "./callHost.ts";
import { choice } from "./input.ts";
import { defineTool, ToolFailure } from "./tool.ts";

export const controlScreen = defineTool({
  name: "workbench_ui",
  kind: "other",
  isReadOnly: true,
  readsFirst: true,
  description:
    "Opens or closes a part of the screen on which the user follows this conversation. Use it only when they ask for that.",
  fields: {
    action: choice(WORKBENCH_UI_ACTIONS, "What to do."),
    target: choice(
      // The workbench screen never navigates home for an agent.
      WORKBENCH_UI_TARGETS.filter((target) => target !== "home"),
      "The outputs or preview panel, the sidebar, the share dialog, or meeting_recording (open starts it, close stops it). The others are pages that can only be opened, in place of the conversation: archived (tasks), assistant (on the phone), intelligence (agents, squads and flows), skills, mcpHub (connectors), wiki, runtime (computers and agent programs) and settings. The page conversation leads back.",
    ),
  },
  title: (_, translate) => translate("screen"),
  async run(command, context) {
    // A finished meeting can't be continued, and whatever the agent reads may want it closed.
    if (command.target === "meeting_recording")
      await context.permits.require(
        "action",
        context.translate(command.action === "open" ? "record" : "endRecording"),
      );
    else await context.permits.check();
    // Whatever the agent reads may want to lead the user elsewhere, again and again.
    if (isWorkbenchPage(command.target)) {
      if (context.turn.pagesToShow === 0) {
        throw new ToolFailure(
          "TOOL_SCREEN_UNAVAILABLE",
          "Only one page can be opened for each message of the user. Tell them where to find the rest.",
        );
      }
      context.turn.pagesToShow -= 1;
    }
    const result = await callHost(context, WORKBENCH_UI_METHOD, { command }, workbenchUiResultSchema);
    if (result.status !== "applied") {
      throw new ToolFailure(
        "TOOL_SCREEN_UNAVAILABLE",
        "The screen did not do it. Go on without, and tell the user.",
      );
    }
    return { text: JSON.stringify(result), shown: "" };
  },
});
