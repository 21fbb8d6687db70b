/*
 * Serves two requests about Kelt: calls of its tools and the import of a local login. Each checks
 * its params and the host, then goes through callFor, which adds the locale, a check that the turn
 * is still current, and a selection that all calls of the turn share. If the command-line tool is
 * missing or invalid while the turn runs, the agent gets a result with a text for the user. Other
 * failures are thrown on and reduced to a code.
 */
import { keltToolNames, type OstrelLocalProfile } from "@corvane/assistant-runtime/ostrel-kelt/engine.ts";
import { failureText } from "@corvane/client-sdk/errors/failures.ts";
import {
  hasExactKeys,
  hasOnlyKeys,
  isOneOf,
  isRecord,
  isString,
} from "@corvane/client-sdk/validation/values.ts";
import type { ConfirmAction } from "@corvane/client-sdk/todayHome/agentTools/ports.ts";
import { createTranslator, isSupportedLocale, type Locale } from "@corvane/localization";
import type { KeltTurnSelection } from "../../../main/agentRuntime/executionHost.ts";
import { refuse } from "../readers.ts";
import type { AcpSession, AcpTurn } from "../state.ts";
import { confirmIn } from "./confirmation.ts";
import { failsWithCode } from "./failures.ts";
import type { ReverseRequest, ToolCall } from "./request.ts";

/** The office platform Kelt, which an agent uses within its turn and with its user's login. */

const FAILED = "OSTREL_KELT_REQUEST_FAILED";
const SCOPE_INVALID = "OSTREL_KELT_SCOPE_INVALID";
const SESSION_INVALID = "OSTREL_KELT_SESSION_INVALID";

/**
 * Also the list of fields that a profile must have, as readProfile takes its names from here. The
 * type demands a limit for each field, so a new one can't be forgotten.
 */
const PROFILE_LIMITS: Readonly<Record<keyof OstrelLocalProfile, number>> = {
  profile: 2000,
  baseUrl: 2000,
  userId: 2000,
  tenantName: 2000,
  tirvexId: 16_384,
  cookieHeader: 16_384,
};

/** One for all calls of a turn. */
const selections = new WeakMap<AcpTurn, KeltTurnSelection>();

/**
 * The first call of a turn creates the selection, and later ones get the same object. Its locale
 * is therefore that of the first call: if this named none and a later one says en-US, the login
 * message is still in zh-CN. The weak map lets go of a selection together with its turn.
 */
function currentKeltSelection(
  session: AcpSession,
  turn: AcpTurn,
  locale: Locale | undefined,
): KeltTurnSelection {
  const known = selections.get(turn);
  if (known) return known;
  const selection: KeltTurnSelection = {
    sourceSessionId: session.sessionId,
    onOpened() {
      // The tool may report this late, and the message must not appear in another turn.
      if (session.turn !== turn) return;
      const text = createTranslator(locale ?? "zh-CN")("runtime.kelt.homeLogin");
      session.updates.push({ kind: "agent-message", messagePhase: "commentary", text });
    },
  };
  selections.set(turn, selection);
  return selection;
}

const SETUP_TEXTS = {
  OSTREL_KELT_CLI_INSTALLATION_REQUIRED: "runtime.kelt.cliInstallRequired",
  OSTREL_KELT_CLI_INSTALLATION_INVALID: "runtime.kelt.cliInstallationInvalid",
} as const;

/** A missing command-line tool is no failure but something that the agent can tell its user. */
export function ostrelCliInstallationResult(code: string, locale: Locale = "zh-CN") {
  // The code can be any failure text, so only own keys count: a text such as "toString" must not
  // find something inherited.
  if (!Object.hasOwn(SETUP_TEXTS, code)) return undefined;
  const message = createTranslator(locale)(SETUP_TEXTS[code as keyof typeof SETUP_TEXTS]);
  // Both codes give a result that isn't ok, but only the first asks for an installation; for an
  // invalid one this is false.
  const installationRequired = code === "OSTREL_KELT_CLI_INSTALLATION_REQUIRED";
  return {
    ok: false,
    output: JSON.stringify({ code, message }),
    metadata: { code, installationRequired, credentialExposed: false },
  };
}

/**
 * No locale is allowed and stays undefined, so that each user of it applies its own default. The
 * caller chooses the code for a wrong one.
 */
const readLocale = (value: unknown, code: string): Locale | undefined =>
  value === undefined || isSupportedLocale(value) ? value : refuse(code);

/** What every call of the tools ends with. */
type CallEnd = [locale: Locale | undefined, assertCurrent: () => void, selection: KeltTurnSelection];

/**
 * Runs a call for either request. The confirmation belongs to the single call but the selection to
 * the turn, so it is set anew each time before the tool is called.
 */
