import * as z from "zod/mini";
import { delegateWorkerId } from "@corvane/client-sdk/workbench/delegates.ts";
import { callHost, checkHost } from "./callHost.ts";
import { showPictures } from "./files/pictures.ts";
import { defineTool, ToolFailure } from "./tool.ts";

const METHOD = "corvane/session/employee_screenshot";
const screenshotSchema = z.lazy(() => z.object({ png: z.base64() }));

export const lookAtScreen = defineTool({
  name: "look_at_screen",
  kind: "read",
  isReadOnly: true,
  description:
    "Takes a still picture of the user's main screen. Only when the user asks you to look at something there.",
  fields: {},
  title: (_input, translate) => translate("lookAtScreen"),
  async run(_input, context) {
    const delegate = context.turn.session.role?.delegate;
    if (!delegate) throw new ToolFailure("TOOL_FAILED", "Only a digital employee can look at the screen.");
    await checkHost(context, METHOD);
    await context.permits.require("action", undefined, "screen");
    const { png } = await callHost(
      context,
      METHOD,
      { employeeId: delegateWorkerId(delegate) },
      screenshotSchema,
    );
    return showPictures([`data:image/png;base64,${png}`], "The screen", context);
  },
});
