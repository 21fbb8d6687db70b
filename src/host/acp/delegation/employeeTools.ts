/*
 * Serves the requests by which an agent has the host check an employee's reply, prepare an
 * employee's context, preview or start an orchestration, or create an employee. A request that
 * names an employee goes through requireEmployee, which accepts only digital employees among the
 * turn's own delegates. A reply is checked in two steps that share turn.replyEvaluationGates:
 * "prepare" stores a gate there and returns its id, and "verify" looks the gate up by that id.
 * Handlers that need a service of the host refuse when it is absent, and what they throw becomes
 * an error answer through their failure member.
 */
import { randomUUID } from "node:crypto";
import { REPLY_PURPOSES } from "@corvane/client-sdk/agents/activity.ts";
import { MAX_EMPLOYEE_BRIEF_LENGTH, MAX_EMPLOYEE_CONTEXT_LENGTH } from "@corvane/client-sdk/agents/limits.ts";
import { employeeReplyFailure, rejectedEmployeeReply } from "@corvane/client-sdk/agents/replyEvaluation.ts";
import { isFilledText, isOneOf, isString } from "@corvane/client-sdk/validation/values.ts";
import {
  delegateWorkerId,
  CORVANE_CREATE_DIGITAL_EMPLOYEE_METHOD,
  CORVANE_EMPLOYEE_REPLY_EVALUATION_METHOD,
  CORVANE_PREPARE_EMPLOYEE_CONTEXT_METHOD,
} from "@corvane/client-sdk/workbench/delegates.ts";
import {
  employeeOrchestrationMethod,
  previewEmployeeOrchestrationMethod,
  parseEmployeeOrchestrationInput,
} from "@corvane/client-sdk/workbench/employeeOrchestrations.ts";
import { invocationOf, type AgentDelegate } from "../../../main/agentRuntime/delegates.ts";
import { matchLocale } from "@corvane/localization";
import { readProtocolIdentifier, readProtocolString, refuse } from "../readers.ts";
import { errorAnswer, failsWith } from "../reverseRequests/failures.ts";
import type { ReverseRequest, ToolCall } from "../reverseRequests/request.ts";
import { readersOf } from "../reverseRequests/usersOwn.ts";
import { keepOrchestrationFiles } from "./mirroring.ts";

/** What only the host may do for the digital employees of a turn, in the signed-in user's name. */

const MISMATCH = "WORKBENCH_ACP_SESSION_MISMATCH";

/**
 * A missing or mistyped optional text counts as empty and does not refuse the request.
 */
const asText = (value: unknown) => (isString(value) ? value : "");

/**
 * Finds the employee that the agent names among the delegates of the turn's prompt, so an id from
 * elsewhere is denied even if such an employee exists. A malformed id is refused with the invalid
 * code, an unknown one or a delegate of another kind with the denied code. Callers choose through
 * idOf which of a delegate's ids has to match; where it returns undefined, the delegate can't
 * match at all.
 */
export function requireEmployee(
  { turn, params }: ToolCall,
  invalid: string,
  denied: string,
  idOf: (delegate: AgentDelegate) => string | undefined = delegateWorkerId,
) {
  const employeeId = readProtocolIdentifier(params["employeeId"], 36, invalid);
  const delegate = turn.promptDelegates.find((each) => idOf(each) === employeeId);
  return delegate?.workerKind === "DIGITAL_EMPLOYEE" ? { employeeId, delegate } : refuse(denied);
}

const EVALUATION_INVALID = "EMPLOYEE_REPLY_EVALUATION_INVALID";

async function prepareGate(call: ToolCall) {
  const { session, turn, params } = call;
  const host = session.agentExecutionHost;
  if (!host?.executor?.createEmployeeReplyGate)
    return refuse("EMPLOYEE_REPLY_EVALUATION_SERVICE_UNAVAILABLE");
  // Every action other than "verify" ends up here, so this is where unknown ones are refused.
  if (params["action"] !== "prepare") refuse(EVALUATION_INVALID);
  const { employeeId, delegate } = requireEmployee(
    call,
    EVALUATION_INVALID,
    "EMPLOYEE_REPLY_EVALUATION_SCOPE_DENIED",
  );
  const input = { employeeId, query: asText(params["query"]) };
  const gate = await host.executor.createEmployeeReplyGate(host.workspaceId, input, invocationOf(delegate));
  // Another turn may have begun while the gate was being made; nobody will verify against this one
  // then, so it is cancelled.
  if (session.turn !== turn) gate.cancel();
  const gateId = randomUUID();
  // The gate belongs to the turn that was current when the request came. The agent gets only a
  // random id for it, and the evidence stays empty until the first verification.
  turn.replyEvaluationGates.set(gateId, { gate, employeeId, evidence: "" });
  return { gateId };
}