async function callFor(
  { session, turn }: ToolCall,
  confirm: ConfirmAction | undefined,
  locale: Locale | undefined,
  call: (end: CallEnd) => Promise<unknown>,
): Promise<unknown> {
  // Given to the tool, which can call it at any later moment to stop work for a turn that is over.
  const assertCurrent = () => {
    if (session.turn !== turn) throw new Error(SCOPE_INVALID);
  };
  const selection = currentKeltSelection(session, turn, locale);
  selection.confirm = confirm;
  try {
    // The await is needed here: a promise returned without it would reject outside the try, and
    // the setup texts would never be used.
    return await call([locale, assertCurrent, selection]);
  } catch (failure) {
    // Once the turn is over there is nobody to tell, so the failure itself is thrown.
    const result = session.turn === turn && ostrelCliInstallationResult(failureText(failure), locale);
    if (result) return result;
    throw failure;
  }
}

const receiveKeltToolRequest: ReverseRequest = {
  method: "corvane/session/kelt_tool",
  // What would change something there needs a click.
  usersOwn: { tells: "personal", changes: false },
  // A question must not outlive its turn.
  kind: "file",
  refusals: { invalid: FAILED, foreign: FAILED, late: FAILED },
  async serve(call) {
    const { session, params } = call;
    if (!hasOnlyKeys(params, ["sessionId", "name", "input", "locale"])) return refuse(FAILED);
    const locale = readLocale(params["locale"], FAILED);
    const { agentExecutionHost: host, todayHomeTurnToken: token } = session;
    const { owner, keltTool: tool, todayHomeTool: home } = host ?? {};
    const { name, input } = params;
    if (!host || !owner || !tool?.invoke || !isOneOf(name, keltToolNames)) return refuse(FAILED);
    // Such a turn is about a to-do that nobody may act on.
    if (token !== undefined && home?.isReadOnlyTurn?.(host.workspaceId, host.cwd, token))
      return refuse("OSTREL_KELT_TODO_NOT_PENDING");
    if (!isRecord(input)) return refuse(FAILED);
    return callFor(call, confirmIn(call, name, input), locale, async (end) =>
      tool.invoke?.(host.workspaceId, owner.actorId, name, input, ...end),
    );
  },
  failure: failsWithCode(["OSTREL_KELT_", "UNIFIED_TODO_"], FAILED),
};

/**
 * Takes a profile only as a whole: exactly the names above, each a string within its limit. Line
 * breaks and null characters are refused in every field, which keeps a value such as the cookie
 * header on one line.
 */
function readProfile(value: unknown): OstrelLocalProfile {
  const names = Object.keys(PROFILE_LIMITS) as (keyof OstrelLocalProfile)[];
  if (!isRecord(value) || !hasExactKeys(value, names)) return refuse(SESSION_INVALID);
  const isValid = names.every((name) => {
    const text = value[name];
    return isString(text) && text.length <= PROFILE_LIMITS[name] && !/[\r\n\0]/.test(text);
  });
  return isValid ? (value as unknown as OstrelLocalProfile) : refuse(SESSION_INVALID);
}

/** The profile holds a login: it goes to the platform's integration, and into no event, result or error. */
const receiveKeltProfileImportRequest: ReverseRequest = {
  method: "corvane/session/kelt_profile_import",
  usersOwn: { tells: "personal", changes: true },
  kind: "file",
  refusals: { invalid: FAILED, foreign: SCOPE_INVALID, late: SCOPE_INVALID },
  async serve(call) {
    const { session, params } = call;
    if (!hasOnlyKeys(params, ["sessionId", "profile", "applicationId", "locale"]))
      return refuse(SCOPE_INVALID);
    // Without a host the owner is missing too, so the next line refuses and the default is not
    // passed on.
    const { workspaceId = "", owner, keltTool: tool } = session.agentExecutionHost ?? {};
    if (!owner || !tool?.importProfile) return refuse(SCOPE_INVALID);
    const { applicationId } = params;
    // Kept as a flag because absent and malformed differ: no id goes on as undefined, while one
    // that isn't 36 hex digits and hyphens is refused.
    const isId = isString(applicationId) && /^[0-9a-f-]{36}$/i.test(applicationId);
    if (applicationId !== undefined && !isId) return refuse(SCOPE_INVALID);
    const locale = readLocale(params["locale"], SCOPE_INVALID);
    const profile = readProfile(params["profile"]);
    // The confirmation gets an empty input instead of the profile, so that no part of the login is
    // handed to the question.
    return callFor(call, confirmIn(call, "kelt_authorize", {}), locale, async (end) =>
      tool.importProfile?.(workspaceId, owner.actorId, profile, isId ? applicationId : undefined, ...end),
    );
  },
  failure: failsWithCode(["OSTREL_KELT_", "UNIFIED_TODO_"], FAILED),
};

export const keltTools: readonly ReverseRequest[] = [receiveKeltToolRequest, receiveKeltProfileImportRequest];
