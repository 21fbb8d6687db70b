import { randomUUID } from "node:crypto";
import { REPLY_PURPOSES } from "@corvane/client-sdk/agents/activity.ts";
import { MAX_EMPLOYEE_BRIEF_LENGTH, MAX_EMPLOYEE_CONTEXT_LENGTH } from "@corvane/client-sdk/agents/limits.ts";
import { employeeReplyFailure, rejectedEmployeeReply } from "@corvane/client-sdk/agents/replyEvaluation.ts";
import { isFilledText, isOneOf, isString } from "@corvane/client-sdk/validation/values.ts";
import { delegateWorkerId, DELEGATION_METHODS } from "@corvane/client-sdk/workbench/delegates.ts";
import {
  employeeOrchestrationMethod,
  parseEmployeeOrchestrationInput,
} from "@corvane/client-sdk/workbench/employeeOrchestrations.ts";
import { invocationOf, type AgentDelegate } from "../../../main/agentRuntime/delegates.ts";
import { readProtocolIdentifier, readProtocolString, refuse } from "../readers.ts";
import { errorAnswer, failsWith } from "../reverseRequests/failures.ts";
import type { ReverseRequest, ToolCall } from "../reverseRequests/request.ts";

/** What only the host may do for the digital employees of a turn, in the signed-in user's name. */

const MISMATCH = "WORKBENCH_ACP_SESSION_MISMATCH";

const asText = (value: unknown) => (isString(value) ? value : "");

export function requireEmployee(
  { turn, params }: ToolCall,
  invalid: string,
  denied: string,
  idOf = delegateWorkerId,
) {
  const employeeId = readProtocolIdentifier(params["employeeId"], 36, invalid);
  const delegate = turn.promptDelegates.find((each) => idOf(each) === employeeId);
  return delegate?.workerKind === "DIGITAL_EMPLOYEE" ? { employeeId, delegate } : refuse(denied);
}

const evaluation = (reason: string) => `EMPLOYEE_REPLY_EVALUATION_${reason}`;

async function prepareGate(call: ToolCall) {
  const { session, turn, params } = call;
  const host = session.agentExecutionHost;
  if (!host?.executor?.createEmployeeReplyGate) return refuse(evaluation("SERVICE_UNAVAILABLE"));
  if (params["action"] !== "prepare") refuse(evaluation("INVALID"));
  const { employeeId, delegate } = requireEmployee(call, evaluation("INVALID"), evaluation("SCOPE_DENIED"));
  const input = { employeeId, query: asText(params["query"]) };
  const gate = await host.executor.createEmployeeReplyGate(host.workspaceId, input, invocationOf(delegate));
  if (session.turn !== turn) gate.cancel();
  const gateId = randomUUID();
  turn.replyEvaluationGates.set(gateId, { gate, employeeId, evidence: "" });
  return { gateId };
}

async function verifyReply({ turn, params }: ToolCall) {
  const { gateId, answer, evidence, provider, model, purpose } = params;
  const prepared = turn.replyEvaluationGates.get(readProtocolIdentifier(gateId, 36, evaluation("INVALID")));
  if (!prepared) return refuse(evaluation("SCOPE_DENIED"));
  const { gate } = prepared;
  prepared.evidence = asText(evidence);
  if (purpose !== undefined && !isOneOf(purpose, REPLY_PURPOSES)) return refuse(evaluation("INVALID"));
  const used = { provider: asText(provider), model: asText(model) };
  if (await gate.verify(asText(answer), prepared.evidence, used, purpose)) return { passed: true };
  // The employee revises its answer by the reasons.
  return {
    passed: false,
    replyEvaluation: gate.lastEvaluation && rejectedEmployeeReply(gate.lastEvaluation),
  };
}

const evaluateReply: ReverseRequest = {
  method: DELEGATION_METHODS.evaluateReply,
  refusals: {
    invalid: evaluation("INVALID"),
    foreign: evaluation("SCOPE_DENIED"),
    late: evaluation("STALE"),
  },
  serve: (call) => (call.params["action"] === "verify" ? verifyReply(call) : prepareGate(call)),
  failure(failure) {
    const replyEvaluation = employeeReplyFailure(failure);
    return errorAnswer(replyEvaluation.code, { replyEvaluation });
  },
};