async function verifyReply({ turn, params }: ToolCall) {
  const { gateId, answer, evidence, provider, model, purpose } = params;
  const prepared = turn.replyEvaluationGates.get(readProtocolIdentifier(gateId, 36, EVALUATION_INVALID));
  // An id from another turn is not in this map, so it is denied like one that never existed.
  if (!prepared) return refuse("EMPLOYEE_REPLY_EVALUATION_SCOPE_DENIED");
  const { gate } = prepared;
  // Kept on the gate's entry as well as passed to verify; each further attempt replaces the
  // evidence of the one before.
  prepared.evidence = asText(evidence);
  // The purpose may be left out, but one that is given must be among the known ones.
  if (purpose !== undefined && !isOneOf(purpose, REPLY_PURPOSES)) return refuse(EVALUATION_INVALID);
  const used = { provider: asText(provider), model: asText(model) };
  if (await gate.verify(asText(answer), prepared.evidence, used, purpose)) return { passed: true };
  // The employee revises its answer by the reasons.
  return {
    passed: false,
    replyEvaluation: gate.lastEvaluation && rejectedEmployeeReply(gate.lastEvaluation),
  };
}

const receiveReplyEvaluationRequest: ReverseRequest = {
  method: CORVANE_EMPLOYEE_REPLY_EVALUATION_METHOD,
  usersOwn: { tells: "nothing", changes: false },
  refusals: {
    invalid: EVALUATION_INVALID,
    foreign: "EMPLOYEE_REPLY_EVALUATION_SCOPE_DENIED",
    late: "EMPLOYEE_REPLY_EVALUATION_STALE",
  },
  serve: (call) => (call.params["action"] === "verify" ? verifyReply(call) : prepareGate(call)),
  // The answer carries the whole evaluation besides its code, in the same replyEvaluation field
  // that a failed verification uses.
  failure(failure) {
    const replyEvaluation = employeeReplyFailure(failure);
    return errorAnswer(replyEvaluation.code, { replyEvaluation });
  },
};

const CONTEXT_INVALID = "WORKBENCH_EMPLOYEE_CONTEXT_REQUEST_INVALID";

/** A squad's knowledge is its leader's, as long as the leader is the one who works. */
function contextWorkerId({ id, participantType, executionTargetId, squadRouting }: AgentDelegate) {
  // A squad led by "a" answers to employeeId "a" while its executionTargetId is "a" too. If the
  // target is "b", the result is undefined, which equals no employeeId, and requireEmployee denies
  // the request.
  if (participantType !== "SQUAD") return id;
  return executionTargetId === squadRouting?.leaderId ? executionTargetId : undefined;
}

const receiveEmployeeContextRequest: ReverseRequest = {
  method: CORVANE_PREPARE_EMPLOYEE_CONTEXT_METHOD,
  // Where others read, without what the employee knows for some members only.
  usersOwn: { tells: "nothing", changes: false },
  refusals: {
    invalid: CONTEXT_INVALID,
    foreign: MISMATCH,
    late: "WORKBENCH_EMPLOYEE_CONTEXT_RESPONSE_INVALID",
  },
  async serve(call) {
    const host = call.session.agentExecutionHost;
    if (!host?.executor?.prepareDigitalEmployeeContext)
      return refuse("WORKBENCH_EMPLOYEE_CONTEXT_UNAVAILABLE");
    const { employeeId, delegate } = requireEmployee(
      call,
      CONTEXT_INVALID,
      "WORKBENCH_EMPLOYEE_CONTEXT_SCOPE_DENIED",
      contextWorkerId,
    );
    const brief = readProtocolString(call.params["taskBrief"], MAX_EMPLOYEE_BRIEF_LENGTH, CONTEXT_INVALID);
    if (!isFilledText(brief)) refuse(CONTEXT_INVALID);
    // The last argument is true when anybody besides the user reads along, so that knowledge meant
    // for some members stays out of the context.
    const renderedContext = await host.executor.prepareDigitalEmployeeContext(
      host.workspaceId,
      employeeId,
      brief,
      invocationOf(delegate),
      readersOf(call) !== "user",
    );
    // An empty or overlong context is refused as a whole; cutting it could drop a part without the
    // agent noticing.
    const isUsable = isFilledText(renderedContext) && renderedContext.length <= MAX_EMPLOYEE_CONTEXT_LENGTH;
    return isUsable ? { renderedContext } : refuse("WORKBENCH_EMPLOYEE_CONTEXT_RESPONSE_INVALID");
  },
  failure: failsWith("WORKBENCH_EMPLOYEE_CONTEXT_FAILED"),
};

const ORCHESTRATION_INVALID = "WORKBENCH_EMPLOYEE_ORCHESTRATION_INVALID";

/**
 * Matches a delegate by its own id, unlike the reply gate, which uses delegateWorkerId, and the
 * context request, which lets a squad answer for its leader.
 */
const orchestratingEmployee = (call: ToolCall) =>
  requireEmployee(
    call,
    ORCHESTRATION_INVALID,
    "WORKBENCH_EMPLOYEE_ORCHESTRATION_DENIED",
    ({ id }: Pick<AgentDelegate, "id">) => id,
  );

