import { hasOnlyKeys } from "@corvane/client-sdk/validation/values.ts";
import { parseWorkbenchUiCommand, WORKBENCH_UI_METHOD } from "@corvane/client-sdk/workbench/ui.ts";
import { refuse } from "../readers.ts";
import type { ReverseRequest } from "./request.ts";

const UNAVAILABLE = "WORKBENCH_UI_UNAVAILABLE";

/** Opens or closes a part of the screen. An agent whose command no screen executes goes on without. */
export const receiveWorkbenchUiRequest: ReverseRequest = {
  method: WORKBENCH_UI_METHOD,
  usersOwn: { tells: "nothing", changes: false },
  kind: "ui",
  refusals: { invalid: "WORKBENCH_UI_INPUT_INVALID", foreign: UNAVAILABLE, late: UNAVAILABLE },
  serve({ turn, params, signal }) {
    const { workbenchUi: show } = turn.context;
    if (!show || !hasOnlyKeys(params, ["sessionId", "command"])) return refuse(UNAVAILABLE);
    return show(parseWorkbenchUiCommand(params["command"]), signal);
  },
  failure: () => ({ result: { status: "unavailable", components: [] } }),
};
