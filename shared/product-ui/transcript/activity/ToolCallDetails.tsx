/*
 * Renders the body that opens beneath a tool call. A command becomes a terminal view; anything
 * else shows resource links or a folder listing, then a diff or the output text, then the raw call
 * as JSON when there is no diff. ToolCallDetails chooses the form from the call's kind, status and
 * name, and the smaller components read the rest from the call itself. Commands, output and raw
 * JSON pass through displayText, which cleans and shortens them.
 */
import type { DiffLine } from "@corvane/client-sdk/toolCalls/fileChanges.ts";
import { toolCallTargetPath } from "@corvane/client-sdk/toolCalls/labels.ts";
import { toolCallName } from "@corvane/client-sdk/toolCalls/names.ts";
import { collectToolCallPaths, DELEGATED_PREVIEW_OUTPUT_FIELD } from "@corvane/client-sdk/toolCalls/paths.ts";
import {
  directoryListingResult,
  sanitizeToolOutput,
  toolCallOutputText,
} from "@corvane/client-sdk/toolCalls/results.ts";
import { shellCommandText } from "@corvane/client-sdk/toolCalls/shellCommands.ts";
import { valueAt } from "@corvane/client-sdk/validation/values.ts";
import type { WorkbenchToolCall } from "@corvane/client-sdk/workbench/history.ts";
import Braces from "lucide-react/icons/braces";
import { CopyButton } from "../../components/buttons/CopyButton.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { ActivityRow, OutputBox } from "./ActivityRow.tsx";
import { DiffView } from "./DiffView.tsx";
import { TranscriptResourceLink } from "./TranscriptResourceLink.tsx";

interface CallProps {
  readonly call: WorkbenchToolCall;
}

/**
 * Counted in UTF-16 code units after cleaning, and separately for each text, so a command does not
 * use up the allowance of its output.
 */
const MAX_SHOWN_LENGTH = 20_000;

function displayText(text: string): string {
  const clean = sanitizeToolOutput(text);
  // The cut can fall between the two halves of a surrogate pair, and toWellFormed replaces the
  // lone half. A text of 20,001 units becomes its first 20,000 plus the ellipsis; one of exactly
  // 20,000 stays whole.
  return clean.length > MAX_SHOWN_LENGTH ? `${clean.slice(0, MAX_SHOWN_LENGTH).toWellFormed()}…` : clean;
}

const RawCall = ({ call }: CallProps) => (
  <OutputBox>
    {displayText(
      JSON.stringify({ name: toolCallName(call), input: call.input, output: call.output }, undefined, 2),
    )}
  </OutputBox>
);

export function TechnicalDetails({ call }: CallProps) {
  const t = useTranslate();
  if (call.input === undefined && call.output === undefined && !toolCallName(call)) return null;
  return (
    <ActivityRow
      slot="local-workbench-technical-details"
      icon={Braces}
      label={t("desktop.workbench.transcript.details.technical")}
    >
      <RawCall call={call} />
    </ActivityRow>
  );
}

function Terminal({ call, output }: CallProps & { readonly output: string | undefined }) {
  // The title stands in when no command text can be read from the call. The copy button gets the
  // same cleaned string that is shown.
  const command = displayText(shellCommandText(call) || call.title);
  return (
    <div className="group/terminal relative">
      <OutputBox fromEnd={call.status === "in_progress"}>
        <span className="block pr-6 font-semibold before:text-muted before:content-['$_']">{command}</span>
        {output && displayText(output)}
      </OutputBox>
      <CopyButton
        text={command}
        className="absolute top-1 right-1 opacity-0 group-hover/terminal:opacity-100 focus-visible:opacity-100"
      />
    </div>
  );
}

const Links = ({ paths }: { readonly paths: readonly string[] }) =>
  paths.length > 0 && (
    <div className="-ml-1.5 flex flex-wrap gap-x-1">
      {paths.map((path) => (
        <TranscriptResourceLink key={path} path={path} />
      ))}
    </div>
  );

function DirectoryListing({ call }: CallProps) {
  const t = useTranslate();
  // The empty-folder message needs both a reported result and a total of zero, so a listing that
  // reported nothing is not presented as an empty folder.
  const { items, reported, remaining, total } = directoryListingResult(call);
  return (
    <>
      <Links paths={items} />
      {reported && total === 0 && (
        <p className="text-muted">{t("desktop.workbench.transcript.toolResult.emptyFolder")}</p>
      )}
      {remaining > 0 && (
        <p className="text-muted">
          {t("desktop.workbench.transcript.toolResult.more", { count: remaining })}
        </p>
      )}
    </>
  );
}

function touchedPaths(call: WorkbenchToolCall): string[] {
  if (call.status !== "completed" || call.kind === "delete" || call.kind === "search") return [];
  // The row itself shows these copies, and the run's own paths lead nowhere here.
  if (valueAt(call.output, DELEGATED_PREVIEW_OUTPUT_FIELD) !== undefined) return [];
  const target = toolCallTargetPath(call);
  const paths = collectToolCallPaths(call.output, target ?? call.input);
  // A known target is still linked when collecting finds nothing: target "a.txt" with no collected
  // paths gives ["a.txt"]. Without a target the result stays empty.
  return paths.length === 0 && target ? [target] : paths;
}

/** What a call was given and what came of it, in the form that suits its kind. */
export function ToolCallDetails({
  call,
  diff,
  hasFailureText,
}: CallProps & { readonly diff: readonly DiffLine[] | undefined; readonly hasFailureText: boolean }) {
  // A coded failure's own text only repeats the translated one.
  const output = hasFailureText ? undefined : toolCallOutputText(call);
  if (call.kind === "execute") return <Terminal call={call} output={output} />;
  // A list_files call that has not completed takes the ordinary branch, where touchedPaths gives
  // no links and its output text can still appear.
  const isListing = call.status === "completed" && toolCallName(call) === "list_files";
  return (
    <>
      {isListing ? <DirectoryListing call={call} /> : <Links paths={touchedPaths(call)} />}
      {diff?.length ? (
        <DiffView lines={diff} />
      ) : (
        output && !isListing && <OutputBox>{displayText(output)}</OutputBox>
      )}
      {!diff && <TechnicalDetails call={call} />}
    </>
  );
}