const receiveOrchestrationPreviewRequest: ReverseRequest = {
  method: previewEmployeeOrchestrationMethod,
  usersOwn: { tells: "nothing", changes: false },
  refusals: { invalid: ORCHESTRATION_INVALID, foreign: MISMATCH, late: MISMATCH },
  serve(call) {
    const host = call.session.agentExecutionHost;
    // Called below without its object, so an implementation must not rely on this.
    const preview = host?.digitalEmployeeCreator?.previewEmployeeOrchestration;
    if (!host || !preview) return refuse(MISMATCH);
    const { employeeId } = orchestratingEmployee(call);
    const orchestrationId = readProtocolIdentifier(call.params["orchestrationId"], 36, ORCHESTRATION_INVALID);
    const { promptLocale } = call.turn;
    // Without a locale in the turn, matchLocale gets an empty list and makes the choice itself.
    const locale = matchLocale(promptLocale ? [promptLocale] : []);
    return preview(host.workspaceId, { employeeId, orchestrationId }, locale);
  },
  failure: failsWith("WORKBENCH_EMPLOYEE_ORCHESTRATION_FAILED"),
};

const receiveEmployeeOrchestrationRequest: ReverseRequest = {
  method: employeeOrchestrationMethod,
  usersOwn: { tells: "nothing", changes: false },
  kind: "run",
  refusals: { invalid: ORCHESTRATION_INVALID, foreign: MISMATCH },
  async serve(call) {
    const { session, turn, params, signal } = call;
    const host = session.agentExecutionHost;
    const start = host?.digitalEmployeeCreator?.startEmployeeOrchestrationFromWorkbench;
    // A turn in PLAN mode may preview an orchestration but not start one.
    if (!host || !start || turn.mode === "PLAN") return refuse(MISMATCH);
    const { employeeId } = orchestratingEmployee(call);
    // The turn decides these two, not the agent, so that the control plane recognises a retry.
    const source = turn.context.companionMemorySource;
    // With a memory source whose sourceSequence is 7, messageId is "7"; without a source, the
    // session's own id and the turn's id stand in. A sequence of 0 still counts, since only null
    // and undefined fall through.
    const anchor = {
      sessionId: source?.sessionId ?? session.sessionId,
      messageId: String(source?.sourceSequence ?? turn.id),
    };
    // The employee's id and the anchor are spread after the parsed input, so that nothing the
    // agent sends can replace them. The files are taken out of the result because the agent gets
    // paths of copies in their place.
    const { files, ...result } = await start(
      host.workspaceId,
      {
        ...parseEmployeeOrchestrationInput(params),
        employeeId,
        ...anchor,
        isReadByOthers: readersOf(call) !== "user",
      },
      signal,
    );
    // With five files of which three could be copied, the agent reads leftOut: 2. A file that
    // can't be kept only raises this number, while an abort fails the request although the run has
    // been started.
    const kept = await keepOrchestrationFiles(host, result.runId, files, signal);
    return { ...result, files: kept, leftOut: files.length - kept.length };
  },
  failure: failsWith("WORKBENCH_EMPLOYEE_ORCHESTRATION_FAILED"),
};

const CREATE_INVALID = "WORKBENCH_ACP_DIGITAL_EMPLOYEE_CREATE_INVALID";

const receiveDigitalEmployeeCreateRequest: ReverseRequest = {
  method: CORVANE_CREATE_DIGITAL_EMPLOYEE_METHOD,
  usersOwn: { tells: "nothing", changes: true },
  refusals: { invalid: CREATE_INVALID, foreign: MISMATCH },
  async serve({ session, params }) {
    const host = session.agentExecutionHost;
    const create = host?.digitalEmployeeCreator?.createDigitalEmployeeFromWorkbench;
    if (!host || !create) return refuse("WORKBENCH_DIGITAL_EMPLOYEE_CONTROL_UNAVAILABLE");
    // A field of nothing but spaces is empty after trimming and is refused. The fields are read
    // before create is called, so a bad one stops the request with no employee made.
    const read = (field: string, maximum: number) =>
      readProtocolString(params[field], maximum, CREATE_INVALID).trim() || refuse(CREATE_INVALID);
    const employee = await create(host.workspaceId, {
      name: read("name", 100),
      roleTitle: read("roleTitle", 100),
      responsibilities: read("responsibilities", 4000),
      instructions: read("instructions", 32_000),
    });
    // The instructions are not part of this check. It comes after the creation, so a refusal here
    // does not undo it.
    const isComplete = [employee.name, employee.roleTitle, employee.responsibilities].every(isFilledText);
    return isComplete ? employee : refuse("WORKBENCH_DIGITAL_EMPLOYEE_CREATE_RESULT_INVALID");
  },
  failure: failsWith("数字员工创建失败"),
};

/**
 * The handlers are private to this module, so a new one can be reached only once it is listed
 * here.
 */
export const employeeTools: readonly ReverseRequest[] = [
  receiveReplyEvaluationRequest,
  receiveEmployeeContextRequest,
  receiveOrchestrationPreviewRequest,
  receiveEmployeeOrchestrationRequest,
  receiveDigitalEmployeeCreateRequest,
];
