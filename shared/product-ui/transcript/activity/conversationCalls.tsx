/*
 * Draws the calls in which an agent talks to someone: questions to the user and work handed to
 * other agents. DelegationRow reads the members from the call's input, words the request from
 * them, and passes the same members to DelegationResult, which uses them to split the reply by
 * agent. Failures are translated where a known form or code is recognised, and otherwise shown in
 * their own words.
 */
import { modelFailureCodeIn } from "@corvane/client-sdk/modelProviders/modelFailures.ts";
import { firstTextField, readJsonRecord } from "@corvane/client-sdk/text/embeddedJson.ts";
import { toolActionLabel } from "@corvane/client-sdk/toolCalls/labels.ts";
import { toolCallOutputText } from "@corvane/client-sdk/toolCalls/results.ts";
import {
  cleanDelegationReplyText,
  composeDelegationReply,
  parseDelegationFailurePrompt,
  parseSquadMemberResults,
} from "@corvane/client-sdk/transcript/delegationReplies.ts";
import { isRecord } from "@corvane/client-sdk/validation/values.ts";
import { workbenchClarificationRounds } from "@corvane/client-sdk/workbench/clarifications.ts";
import type {
  ToolEntry,
  WorkbenchAgentActor,
  WorkbenchToolCall,
} from "@corvane/client-sdk/workbench/history.ts";
import { toolFailureMessageKey } from "@corvane/client-sdk/workbench/toolFailures.ts";
import MessageCircleQuestion from "lucide-react/icons/message-circle-question-mark";
import Users from "lucide-react/icons/users";
import { memo } from "react";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { AgentMarkdown } from "../AgentMarkdown.tsx";
import { ActivityRow, OutputBox } from "./ActivityRow.tsx";
import { ExecutionStatusIcon } from "./ExecutionStatusIcon.tsx";

/** What the agent asked. The user's next message is the answer. */
export function QuestionRow({ entry }: { readonly entry: ToolEntry }) {
  const t = useTranslate();
  const questions = workbenchClarificationRounds([entry]).map(({ id, question }) => {
    // A question can really be the report of a failed delegation. When the parser recognises one,
    // its fields fill a translated sentence; otherwise the question is shown as written.
    const failure = parseDelegationFailurePrompt(entry.toolCall, question);
    return (
      <p key={id} className="text-base whitespace-pre-wrap">
        {failure ? t("desktop.workbench.transcript.delegationFailed", failure) : question}
      </p>
    );
  });
  return (
    <ActivityRow
      slot="question"
      icon={MessageCircleQuestion}
      label={t("desktop.workbench.transcript.action.request_user_input")}
      note={questions}
    />
  );
}

/**
 * Lists the agents that a delegation names. An entry needs both an id and a name to be kept, while
 * a missing task becomes an empty string.
 */
function readMembers({ input }: WorkbenchToolCall, actors: readonly WorkbenchAgentActor[]) {
  const fields = readJsonRecord(input);
  // The first field holding an array wins, even an empty one, so "members: []" hides any
  // assignments. With no array, the input itself is treated as a single member, and isRecord drops
  // it if it could not be read.
  const listed: unknown[] = [fields?.["members"], fields?.["assignments"]].find(Array.isArray) ?? [fields];
  return listed.filter(isRecord).flatMap((member) => {
    const agentId = firstTextField(member, "agentId");
    // A name in the input comes first. Failing that, the actors are searched by id without regard
    // to case, so "Ab1" finds an actor "aB1".
    const agentName =
      firstTextField(member, "agentName") ??
      actors.find(({ id }) => id.toLowerCase() === agentId?.toLowerCase())?.name;
    return agentId && agentName
      ? [{ agentId, agentName, task: firstTextField(member, "task", "prompt") ?? "" }]
      : [];
  });
}

function DelegationResult({
  text,
  members,
}: {
  readonly text: string;
  readonly members: ReturnType<typeof readMembers>;
}) {
  const results = parseSquadMemberResults(text, members);
  // No results for separate members means the text is one reply, shown whole.
  if (results.length === 0) return <AgentMarkdown text={cleanDelegationReplyText(text)} />;
  return results.map((result, index) => (
    <div key={index}>
      <p className="flex items-center gap-2 font-medium">
        <ExecutionStatusIcon status={result.status} />
        {result.agentName}
      </p>
      <AgentMarkdown text={cleanDelegationReplyText(result.text)} className="pl-5.5" />
    </div>
  ));
}

interface DelegationRowProps {
  readonly call: WorkbenchToolCall;
  /** Those who worked in this part of the conversation, for their names. */
  readonly actors: readonly WorkbenchAgentActor[];
  readonly live: boolean;
}

export const DelegationRow = memo(function DelegationRow({ call, actors, live }: DelegationRowProps) {
  const t = useTranslate();
  const members = readMembers(call, actors);
  const request =
    members.length > 1 && call.squadRouting?.strategy === "SEQUENTIAL"
      ? members
          .map(
            (member, index) =>
              `${index + 1}. ${composeDelegationReply({ members: [member], parallel: false }, t)}`,
          )
          .join("\n")
      : composeDelegationReply({ members, parallel: members.length > 1 }, t);
  // False until the call completes, which keeps partial or failed output out of the body.
  const result = call.status === "completed" && toolCallOutputText(call);
  const reason = firstTextField(readJsonRecord(call.output), "reason");
  const modelFailure = modelFailureCodeIn(reason ?? "");
  // The failure text goes from specific to general: a recognised model failure, then the reason as
  // given, then the message for the tool failure, then the general one.
  const note = (
    <div className="pb-2">
      {request && <AgentMarkdown text={request} />}
      {call.status === "failed" && (
        <p className="text-danger-ink">
          {modelFailure
            ? t(`modelFailure.${modelFailure}`)
            : (reason ?? t(toolFailureMessageKey(call.output) ?? "toolFailure.TOOL_FAILED"))}
        </p>
      )}
    </div>
  );
  // For a recognised model failure the note has the translated message, so the body keeps the
  // original reason. An in-progress call stops looking busy once its turn is no longer live.
  return (
    <ActivityRow
      slot="delegation"
      icon={Users}
      busy={live && call.status === "in_progress"}
      label={toolActionLabel(call, t)}
      note={note}
    >
      {modelFailure ? (
        <OutputBox>{reason}</OutputBox>
      ) : (
        result && <DelegationResult text={result} members={members} />
      )}
    </ActivityRow>
  );
});
