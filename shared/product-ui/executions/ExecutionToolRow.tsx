/*
 * Renders one tool call of an execution as an activity row: icon, label and failure mark, with the
 * input and output inside. The call message is turned into a header that feeds both the label and
 * the input block, while the optional result message supplies the failure flag and the output
 * text. Input is shown as a diff, a shell command or JSON, and any text that isn't a diff passes
 * through sanitizeToolOutput first.
 */
import { FILE_DELIVERY, type ExecutionMessage } from "@corvane/client-sdk/executions/records.ts";
import {
  executionToolKind,
  executionToolLabel,
  readToolResult,
  toToolCall,
} from "@corvane/client-sdk/executions/toolCalls.ts";
import { toolCallDiff } from "@corvane/client-sdk/toolCalls/fileChanges.ts";
import type { ToolCallHeader } from "@corvane/client-sdk/toolCalls/names.ts";
import { sanitizeToolOutput } from "@corvane/client-sdk/toolCalls/results.ts";
import { shellCommandText } from "@corvane/client-sdk/toolCalls/shellCommands.ts";
import FileText from "lucide-react/icons/file-text";
import Globe from "lucide-react/icons/globe";
import Hourglass from "lucide-react/icons/hourglass";
import Image from "lucide-react/icons/image";
import ListChecks from "lucide-react/icons/list-checks";
import Pencil from "lucide-react/icons/pencil";
import Search from "lucide-react/icons/search";
import Terminal from "lucide-react/icons/terminal";
import Wrench from "lucide-react/icons/wrench";
import { memo } from "react";
import type { Icon } from "../components/icon.tsx";
import { useTranslate } from "../i18n/useTranslate.ts";
import { ActivityRow } from "../transcript/activity/ActivityRow.tsx";
import { DiffView } from "../transcript/activity/DiffView.tsx";
import { ExecutionDetailBlock } from "./ExecutionDetailBlock.tsx";

/**
 * A Map gives undefined for a kind it doesn't list, where a plain object would also find inherited
 * names such as "constructor".
 */
const ICONS = new Map<string, Icon>([
  ["BROWSER", Globe],
  ["WEB", Globe],
  ["COMMAND", Terminal],
  ["IMAGE", Image],
  ["READ_FILES", FileText],
  ["SEARCH_FILES", Search],
  ["VALIDATE", ListChecks],
  ["WAIT", Hourglass],
  ["WRITE_FILES", Pencil],
  ["GENERIC", Wrench],
]);

export const executionToolKindIcon = (kind: string): Icon | undefined => ICONS.get(kind);

function CallInput({ call, raw }: { readonly call: ToolCallHeader; readonly raw: string }) {
  const t = useTranslate();
  const diff = toolCallDiff(call);
  // An empty diff counts as none, so the call falls through to its command or JSON.
  if (diff?.length) return <DiffView lines={diff} />;
  const command = call.kind === "execute" && shellCommandText(call);
  // `||` skips both false and an empty command. JSON.stringify returns undefined for an undefined
  // input, and the raw message content then takes its place.
  const body = command || (JSON.stringify(call.input, undefined, 2) ?? raw);
  return <ExecutionDetailBlock label={t("work.execution.tool.input")} body={sanitizeToolOutput(body)} />;
}

interface ExecutionToolRowProps {
  readonly message: ExecutionMessage;
  readonly result: ExecutionMessage | undefined;
  readonly live: boolean;
}

export const ExecutionToolRow = memo(function ExecutionToolRow({
  message,
  result,
  live,
}: ExecutionToolRowProps) {
  const t = useTranslate();
  const call = toToolCall(message);
  // Until a result arrives, these defaults make the call neither failed nor in possession of
  // output.
  const { failed = false, text = "" } = result ? readToolResult(result) : {};
  // A delivery's input and confirmation say no more than its label, and others' steps come without theirs.
  const hasDetails = message.tool !== FILE_DELIVERY && message.content !== "";
  // Busy needs both a live execution and a missing result, so a call that was left without a
  // result stops looking busy once the execution is no longer live.
  return (
    <ActivityRow
      slot="execution-tool-call"
      icon={executionToolKindIcon(executionToolKind(message.tool)) ?? Wrench}
      busy={live && !result}
      label={executionToolLabel(call, t)}
      meta={failed && <span className="text-danger-ink">{t("work.execution.tool.failed")}</span>}
    >
      {hasDetails && (
        <>
          <CallInput call={call} raw={message.content} />
          {text.trim() !== "" && (
            <ExecutionDetailBlock
              label={t("work.execution.tool.output")}
              body={sanitizeToolOutput(text)}
              danger={failed}
            />
          )}
        </>
      )}
    </ActivityRow>
  );
});