const context = (reason: string) => `WORKBENCH_EMPLOYEE_CONTEXT_${reason}`;

const prepareContext: ReverseRequest = {
  method: DELEGATION_METHODS.prepareContext,
  refusals: { invalid: context("REQUEST_INVALID"), foreign: MISMATCH, late: context("RESPONSE_INVALID") },
  async serve(call) {
    const host = call.session.agentExecutionHost;
    if (!host?.executor?.prepareDigitalEmployeeContext) return refuse(context("UNAVAILABLE"));
    const invalid = context("REQUEST_INVALID");
    const { employeeId, delegate } = requireEmployee(call, invalid, context("SCOPE_DENIED"));
    const brief = readProtocolString(call.params["taskBrief"], MAX_EMPLOYEE_BRIEF_LENGTH, invalid);
    if (!isFilledText(brief)) refuse(invalid);
    const renderedContext = await host.executor.prepareDigitalEmployeeContext(
      host.workspaceId,
      employeeId,
      brief,
      invocationOf(delegate),
    );
    const isUsable = isFilledText(renderedContext) && renderedContext.length <= MAX_EMPLOYEE_CONTEXT_LENGTH;
    return isUsable ? { renderedContext } : refuse(context("RESPONSE_INVALID"));
  },
  failure: failsWith(context("FAILED")),
};

const orchestration = (reason: string) => `WORKBENCH_EMPLOYEE_ORCHESTRATION_${reason}`;

const startOrchestration: ReverseRequest = {
  method: employeeOrchestrationMethod,
  kind: "run",
  refusals: { invalid: orchestration("INVALID"), foreign: MISMATCH },
  serve(call) {
    const { session, turn, params, signal } = call;
    const host = session.agentExecutionHost;
    const start = host?.digitalEmployeeCreator?.startEmployeeOrchestrationFromWorkbench;
    if (!host || !start || turn.mode === "PLAN") return refuse(MISMATCH);
    const ownId = ({ id }: Pick<AgentDelegate, "id">) => id;
    const { employeeId } = requireEmployee(call, orchestration("INVALID"), orchestration("DENIED"), ownId);
    // The turn decides these two, not the agent, so that the control plane recognises a retry.
    const source = turn.context.companionMemorySource;
    const anchor = {
      sessionId: source?.sessionId ?? session.sessionId,
      messageId: String(source?.sourceSequence ?? turn.id),
    };
    return start(
      host.workspaceId,
      { ...parseEmployeeOrchestrationInput(params), employeeId, ...anchor },
      signal,
    );
  },
  failure: failsWith(orchestration("FAILED")),
};

const CREATE_INVALID = "WORKBENCH_ACP_DIGITAL_EMPLOYEE_CREATE_INVALID";

const createEmployee: ReverseRequest = {
  method: DELEGATION_METHODS.createEmployee,
  refusals: { invalid: CREATE_INVALID, foreign: MISMATCH },
  async serve({ session, params }) {
    const host = session.agentExecutionHost;
    const create = host?.digitalEmployeeCreator?.createDigitalEmployeeFromWorkbench;
    if (!host || !create) return refuse("WORKBENCH_DIGITAL_EMPLOYEE_CONTROL_UNAVAILABLE");
    const read = (field: string, maximum: number) =>
      readProtocolString(params[field], maximum, CREATE_INVALID).trim() || refuse(CREATE_INVALID);
    const employee = await create(host.workspaceId, {
      name: read("name", 100),
      roleTitle: read("roleTitle", 100),
      responsibilities: read("responsibilities", 4000),
      instructions: read("instructions", 32_000),
    });
    const isComplete = [employee.name, employee.roleTitle, employee.responsibilities].every(isFilledText);
    return isComplete ? employee : refuse("WORKBENCH_DIGITAL_EMPLOYEE_CREATE_RESULT_INVALID");
  },
  failure: failsWith("数字员工创建失败"),
};

export const employeeTools: readonly ReverseRequest[] = [
  evaluateReply,
  prepareContext,
  startOrchestration,
  createEmployee,
];
